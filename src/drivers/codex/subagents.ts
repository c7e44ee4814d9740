import { fieldsOf, isRecord, listOf, nonEmptyOr } from '../../shared/read-value.js'
import type { AgentUpdate, SubagentRecord, SubagentStatus } from '../../shared/sessions.js'
import { isId, LONGEST_ID, type SubagentItem, type ThreadItem } from './protocol.js'

const MOST_SUBAGENTS = 100
const MOST_RESUMES = 512
const LONGEST_NAME = 200
const LONGEST_PATH = 1024
const LONGEST_WORD = 32

const ACTIVITIES = new Map<unknown, SubagentStatus | null>([
  ['started', 'running'],
  ['interrupted', 'stopped'],
  ['completed', 'completed'],
  // Only reports progress.
  ['interacted', null],
])
const STATES = new Map<unknown, SubagentStatus>([
  ['pendingInit', 'running'],
  ['running', 'running'],
  ['interrupted', 'stopped'],
  ['completed', 'completed'],
  ['errored', 'failed'],
  ['shutdown', 'stopped'],
  ['notFound', 'failed'],
])
const TURN_ENDS = new Map<unknown, SubagentStatus>([
  ['completed', 'completed'],
  ['failed', 'failed'],
  ['interrupted', 'stopped'],
])
/** Tools that resume a finished subagent. */
const RESUMING_TOOLS: ReadonlySet<unknown> = new Set(['resumeAgent', 'followupTask'])

const cut = (value: unknown, longest: number) => (typeof value === 'string' ? value.slice(0, longest) : null)

export const isSubagentItem = (item: ThreadItem | undefined): item is ThreadItem & SubagentItem =>
  item?.type === 'subAgentActivity' || item?.type === 'collabAgentToolCall'

/**
 * Returns the fields of an item that are used, without prompts and messages of a subagent, and all limited in length.
 */
export function reduceSubagentItem(item: SubagentItem): SubagentItem {
  if (item.type === 'subAgentActivity') {
    const model = item.kind === 'started' ? cut(item.model, LONGEST_NAME) : null
    return {
      type: item.type,
      kind: cut(item.kind, LONGEST_WORD),
      agentThreadId: isId(item.agentThreadId) ? item.agentThreadId : null,
      agentPath: cut(item.agentPath, LONGEST_PATH),
      ...(model && { model }),
    }
  }
  const receivers = listOf(item.receiverThreadIds)
  const ids = receivers.filter(isId).slice(0, MOST_SUBAGENTS)
  const states = fieldsOf(item.agentsStates)
  const statusOf = (id: string) => (Object.hasOwn(states, id) && isRecord(states[id]) ? states[id].status : null)
  return {
    type: item.type,
    id: cut(item.id, LONGEST_ID),
    tool: cut(item.tool, LONGEST_WORD),
    model: cut(item.model, LONGEST_NAME),
    receiverThreadIds: ids,
    agentsStates: Object.fromEntries(ids.map((id) => [id, { status: cut(statusOf(id), LONGEST_WORD) }])),
  }
}

interface Subagent {
  record: SubagentRecord
  /** The time of the last event that was applied. */
  time?: number
  /** The turn that started it, or last resumed it. */
  turnId: string
  turnEnded: boolean
}
type Change = Partial<Pick<SubagentRecord, 'name' | 'model' | 'status'>>
interface EventContext {
  time?: number
  turnId: string
  /** The event belongs to an earlier turn than the running one. */
  late: boolean
}

const isFinished = (status: SubagentStatus | undefined) => status !== undefined && status !== 'running'

/**
 * Tracks the subagents of one session. They may outlive the turn that started them, and events arrive late, twice or
 * out of order: a finished subagent runs again only when it was resumed, and each event counts once.
 */
export function createSubagentTracker(emit: (update: AgentUpdate) => void) {
  const subagents = new Map<string, Subagent>()
  /** Resume requests that were applied, each with the id of its subagent. */
  const resumes = new Map<string, string>()
  /** The turns that subagents have begun in their own threads, by thread id. */
  const working = new Map<string, string>()

  /** Removes a finished subagent when the list is full. Returns false while all are running. */
  function makeRoom(): boolean {
    if (subagents.size < MOST_SUBAGENTS) return true
    const gone = [...subagents].find(([, { record }]) => isFinished(record.status))?.[0]
    if (gone === undefined) return false
    subagents.delete(gone)
    for (const [key, id] of resumes) if (id === gone) resumes.delete(key)
    return true
  }

  function apply(id: unknown, change: Change, { time, turnId, late }: EventContext, resumeKey?: string) {
    if (!isId(id)) return
    const known = subagents.get(id)
    if (late && !(known?.turnEnded && known.turnId === turnId && isFinished(change.status))) return
    if (!known && !makeRoom()) return
    if (time !== undefined && known?.time !== undefined && time < known.time) return
    const restarted = isFinished(known?.record.status) && change.status === 'running'
    if (restarted && (!resumeKey || resumes.has(resumeKey))) return
    if (resumeKey) {
      resumes.set(resumeKey, id)
      if (resumes.size > MOST_RESUMES) resumes.delete(resumes.keys().next().value!)
    }

    const before: SubagentRecord = known?.record ?? { id, name: id, status: 'running' }
    const record = { ...before, ...change }
    const origin = known && !restarted ? known : { turnId, turnEnded: false }
    subagents.set(id, { record, time: time ?? known?.time, turnId: origin.turnId, turnEnded: origin.turnEnded })
    const isSame = record.name === before.name && record.status === before.status && record.model === before.model
    if (known && isSame) return
    emit({ sessionUpdate: 'subagent_activity', subagent: { ...record, ...(restarted && { restarted }) } })
  }

  return {
    /** Handles an item about subagents. */
    report(item: SubagentItem, context: EventContext) {
      const reduced = reduceSubagentItem(item)
      const model = nonEmptyOr(reduced.model, undefined)
      if (reduced.type === 'subAgentActivity') {
        const { kind, agentThreadId: id, agentPath } = reduced
        if (!ACTIVITIES.has(kind)) return
        const isKnown = isId(id) && subagents.has(id)
        const status = ACTIVITIES.get(kind) ?? (isKnown ? undefined : 'running')
        const name = nonEmptyOr(agentPath, undefined)?.split('/').findLast(Boolean)
        return apply(
          id,
          { ...(name && { name: name.slice(0, LONGEST_NAME) }), ...(model && { model }), ...(status && { status }) },
          context,
        )
      }
      const { id: callId, tool, receiverThreadIds, agentsStates } = reduced
      for (const id of receiverThreadIds as string[]) {
        const status = STATES.get((agentsStates as Record<string, { status: unknown }>)[id]!.status)
        if (!status) continue
        const resumeKey = RESUMING_TOOLS.has(tool) && callId ? JSON.stringify([callId, id]) : undefined
        apply(id, { status, ...(tool === 'spawnAgent' && model && { model }) }, context, resumeKey)
      }
    },

    /** From now on, events of this turn's subagents may still report their end. */
    turnCompleted(turnId: string) {
      for (const subagent of subagents.values()) if (subagent.turnId === turnId) subagent.turnEnded = true
    },

    /** A turn of the session begins. Subagents of earlier turns continue, even when this one is stopped. */
    turnBegan: () => working.clear(),

    /**
     * Returns the turns that subagents have begun since then, and removes them from the list: the caller stops each one
     * once.
     */
    takeWorking() {
      const turns = [...working].map(([threadId, turnId]) => ({ threadId, turnId }))
      working.clear()
      return turns
    },

    /** True for the turn of a subagent that has begun during the session's running turn. */
    isWorking: ({ threadId, turnId }: { threadId?: unknown; turnId?: unknown }) =>
      isId(threadId) && working.has(threadId) && (turnId === null || working.get(threadId) === turnId),

    conversationBegan(threadId: unknown, turnId: unknown) {
      if (isId(threadId) && isId(turnId) && working.size < MOST_SUBAGENTS) working.set(threadId, turnId)
    },

    /** Some models' subagents report their end in their own thread only. */
    conversationEnded(threadId: unknown, turnStatus: unknown) {
      working.delete(String(threadId))
      const known = isId(threadId) ? subagents.get(threadId) : undefined
      const status = TURN_ENDS.get(turnStatus)
      if (known?.record.status === 'running' && status) {
        apply(threadId, { status }, { turnId: known.turnId, late: false })
      }
    },
  }
}
