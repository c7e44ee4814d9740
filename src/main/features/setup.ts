import type { Accounts } from '../../accounts/accounts.js'
import type { AppSetup } from '../../runtime/features/setup.js'
import type { Services } from '../../runtime/services.js'
import { createLogins } from '../../setup/logins.js'
import { createManagedRuntimes, type ManagedRuntimes } from '../../setup/managed-runtimes.js'
import { messageOf } from '../../shared/message-of.js'
import { refuse } from '../../shared/result.js'
import type { TaskRegistry } from '../tasks/task-registry.js'
import type { WindowFrame } from '../window/window-frame.js'
import { createSetupWindow } from './setup-window.js'

const FIRST_CHECK_MS = 30_000
const CHECK_EVERY_MS = 24 * 60 * 60_000

/** Makes the app's downloaded agent executables, and looks for newer ones daily while the main window is open. */
export function openManagedRuntimes(
  { window, userDataDir }: Pick<Services, 'window' | 'userDataDir'>,
  tasks: TaskRegistry,
) {
  const setups = () => tasks.present().flatMap(({ closed, features }) => (features && !closed ? [features.setup] : []))
  const runtimes = createManagedRuntimes({
    userDataDir,
    versionsInUse: (vendor) => setups().flatMap((setup) => setup.versionInUse(vendor) ?? []),
    onInstalled: (vendor, version) => tasks.activeRuntime?.features?.setup.applyAgentRuntime(vendor, version),
  })
  const first = setTimeout(runtimes.checkAgentRuntimes, FIRST_CHECK_MS).unref()
  const daily = setInterval(runtimes.checkAgentRuntimes, CHECK_EVERY_MS).unref()
  window.on('closed', () => {
    clearTimeout(first)
    clearInterval(daily)
  })
  return runtimes
}

/** Makes what setup needs once per app, and handles the requests that belong to no task. */
export function createSetup(
  services: Services,
  { frame, tasks }: { frame: WindowFrame; tasks: TaskRegistry },
  { accounts, runtimes }: { accounts: Accounts; runtimes: ManagedRuntimes },
): AppSetup {
  const { shell, bridge, uiState } = services
  const logins = createLogins(accounts)
  const window = createSetupWindow(services, tasks, {
    onOpen: () => void accounts.usage.refreshAllUsage(),
    onClosed: logins.cancel,
  })
  services.window.on('closed', () => {
    logins.cancel()
    window.close()
  })

  function applyTheme() {
    const theme = services.getTheme()
    frame.updateTheme(theme)
    window.updateTheme(theme)
    for (const runtime of tasks.present()) runtime.updateTheme(theme)
  }
  shell.nativeTheme.on('updated', applyTheme)

  bridge.handle('setup.setTheme', (_event, target, value) => {
    try {
      uiState.setTheme(target, value)
      applyTheme()
      return { ok: true }
    } catch (error) {
      console.warn('[theme] 저장 실패:', messageOf(error))
      return refuse('화면 테마를 저장하지 못했어요. 다시 선택해 주세요.')
    }
  })
  bridge.handle('setup.close', () => {
    window.close()
    return { ok: true }
  })
  bridge.handle('setup.openUserData', () => shell.shell.openPath(services.userDataDir))

  return { window, accounts, logins, runtimes }
}
