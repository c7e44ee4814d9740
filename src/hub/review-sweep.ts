import { dirname, join } from 'node:path'
import { setImmediate as yieldToLoop } from 'node:timers/promises'
import { readJsonFile, writeFileAtomically } from '../base/atomic-file.js'
import { memberItems } from '../shared/member-items.js'
import { fieldsOf, isRecord, nonEmptyOr } from '../shared/read-value.js'
import type { ConversationMeta, ConversationRecord } from '../shared/tasks.js'
import { messagesOf, type SpokenMessage } from '../shared/transcript/spoken-messages.js'
import { type HubLog, logHubFailure } from './shop-skills.js'
import { trimMessages, usesOf } from './skill-review.js'

const IDLE_MS = 30 * 60_000
const SWEEP_MS = 10 * 60_000
const SWEPT_CONVERSATIONS = 20
/** HTTP statuses that don't depend on the request's content, so that a retry can succeed. */
const TEMPORARY_REFUSALS = [401, 408, 429]

type Owner = Pick<ConversationRecord, 'memberId' | 'tenantId'>

export interface ReviewSweepOptions {
  /** Returns the hub of the member who has held a conversation; null while she isn't signed in. */
  serverFor(conversation: Owner): { reviewSkills(body: object): Promise<unknown> } | null
  /** The app's skills that a shop's agents have. */
  skillsOf(tenantId: string | undefined): ReadonlySet<string>
  conversations: {
    list(): Pick<ConversationMeta, 'id' | 'projectId' | 'updatedAt' | 'readOutside'>[]
    load(id: string): (Pick<ConversationRecord, 'items' | 'memberFrom'> & Owner) | null
  }
  /** Holds how many user messages each conversation had at its last review. */
  stateFile: string
  isPrivate?: (conversationId: string) => boolean
  now?: () => number
  idleMs?: number
  log?: HubLog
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

/** Sends idle conversations to the hub, which improves the shop's skills by them. */
export function createReviewSweep({
  serverFor,
  skillsOf,
  conversations,
  stateFile,
  isPrivate = () => false,
  now = Date.now,
  idleMs = IDLE_MS,
  log = () => {},
}: ReviewSweepOptions) {
  const notesFile = join(dirname(stateFile), 'skill-review-tenants.json')
  const projectsFile = join(dirname(stateFile), 'skill-review-excluded.json')
  let isSweeping = false
  let timer: NodeJS.Timeout | undefined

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
    let sent = 0
    /** Servers that can't take anything now. Each member has one. */
    const failed = new Set<object>()
    for (const { id, projectId, updatedAt, readOutside } of conversations.list().slice(0, SWEPT_CONVERSATIONS)) {
      // Conversations are read synchronously: the window stays responsive between two of them.
      await yieldToLoop()
      // A stranger's text must not become a skill that every later conversation follows.
      if (readOutside) continue
      if (projectId || isPrivate(id) || !updatedAt || now() - updatedAt < idleMs) continue
      if (read(projectsFile)?.[id]) continue
      const record = conversations.load(id)
      const turns = userTurns(messagesOf(record?.items))
      const newTurns = turns - (Number(reviewed[id]) || 0)
      if (!record || newTurns <= 0) continue
      const items = memberItems(record)
      const messages = messagesOf(items)
      const note = read(notesFile)?.[id]
      const tenantId = record.tenantId || nonEmptyOr(note, undefined)
      const server = serverFor({ memberId: record.memberId, tenantId })
      if (!server || failed.has(server)) continue
      try {
        await server.reviewSkills({
          ...(tenantId ? { tenantId } : {}),
          messages: trimMessages(messages),
          uses: usesOf(items, skillsOf(tenantId)),
          newUserTurns: Math.min(newTurns, userTurns(messages)),
        })
        sent += 1
      } catch (error) {
        logHubFailure(log, 'skills.review_failed', error)
        if (!isPermanent(error)) {
          failed.add(server)
          continue
        }
      }
      markReviewed(id, turns)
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
        logHubFailure(log, 'skills.tenant_note_failed', error)
      }
    },

    /** Excludes a conversation that has worked in a development project for good, wherever it is moved afterwards. */
    noteProjectTurn(conversationId: string) {
      const noted = read(projectsFile)
      if (!noted?.[conversationId]) save(projectsFile, { ...noted, [conversationId]: true })
    },

    start() {
      timer = setInterval(sweep, SWEEP_MS).unref()
      void sweep()
    },
    stop: () => clearInterval(timer),
  }
}

export type ReviewSweep = ReturnType<typeof createReviewSweep>
