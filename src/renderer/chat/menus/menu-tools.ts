import type { AppState } from '../../../shared/app-state.js'

/** What all menus of the page need of it. */
export interface MenuTools {
  /** The latest state; null before the first one. */
  getState(): AppState | null
  notice(text: string, warn?: boolean): void
  /** Writes what waits to be saved, before the task turns to something else. */
  save(): Promise<void>
}
