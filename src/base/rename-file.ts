import { renameSync } from 'node:fs'

/** On Windows a virus scanner or an indexer causes these while it holds the file for a moment. */
const HELD = new Set(['EPERM', 'EACCES', 'EBUSY'])
const PAUSES_MS = [10, 20, 40, 80, 150, 300]

/** Renames a file or folder. On Windows it retries briefly while another program holds it. */
export function renameFile(from: string, to: string, { platform = process.platform, rename = renameSync } = {}) {
  for (const pause of platform === 'win32' ? PAUSES_MS : []) {
    try {
      return rename(from, to)
    } catch (error) {
      if (!HELD.has((error as NodeJS.ErrnoException).code ?? '')) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause)
    }
  }
  rename(from, to)
}
