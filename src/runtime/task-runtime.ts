import type { WindowLayout } from '../main/window/geometry.js'
import type { AppState } from '../shared/app-state.js'
import type { EventName, EventPayload } from '../shared/bridge/tables.js'
import type { ConversationRecord, TaskRuntimeState } from '../shared/tasks.js'
import { type ThemeState, themeColors } from '../shared/theme.js'
import { isWebAddress } from '../shared/web-rules.js'
import type { ShellView, ShellWebContents } from '../shell/shell.js'
import { createTaskActivity, type TaskActivity } from '../tasks/task-runtime.js'
import type { AppContext } from './app-context.js'
import { createAppState } from './app-state.js'
import { type ChatView, createChatView } from './chat-view.js'
import { createCleanUp } from './clean-up.js'
import { createProductView, type ProductView } from './product-view.js'
import { connectSharedLogin } from './shared-login.js'
import { createTaskAgent, type TaskAgent } from './task-agent.js'
import type { TaskContext } from './task-context.js'
import { createTaskProject } from './task-project.js'
import { chooseVendor, createAgentFollower, currentModel, initialTaskState } from './task-state.js'

export interface TaskStart {
  id: string
  projectId: string | null
  /** The stored conversation that the task opens, or the record that was just made for it. */
  record: ConversationRecord | null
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
  /** Its conversation was deleted: from then on nobody takes notice of it. */
  deleted: boolean
  pinned: boolean
  title: string | null
  /** The web app; its session's cookies speak for the user towards the shop. */
  readonly productPage: ShellWebContents | null
  state(): TaskRuntimeState
  busy(): boolean
  /** The task stands in another folder from now on. */
  setProject(projectId: string | null): void
  /** The list of folders has changed. */
  refreshProjects(): void
  place(layout: WindowLayout): void
  activate(): void
  hide(): void
  /** The user may have come back to a finished turn. */
  seen(): void
  /** What the user types now is for the agent. */
  focusChat(): void
  updateTheme(theme: ThemeState): void
  reloadWeb(): void
  disconnectShop(): Promise<void>
  /** To the task's own pages. */
  send<Name extends EventName>(name: Name, ...payload: EventPayload<Name>): void
  /** Lets the chat page save what it holds. */
  save(): Promise<void>
  dispose(): void
}

/** A web app that loads longer than this doesn't hold up the agent. */
const LONGEST_LOAD_MS = 2_000
/** A page that has loaded still has to be drawn. */
const DRAWING_MS = 300
const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms).unref())

/** Runs one task: its view of the web app, its chat page, and the agent behind them. */
export function createTaskRuntime(app: AppContext, { id, projectId, record }: TaskStart): TaskRuntime {
  const { tasks, frame, panels } = app
  const cleanUp = createCleanUp()
  const project = createTaskProject(app.projects, projectId)
  let startStage = 'init'
  let closed = false
  let product: ProductView | null = null
  let chat: ChatView | null = null
  let agent: TaskAgent | null = null

  const isActive = () => tasks.activeRuntime === runtime
  const isVisible = () => isActive() && panels.drawerOpen && frame.isFocused()
  const activity = createTaskActivity({ isVisible, onChange: tasks.scheduleTaskState })
  const followAgent = createAgentFollower(activity)

  const send: TaskRuntime['send'] = (name, ...payload) => {
    if (!closed) chat?.send(name, ...payload)
  }
  /** Also to the pages that show whichever task is active. */
  const broadcast: TaskRuntime['send'] = (name, ...payload) => {
    if (closed) return
    send(name, ...payload)
    if (isActive()) frame.send(name, ...payload)
  }

  const initialState = initialTaskState(app, { id, vendor: chooseVendor(app, record), project: project.view() })
  const state = createAppState<AppState>(initialState, (next) => {
    followAgent(next)
    broadcast('agent.onState', next)
    tasks.scheduleTaskState()
  })

  const task: TaskContext = {
    id,
    state,
    activity,
    get closed() {
      return closed
    },
    isVisible,
    send,
    notice: (text) => send('agent.onNotice', text),
  }

  function addView({ view, page }: { view: ShellView; page: ShellWebContents }) {
    const { window } = frame
    view.setVisible(false)
    window.contentView.addChildView(view)
    tasks.senderOwners.set(page.id, runtime)
    cleanUp.push(() => {
      tasks.senderOwners.delete(page.id)
      if (!window.isDestroyed()) window.contentView.removeChildView(view)
      if (!page.isDestroyed()) page.close()
    })
  }

  function answerPages(productView: ProductView, chatView: ChatView) {
    const requests = tasks.router.scope(runtime)
    cleanUp.push(requests.dispose)
    requests.handle('agent.getState', () => state.get())
    requests.on('agent.reloadWeb', productView.reloadWeb)
    requests.handle('agent.openExternal', (_event, url) => {
      if (typeof url !== 'string') return { ok: false }
      if (isWebAddress(url)) void app.shell.shell.openExternal(url)
      return { ok: true, inApp: false }
    })
    requests.on('agent.saved', chatView.saved)
    requests.on('wrenfieldDesktop.reportPath', productView.reportPath)
    requests.on('wrenfieldDesktop.openAde', (event) => {
      if (!productView.isFromProduct(event)) return
      if (!panels.drawerOpen) panels.setDrawer(true)
      send('agent.onOpenAde', {})
    })
    return requests
  }

  async function prepare() {
    startStage = 'views'
    product = createProductView(app, { taskId: id })
    cleanUp.push(product.dispose)
    addView(product)
    chat = createChatView(app)
    addView(chat)
    const requests = answerPages(product, chat)
    agent = createTaskAgent(app, task, {
      record,
      project,
      product,
      requests,
      cleanUp,
      pinned: () => runtime.pinned,
      titled(title) {
        if (title === runtime.title) return
        runtime.title = title
        tasks.broadcastTaskState()
      },
    })
    const chatLoaded = chat.load(() => {
      send('agent.onState', state.get())
      agent?.restorePage()
    })
    startStage = 'login-cookies'
    const login = connectSharedLogin(app, runtime, product.page)
    cleanUp.push(login.dispose)
    await login.seeded
    if (closed) throw new Error('작업을 닫았어요.')
    const pagesLoaded = Promise.all([chatLoaded, product.load()])
    startStage = 'ready'
    // The agent's program takes the processor from the pages, and those are what the user waits for.
    void agent.start(Promise.race([pagesLoaded.then(() => after(DRAWING_MS)), after(LONGEST_LOAD_MS)]))
  }

  const runtime: TaskRuntime = {
    id,
    ready: Promise.resolve(),
    get startStage() {
      return startStage
    },
    activity,
    get closed() {
      return closed
    },
    deleted: false,
    pinned: record?.pinned ?? false,
    title: null,
    get productPage() {
      return product?.page ?? null
    },
    state: () => ({
      id,
      title: runtime.title ?? record?.title ?? '새 작업',
      vendor: state.get().vendor,
      model: currentModel(state.get()).model,
      projectId: project.id,
      projectPath: project.current()?.path ?? null,
      parentTaskId: record?.parentTaskId ?? null,
      subagents: agent?.subagents() ?? [],
      isolated: false,
      worktreePath: null,
      worktreeError: null,
      pinned: runtime.pinned,
      ...activity.get(),
    }),
    busy: () => state.get().turn.running || ['starting', 'running', 'waiting'].includes(activity.get().status),
    setProject(next) {
      const before = project.folder()?.path
      project.moveTo(next)
      runtime.refreshProjects()
      if (project.folder()?.path !== before) agent?.moved()
    },
    refreshProjects: () => state.set({ project: project.view() }),
    place({ web, chat: place, chatVisible }) {
      if (closed || !product || !chat) return
      product.view.setBounds(web)
      product.view.setVisible(true)
      chat.place(place, chatVisible > 0)
    },
    activate() {
      if (closed || !isActive() || startStage !== 'ready') return
      panels.setDrawer(true)
      broadcast('agent.onState', state.get())
      panels.tellPages()
      runtime.seen()
    },
    hide() {
      if (closed) return
      product?.view.setVisible(false)
      chat?.setVisible(false)
    },
    seen() {
      activity.seen()
      if (isVisible() && state.get().turn.unseen) state.set({ turn: { unseen: false } })
    },
    focusChat() {
      if (!closed) chat?.page.focus()
    },
    updateTheme(theme) {
      if (closed) return
      product?.view.setBackgroundColor(themeColors(theme.wrenfieldResolved).background)
      chat?.view.setBackgroundColor(themeColors(theme.controlsResolved).background)
      state.set({ theme })
      send('appearance.onChanged', theme)
      if (product) app.bridge.send(product.page, 'appearance.onChanged', theme)
    },
    reloadWeb() {
      if (!closed) product?.reloadWeb()
    },
    async disconnectShop() {
      if (!closed) await agent?.disconnectShop()
    },
    send,
    save: async () => {
      if (!closed) await chat?.save()
    },
    dispose() {
      if (closed) return
      closed = true
      cleanUp.run()
    },
  }

  activity.starting()
  tasks.runtimes.add(runtime)
  return Object.assign(runtime, { ready: prepare() })
}
