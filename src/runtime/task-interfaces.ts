import type { TaskWorktree } from '../ade/task-worktree.js'
import type { SendEvent } from '../shared/bridge/tables.js'
import type { Result } from '../shared/result.js'
import type { ConversationRecord, TaskRuntimeState } from '../shared/tasks.js'
import type { ThemeState } from '../shared/theme.js'
import type { Rectangle, ShellWebContents } from '../shell/shell.js'
import type { TaskIpcScope } from '../tasks/request-router.js'
import type { TaskActivity } from '../tasks/task-activity.js'
import type { TaskFeatures } from './features/task-features.js'

/** What a task asks of the main window. */
export interface TaskWindow {
  isFocused(): boolean
  isDrawerOpen(): boolean
  setDrawer(open: boolean): void
  /** Places everything again. */
  layout(): void
  /** Sends the pages on screen which panels are open. */
  sendPanelState(): void
  /** To the title bar and the rail. */
  send: SendEvent
}

/** What a task asks of the task list. */
export interface TaskList {
  /** Enters a new task, and returns where it registers the handlers of its pages. */
  register(runtime: TaskRuntime): TaskIpcScope
  /** Routes a page's requests to a task, until the returned function is called. */
  ownPage(page: ShellWebContents, runtime: TaskRuntime): () => void
  isActive(runtime: TaskRuntime): boolean
  /** The tasks of this run that were not deleted. */
  present(): TaskRuntime[]
  hasChildTasks(id: string): boolean
  broadcastTaskState(): void
  scheduleTaskState(): void
  addTask(request: { projectId: string | null }): Promise<OpenResult>
  openTask(id: unknown): Promise<OpenResult>
  removeProject(id: unknown): Promise<Result>
}

export type OpenResult = Result<{ id: string }>

export interface TaskStart {
  id: string
  projectId: string | null
  /** The stored conversation that the task opens, or the record that was just made for it. */
  record: ConversationRecord | null
  /** Of an isolated task, verified. */
  worktree: TaskWorktree | null
}

/** Where the active task's views stand. */
export interface TaskLayout {
  web: Rectangle
  chat: Rectangle
  /** How much of the panel shows. */
  chatVisible: number
}

/** One open task, as the rest of the app reaches it. It can be found and disposed before it is ready. */
export interface TaskRuntime {
  readonly id: string
  /** Fails when the task can't be prepared, and when it is closed meanwhile. */
  readonly ready: Promise<void>
  /** How far the preparation has come. */
  readonly startStage: string
  readonly activity: TaskActivity
  readonly closed: boolean
  /** Null when its construction has failed. */
  readonly features: TaskFeatures | null
  /** Its conversation was deleted: from then on nobody takes notice of it. */
  deleted: boolean
  pinned: boolean
  title: string | null
  /** The web app; its session's cookies speak for the user towards the shop. */
  readonly webAppPage: ShellWebContents | null
  state(): TaskRuntimeState
  busy(): boolean
  /** The project that it works in; `state` names the one under which it is listed. */
  readonly projectId: string | null
  /** The task was dragged to another project. Its agent stays where it is until the task is opened again. */
  listUnder(projectId: string | null): void
  /** Its project was taken off the list: the agent moves to the marketing workspace. */
  leaveRemovedProject(): void
  /** The list of folders has changed. */
  refreshProjects(): void
  layout(layout: TaskLayout): void
  activate(): void
  hide(): void
  /** The user may have come back to a finished turn. */
  seen(): void
  /** What the user types now is for the agent. */
  focusChat(): void
  updateTheme(theme: ThemeState): void
  /** An app-wide setting was changed: its pages get the stored ones. */
  refreshSettings(): void
  reloadWeb(): void
  /** Shows the page of the web app that a work-inbox notice points at. */
  openWebAppPage(url: string): void
  disconnectWrenfield(): Promise<void>
  /** To the task's chat page. */
  sendToChat: SendEvent
  /** Lets the chat page save what it holds. */
  save(): Promise<void>
  dispose(): void
}
