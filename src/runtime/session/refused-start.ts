import type { StartRefusal } from '../features/task-features.js'

/** Aborts a session start, with a message that is written for the user. */
export class RefusedStart extends Error {
  constructor(readonly refusal: StartRefusal) {
    super(refusal.error)
  }
}
