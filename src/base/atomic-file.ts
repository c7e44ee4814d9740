import {
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'
import { messageOf } from '../shared/message-of.js'
import { renameFile } from './rename-file.js'

export type JsonFile =
  | { state: 'read'; value: unknown }
  | { state: 'missing' }
  /** The file exists but can't be used. Keep a copy before it is replaced. */
  | { state: 'damaged'; error: Error }

/** Reads a small state file, and distinguishes a missing file from an unreadable one. */
export function readJsonFile(path: string): JsonFile {
  try {
    return { state: 'read', value: JSON.parse(readFileSync(path, 'utf8')) }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return { state: 'missing' }
    return { state: 'damaged', error: error as Error }
  }
}

const OTHER_WRITER_MS = 100

/** Opens a file exclusively: two running copies of the app may save the same file at the same moment. */
function openExclusively(path: string, mode: number) {
  for (const waited of [false, true]) {
    try {
      return openSync(path, 'wx', mode)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      // After the wait it can only be the leftover of a killed copy.
      if (waited) rmSync(path)
      else Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, OTHER_WRITER_MS)
    }
  }
  return openSync(path, 'wx', mode)
}

/**
 * Writes a temporary file and renames it into place, so that a reader finds the old text or the new one, never a part.
 * Without `flush` a power cut may leave an empty file: only for files that are rewritten at every start.
 */
export function writeFileAtomically(
  path: string,
  data: string | Uint8Array | Uint8Array[],
  { mode = 0o600, temporary = `${path}.tmp`, flush = true } = {},
) {
  mkdirSync(dirname(path), { recursive: true })
  const file = openExclusively(temporary, mode)
  try {
    try {
      for (const piece of Array.isArray(data) ? data : [data]) writeFileSync(file, piece)
      if (flush) fsyncSync(file)
    } finally {
      closeSync(file)
    }
    renameFile(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** Renames a file that couldn't be read, within its folder, to a name that no listing matches. */
export function keepDamagedFile(path: string): string | null {
  for (let count = 1; existsSync(path); count++) {
    const kept = `${path}.damaged-${count}`
    try {
      copyFileSync(path, kept, constants.COPYFILE_EXCL)
      return kept
    } catch (error) {
      if (existsSync(kept)) continue
      // A file without read permission, or a folder: it can still be renamed.
      renameFile(path, kept)
      console.warn('[files] 읽지 못한 파일을 옮겨 두었어요:', messageOf(error))
      return kept
    }
  }
  return null
}
