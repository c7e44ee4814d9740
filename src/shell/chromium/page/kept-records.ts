import { readFileSync } from 'node:fs'
import { keepDamagedFile } from '../../../base/atomic-file.js'
import { changeFile } from '../../../base/change-file.js'
import { messageOf } from '../../../shared/message-of.js'
import type { Shell } from '../../shell.js'

/** Changes within this time are written together. */
const DELAY_MS = 500

export type RecordsCipher = Pick<Shell['safeStorage'], 'encryptString' | 'decryptString'>

/**
 * Stores named values in one encrypted file. Several instances of the app may share it: each merges its own changes
 * into the file.
 */
export function createKeptRecords<Value>(
  path: string,
  cipher: RecordsCipher,
  log: (text: string) => void,
  delayMs = DELAY_MS,
) {
  /** Unsaved changes; undefined for a removed value. */
  let changes = new Map<string, Value | undefined>()
  let timer: NodeJS.Timeout | null = null

  function read(): Record<string, Value> {
    let data: string
    try {
      data = readFileSync(path, 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
      throw error
    }
    try {
      return JSON.parse(cipher.decryptString(Buffer.from(data, 'base64')))
    } catch {
      keepDamagedFile(path)
      return {}
    }
  }

  function merged() {
    const records = new Map(Object.entries(read()))
    for (const [name, value] of changes) {
      if (value === undefined) records.delete(name)
      else records.set(name, value)
    }
    return Object.fromEntries(records)
  }

  function flush() {
    if (timer) clearTimeout(timer)
    timer = null
    if (changes.size === 0) return
    try {
      changeFile(path, () => {
        const data = cipher.encryptString(JSON.stringify(merged())).toString('base64')
        return { data, value: null }
      })
      changes = new Map()
    } catch (error) {
      log(`[shell] ${path}: ${messageOf(error)}`)
    }
  }

  return {
    read: () => new Map(Object.entries(merged())),
    /** Saves with a short delay. `undefined` removes the value. */
    set(name: string, value: Value | undefined) {
      changes.set(name, value)
      timer ??= setTimeout(flush, delayMs)
    },
    flush,
  }
}

export type KeptRecords<Value> = ReturnType<typeof createKeptRecords<Value>>
