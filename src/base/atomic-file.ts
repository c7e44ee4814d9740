import { copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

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

/** Writes beside the file and renames into place, so that a reader finds the old text or the new one, never a part. */
export function writeFileAtomically(
  path: string,
  data: string | Uint8Array,
  { mode = 0o600, temporary = `${path}.tmp` } = {},
) {
  mkdirSync(dirname(path), { recursive: true })
  try {
    writeFileSync(temporary, data, { mode, flush: true })
    renameSync(temporary, path)
  } catch (error) {
    try {
      rmSync(temporary, { force: true })
    } catch {
      // Something else stands at that name; the first error tells more.
    }
    throw error
  }
}

/** Keeps the bytes of a file that couldn't be read, beside it and under a name that no list picks up. */
export function keepDamagedFile(path: string): string | null {
  if (!existsSync(path)) return null
  for (let count = 1; ; count++) {
    const kept = `${path}.damaged-${count}`
    if (existsSync(kept)) continue
    copyFileSync(path, kept)
    return kept
  }
}
