import { dirname, join } from 'node:path'
import { setImmediate as yieldToLoop } from 'node:timers/promises'
import { readJsonFile, writeFileAtomically } from '../base/atomic-file.js'
import { messageOf } from '../shared/message-of.js'
import { fieldsOf, isRecord } from '../shared/read-value.js'
import type { ConversationMeta, ConversationRecord } from '../shared/tasks.js'
import { messagesOf, type SpokenMessage } from '../shared/transcript/spoken-messages.js'
import { appSkillNames, writeSkills } from './skill-files.js'
import { trimMessages, usesOf } from './skill-review.js'

const IDLE_MS = 30 * 60_000
const SWEEP_MS = 10 * 60_000
const SYNC_MS = 60 * 60_000
const SWEPT_CONVERSATIONS = 20
const LONGEST_REASON = 120
/** HTTP statuses that don't depend on the request's content, so that a retry can succeed. */
const TEMPORARY_REFUSALS = [401, 408, 429]

export interface SkillServer {
  listSkills(tenantId: string): Promise<{ skills?: unknown }>
  reviewSkills(body: object): Promise<unknown>
}

export interface SkillSyncOptions {
  hub: SkillServer
  conversations: {
    list(): Pick<ConversationMeta, 'id' | 'projectId' | 'updatedAt'>[]
    load(id: string): Pick<ConversationRecord, 'items' | 'tenantId'> | null
  }
  workspace: string
  /** Holds how many user messages each conversation had at its last review. */
  stateFile: string
  getTenantId?: () => string
  isPrivate?: (conversationId: string) => boolean
  now?: () => number
  idleMs?: number
  log?: (event: string, data: object) => void
}

const userTurns = (messages: SpokenMessage[]) => messages.filter(({ role }) => role === 'user').length
const save = (path: string, value: object) => writeFileAtomically(path, `${JSON.stringify(value)}\n`)

function read(path: string) {
  const file = readJsonFile(path)
  return file.state === 'read' && isRecord(file.value) ? file.value : null
}

function isPermanent(error: unknown) {
  const { code } = fieldsOf(error)
  return typeof code === 'number' && code >= 400 && code < 500 && !TEMPORARY_REFUSALS.includes(code)
}

/** Keeps the current shop's skills in the agents' workspace, and sends idle conversations to the hub for review. */
export function createSkillSync({
  hub,
  conversations,
  workspace,
  stateFile,
  getTenantId = () => '',
  isPrivate = () => false,
  now = Date.now,
  idleMs = IDLE_MS,
  log = () => {},
}: SkillSyncOptions) {
  const notesFile = join(dirname(stateFile), 'skill-review-tenants.json')
  const projectsFile = join(dirname(stateFile), 'skill-review-excluded.json')
  let generation = 0
  /** The shop whose skills the folders hold; empty when that is not known. */
  let writtenTenant = ''
  let lastTenant: string | null = null
  let isSweeping = false
  let timers: NodeJS.Timeout[] = []

  function logFailure(event: string, error: unknown) {
    if (fieldsOf(error).code !== 'offline') log(event, { reason: messageOf(error).slice(0, LONGEST_REASON) })
  }

  function clear() {
    try {
      writeSkills(workspace, [])
      writtenTenant = ''
    } catch (error) {
      logFailure('skills.clear_failed', error)
    }
  }

  /** Returns null when it failed, or when a newer sync or another login has superseded it. */
  async function sync(tenantId = getTenantId()) {
    lastTenant = tenantId
    const started = ++generation
    try {
      const { skills } = await hub.listSkills(tenantId)
      if (started !== generation) return null
      const result = writeSkills(workspace, skills)
      writtenTenant = tenantId
      const [written, removed] = [result.written.length, result.removed.length]
      if (written + removed > 0) log('skills.sync', { written, removed })
      return result
    } catch (error) {
      if (started === generation) {
        // The next `tenantChanged` for this shop retries. Until then no skills are better than another shop's.
        lastTenant = null
        if (tenantId && writtenTenant && tenantId !== writtenTenant) clear()
      }
      logFailure('skills.sync_failed', error)
      return null
    }
  }

  /**
   * Marks all conversations as reviewed: those from before the first sweep, or before its record was damaged, are never
   * sent.
   */
  async function writeBaseline() {
    const baseline: Record<string, number> = {}
    for (const { id } of conversations.list()) {
      baseline[id] = userTurns(messagesOf(conversations.load(id)?.items))
      await yieldToLoop()
    }
    save(stateFile, baseline)
  }

  function markReviewed(id: string, turns: number) {
    save(stateFile, { ...read(stateFile), [id]: turns })
    const { [id]: note, ...others } = read(notesFile) ?? {}
    if (note !== undefined) save(notesFile, others)
  }

  async function reviewIdle(reviewed: Record<string, unknown>) {
    const known = appSkillNames(workspace)
    let sent = 0
    for (const { id, projectId, updatedAt } of conversations.list().slice(0, SWEPT_CONVERSATIONS)) {
      // Conversations are read synchronously: the window stays responsive between two of them.
      await yieldToLoop()
      if (projectId || isPrivate(id) || !updatedAt || now() - updatedAt < idleMs) continue
      if (read(projectsFile)?.[id]) continue
      const record = conversations.load(id)
      const messages = messagesOf(record?.items)
      const newUserTurns = userTurns(messages) - (Number(reviewed[id]) || 0)
      if (!record || newUserTurns <= 0) continue
      const tenantId = record.tenantId || read(notesFile)?.[id]
      try {
        await hub.reviewSkills({
          ...(tenantId ? { tenantId } : {}),
          messages: trimMessages(messages),
          uses: usesOf(record.items, known),
          newUserTurns,
        })
        sent += 1
      } catch (error) {
        logFailure('skills.review_failed', error)
        if (!isPermanent(error)) break
      }
      markReviewed(id, userTurns(messages))
    }
    return sent
  }

  /** Resolves with the number of conversations sent. */
  async function sweep(): Promise<number> {
    if (isSweeping) return 0
    isSweeping = true
    try {
      const reviewed = read(stateFile)
      if (reviewed) return await reviewIdle(reviewed)
      await writeBaseline()
      return 0
    } finally {
      isSweeping = false
    }
  }

  return {
    sync,
    sweep,

    /**
     * Records a turn's shop for the review, which comes much later. A conversation with turns for two shops names none.
     */
    noteTenant(conversationId: string, tenantId: string) {
      if (!conversationId || !tenantId) return
      const notes = read(notesFile) ?? {}
      const before = notes[conversationId]
      const note = before === undefined || before === tenantId ? tenantId : ''
      try {
        if (note !== before) save(notesFile, { ...notes, [conversationId]: note })
      } catch (error) {
        logFailure('skills.tenant_note_failed', error)
      }
    },

    /** Excludes a conversation that has worked in a development project for good, wherever it is moved afterwards. */
    noteProjectTurn(conversationId: string) {
      const noted = read(projectsFile)
      if (!noted?.[conversationId]) save(projectsFile, { ...noted, [conversationId]: true })
    },

    async tenantChanged(tenantId: string) {
      if (tenantId !== lastTenant) await sync(tenantId)
    },

    /** Called after a login or a sign-out, which removes the member's skills. */
    async identityChanged(signedOut: boolean) {
      if (!signedOut) return void (await sync())
      generation += 1
      lastTenant = null
      clear()
    },

    start() {
      timers = [setInterval(sweep, SWEEP_MS).unref(), setInterval(() => sync(), SYNC_MS).unref()]
      void sync().then(sweep)
    },
    stop() {
      for (const timer of timers) clearInterval(timer)
    },
  }
}

export type SkillSync = ReturnType<typeof createSkillSync>
