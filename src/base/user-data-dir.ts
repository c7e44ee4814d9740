import { homedir } from 'node:os'
import { join } from 'node:path'

/** The folder in which an app of this computer keeps its user's data. */
export function defaultUserDataDir(env: NodeJS.ProcessEnv) {
  const folder = {
    darwin: join(homedir(), 'Library', 'Application Support'),
    win32: env.APPDATA ?? join(homedir(), 'AppData', 'Roaming'),
  }[process.platform as string]
  return join(folder ?? env.XDG_CONFIG_HOME ?? join(homedir(), '.config'), 'wrenfield-desktop')
}
