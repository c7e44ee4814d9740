import { cpSync, renameSync, rmSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'

/** On Windows a virus scanner or an indexer causes these while it holds the file for a moment. */
const HELD = ['EPERM', 'EACCES', 'EBUSY']
const isHeld = ({ code = '' }: NodeJS.ErrnoException) => process.platform === 'win32' && HELD.includes(code)

/** Retries briefly while another program holds the file that `use` needs. */
export function retryWhileHeld<Value>(use: () => Value): Value {
  for (const ms of [10, 20, 40, 80, 150, 300, 600]) {
    try {
      return use()
    } catch (error) {
      if (!isHeld(error as Error)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
    }
  }
  return use()
}

/** Renames a file or folder. Where the system keeps the two places on different drives, it copies. */
export function renameFile(from: string, to: string, rename = renameSync) {
  try {
    return retryWhileHeld(() => rename(from, to))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
  }
  // Without a filter, some versions of Node on Windows fail at folders with Korean names.
  cpSync(from, to, { recursive: true, filter: () => true })
  rmSync(from, { recursive: true })
}

/** For new programs and models: a virus scanner may read them for up to a minute, which must not block the app. */
export async function renameDownload(from: string, to: string, rename = renameSync) {
  for (let seconds = 60; seconds > 0; seconds--) {
    try {
      return rename(from, to)
    } catch (error) {
      if (!isHeld(error as Error)) break
      await pause(1_000)
    }
  }
  renameFile(from, to, rename)
}
