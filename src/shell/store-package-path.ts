import { existsSync } from 'node:fs'
import { win32 } from 'node:path'

/**
 * Windows redirects what a Store package writes below `%APPDATA%` into the package's own folder. Other programs, such as
 * the Explorer, find it only there.
 */
export function storePackagePath(
  path: string,
  { env = process.env, program = process.execPath, exists = existsSync } = {},
) {
  const { APPDATA, LOCALAPPDATA } = env
  // …\WindowsApps\Name_1.0.0.0_x64__publisher\app\Wrenfield.exe
  const [, name, publisher] = /\\WindowsApps\\([^\\_]+)_[^\\]*_([^\\_]+)\\/i.exec(program) ?? []
  if (!APPDATA || !LOCALAPPDATA || !name) return path
  const below = win32.relative(APPDATA, path)
  if (below.startsWith('..') || win32.isAbsolute(below)) return path
  const real = win32.join(LOCALAPPDATA, 'Packages', `${name}_${publisher}`, 'LocalCache', 'Roaming', below)
  return exists(real) ? real : path
}
