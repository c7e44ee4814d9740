/*
 * Builds one task and returns the handle through which the rest of the app drives it. The handle
 * is made first; `prepare` then registers it, makes the web view, the chat view, the login and the
 * agent, and fills the variables that the handle's methods read, which is why those allow for
 * null. A change of `state` flows to the activity, the pages and the task list. Once `dispose` has
 * set `closed`, `sendToChat` and `broadcast` send nothing more, and `prepare` stops at its check
 * after the login.
 */
import { searchPathComplete } from '../sessions/search-path.js'
import type { AccountsState } from '../shared/accounts.js'
import type { AppState } from '../shared/app-state.js'
import type { SendEvent } from '../shared/bridge/tables.js'
import { messageOf } from '../shared/message-of.js'
import { themeColors } from '../shared/theme.js'
import { isWebAddress } from '../shared/web-rules.js'
import type { ShellView } from '../shell/shell.js'
import type { TaskIpcScope } from '../tasks/request-router.js'
import { createTaskActivity } from '../tasks/task-activity.js'
import { createCleanUp } from './clean-up.js'
import { createAppState } from './create-app-state.js'
import type { AddFeatures } from './features/task-parts.js'
import { createTaskProject } from './project/task-project.js'
import type { Services } from './services.js'
import type { SharedLogin } from './shop/shared-login.js'
import { createTaskAgent, type TaskAgent } from './task-agent.js'
import type { TaskContext } from './task-context.js'
import type { TaskList, TaskRuntime, TaskStart, TaskWindow } from './task-interfaces.js'
import { chooseVendor, createAgentFollower, currentModel, initialTaskState, settingsOf } from './task-state.js'
import { type ChatView, createChatView } from './views/chat-view.js'
import { createWebAppView, type WebAppView } from './views/web-app-view.js'

interface TaskRuntimeDependencies {
  taskWindow: TaskWindow
  tasks: TaskList
  accountsState(): AccountsState
  addFeatures: AddFeatures
}

/** The agent starts after this time even if the web app is still loading. */
const LONGEST_LOAD_MS = 2_000
/** The time that a loaded page needs to draw. */
const DRAWING_MS = 300
/**
 * The timer is unref'd, so a pending wait doesn't keep the process alive.
 */
const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms).unref())

/** Runs one task: its view of the web app, its chat page, and the agent behind them. */
export function createTaskRuntime(
  services: Services,
  { taskWindow, tasks, accountsState, addFeatures }: TaskRuntimeDependencies,
  { id, projectId, record, worktree }: TaskStart,
): TaskRuntime {
  // The steps of the preparation add their own undoing here, so a task that is closed halfway
  // undoes only what was made.
  const cleanUp = createCleanUp()
  const project = createTaskProject(services.projects, projectId, worktree)
  let startStage = 'init'
  let chatReady = Promise.resolve()
  /** Whether the message box holds unsent text; null before the chat page has said so. */
  let hasDraft: boolean | null = null
  let closed = false
  let webApp: WebAppView | null = null
  let chat: ChatView | null = null
  let agent: TaskAgent | null = null
  let login: SharedLogin | null = null

  // `runtime` is declared further down, and a call before that would throw. For this reason
  // `activity.starting()` comes last, as the activity holds `isVisible`.
  const isActive = () => tasks.isActive(runtime)
  const isVisible = () => isActive() && taskWindow.isDrawerOpen() && taskWindow.isFocused()
  const activity = createTaskActivity({
    isVisible,
    onChange: tasks.scheduleTaskState,
    openedAt: record?.updatedAt,
  })
  const followAgent = createAgentFollower(activity)
  let endTurnNotice: (value?: unknown) => void = () => {}

  const sendToChat: SendEvent = (name, ...payload) => {
    if (!closed) chat?.send(name, ...payload)
  }
  /** Also sends to the title bar and the rail while the task is active, and to the setup window while it owns that. */
  const broadcast: SendEvent = (name, ...payload) => {
    if (closed) return
    sendToChat(name, ...payload)
    if (isActive()) taskWindow.send(name, ...payload)
    agent?.features.setup.broadcast(name, ...payload)
  }

  const initialState = initialTaskState(
    services,
    { id, memberId: record?.memberId ?? null, vendor: chooseVendor(services, record), project: project.view() },
    accountsState(),
  )
  const state = createAppState<AppState>(initialState, (next) => {
    followAgent(next)
    broadcast('agent.onState', next)
    tasks.scheduleTaskState()
    // Runs at each change without a running turn; resolving the same promise again has no effect.
    if (!next.turn.running) endTurnNotice()
  })

  const task: TaskContext = {
    id,
    state,
    activity,
    get closed() {
      return closed
    },
    isVisible,
    features() {
      if (!agent) throw new Error('the features of a task were asked for while it was being made')
      return agent.features
    },
    sendToChat,
    notice(text, end) {
      sendToChat('agent.onNotice', text)
      const over = () => sendToChat('agent.onNoticeEnd', text)
      end?.then(over, over)
    },
    // Only the newest notice holds the resolver, so an earlier one of the same turn gets no end of
    // its own.
    turnNotice(text) {
      const end = new Promise((resolve) => {
        endTurnNotice = resolve
      })
      task.notice(text, end)
    },
  }

  function ownView(view: ShellView) {
    const { window } = services
    const page = view.webContents
    view.setVisible(false)
    window.contentView.addChildView(view)
    const disown = tasks.ownPage(page, runtime)
    // When the app ends, the window or the page may be destroyed already, and calls on them would
    // throw, so each is asked first.
    cleanUp.push(() => {
      disown()
      if (!window.isDestroyed()) window.contentView.removeChildView(view)
      if (!page.isDestroyed()) page.close()
    })
  }

  /** True when the link opens in a tab of the work browser instead of the system's browser. */
  function openLink(url: string) {
    if (agent?.features.browser.openAgentConsole(url)) return true
    if (isWebAddress(url)) void services.shell.shell.openExternal(url)
    return false
  }

  /** A task that was stored for its unsent text alone, which has been deleted since. */
  function isLeftEmpty() {
    const stored = services.conversations.head(id)
    const isWanted = stored?.pinned || stored?.customTitle || stored?.isolated || stored?.parentTaskId
    return stored?.count === 0 && !isWanted && !tasks.hasChildTasks(id)
  }

  /** Stores a task without a message, so that the next start of the app lists it with its unsent text. */
  function keepUnsent() {
    // Null means that the chat page hasn't reported yet. Taking that for an empty box could remove
    // a stored task whose unsent text is still there.
    if (hasDraft === null || runtime.deleted) return
    try {
      if (!hasDraft) {
        if (isLeftEmpty()) services.conversations.remove(id)
        return
      }
      const memberId = state.get().memberId ?? undefined
      services.conversations.ensureRecord({ id, ...project.listing(), pinned: runtime.pinned, memberId })
    } catch (error) {
      // Only logged: `dispose` calls this first, and an error thrown here would keep it from
      // closing the task.
      console.warn('[conversations] 보내지 않은 글의 작업을 저장하지 못했어요:', messageOf(error))
    }
  }

  // Connects the pages' requests with the views. It needs both views, and comes before `prepare`
  // loads either page, so that an early request finds its handler.
  function handleViewRequests(requests: TaskIpcScope, webAppView: WebAppView, chatView: ChatView) {
    requests.handle('agent.getState', () => state.get())
    requests.on('agent.reloadWeb', webAppView.reloadWeb)
    requests.handle('agent.openExternal', (_event, url) => {
      if (typeof url !== 'string' || !isWebAddress(url)) {
        task.notice('이 링크는 앱에서 열 수 없어요.')
        return { ok: false }
      }
      return { ok: true, inApp: openLink(url) }
    })
    requests.on('agent.saved', chatView.saved)
    requests.on('agent.draftChanged', (_event, next) => {
      hasDraft = next === true
      // At once: the app may end without a last chance to store anything.
      if (hasDraft && !services.conversations.head(id)) keepUnsent()
    })
    requests.on('wrenfieldDesktop.reportPath', webAppView.reportPath)
    requests.on('wrenfieldDesktop.openAde', (event) => {
      // Only the product's own pages may open the panel and take the keyboard focus.
      if (!webAppView.isFromProduct(event)) return
      if (!taskWindow.isDrawerOpen()) taskWindow.setDrawer(true)
      chatView.page.focus()
      sendToChat('agent.onOpenAde', {})
    })
  }

  // Runs without a pause up to `login.seeded`, so the views and the agent exist when
  // `createTaskRuntime` returns. A step that throws rejects `ready` and leaves what was made to
  // `dispose`; `features` stays null if the agent wasn't reached.
  async function prepare() {
    const requests = tasks.register(runtime)
    cleanUp.push(requests.dispose)
    startStage = 'views'
    webApp = createWebAppView(services, {
      taskId: id,
      openExternal: openLink,
      isAgentActing: () => agent?.features.screen.isActing() ?? false,
      onPersonUse: (isWriting) => agent?.features.browser.noteUse(isWriting),
      notice: (text) => sendToChat('agent.onNotice', text),
    })
    cleanUp.push(webApp.dispose)
    ownView(webApp.view)
    chat = createChatView(services)
    ownView(chat.view)
    handleViewRequests(requests, webApp, chat)
    login = services.openLogin(
      {
        cookies: webApp.page.session.cookies,
        isOnScreen: isActive,
        load: webApp.load,
        stop: () => webApp?.page.stop(),
        memberLeft: () => agent?.memberLeft(),
      },
      record?.parentTaskId,
    )
    cleanUp.push(login.dispose)
    const frame = { task, runtime, record, taskWindow, tasks, requests, cleanUp, project, webApp, login, chat, ownView }
    agent = createTaskAgent(services, frame, addFeatures)
    chatReady = chat.load(() => {
      sendToChat('agent.onState', state.get())
      agent?.restorePage()
    })
    startStage = 'login-cookies'
    // The web app is loaded only after this, so that it starts with the login cookies. The chat
    // page is already loading.
    await login.seeded
    // `dispose` may have run during the wait. Going on would load a closed page and start an agent
    // for a closed task.
    if (closed) throw new Error('작업을 닫았어요.')
    const pagesLoaded = Promise.all([chatReady, webApp.load()])
    // The pages have begun to load, not finished: `ready` doesn't wait for them. From here on
    // `activate` does more than open the panel.
    startStage = 'ready'
    // The agent's process competes for the CPU with the pages, which the user is waiting for.
    const drawn = Promise.race([pagesLoaded.then(() => after(DRAWING_MS)), after(LONGEST_LOAD_MS)])
    // Pages loaded after 1,200 ms end the wait at 1,500 ms; with 1,900 ms the limit ends it at
    // 2,000, not 2,200. A slower search path prolongs it. The start isn't awaited, so `ready`
    // doesn't depend on the agent.
    void agent.start(Promise.all([drawn, searchPathComplete()]))
  }

  const runtime: TaskRuntime = {
    id,
    ready: Promise.resolve(),
    // A getter, since `prepare` replaces the variable after this object is made; a plain property
    // would keep the first promise.
    get chatReady() {
      return chatReady
    },
    get startStage() {
      return startStage
    },
    activity,
    get closed() {
      return closed
    },
    get features() {
      return agent?.features ?? null
    },
    deleted: false,
    pinned: record?.pinned ?? false,
    title: null,
    get webAppPage() {
      return webApp && !webApp.page.isDestroyed() ? webApp.page : null
    },
    get chatPage() {
      return chat && !chat.page.isDestroyed() ? chat.page : null
    },
    webPages: () => (closed ? [] : (agent?.features.browser.pages() ?? [])),
    pagesInUse: () =>
      [runtime.webAppPage, ...(agent?.features.browser.pagesInUse() ?? [])].filter((page) => page !== null),
    state: () => ({
      id,
      title: runtime.title ?? record?.title ?? null,
      vendor: state.get().vendor,
      model: currentModel(state.get()).model,
      ...project.listing(),
      parentTaskId: record?.parentTaskId ?? null,
      tenantName: agent?.shopName(),
      subagents: agent?.subagents() ?? [],
      ...project.isolation(),
      pinned: runtime.pinned,
      ...activity.get(),
    }),
    busy: () => state.get().turn.running || ['starting', 'running', 'waiting'].includes(activity.get().status),
    get projectId() {
      return project.id
    },
    // A closed task still takes the new place, because `state()` reports it; only the update for
    // its pages is skipped.
    listUnder(next) {
      project.listUnder(next)
      if (!closed) runtime.refreshProjects()
    },
    leaveRemovedProject() {
      if (!closed) agent?.leaveRemovedProject()
    },
    refreshProjects: () => state.set({ project: project.view() }),
    layout({ web, chat: place, chatVisible }) {
      if (closed || !agent || !chat) return
      agent.features.browser.layout(web)
      chat.place(place, chatVisible > 0)
    },
    activate() {
      // The task list has to count this task as the active one before the call; otherwise nothing
      // happens.
      if (closed || !isActive()) return
      agent?.shown()
      // Also before the task is ready: a click into the chat's place means that the user wants to write.
      taskWindow.setDrawer(true)
      if (startStage !== 'ready') return
      // The title bar and the rail got nothing from this task while it was hidden, so they need
      // its whole state now.
      broadcast('agent.onState', state.get())
      taskWindow.sendPanelState()
      login?.shown()
      agent?.features.browser.activate()
      runtime.seen()
    },
    hide() {
      if (closed) return
      agent?.features.browser.hide()
      chat?.setChatVisible(false)
      agent?.hidden()
    },
    seen() {
      activity.seen()
      // Set only when needed, as each change is sent to the pages and schedules a new task list.
      if (isVisible() && state.get().turn.unseen) state.set({ turn: { unseen: false } })
    },
    focusChat() {
      if (!closed && chat && !chat.page.isDestroyed()) chat.page.focus()
    },
    updateTheme(theme) {
      if (closed) return
      webApp?.view.setBackgroundColor(themeColors(theme.wrenfieldResolved).background)
      chat?.view.setBackgroundColor(themeColors(theme.controlsResolved).background)
      state.set({ theme })
      agent?.features.browser.updateTheme(theme)
      sendToChat('appearance.onChanged', theme)
      if (webApp) services.bridge.send(webApp.page, 'appearance.onChanged', theme)
    },
    refreshSettings: () => state.set(settingsOf(services)),
    reloadWeb() {
      if (!closed) webApp?.reloadWeb()
    },
    openWebAppPage(url) {
      if (!runtime.webAppPage) return
      // The web app comes to the front first, so that the page doesn't open behind a tab of the
      // work browser.
      agent?.features.browser.showWebApp()
      webApp?.openFromInbox(url)
    },
    async disconnectWrenfield() {
      if (!closed) await agent?.disconnectWrenfield()
    },
    reconnectWrenfield() {
      if (!closed) agent?.reconnectWrenfield()
    },
    sendToChat,
    save: async () => {
      if (closed) return
      await Promise.all([chat?.save(), login?.save()])
      // The page may just have saved the first message.
      keepUnsent()
    },
    dispose() {
      if (closed) return
      keepUnsent()
      // Set before the clean-up, so that whatever this sets off sends nothing to pages that are
      // being closed.
      closed = true
      cleanUp.run()
    },
  }

  activity.starting()
  // Assigned to the same object, not to a copy: the task list and the agent already hold it, and a
  // copy would turn the getters into fixed values.
  return Object.assign(runtime, { ready: prepare() })
}
