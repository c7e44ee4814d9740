import type { AppState } from '../../../shared/app-state.js'

/** What all menus need of the page. */
export interface MenuTools {
  /** The latest state; null before the first one. */
  getState(): AppState | null
  notice(text: string, warn?: boolean): void
  /** Saves pending changes, before the task switches to something else. */
  flushSave(): Promise<void>
}
