import { existsSync } from 'node:fs'
import { posix, win32 } from 'node:path'

/** The path of a file address or a plain path. Throws for an invalid file address. */
export function pathOf(source: string, platform: NodeJS.Platform = process.platform): string {
  if (!/^file:/i.test(source)) return source
  const path = decodePercent(new URL(source).pathname)
  return platform === 'win32' ? path.replace(/^\/(?=[a-z]:)/i, '') : path
}

/** Whether a path is absolute and on this computer. On Windows two slashes open another one, and send it the login. */
export function isLocalPath(path: string, platform: NodeJS.Platform = process.platform): boolean {
  if (platform !== 'win32') return posix.isAbsolute(path)
  return win32.isAbsolute(path) && !/^[\\/]{2}/.test(path)
}

/** The local file of a source; null when the source is no local path. The file need not exist. */
export function localFile(source: string): string | null {
  const path = pathOf(source)
  if (!isLocalPath(path)) return null
  if (existsSync(path)) return path
  // Markdown percent-encodes blanks and Korean letters of a path, but leaves its percent signs.
  const decoded = decodePercent(path)
  return isLocalPath(decoded) && existsSync(decoded) ? decoded : path
}

/** Decodes each run of escapes by itself, since a name may also have a percent sign of its own. */
export const decodePercent = (text: string): string =>
  text.replace(/(?:%[\da-f]{2})+/gi, (run) => {
    try {
      return decodeURIComponent(run)
    } catch {
      return run
    }
  })
