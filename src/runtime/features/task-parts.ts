import type { Result } from '../../shared/result.js'
import type { VendorId } from '../../shared/sessions.js'
import type { ConversationRecord } from '../../shared/tasks.js'
import type { ShellView } from '../../shell/shell.js'
import type { TaskIpcScope } from '../../tasks/request-router.js'
import type { CleanUp } from '../clean-up.js'
import type { OutsideReading } from '../outside/outside-reading.js'
import type { TaskProject } from '../project/task-project.js'
import type { AgentOptions } from '../session/agent-options.js'
import type { TaskSessions } from '../session/task-sessions.js'
import type { SharedLogin } from '../shop/shared-login.js'
import type { TaskShop } from '../shop/task-shop.js'
import type { TaskContext } from '../task-context.js'
import type { TaskConversation } from '../task-conversation.js'
import type { TaskList, TaskRuntime, TaskWindow } from '../task-interfaces.js'
import type { ChatView } from '../views/chat-view.js'
import type { WebAppView } from '../views/web-app-view.js'
import type { TaskFeatures } from './task-features.js'

/** What a task has before its agent is created. */
export interface TaskFrame {
  task: TaskContext
  runtime: TaskRuntime
  record: ConversationRecord | null
  taskWindow: TaskWindow
  tasks: TaskList
  /** Where the handlers of the task's pages are registered. */
  requests: TaskIpcScope
  cleanUp: CleanUp
  project: TaskProject
  webApp: WebAppView
  login: SharedLogin
  chat: ChatView
  /** Adds a hidden view to the window, whose page belongs to this task and closes with it. */
  ownView(view: ShellView): void
}

/** What a feature may use of its task. Each takes a `Pick` of it. */
export interface TaskParts extends TaskFrame {
  conversation: TaskConversation
  shop: TaskShop
  options: AgentOptions
  sessions: TaskSessions
  outside: OutsideReading
  /** Replaces the session as soon as no turn runs. */
  requestRestart(): void
  /** Moves the task to another agent. */
  selectVendor(vendor: VendorId): Promise<Result>
}

export type AddFeatures = (parts: TaskParts) => TaskFeatures
