import type { TaskWorktree } from '../ade/task-worktree.js'
import type { SendEvent } from '../shared/bridge/tables.js'
import type { Result } from '../shared/result.js'
import type { ConversationRecord, TaskRuntimeState } from '../shared/tasks.js'
import type { ThemeState } from '../shared/theme.js'
import type { Rectangle, ShellWebContents } from '../shell/shell.js'
import type { TaskIpcScope } from '../tasks/request-router.js'
import type { TaskActivity } from '../tasks/task-activity.js'
import type { TaskFeatures } from './features/task-features.js'

/** The main window, as tasks use it. */
export interface TaskWindow {
  isFocused(): boolean
  isDrawerOpen(): boolean
  setDrawer(open: boolean): void
  /** Sends the visible pages which panels are open. */
  sendPanelState(): void
  /** To the title bar and the rail. */
  send: SendEvent
}

/** The task list, as tasks use it. */
export interface TaskList {
  /** Adds a new task, and returns the scope for the handlers of its pages. */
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

/** The bounds of the active task's views. */
export interface TaskLayout {
  web: Rectangle
  chat: Rectangle
  /** The visible width of the chat panel. */
  chatVisible: number
}

/** One open task, as the rest of the app uses it. It can be found and disposed before it is ready. */
export interface TaskRuntime {
  readonly id: string
  /** Rejects when the task can't be prepared, and when it is closed meanwhile. */
  readonly ready: Promise<void>
  /** Resolves when the chat page can take text, or won't any more. */
  readonly chatReady: Promise<void>
  /** The current step of the preparation. */
  readonly startStage: string
  readonly activity: TaskActivity
  readonly closed: boolean
  /** Null when its construction has failed. */
  readonly features: TaskFeatures | null
  /** Its conversation was deleted: the task is left out of every list and notification. */
  deleted: boolean
  pinned: boolean
  title: string | null
  /** The web app; its session's cookies authenticate the member to the shop. */
  readonly webAppPage: ShellWebContents | null
  readonly chatPage: ShellWebContents | null
  /** What the web area shows: the work browser's toolbar, and the tab or the web app. */
  webPages(): ShellWebContents[]
  /** Those that may hold work of a person: the web app, and the work browser's tabs in which she has typed or clicked. */
  pagesInUse(): ShellWebContents[]
  state(): TaskRuntimeState
  busy(): boolean
  /** The project that it works in; `state` names the one under which it is listed. */
  readonly projectId: string | null
  /** The task was dragged to another project. Its agent keeps its folder until the task is opened again. */
  listUnder(projectId: string | null): void
  /** Its project was removed from the list: the agent moves to the marketing workspace. */
  leaveRemovedProject(): void
  /** The list of folders has changed. */
  refreshProjects(): void
  layout(layout: TaskLayout): void
  activate(): void
  hide(): void
  /** The user may have come back to a finished turn. */
  seen(): void
  /** Gives the chat page the keyboard focus. */
  focusChat(): void
  updateTheme(theme: ThemeState): void
  /** Reads the app-wide settings again after a change, and sends them to the task's pages. */
  refreshSettings(): void
  reloadWeb(): void
  /** Shows the page of the web app that a work-inbox notice points at. */
  openWebAppPage(url: string): void
  disconnectWrenfield(): Promise<void>
  /** The user has connected the shop's tools again, in another task. */
  reconnectWrenfield(): void
  /** To the task's chat page. */
  sendToChat: SendEvent
  /** Waits until the chat page has saved its conversation. */
  save(): Promise<void>
  dispose(): void
}
