import {
  closeSync,
  fstatSync,
  fsyncSync,
  mkdirSync,
  openSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'
import { renameFile } from './rename-file.js'

/** Identifies one state of a file. */
export const identityOf = ({ ino, size, mtimeMs, ctimeMs }: Stats) => `${ino} ${size} ${mtimeMs} ${ctimeMs}`

/** Null when the file doesn't exist. */
export function fileIdentity(path: string): string | null {
  const found = statSync(path, { throwIfNoEntry: false })
  return found ? identityOf(found) : null
}

export type FileData = string | Uint8Array | Uint8Array[]

export interface FileChange<Value> {
  data: FileData
  /** Returned to the caller once the data is in the file. */
  value: Value
  /** Called right before the old file is replaced, to save what is still needed of it. */
  beforeReplacing?: () => void
}

export interface WriteOptions {
  temporary?: string
  /** False: a power cut may leave an empty file. Only for files that are rewritten at every start. */
  flush?: boolean
}

/**
 * Writing takes milliseconds, and more than a second while another program holds the old file. A temporary file that
 * exists this long was left by a program that was killed.
 */
const ABANDONED_MS = 2_000

/**
 * Changes a file that a second running copy of the app may change too. `next` reads the file and returns its new data,
 * or null to leave it unchanged. The temporary file is the lock: its creator may read and replace the file. Renaming it
 * into place publishes the whole data and releases the lock.
 */
export function changeFile<Value>(
  path: string,
  next: () => FileChange<Value> | null,
  { temporary = `${path}.tmp`, flush = true }: WriteOptions = {},
): Value | null {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  for (;;) {
    const file = claim(temporary)
    const { ino } = fstatSync(file)
    let isOpen = true
    /** False after a pause so long (a sleeping computer) that another copy took over. */
    let isOurs = true
    const close = () => {
      if (!isOpen) return
      // Once the file is closed, the other copy's may get the same number.
      isOurs = statSync(temporary, { throwIfNoEntry: false })?.ino === ino
      closeSync(file)
      isOpen = false
    }
    try {
      const change = next()
      if (!change) return null
      for (const piece of [change.data].flat()) writeFileSync(file, piece)
      if (flush) fsyncSync(file)
      close()
      if (!isOurs) continue
      change.beforeReplacing?.()
      renameFile(temporary, path)
      isOurs = false
      return change.value
    } finally {
      close()
      if (isOurs) rmSync(temporary, { force: true })
    }
  }
}

function claim(temporary: string): number {
  let seen: string | null = null
  for (let since = Date.now(); ; ) {
    try {
      return openSync(temporary, 'wx', 0o600)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
    const now = Date.now()
    const found = statSync(temporary, { throwIfNoEntry: false })
    const current = found ? `${found.ino} ${found.birthtimeMs}` : null
    // Another copy may write several times in a row.
    if (current !== seen) since = now
    seen = current
    if (found && (now - found.mtimeMs > ABANDONED_MS || now - since > ABANDONED_MS)) {
      rmSync(temporary, { force: true })
    } else {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1)
    }
  }
}
