import type { AppState } from '../shared/app-state.js'
import type { SendEvent } from '../shared/bridge/tables.js'
import type { TaskActivity } from '../tasks/task-activity.js'
import type { createAppState } from './create-app-state.js'
import type { TaskFeatures } from './features/task-features.js'

/** What all parts of one task share. What pages draw, such as the vendor, is stored in `state` only. */
export interface TaskContext {
  readonly id: string
  readonly state: ReturnType<typeof createAppState<AppState>>
  readonly activity: TaskActivity
  readonly closed: boolean
  /** True while the task is active in a focused window with an open chat panel. */
  isVisible(): boolean
  /** To the task's chat page. */
  sendToChat: SendEvent
  /** Features are created last, since they use the other parts: call this when a step runs, not before. */
  features(): TaskFeatures
  /** One line above the conversation, until the next one; at most until `end` has settled. */
  notice(text: string, end?: Promise<unknown>): void
  /** The same about the running turn, at most until that has ended. */
  turnNotice(text: string): void
}
