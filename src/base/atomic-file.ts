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
import { renameFile } from './rename-file.js'

export type JsonFile =
  | { state: 'read'; value: unknown }
  | { state: 'missing' }
  /** Something is there that can't be used. Keep it before anything takes its place. */
  | { state: 'damaged'; error: Error }

/** Reads a small state file; tells a file that isn't there from one that can't be read. */
export function readJsonFile(path: string): JsonFile {
  try {
    return { state: 'read', value: JSON.parse(readFileSync(path, 'utf8')) }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return { state: 'missing' }
    return { state: 'damaged', error: error as Error }
  }
}

const OTHER_WRITER_MS = 100

/** Opens a file that nobody else writes: two copies of the app may save the same thing at the same moment. */
function openAlone(path: string, mode: number) {
  for (const waited of [false, true]) {
    try {
      return openSync(path, 'wx', mode)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      // After the wait it is what a killed copy has left.
      if (waited) rmSync(path)
      else Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, OTHER_WRITER_MS)
    }
  }
  return openSync(path, 'wx', mode)
}

/**
 * Writes beside the file and renames into place, so that a reader finds the old text or the new one, never a part.
 * Without `flush` a power cut may leave an empty file: for what is written anew at every start.
 */
export function writeFileAtomically(
  path: string,
  data: string | Uint8Array | Uint8Array[],
  { mode = 0o600, temporary = `${path}.tmp`, flush = true } = {},
) {
  mkdirSync(dirname(path), { recursive: true })
  const file = openAlone(temporary, mode)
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

/** Keeps a file that couldn't be read, beside it and under a name that no list picks up. */
export function keepDamagedFile(path: string): string | null {
  for (let count = 1; existsSync(path); count++) {
    const kept = `${path}.damaged-${count}`
    try {
      copyFileSync(path, kept, constants.COPYFILE_EXCL)
      return kept
    } catch (error) {
      if (existsSync(kept)) continue
      // A file without the right to read, or a folder: it can still get out of the way.
      renameFile(path, kept)
      console.warn('[files] 읽지 못한 파일을 옮겨 두었어요:', (error as Error).message)
      return kept
    }
  }
  return null
}
