import { join } from 'node:path'
import { createTaskWorktrees } from '../ade/task-worktree.js'
import { childProcesses } from '../base/child-processes.js'
import { createAgentSession } from '../drivers/create-agent-session.js'
import { openMedia } from '../media/open-media.js'
import { openVideo } from '../media/video/open-video.js'
import { createProductLogin } from '../product/login/product-login.js'
import { addAccounts } from '../runtime/features/accounts.js'
import { addAde } from '../runtime/features/ade.js'
import { addBrowser } from '../runtime/features/browser.js'
import { addComputer } from '../runtime/features/computer.js'
import { addDiagnostics } from '../runtime/features/diagnostics.js'
import { addHub } from '../runtime/features/hub.js'
import { addReview } from '../runtime/features/review.js'
import { addScreen } from '../runtime/features/screen.js'
import { addSetup } from '../runtime/features/setup.js'
import { addTaskCards } from '../runtime/features/task-cards.js'
import type { AddFeatures } from '../runtime/features/task-parts.js'
import { addUpdates } from '../runtime/features/updates.js'
import { addVideo } from '../runtime/features/video.js'
import type { Services } from '../runtime/services.js'
import { createMemberShops } from '../runtime/shop/member-shops.js'
import { createSharedLogins } from '../runtime/shop/shared-login.js'
import type { TaskWindow } from '../runtime/task-interfaces.js'
import { createTaskRuntime } from '../runtime/task-runtime.js'
import { makeUiState } from '../runtime/ui-state.js'
import { restrictPermissions } from '../runtime/views/page-permissions.js'
import { removeUnusedFolders } from '../runtime/views/task-partition.js'
import { makeOnboardingState } from '../setup/onboarding-store.js'
import type { Config } from '../shared/config.js'
import { resolveThemes } from '../shared/theme.js'
import { createPageBridge } from '../shell/page-bridge.js'
import type { Shell } from '../shell/shell.js'
import { makeConversationStore } from '../tasks/conversation-store.js'
import { makeProjectRegistry } from '../tasks/projects.js'
import { makeComputerUseState } from '../tools/computer/computer-use-state.js'
import { openAccounts, watchUsage } from './features/accounts.js'
import { connectAccountTray } from './features/accounts-tray.js'
import { openDiagnostics } from './features/diagnostics.js'
import { connectMediaRequests } from './features/media.js'
import { openReviews } from './features/review.js'
import { connectSettings } from './features/settings.js'
import { createSetup, openManagedExecutables } from './features/setup.js'
import { openSkills } from './features/skills.js'
import { createSupportRestore } from './features/support-restore.js'
import { openUpdates } from './features/updates.js'
import { connectVoice } from './features/voice.js'
import { createWorkInboxNotices } from './features/work-inbox-notices.js'
import { buildMenu } from './menu.js'
import { connectQuit } from './quit.js'
import { listOlderConversations } from './tasks/older-conversations.js'
import { createTaskOpener, type TaskOpener } from './tasks/task-opener.js'
import { createTaskRegistry, type TaskRegistry } from './tasks/task-registry.js'
import { connectTaskRequests } from './tasks/task-requests.js'
import { markDevelopmentRun } from './window/development-icon.js'
import { createOpeningFocus } from './window/opening-focus.js'
import { followPages } from './window/pages.js'
import { createPanels, type Panels } from './window/panels.js'
import { connectUsageCard } from './window/usage-card.js'
import { createWindowFrame, type WindowFrame } from './window/window-frame.js'

/** Makes the app-wide objects in their order, opens the window and starts the first task. */
export async function startApp(
  shell: Shell,
  {
    config,
    builtFolder,
    isSignalled,
  }: {
    config: Config
    builtFolder: string
    /** A signal ends the app. */
    isSignalled(): boolean
  },
  {
    createSession = createAgentSession,
    bridge = createPageBridge(shell.ipcMain),
    accountEffects = {},
    computerPlatform = process.platform,
  } = {},
) {
  const icon = markDevelopmentRun(shell.app, join(builtFolder, '..'))
  const userDataDir = shell.app.getPath('userData')
  const uiState = makeUiState(userDataDir)

  // Never forced to light or dark: a choice for one surface must not change what "system" means for the other.
  shell.nativeTheme.themeSource = 'system'
  const getTheme = () => resolveThemes(uiState.themes(), shell.nativeTheme.shouldUseDarkColors)
  bridge.answerQuery('appearance.get', getTheme)

  const pageFile = (page: string) => join(builtFolder, 'renderer', page, 'index.html')
  const preloadFile = (name: string) => join(builtFolder, 'preload', `${name}-preload.js`)
  const pages = followPages({ shell, pageFile })
  restrictPermissions(shell.session.defaultSession, [pageFile('chat'), pageFile('setup')])
  const { urlLedger, mediaServer } = openMedia(shell, userDataDir, config.wrenfieldUrl)
  const frame = createWindowFrame({ shell, bridge, getTheme, pageFile, preloadFile }, { icon })
  const conversations = makeConversationStore(userDataDir)
  const projects = makeProjectRegistry(userDataDir)
  const tasks = createTaskRegistry({ bridge, conversations, projects, uiState }, frame)
  const diagnostics = openDiagnostics({ shell, window: frame.window, config, userDataDir, conversations }, tasks)
  const memberShops = createMemberShops(
    { shell, config, userDataDir },
    (shop) => [skills.begin(shop), notices.begin(shop)],
    { beginMember: (member) => restore.begin(member) },
  )
  const services: Services = {
    shell,
    window: frame.window,
    bridge,
    config,
    userDataDir,
    pageFile,
    preloadFile,
    getTheme,
    uiState,
    conversations,
    projects,
    onboarding: makeOnboardingState(userDataDir),
    productLogin: createProductLogin({ userDataDir, secretStorage: shell.safeStorage }),
    memberShops,
    openLogin: createSharedLogins({ shell, config, uiState }),
    createSession,
    lastRateLimit: { report: null },
    urlLedger,
    recordUrgent: diagnostics.recordUrgent,
  }

  const panels = createPanels(services, frame, tasks)
  const { isDrawerOpen, setDrawer, sendPanelState } = panels
  const taskWindow: TaskWindow = {
    isDrawerOpen,
    setDrawer,
    sendPanelState,
    isFocused: frame.isFocused,
    send: frame.send,
  }

  const runtimes = openManagedExecutables(services, tasks)
  const accounts = openAccounts(services, tasks, { syncProfile: runtimes.syncProfile, ...accountEffects })
  const setup = createSetup(services, tasks, { accounts, runtimes })
  const updates = openUpdates(services, tasks, setup.window)
  const worktrees = createTaskWorktrees({ userDataDir })
  const computerUse = { platform: computerPlatform, ...makeComputerUseState(userDataDir) }
  const video = openVideo(userDataDir)

  const skills = openSkills(services, diagnostics)
  const notices = createWorkInboxNotices(services, (text) => tasks.activeRuntime?.sendToChat('agent.onNotice', text))
  const restore = createSupportRestore(services, tasks.scheduleTaskState)
  const reviews = openReviews(services, tasks, diagnostics)

  const addFeatures: AddFeatures = (parts) => ({
    video: addVideo(services, parts, video),
    browser: addBrowser(services, parts),
    computer: addComputer(services, parts, computerUse, diagnostics),
    diagnostics: addDiagnostics(parts, diagnostics),
    screen: addScreen(services, parts),
    accounts: addAccounts(services, parts, accounts),
    ade: addAde(services, parts, worktrees),
    setup: addSetup(services, parts, setup),
    taskCards: addTaskCards(services, parts),
    hub: addHub(services, parts, skills),
    updates: addUpdates(parts, updates),
    // Last, so that a closing task ends its review before the tools that the reviewer uses.
    review: addReview(services, parts, reviews, accounts),
  })

  const opener = createTaskOpener(services, tasks, worktrees, createOpeningFocus(frame, tasks), (taskList, start) =>
    createTaskRuntime(services, { taskWindow, tasks: taskList, accountsState: accounts.state, addFeatures }, start),
  )

  connectTaskRequests(services, { tasks, opener, worktrees, turnLedger: reviews.turnLedger })
  connectSettings(services, tasks, { windows: [frame, setup.window], computerUse })
  connectMediaRequests(services, mediaServer)
  connectVoice(services, builtFolder)
  connectUsageCard(services, frame, panels)
  connectWindow(frame, panels, tasks)
  connectQuit(shell, { frame, tasks, panels, updates }, childProcesses, { isSignalled })
  shell.Menu.setApplicationMenu(shell.Menu.buildFromTemplate(buildMenu({ tasks, panels, frame, pages })))

  panels.layout()
  // First, since the chat page takes longest.
  const opened = openFirstTask(services, tasks, opener)
  frame.loadPages().catch((error) => {
    if (!frame.window.isDestroyed()) console.warn('[window] 화면을 열지 못했어요:', error.message)
  })
  await opened
  void listOlderConversations(services, tasks)
  if (!tasks.closing) skills.reviews.start()
  removeLeftFolders(services, tasks).catch((error) =>
    console.warn('[tasks] 지운 작업의 폴더를 정리하지 못했어요:', error.message),
  )
  watchUsage(services, accounts)
  connectAccountTray(services, { tasks, accounts, builtFolder })
}

async function removeLeftFolders({ conversations, userDataDir }: Services, tasks: TaskRegistry) {
  const stored = new Set(conversations.ids().map((id) => id.toLowerCase()))
  const isOpen = (id: string) => tasks.present().some((task) => task.id.toLowerCase() === id)
  await removeUnusedFolders(userDataDir, (id) => stored.has(id) || isOpen(id), isOpen)
}

function connectWindow(frame: WindowFrame, panels: Panels, tasks: TaskRegistry) {
  frame.window.on('focus', () => tasks.activeRuntime?.seen())
  // A reloaded page needs every state again.
  for (const page of [frame.pages.titleBar, frame.pages.rail]) {
    page.on('did-finish-load', () => {
      panels.sendPanelState()
      tasks.activeRuntime?.activate()
      tasks.broadcastTaskState()
    })
  }
}

/** The window must never be left empty: when the first task fails, the user sees why and can try another one. */
async function openFirstTask(
  { shell, window }: Pick<Services, 'shell' | 'window'>,
  tasks: TaskRegistry,
  opener: TaskOpener,
) {
  for (;;) {
    const opened = await opener.addTask()
    if (opened.ok || tasks.closing) return
    const { response } = await shell.dialog.showMessageBox(window, {
      type: 'error',
      message: '작업을 준비하지 못했어요',
      detail: opened.error,
      buttons: ['새 작업 열기', '닫기'],
      defaultId: 0,
      cancelId: 1,
    })
    if (response !== 0 || tasks.closing) return
  }
}
