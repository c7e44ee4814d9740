import type { StartRefusal } from '../features/task-features.js'

/** Ends a start that is under way, with a sentence that is fit for the user as it stands. */
export class RefusedStart extends Error {
  constructor(readonly refusal: StartRefusal) {
    super(refusal.error)
  }
}
