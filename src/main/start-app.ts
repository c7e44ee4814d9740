import { join } from 'node:path'
import { childProcesses } from '../base/child-processes.js'
import { createErrorReporter, type FailureRecord } from '../base/failures.js'
import { createAgentSession } from '../drivers/create-agent-session.js'
import { openMedia } from '../media/open-media.js'
import { createProductLogin } from '../product/product-login.js'
import type { AppContext } from '../runtime/app-context.js'
import { connectMediaRequests } from '../runtime/media-requests.js'
import { createTaskOpener } from '../runtime/task-opener.js'
import { createTaskRegistry } from '../runtime/task-registry.js'
import { connectTaskRequests } from '../runtime/task-requests.js'
import { makeOnboardingState } from '../setup/onboarding-store.js'
import { resolveThemes } from '../shared/theme.js'
import { createPageBridge } from '../shell/page-bridge.js'
import type { Shell } from '../shell/shell.js'
import { makeConversationStore } from '../tasks/conversation-store.js'
import { makeProjectRegistry } from '../tasks/projects.js'
import type { Config } from './config.js'
import { buildMenu } from './menu.js'
import { connectQuit } from './quit.js'
import { scheduleSupportRestore } from './support-restore.js'
import { makeUiState } from './ui-state.js'
import { createPanels } from './window/panels.js'
import { connectUsageCard } from './window/usage-card.js'
import { createWindowFrame } from './window/window-frame.js'

/** Makes the app-wide objects in their order, opens the window and starts the first task. */
export async function startApp(
  shell: Shell,
  { config, builtFolder }: { config: Config; builtFolder: string },
  { createSession = createAgentSession } = {},
) {
  if (!shell.app.isPackaged) shell.app.dock?.setBadge('DEV')
  const userDataDir = shell.app.getPath('userData')
  const uiState = makeUiState(userDataDir)

  // Never forced to light or dark: a choice for one surface must not change what "system" means for the other.
  shell.nativeTheme.themeSource = 'system'
  const getTheme = () => resolveThemes(uiState.themes(), shell.nativeTheme.shouldUseDarkColors)
  const bridge = createPageBridge(shell.ipcMain)
  bridge.answerQuery('appearance.get', getTheme)

  const recordUrgent = (type: string, data: FailureRecord) => console.warn(`[${type}]`, JSON.stringify(data))
  const app = {
    shell,
    userDataDir,
    pageFile: (page) => join(builtFolder, 'renderer', page, 'index.html'),
    preloadFile: (name) => join(builtFolder, 'preload', `${name}-preload.js`),
    config,
    uiState,
    getTheme,
    bridge,
    conversations: makeConversationStore(userDataDir),
    projects: makeProjectRegistry(userDataDir),
    onboarding: makeOnboardingState(userDataDir),
    productLogin: createProductLogin({ userDataDir, secretStorage: shell.safeStorage }),
    createSession,
    claudeLimit: { report: null },
    ...openMedia(shell, userDataDir, config.wrenfieldUrl),
    recordUrgent,
    closing: false,
  } as AppContext
  app.frame = createWindowFrame(app)
  app.tasks = createTaskRegistry(app)
  reportFailures(app)
  scheduleSupportRestore(app)
  app.panels = createPanels(app)
  connectUsageCard(app)
  app.opener = createTaskOpener(app)
  connectTaskRequests(app)
  connectMediaRequests(app)
  connectWindow(app)
  connectQuit(app, childProcesses)
  shell.Menu.setApplicationMenu(shell.Menu.buildFromTemplate(buildMenu(app)))

  app.panels.layout()
  // First, since the chat page takes longest.
  const opened = openFirstTask(app)
  app.frame.loadPages().catch((error) => {
    if (!app.frame.window.isDestroyed()) console.warn('[window] 화면을 열지 못했어요:', error.message)
  })
  await opened
}

/** Writes down what nobody handled. */
function reportFailures({ shell, recordUrgent }: AppContext) {
  const reportMainError = createErrorReporter(recordUrgent)
  process.on('unhandledRejection', (reason) => {
    console.warn('[main] 처리 안 된 오류:', reason)
    reportMainError('unhandledRejection', reason)
  })
  process.on('uncaughtExceptionMonitor', (error) => reportMainError('uncaughtException', error))
  shell.app.on('child-process-gone', (_event, { type, reason, exitCode, name }) =>
    recordUrgent('process.gone', { type, reason, exitCode, name: name ?? null }),
  )
}

function connectWindow({ shell, frame, panels, tasks, getTheme }: AppContext) {
  frame.window.on('focus', () => tasks.activeRuntime?.seen())
  shell.nativeTheme.on('updated', () => {
    const theme = getTheme()
    frame.updateTheme(theme)
    for (const runtime of tasks.present()) runtime.updateTheme(theme)
  })
  // A page that was loaded anew gets every state again.
  for (const page of [frame.pages.titleBar, frame.pages.rail]) {
    page.on('did-finish-load', () => {
      panels.tellPages()
      tasks.activeRuntime?.activate()
      tasks.broadcastTaskState()
    })
  }
}

/** The window must never be left empty: when the first task fails, the user sees why and can try another one. */
async function openFirstTask(app: AppContext) {
  for (;;) {
    const opened = await app.opener.addTask()
    if (opened.ok || app.closing) return
    const { response } = await app.shell.dialog.showMessageBox(app.frame.window, {
      type: 'error',
      message: '작업을 준비하지 못했어요',
      detail: opened.error,
      buttons: ['새 작업 열기', '닫기'],
      defaultId: 0,
      cancelId: 1,
    })
    if (response !== 0 || app.closing) return
  }
}
