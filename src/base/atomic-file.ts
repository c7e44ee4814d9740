import { closeSync, constants, copyFileSync, existsSync, fsyncSync, openSync, readFileSync } from 'node:fs'
import { messageOf } from '../shared/message-of.js'
import { changeFile, type FileData, type WriteOptions } from './change-file.js'
import { renameFile, retryWhileHeld } from './rename-file.js'

export type JsonFile =
  | { state: 'read'; value: unknown }
  | { state: 'missing' }
  /** The file exists but can't be used. Keep a copy before it is replaced. */
  | { state: 'damaged'; error: Error }

/** A file that another program holds for a moment must not count as damaged: what is in it would be replaced. */
export const readWhenFree = (path: string) => retryWhileHeld(() => readFileSync(path))

/** Reads a small state file, and distinguishes a missing file from an unreadable one. */
export function readJsonFile(path: string, { waits = true } = {}): JsonFile {
  try {
    const text = (waits ? readWhenFree(path) : readFileSync(path)).toString()
    // Some editors begin a file with a byte order mark.
    return { state: 'read', value: JSON.parse(text.replace(/^\uFEFF/, '')) }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return { state: 'missing' }
    return { state: 'damaged', error: error as Error }
  }
}

/** Replaces a file's whole content, so that a reader finds the old one or the new one, never a part. */
export function writeFileAtomically(path: string, data: FileData, options?: WriteOptions) {
  changeFile(path, () => ({ data, value: null }), options)
}

/** Writes a folder's list of files to the disk: a power cut can lose a new name although the file was flushed. */
export function flushFolder(folder: string) {
  // Windows can't open a folder to flush it.
  if (process.platform === 'win32') return
  const handle = openSync(folder, 'r')
  try {
    fsyncSync(handle)
  } catch (error) {
    if (!['EINVAL', 'ENOTSUP'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
  } finally {
    closeSync(handle)
  }
}

/** Copies a file that couldn't be read, within its folder, to a name that no listing matches. */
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
