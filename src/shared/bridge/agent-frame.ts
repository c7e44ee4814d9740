/*
 * Declares, as plain data, the calls, messages and events through which task pages manage tasks,
 * panels, the browser and updates. At run time an entry holds just its kind and, for requests and
 * notices, the roles that may use it; a request adds its refusal. Argument and answer types exist
 * only for the compiler. The table is spread first into `agent`, so a key that also appears in the
 * chat or project part would be replaced by theirs. The setup table reuses some entries under
 * names such as "agent.getState", so renaming a key means changing that text too.
 */
import type { RailUsageItem } from '../account-usage.js'
import type { AppState, UpdateStatus } from '../app-state.js'
import type { BrowserActionAnswer, BrowserPanelAction, BrowserPanelState } from '../browser.js'
import type { Result } from '../result.js'
import type { TaskView } from '../tasks.js'
import { event, type NO_TASK, notice, type PageRole, request, TASK_PAGES, taskRequest } from './operations.js'

/**
 * Narrower than `TASK_PAGES`: the setup page is left out, so its `openTask` is refused and its
 * `toggleTaskRail` is dropped. `deleteConversation` doesn't use this list; as a `taskRequest` it
 * also admits setup.
 */
const TASK_LIST_PAGES: PageRole[] = ['rail', 'titlebar', 'chat']
/**
 * One object shared by several entries. It has no error text, so a caller must cope with a bare
 * `ok: false`. `as const` keeps `ok` the literal false instead of widening it to boolean.
 */
const refused = { ok: false } as const
/** The panel's edge follows the pointer from "start" to "end". The others move it one step. */
export type DragPhase = 'start' | 'end' | 'left' | 'right'

/** The part of `agent` that the task rail and the title bar use. */
export const agentFrame = {
  listTasks: request<[], TaskView | null>({ from: TASK_LIST_PAGES, refusal: null }),
  openTask: request<[id: string], Result<{ id: string }>>({ from: TASK_LIST_PAGES, refusal: refused }),
  /** null: the marketing workspace; omitted: the active task's project. */
  newTask: request<[projectId?: string | null, options?: { isolated?: boolean }], Result<{ id: string }>>({
    from: TASK_LIST_PAGES,
    refusal: refused,
  }),
  newChildTask: request<[parentTaskId: string, options?: { isolated?: boolean }], Result<{ id: string }>>({
    from: TASK_LIST_PAGES,
    refusal: { ok: false, error: '상위 작업을 찾지 못했어요.' },
  }),
  moveTask: request<[id: string, toFolderId: string | null], Result>({ from: TASK_LIST_PAGES, refusal: refused }),
  setFolderOrder: request<[ids: string[]], Result>({ from: TASK_LIST_PAGES, refusal: refused }),
  pinTask: request<[id: string, pinned: boolean], Result>({ from: TASK_LIST_PAGES, refusal: refused }),
  renameTask: request<[id: string, title: string], Result<{ title: string }>>({
    from: TASK_LIST_PAGES,
    refusal: refused,
  }),
  reorderPinnedTasks: request<[ids: string[]], Result>({ from: TASK_LIST_PAGES, refusal: refused }),
  deleteConversation: taskRequest<[id: string], Result>(),
  toggleTaskRail: notice<[]>({ from: TASK_LIST_PAGES }),
  resizeTaskRail: notice<[phase: DragPhase]>({ from: TASK_LIST_PAGES }),
  showUsagePopover: notice<
    [payload: { anchor: { x: number; y: number; width: number; height: number }; item: RailUsageItem }]
  >({ from: ['rail'] }),
  hideUsagePopover: notice<[]>({ from: ['rail'] }),
  getState: taskRequest<[], AppState | typeof NO_TASK>(),
  onState: event<AppState>(),
  onTaskState: event<TaskView>(),
  openExternal: taskRequest<[url: string], Result<{ inApp: boolean }>>(),

  toggleDrawer: notice<[]>({ from: TASK_PAGES }),
  onDrawer: event<{ open: boolean }>(),
  onTaskRail: event<{ open: boolean }>(),
  onFullScreen: event<{ on: boolean }>(),
  reloadWeb: notice<[]>({ from: TASK_PAGES }),
  toggleBrowser: notice<[]>({ from: ['titlebar', 'chat'] }),
  browserAction: request<[action: BrowserPanelAction], BrowserActionAnswer>({
    from: ['titlebar'],
    refusal: { ok: false, code: 'invalid_sender' },
  }),
  onBrowserState: event<BrowserPanelState>(),
  openSettings: taskRequest<[section?: string], Result>(),
  /** Fails while there is no update. */
  installUpdate: taskRequest<[], UpdateStatus>(),
}
