import { cpSync, renameSync, rmSync } from 'node:fs'

/** On Windows a virus scanner or an indexer causes these while it holds the file for a moment. */
const HELD = new Set(['EPERM', 'EACCES', 'EBUSY'])
const PAUSES_MS = [10, 20, 40, 80, 150, 300]

/**
 * Renames a file or folder. On Windows it retries briefly while another program holds it. Where the system keeps the two
 * places on different drives, it copies.
 */
export function renameFile(from: string, to: string, { platform = process.platform, rename = renameSync } = {}) {
  const pauses = platform === 'win32' ? [...PAUSES_MS] : []
  for (;;) {
    try {
      return rename(from, to)
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (code === 'EXDEV') break
      const pause = HELD.has(code) && pauses.shift()
      if (!pause) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause)
    }
  }
  // Without a filter, some versions of Node on Windows fail at folders with Korean names.
  cpSync(from, to, { recursive: true, filter: () => true })
  rmSync(from, { recursive: true })
}
