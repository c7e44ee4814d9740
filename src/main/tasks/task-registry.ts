import type { Services } from '../../runtime/services.js'
import type { TaskRuntime } from '../../runtime/task-interfaces.js'
import { hasUnsavedWork } from '../../runtime/views/unsaved-work.js'
import { isActive } from '../../sessions/subagent-activity.js'
import type { EventName, EventPayload } from '../../shared/bridge/tables.js'
import type { TaskView } from '../../shared/tasks.js'
import type { PageEvent } from '../../shell/page-bridge.js'
import type { ShellWebContents } from '../../shell/shell.js'
import { createTaskIpcRouter } from '../../tasks/request-router.js'
import { buildTaskView } from '../../tasks/tasks.js'
import { typedPages } from '../../tools/person-use.js'
import type { WindowFrame } from '../window/window-frame.js'

/** Changes within this time are sent as one task list. */
const TASK_STATE_MS = 120
const MOST_OPEN = 20
const KEPT = 5
const UNUSED_MS = 12 * 60 * 60_000

/** A task whose worktree or record is still being made. */
interface Creation {
  projectId?: string | null
  parentTaskId?: string
  isolated?: boolean
}

/** Holds every task of this run that wasn't deleted, the active one, and the owner of each page. */
export function createTaskRegistry(
  services: Pick<Services, 'bridge' | 'conversations' | 'projects' | 'uiState'>,
  frame: WindowFrame,
) {
  const { titleBar, rail } = frame.pages
  const runtimes = new Set<TaskRuntime>()
  const leftAt = new WeakMap<TaskRuntime, number>()
  const creations = new Set<Creation>()
  /** By the id of a page's web contents. */
  const senderOwners = new Map<number, () => TaskRuntime | null>()
  let activeRuntime: TaskRuntime | null = null
  let closing = false
  let taskStateTimer: NodeJS.Timeout | null = null

  /** A task's page always belongs to that task, active or not; title bar and rail belong to the active one. */
  const ownerFor = ({ sender }: PageEvent) =>
    senderOwners.get(sender.id)?.() ?? ([titleBar, rail].includes(sender) ? activeRuntime : null)

  const ipcRouter = createTaskIpcRouter<TaskRuntime>(services.bridge, ownerFor)

  /** Routes a page's requests to whichever task owns it at the time, until the returned function is called. */
  function routePage({ id }: ShellWebContents, getOwner: () => TaskRuntime | null) {
    senderOwners.set(id, getOwner)
    return () => void senderOwners.delete(id)
  }

  const present = () => [...runtimes]

  /** Throws when a stored conversation can't be read, since it might be a child. */
  const hasChildTasks = (id: string) =>
    [...creations].some(({ parentTaskId }) => parentTaskId === id) ||
    present().some((runtime) => runtime.state().parentTaskId === id) ||
    services.conversations.hasChildren(id)

  const taskState = (): TaskView =>
    buildTaskView({
      conversations: services.conversations.list(services.uiState.pinOrder()),
      projects: services.projects.list(),
      activeConversationId: activeRuntime?.id ?? null,
      runtimeStates: present().map((runtime) => runtime.state()),
      pinOrder: services.uiState.pinOrder(),
    })

  const cancelTaskState = () => {
    if (taskStateTimer) clearTimeout(taskStateTimer)
    taskStateTimer = null
  }

  function broadcastTaskState() {
    cancelTaskState()
    frame.send('agent.onTaskState', taskState())
  }

  function isUnused(runtime: TaskRuntime) {
    const { unseen, subagents, tenantName } = runtime.state()
    const mayRunServers = services.projects.get(runtime.projectId ?? '')?.path
    // A shop's notices come through its open tasks.
    const isLastOfShop =
      tenantName && !present().some((one) => one !== runtime && one.state().tenantName === tenantName)
    // Few sites ask before their text is lost. The web app does.
    const hasText = runtime.pagesInUse().some((page) => page !== runtime.webAppPage && typedPages.has(page))
    const isNeeded =
      runtime.closed || runtime.busy() || unseen || subagents.some(isActive) || mayRunServers || isLastOfShop
    return !isNeeded && !hasText && Date.now() - leftAt.get(runtime)! > UNUSED_MS
  }

  /** In an app that is never quit, all pages would fill the memory. Tasks with used tabs are the last to close. */
  async function closeUnused() {
    if (runtimes.size <= MOST_OPEN) return
    const hasTabs = (runtime: TaskRuntime) => Number(runtime.pagesInUse().length > 1)
    const tasks = present().sort((a, b) => hasTabs(a) - hasTabs(b) || leftAt.get(a)! - leftAt.get(b)!)
    for (const runtime of tasks.slice(0, -KEPT).filter(isUnused)) {
      const answers = await Promise.all([runtime.chatPage!, ...runtime.pagesInUse()].map(hasUnsavedWork))
      if (answers.some((answer) => answer !== false) || !isUnused(runtime)) continue
      runtimes.delete(runtime)
      runtime.dispose()
      broadcastTaskState()
    }
  }

  return {
    runtimes,
    /** Their projects and parents can't be removed meanwhile. */
    creations,
    register(runtime: TaskRuntime) {
      runtimes.add(runtime)
      return ipcRouter.scope(runtime)
    },
    routePage,
    ownPage: (page: ShellWebContents, runtime: TaskRuntime) => routePage(page, () => runtime),
    /** True once the main window closes or the app quits: no task starts any more. */
    get closing() {
      return closing
    },
    beginClosing() {
      closing = true
    },
    isActive: (runtime: TaskRuntime) => runtime === activeRuntime,
    get activeRuntime() {
      return activeRuntime
    },
    present,
    hasChildTasks,
    runtimeById: (id: string) => present().find((runtime) => runtime.id === id),
    activateRuntime(runtime: TaskRuntime) {
      if (activeRuntime) leftAt.set(activeRuntime, Date.now())
      activeRuntime = runtime
      leftAt.set(runtime, Number.POSITIVE_INFINITY)
      for (const other of runtimes) if (other !== runtime) other.hide()
      runtime.activate()
      broadcastTaskState()
      void closeUnused()
    },
    taskState,
    broadcastTaskState,
    scheduleTaskState() {
      if (!closing) taskStateTimer ??= setTimeout(broadcastTaskState, TASK_STATE_MS)
    },
    /** Sends an event to all visible pages: title bar, rail and the active chat page. */
    broadcast<Name extends EventName>(name: Name, ...payload: EventPayload<Name>) {
      frame.send(name, ...payload)
      activeRuntime?.sendToChat(name, ...payload)
    },
    dispose() {
      cancelTaskState()
      for (const runtime of runtimes) runtime.dispose()
    },
  }
}

export type TaskRegistry = ReturnType<typeof createTaskRegistry>
