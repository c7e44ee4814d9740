import type { AppState } from '../shared/app-state.js'
import type { SendEvent } from '../shared/bridge/tables.js'
import type { TaskActivity } from '../tasks/task-activity.js'
import type { createAppState } from './app-state.js'
import type { TaskFeatures } from './features/task-features.js'

/** What the parts of one task have in common. Facts that pages draw, such as the vendor, stand in `state` only. */
export interface TaskContext {
  readonly id: string
  readonly state: ReturnType<typeof createAppState<AppState>>
  readonly activity: TaskActivity
  readonly closed: boolean
  /** The user looks at this task right now. */
  isVisible(): boolean
  /** To the task's chat page. */
  sendToChat: SendEvent
  /** Features are made after the other parts, which they use: ask for them when a step runs, not before. */
  features(): TaskFeatures
  /** One line above the conversation; the newest one stays. */
  notice(text: string): void
}
