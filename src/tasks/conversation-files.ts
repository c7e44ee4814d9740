import { createHash, randomBytes } from 'node:crypto'
import { linkSync, lstatSync, mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonFile } from '../base/atomic-file.js'
import { fileIdentity } from '../base/change-file.js'
import { isRecord } from '../shared/read-value.js'
import type { ConversationMeta, ConversationRecord } from '../shared/tasks.js'

/** What the store needs to know of a file, without its transcript. */
export type ConversationHead =
  | { state: 'read'; meta: ConversationMeta; transcript: string }
  | { state: 'missing' }
  /** `isPassing`: the disk refused to read it, which may work the next time. */
  | { state: 'damaged'; reason: string; isPassing?: boolean }

/** File systems keep times in steps. What changed within one step before a look may look the same afterwards. */
const CLOCK_STEP_MS = 50
const ABANDONED_AFTER_MS = 60_000

export const conversationText = (record: ConversationRecord) => `${JSON.stringify(record)}\n`

/** Tells two states of a transcript apart. Conversations grow at their end. */
export function transcriptMark(items: unknown): string {
  if (!Array.isArray(items)) return ''
  const last = JSON.stringify(items.at(-1)) ?? ''
  return `${items.length} ${createHash('sha1').update(last).digest('base64')}`
}

/**
 * Reads the folder of conversation files. Nothing is ever deleted for age, so the folder grows without end: what was
 * read of a file is remembered until the file changes.
 */
export function createConversationFiles(dir: string) {
  const heads = new Map<string, { identity: string; head: ConversationHead }>()
  let listing: { folder: string; names: string[] } | null = null

  const pathOf = (name: string) => join(dir, name)

  function read(name: string): ConversationRecord | null {
    const file = readJsonFile(pathOf(name))
    return file.state === 'read' && isRecord(file.value) ? (file.value as unknown as ConversationRecord) : null
  }

  function head(name: string): ConversationHead {
    try {
      const identity = fileIdentity(pathOf(name))
      const known = heads.get(name)
      if (identity && known?.identity === identity) return known.head
      const found = readHead(name)
      const isLasting = found.state === 'read' || (found.state === 'damaged' && !found.isPassing)
      if (identity && isLasting) heads.set(name, { identity, head: found })
      else heads.delete(name)
      return found
    } catch (error) {
      return { state: 'damaged', reason: (error as Error).message }
    }
  }

  function readHead(name: string): ConversationHead {
    const file = readJsonFile(pathOf(name))
    if (file.state === 'missing') return file
    if (file.state === 'damaged') {
      return { state: 'damaged', reason: file.error.message, isPassing: !(file.error instanceof SyntaxError) }
    }
    if (!isRecord(file.value)) return { state: 'damaged', reason: '모양이 대화 기록이 아니에요' }
    return headOf(name, file.value)
  }

  function headOf(name: string, { items, ...rest }: Record<string, unknown>): ConversationHead {
    const count = Array.isArray(items) ? items.length : 0
    const meta = { ...rest, id: name.slice(0, -'.json'.length), count } as unknown as ConversationMeta
    return { state: 'read', meta, transcript: transcriptMark(items) }
  }

  return {
    pathOf,
    read,
    head,

    /** Spares reading a record that this app has just written. */
    written(name: string, record: ConversationRecord) {
      const identity = fileIdentity(pathOf(name))
      if (identity) heads.set(name, { identity, head: headOf(name, { ...record }) })
    },

    /** Every conversation file, in the folder's own order. A missing folder has none; any other failure is thrown. */
    names(): string[] {
      try {
        return readdirSync(dir).filter(isConversationFile)
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
        throw error
      }
    },

    /** All conversation files, the last written first. Costs one look at the folder while nothing changes in it. */
    newestNames(): string[] {
      const looked = Date.now()
      const folder = statSync(dir, { throwIfNoEntry: false })
      if (!folder) return []
      const identity = `${folder.ino} ${folder.mtimeMs} ${folder.ctimeMs}`
      if (listing?.folder === identity) return listing.names
      const files: { name: string; time: number }[] = []
      for (const name of readdirSync(dir)) {
        const time = isConversationFile(name) ? modifiedAt(pathOf(name)) : null
        if (time !== null) files.push({ name, time })
        else if (name.endsWith('.tmp')) removeAbandoned(pathOf(name), looked)
      }
      const names = files.sort((a, b) => b.time - a.time).map((file) => file.name)
      listing = looked - folder.mtimeMs > CLOCK_STEP_MS ? { folder: identity, names } : null
      return names
    },

    /** Writes a record only where nothing stands, also against another running copy; false when something does. */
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

    /** What has this name, without following links. What can't be looked at counts as something else. */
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
export type ConversationFiles = ReturnType<typeof createConversationFiles>

const isConversationFile = (name: string) => name.endsWith('.json')

function modifiedAt(path: string): number | null {
  try {
    return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? null
  } catch {
    // A file whose time can't be read is no conversation to show.
    return null
  }
}

/** A killed app leaves the file that it was writing. The conversation itself still has its last whole text. */
function removeAbandoned(path: string, now: number) {
  const time = modifiedAt(path)
  if (time === null || now - time < ABANDONED_AFTER_MS) return
  try {
    rmSync(path, { force: true })
  } catch {
    // It stays until the next look.
  }
}
