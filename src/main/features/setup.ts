/*
 * Sets up the parts of setup that exist once per app: the managed executables, the agent logins
 * and the setup window. `openManagedExecutables` comes first, because `createSetup` takes its
 * result. Both reach the tasks through the registry at the time of use, so tasks opened later are
 * included.
 */
import type { Accounts } from '../../accounts/accounts.js'
import type { Services } from '../../runtime/services.js'
import { createAgentLogins } from '../../setup/agent-logins.js'
import { createManagedExecutables, type ManagedExecutables } from '../../setup/managed-executables.js'
import type { TaskRegistry } from '../tasks/task-registry.js'
import { repeatWhileOpen } from '../window/window-frame.js'
import { createSetupWindow } from './setup-window.js'

const FIRST_CHECK_MS = 30_000
const CHECK_EVERY_MS = 24 * 60 * 60_000

/** Creates the app's managed executables, and checks daily for newer ones while the main window is open. */
export function openManagedExecutables(
  { window, userDataDir }: Pick<Services, 'window' | 'userDataDir'>,
  tasks: TaskRegistry,
) {
  // Passes over tasks that are closed or have no features.
  const setups = () => tasks.present().flatMap(({ closed, features }) => (features && !closed ? [features.setup] : []))
  const runtimes = createManagedExecutables({
    userDataDir,
    // A task without a version in use adds nothing, so the list has no empty entries.
    versionsInUse: (vendor) => setups().flatMap((setup) => setup.versionInUse(vendor) ?? []),
    // A new version is applied to the task on screen alone.
    onInstalled: (vendor, version) => tasks.activeRuntime?.features?.setup.applyAgentRuntime(vendor, version),
  })
  repeatWhileOpen(window, runtimes.checkAgentRuntimes, { firstMs: FIRST_CHECK_MS, everyMs: CHECK_EVERY_MS })
  return runtimes
}

/** Creates what setup needs once per app, and handles the requests that belong to no task. */
export function createSetup(
  services: Services,
  tasks: TaskRegistry,
  { accounts, runtimes }: { accounts: Accounts; runtimes: ManagedExecutables },
) {
  const { shell, bridge } = services
  const logins = createAgentLogins(accounts)
  const window = createSetupWindow(services, tasks, {
    onOpen: () => void accounts.usage.refreshAllUsage(),
    onClosed() {
      logins.cancel()
      for (const { features } of tasks.present()) features?.setup.windowClosed()
    },
  })
  // If the setup window is open, closing it runs `onClosed` as well, so `logins.cancel` must bear
  // being called twice.
  services.window.on('closed', () => {
    logins.cancel()
    window.close()
  })

  bridge.handle('setup.close', () => {
    window.close()
    return { ok: true }
  })
  bridge.handle('setup.openUserData', () => shell.shell.openPath(services.userDataDir))

  return { window, accounts, logins, runtimes }
}
