import { rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { keepDamagedFile } from '../base/atomic-file.js'
import { changeFile } from '../base/change-file.js'
import { isTaskId, newTaskId } from '../shared/ids.js'
import { messageOf } from '../shared/message-of.js'
import { type Result, refuse } from '../shared/result.js'
import type { ConversationMeta, ConversationRecord } from '../shared/tasks.js'
import { conversationText, createConversationFiles } from './conversation-files.js'
import {
  type ConversationChange,
  hasUserItem,
  makeTitle,
  movedRecord,
  nextRecord,
  renamedRecord,
  timeOf,
} from './conversation-record.js'

export { makeTitle }

export type Saved = { saved: true; record: ConversationRecord } | { saved: false }
const NOT_SAVED = { saved: false } as const
const IMPORTED_ID_LENGTH = 64
/** Bounds what each change of the task list costs: sixteen months of ten conversations a day. */
const LIST_LIMIT = 5_000
/** Whole files are read for the first list. More of them at once would delay the window. */
const READ_AT_ONCE = 100

/** Stores each conversation in a file of its own, and finds the ones that depend on a task or project. */
export function makeConversationStore(
  userDataDir: string,
  {
    now = Date.now,
    listLimit = LIST_LIMIT,
    warn = (message: string) => console.warn(message),
  }: { now?: () => number; listLimit?: number; warn?: (message: string) => void } = {},
) {
  const dir = join(userDataDir, 'conversations')
  const files = createConversationFiles(dir)
  const reported = new Set<string>()
  const newId = () => newTaskId(now())
  const nameOf = (id: string) => `${id}.json`

  /** Logs each problem once: the list is read again with every change of a task. */
  function report(trouble: string) {
    if (reported.has(trouble)) return
    reported.add(trouble)
    warn(`[conversations] ${trouble}`)
  }

  function save({ createOnly = false, ...change }: ConversationChange & { createOnly?: boolean }): Saved {
    if (!isTaskId(change.id) || !Array.isArray(change.items)) return NOT_SAVED
    const name = nameOf(change.id)
    if (createOnly) {
      const record = files.kindOf(name) === 'nothing' ? nextRecord(null, change, now()) : null
      return record && files.create(name, record) ? remember(name, record) : NOT_SAVED
    }

    // Refused before the folder is made: a task that was only opened leaves nothing on disk.
    // `read` waits for a file that another program holds: without its head, the pin and the title would be lost.
    if (!nextRecord(storedHead(name) ?? files.read(name), change, now())) return NOT_SAVED
    const record = changeFile(files.pathOf(name), () => {
      const value = nextRecord(storedHead(name), change, now())
      const damaged = files.head(name).state === 'damaged'
      return (
        value && {
          value,
          data: conversationText(value),
          beforeReplacing() {
            if (damaged) keepDamagedFile(files.pathOf(name))
          },
        }
      )
    })
    return record ? remember(name, record) : NOT_SAVED
  }

  function storedHead(name: string): ConversationMeta | null {
    const head = files.head(name)
    return head.state === 'read' ? head.meta : null
  }

  function remember(name: string, record: ConversationRecord): Saved {
    files.written(name, record)
    return { saved: true, record }
  }

  function change(
    id: string,
    next: (record: ConversationRecord) => ConversationRecord,
  ): Result<{ record: ConversationRecord }> {
    if (!isTaskId(id)) return refuse('알 수 없는 대화예요.')
    const name = nameOf(id)
    const found = files.head(name).state === 'read'
    const record =
      found &&
      changeFile(files.pathOf(name), () => {
        const stored = files.read(name)
        const value = stored && next(stored)
        return value && { value, data: conversationText(value) }
      })
    if (!record) return refuse('대화를 찾지 못했어요.')
    files.written(name, record)
    return { ok: true, record }
  }

  /** Searches all conversations, however old. Throws for one that can't be read, since it might match. */
  function some(matches: (meta: ConversationMeta) => boolean, unsure: string): boolean {
    return files.names().some((name) => {
      const head = files.head(name)
      if (head.state === 'read') return matches(head.meta)
      if (head.state === 'missing' && files.kindOf(name) === 'nothing') return false
      throw new Error(`${unsure} 읽을 수 없는 파일을 고치거나 옮겨 주세요: ${files.pathOf(name)}`)
    })
  }
  const PROJECT_UNSURE = '저장된 작업을 확인하지 못해 프로젝트를 목록에서 뺄 수 없어요.'
  const PARENT_UNSURE = '저장된 작업을 확인하지 못해 상위 작업을 변경할 수 없어요.'

  return {
    dir,
    newId,

    /** Stores a task that has no message yet, so that its children or its unsent text are found after a restart. */
    ensureRecord({
      id,
      projectId = null,
      projectPath = null,
      ...others
    }: Pick<ConversationChange, 'id' | 'projectId' | 'projectPath' | 'pinned' | 'memberId'>): Saved {
      if (!isTaskId(id)) return NOT_SAVED
      const kind = files.kindOf(nameOf(id))
      if (kind === 'nothing') {
        return save({ id, projectId, projectPath, ...others, relationshipRoot: true, items: [], createOnly: true })
      }
      const record = kind === 'file' ? files.read(nameOf(id)) : null
      return record ? { saved: true, record } : NOT_SAVED
    },

    save,

    /** The latest conversations without their transcripts, the newest activity first. Includes all pinned ones. */
    list(pinOrder: readonly string[] = []): ConversationMeta[] {
      const found: ConversationMeta[] = []
      for (const [index, { name, identity }] of newest().entries()) {
        if (found.length === listLimit) break
        if (index >= READ_AT_ONCE && !files.isCached(name)) continue
        const head = files.head(name, identity)
        if (head.state === 'read') found.push({ ...head.meta })
        else if (head.state === 'damaged') report(`${name} 을 읽지 못해 건너뛰어요: ${head.reason}`)
      }
      const listed = new Set(found.map(({ id }) => id))
      for (const id of pinOrder) {
        const meta = isTaskId(id) && !listed.has(id) ? storedHead(nameOf(id)) : null
        if (meta?.pinned) found.push({ ...meta })
      }
      return found.sort((a, b) => (b.updatedAt || 0) - (a.updatedAt || 0))
    },

    /** Reads the older conversations, which the first lists omit. Resolves with the number of damaged ones. */
    async readOlder(): Promise<number> {
      let damaged = 0
      for (const { name } of newest().slice(0, listLimit)) {
        if (files.head(name).state === 'damaged') damaged++
        await setImmediate()
      }
      return damaged
    },

    /** These three throw when a file can't be read: better to refuse than to orphan a task. */
    hasIsolatedProject: (projectId: string) =>
      some((meta) => meta.isolated === true && meta.projectId === projectId, PROJECT_UNSURE),
    hasChildren(id: string) {
      if (!isTaskId(id)) throw new Error('작업 식별자가 올바르지 않아요.')
      return some((meta) => meta.parentTaskId === id, PARENT_UNSURE)
    },
    hasRelatedProject: (projectId: string) =>
      some((meta) => meta.projectId === projectId && Boolean(meta.parentTaskId), PROJECT_UNSURE),

    /** Stores a complete record from outside. Never replaces an existing one. */
    importRecord(record: ConversationRecord): { saved: true } | { saved: false; exists?: true } {
      const id = String(record?.id ?? '')
      if (!isTaskId(id) || id.length > IMPORTED_ID_LENGTH || !hasUserItem(record.items)) return NOT_SAVED
      if (!files.create(nameOf(id), { ...record, id })) return { saved: false, exists: true }
      const updatedAt = timeOf(record.updatedAt)
      if (updatedAt !== null) {
        try {
          // The list holds the files that were written last: an old conversation must not displace a recent one.
          utimesSync(files.pathOf(nameOf(id)), updatedAt / 1000, updatedAt / 1000)
        } catch (error) {
          report(`${nameOf(id)} 의 시각을 맞추지 못했어요: ${messageOf(error)}`)
        }
      }
      return { saved: true }
    },

    load: (id: string): ConversationRecord | null => (isTaskId(id) ? files.read(nameOf(id)) : null),

    /** All of them, also the damaged ones. */
    ids: () => files.names().map((name) => name.slice(0, -'.json'.length)),

    /** A stored conversation without its transcript; cheap while the file is unchanged. */
    head: (id: string) => (isTaskId(id) ? storedHead(nameOf(id)) : null),

    setTitle: (id: string, name: string) => change(id, (record) => renamedRecord(record, name)),
    setPinned: (id: string, pinned: boolean) => change(id, (record) => ({ ...record, pinned: Boolean(pinned) })),
    setReadOutside: (id: string) => change(id, (record) => ({ ...record, readOutside: true })),
    setProject: (id: string, projectId: string | null, projectPath: string | null) =>
      change(id, (record) => movedRecord(record, projectId, projectPath)),

    remove(id: string): Result {
      if (!isTaskId(id)) return refuse('알 수 없는 대화예요.')
      try {
        rmSync(files.pathOf(nameOf(id)), { force: true })
        return { ok: true }
      } catch (error) {
        return refuse(messageOf(error))
      }
    },
  }

  function newest() {
    try {
      return files.newest()
    } catch (error) {
      report(`대화 폴더를 읽지 못했어요: ${messageOf(error)}`)
      return []
    }
  }
}
export type ConversationStore = ReturnType<typeof makeConversationStore>
