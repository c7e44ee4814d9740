import { randomBytes } from 'node:crypto'
import { linkSync, lstatSync, mkdirSync, readdirSync, rmSync, type Stats, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonFile } from '../base/atomic-file.js'
import { fileIdentity, identityOf } from '../base/change-file.js'
import { messageOf } from '../shared/message-of.js'
import { isRecord } from '../shared/read-value.js'
import type { ConversationMeta, ConversationRecord } from '../shared/tasks.js'

/** What the store needs of a file, without its transcript. */
export type ConversationHead =
  | { state: 'read'; meta: ConversationMeta }
  | { state: 'missing' }
  /** `isTransient`: reading failed, and may succeed the next time. */
  | { state: 'damaged'; reason: string; isTransient?: boolean }

interface ListedFile {
  name: string
  identity: string
}

/** File times have a limited resolution: two changes of the folder within this time may give it the same one. */
const CLOCK_STEP_MS = 50
const ABANDONED_AFTER_MS = 60_000

export const conversationText = (record: ConversationRecord) => `${JSON.stringify(record)}\n`

/**
 * Reads the folder of conversation files. Nothing is ever deleted for age, so the folder keeps growing: what was
 * read of a file is cached until the file changes.
 */
export function createConversationFiles(dir: string) {
  const heads = new Map<string, { identity: string; head: ConversationHead }>()
  let listing: { folder: string; files: ListedFile[] } | null = null

  const pathOf = (name: string) => join(dir, name)

  function read(name: string): ConversationRecord | null {
    const file = readJsonFile(pathOf(name))
    return file.state === 'read' && isRecord(file.value) ? (file.value as unknown as ConversationRecord) : null
  }

  /** `identity` saves a `stat` where the caller has just made one. */
  function head(name: string, identity = identityNow(name)): ConversationHead {
    try {
      const known = heads.get(name)
      if (identity && known?.identity === identity) return known.head
      const found = readHead(name)
      const isCacheable = found.state === 'read' || (found.state === 'damaged' && !found.isTransient)
      if (identity && isCacheable) heads.set(name, { identity, head: found })
      else heads.delete(name)
      return found
    } catch (error) {
      return { state: 'damaged', reason: messageOf(error) }
    }
  }

  function identityNow(name: string) {
    try {
      return fileIdentity(pathOf(name))
    } catch {
      // Reading the file will fail for the same reason, and report it.
      return null
    }
  }

  function readHead(name: string): ConversationHead {
    // Each change of the task list would stop the app for as long as a file can't be read.
    const file = readJsonFile(pathOf(name), { waits: false })
    if (file.state === 'missing') return file
    if (file.state === 'damaged') {
      return { state: 'damaged', reason: file.error.message, isTransient: !(file.error instanceof SyntaxError) }
    }
    if (!isRecord(file.value)) return { state: 'damaged', reason: '모양이 대화 기록이 아니에요' }
    return headOf(name, file.value)
  }

  /** Earlier versions stored a task's status, which ends with the app. */
  function headOf(name: string, { items, status: _, unseen: __, ...rest }: Record<string, unknown>): ConversationHead {
    const count = Array.isArray(items) ? items.length : 0
    const meta = { ...rest, id: name.slice(0, -'.json'.length), count } as unknown as ConversationMeta
    return { state: 'read', meta }
  }

  return {
    pathOf,
    read,
    head,
    /** Whether a head costs no reading, unless the file has changed. */
    isCached: (name: string) => heads.has(name),

    /** Caches a record that this app has just written. */
    written(name: string, record: ConversationRecord) {
      const identity = fileIdentity(pathOf(name))
      if (identity) heads.set(name, { identity, head: headOf(name, { ...record }) })
    },

    /** Every conversation file, unsorted. A missing folder has none; throws on any other failure. */
    names(): string[] {
      try {
        return readdirSync(dir).filter(isConversationFile)
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
        throw error
      }
    },

    /** All conversation files, the last written first. Costs one `stat` of the folder while nothing changes in it. */
    newest(): ListedFile[] {
      const readAt = Date.now()
      const folder = statSync(dir, { throwIfNoEntry: false })
      if (!folder) return []
      const identity = `${folder.ino} ${folder.mtimeMs} ${folder.ctimeMs}`
      if (listing?.folder === identity) return listing.files
      const files: (ListedFile & { time: number })[] = []
      for (const name of readdirSync(dir)) {
        const found = isConversationFile(name) ? statOf(pathOf(name)) : null
        if (found) files.push({ name, identity: identityOf(found), time: found.mtimeMs })
        else if (name.endsWith('.tmp')) removeAbandoned(pathOf(name), readAt)
      }
      files.sort((a, b) => b.time - a.time)
      listing = readAt - folder.mtimeMs > CLOCK_STEP_MS ? { folder: identity, files } : null
      return files
    },

    /** Creates a file. False when there is one already, even from another running instance at the same moment. */
    create(name: string, record: ConversationRecord): boolean {
      mkdirSync(dir, { recursive: true })
      const temporary = `${pathOf(name)}.${randomBytes(6).toString('hex')}.tmp`
      try {
        writeFileSync(temporary, conversationText(record), { mode: 0o600, flag: 'wx', flush: true })
        linkSync(temporary, pathOf(name))
        return true
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
        throw error
      } finally {
        rmSync(temporary, { force: true })
      }
    },

    /** The kind of the file with this name, without following links; 'other' when that can't be read. */
    kindOf(name: string): 'nothing' | 'file' | 'other' {
      try {
        const found = lstatSync(pathOf(name), { throwIfNoEntry: false })
        return found ? (found.isFile() ? 'file' : 'other') : 'nothing'
      } catch {
        return 'other'
      }
    },
  }
}

const isConversationFile = (name: string) => name.endsWith('.json')

function statOf(path: string): Stats | null {
  try {
    return statSync(path, { throwIfNoEntry: false }) ?? null
  } catch {
    // Without a time it can't be sorted into the list.
    return null
  }
}

/** Deletes the temporary file of an app that was killed while writing. The conversation's own file is intact. */
function removeAbandoned(path: string, now: number) {
  const found = statOf(path)
  if (!found || now - found.mtimeMs < ABANDONED_AFTER_MS) return
  try {
    rmSync(path, { force: true })
  } catch {
    // Retried when the folder is read again.
  }
}
