import type { EventName, EventPayload } from '../shared/bridge/tables.js'
import type { TaskView } from '../shared/tasks.js'
import type { PageEvent } from '../shell/page-bridge.js'
import { createTaskIpcRouter } from '../tasks/task-runtime.js'
import { buildTaskView } from '../tasks/tasks.js'
import type { AppContext } from './app-context.js'
import type { TaskRuntime } from './task-runtime.js'

/** Bursts of changes give one new task list. */
const TASK_STATE_MS = 120

/** Knows every task of this run, which one is shown, and which one a page belongs to. */
export function createTaskRegistry(app: AppContext) {
  const { titleBar, rail } = app.frame.pages
  const runtimes = new Set<TaskRuntime>()
  /** By the number of a page's web contents. */
  const senderOwners = new Map<number, TaskRuntime>()
  let activeRuntime: TaskRuntime | null = null
  let taskStateTimer: NodeJS.Timeout | null = null

  /** The owner comes from the page that asks, never from what is shown; the shared pages speak for the active task. */
  const ownerFor = ({ sender }: PageEvent) =>
    senderOwners.get(sender.id) ?? ([titleBar, rail].includes(sender) ? activeRuntime : null)

  const present = () => [...runtimes].filter(({ deleted }) => !deleted)

  /** Throws when a stored conversation can't be read: it could be the very child. */
  const hasChildren = (id: string) =>
    present().some((runtime) => runtime.state().parentTaskId === id) || app.conversations.hasChildren(id)

  const taskState = (): TaskView =>
    buildTaskView({
      conversations: app.conversations.list(),
      projects: app.projects.list(),
      activeConversationId: activeRuntime?.id ?? null,
      runtimeStates: present().map((runtime) => runtime.state()),
      pinOrder: app.uiState.pinOrder(),
    })

  const cancelTaskState = () => {
    if (taskStateTimer) clearTimeout(taskStateTimer)
    taskStateTimer = null
  }

  function broadcastTaskState() {
    cancelTaskState()
    app.frame.send('agent.onTaskState', taskState())
  }

  return {
    runtimes,
    senderOwners,
    router: createTaskIpcRouter<TaskRuntime>(app.bridge, ownerFor),
    get activeRuntime() {
      return activeRuntime
    },
    present,
    hasChildren,
    runtimeById: (id: string) => present().find((runtime) => runtime.id === id),
    activateRuntime(runtime: TaskRuntime) {
      activeRuntime = runtime
      for (const other of runtimes) if (other !== runtime) other.hide()
      runtime.activate()
      broadcastTaskState()
    },
    taskState,
    broadcastTaskState,
    scheduleTaskState() {
      if (!app.closing) taskStateTimer ??= setTimeout(broadcastTaskState, TASK_STATE_MS)
    },
    /** What holds for the whole window, to all pages that are on screen. */
    broadcast<Name extends EventName>(name: Name, ...payload: EventPayload<Name>) {
      app.frame.send(name, ...payload)
      activeRuntime?.send(name, ...payload)
    },
    dispose() {
      cancelTaskState()
      for (const runtime of runtimes) runtime.dispose()
    },
  }
}

export type TaskRegistry = ReturnType<typeof createTaskRegistry>
