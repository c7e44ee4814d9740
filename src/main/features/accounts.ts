import { type AccountEffects, createAccounts } from '../../accounts/accounts.js'
import type { Services } from '../../runtime/services.js'
import { resolveVendorBinary } from '../../sessions/executables/vendor-binary.js'
import { checkLoginStatus } from '../../setup/login-status.js'
import type { TaskRegistry } from '../tasks/task-registry.js'
import { repeatWhileOpen } from '../window/window-frame.js'

/** The first refresh starts other agents' programs, which would delay the window's first paint. */
const FIRST_USAGE_MS = 2_000
const USAGE_EVERY_MS = 5 * 60_000

const readOpencodeProviders: AccountEffects['readOpencodeProviders'] = async ({ env, binPath }) => {
  const binary = resolveVendorBinary('opencode', { checkEnv: env, binPath })
  return binary.ok ? ((await checkLoginStatus('opencode', { binary, env })).providers ?? null) : null
}

/** Creates the app's agent accounts, which notify every open task of changes. */
export function openAccounts(
  { shell, userDataDir }: Pick<Services, 'shell' | 'userDataDir'>,
  tasks: TaskRegistry,
  effects?: AccountEffects,
) {
  return createAccounts(
    {
      userDataDir,
      appVersion: shell.app.getVersion(),
      secretStorage: shell.safeStorage,
      tasks: () => tasks.present().flatMap(({ closed, features }) => (features && !closed ? [features.accounts] : [])),
    },
    { readOpencodeProviders, ...effects },
  )
}

/** Keeps the usage fresh for as long as the main window is open. */
export function watchUsage({ window }: Pick<Services, 'window'>, { usage }: ReturnType<typeof openAccounts>) {
  if (window.isDestroyed()) return
  repeatWhileOpen(window, usage.refreshAllUsage, { firstMs: FIRST_USAGE_MS, everyMs: USAGE_EVERY_MS })
}
