import type { AppState } from '../../../shared/app-state.js'
import type { Result } from '../../../shared/result.js'

/** What all menus of the page need of it. */
export interface MenuTools {
  /** The latest state; null before the first one. */
  getState(): AppState | null
  notice(text: string, warn?: boolean): void
  /** Writes what waits to be saved, before the task turns to something else. */
  save(): Promise<void>
  /** Waits for a request. One that fails, or gets no answer, counts as refused. */
  ask<Answer extends Result>(request: Promise<Answer>): Promise<Answer | { ok: false; error?: string }>
}

export const ask: MenuTools['ask'] = (request) =>
  request.then(
    (answer) => answer ?? { ok: false },
    (error: Error) => ({ ok: false, error: error.message }),
  )
