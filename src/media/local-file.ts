import { existsSync } from 'node:fs'
import { posix, win32 } from 'node:path'

/** The path that a file address or a plain path names. Fails for a file address that can't be read. */
export function pathOf(source: string, platform: NodeJS.Platform = process.platform): string {
  if (!/^file:/i.test(source)) return source
  const path = decodeURIComponent(new URL(source).pathname)
  return platform === 'win32' ? path.replace(/^\/(?=[a-z]:)/i, '') : path
}

/** Whether a path says all of its place on this computer. On Windows two slashes lead to another one, with the login. */
export function isLocalPath(path: string, platform: NodeJS.Platform = process.platform): boolean {
  if (platform !== 'win32') return posix.isAbsolute(path)
  return win32.isAbsolute(path) && !/^[\\/]{2}/.test(path)
}

/** The local file of a source; null when there is no such place. It need not exist. */
export function localFile(source: string): string | null {
  const path = pathOf(source)
  if (!isLocalPath(path)) return null
  if (existsSync(path)) return path
  // Markdown writes blanks and Korean letters of a path in percent signs.
  const decoded = decodePercent(path)
  return isLocalPath(decoded) && existsSync(decoded) ? decoded : path
}

export function decodePercent(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
