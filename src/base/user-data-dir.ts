import { homedir } from 'node:os'
import { join, win32 } from 'node:path'

/**
 * The folder of a Store package in which Windows keeps what the package writes below `%APPDATA%`. Used by its own name,
 * files can be renamed in it on every drive, and other programs find them. Null for an app outside of the Store.
 */
function storePackageData({ LOCALAPPDATA }: NodeJS.ProcessEnv, program: string) {
  // …\WindowsApps\Name_1.0.0.0_x64__publisher\app\Wrenfield.exe
  const [, name, publisher] = /\\WindowsApps\\([^\\_]+)_[^\\]*_([^\\_]+)\\/i.exec(program) ?? []
  if (!LOCALAPPDATA || !name) return null
  return win32.join(LOCALAPPDATA, 'Packages', `${name}_${publisher}`, 'LocalCache', 'Roaming')
}

/** The folder in which an app of this computer keeps its user's data. */
export function defaultUserDataDir(
  env: NodeJS.ProcessEnv,
  { platform = process.platform, program = process.execPath }: { platform?: NodeJS.Platform; program?: string } = {},
) {
  const name = 'wrenfield-desktop'
  if (platform === 'win32') {
    return win32.join(storePackageData(env, program) ?? env.APPDATA ?? join(homedir(), 'AppData', 'Roaming'), name)
  }
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support', name)
  return join(env.XDG_CONFIG_HOME ?? join(homedir(), '.config'), name)
}
