import { fieldsOf, isRecord } from '../../shared/read-value.js'

const COMPUTER_MARKER = /wrenfield-computer|computer_\w/i
const SAFE_UPDATE_KINDS: readonly unknown[] = [
  'tool_call',
  'tool_call_update',
  'agent_message_chunk',
  'agent_thought_chunk',
  'plan',
  'plan_update',
  'config_option_update',
  'subagent_activity',
]
const SAFE_STATUSES: readonly unknown[] = [
  'pending',
  'in_progress',
  'completed',
  'failed',
  'cancelled',
  'running',
  'stopped',
]
const CALL_ID = /^[\w.-]{1,128}$/
/** A longer field is not searched, and counts as computer content. */
const LONGEST_FIELD = 16_384
const MOST_VALUES = 50_000
const DEEPEST = 32

function isComputerCall({ title, name, rawInput }: Record<string, unknown>) {
  try {
    return [title, name, typeof rawInput === 'string' ? rawInput : JSON.stringify(rawInput)].some(
      (text) => typeof text === 'string' && (text.length > LONGEST_FIELD || COMPUTER_MARKER.test(text)),
    )
  } catch {
    return true
  }
}

/** Decides which parts of a session's updates may be recorded. When in doubt, only kind and status remain. */
export function createDiagnosticsPrivacy({ privateSession = false, maxTrackedIds = 4_096 } = {}) {
  /** For each tool call, whether it is one of the computer tools. */
  const known = new Map<string, boolean>()
  let overflow = false

  function hidesCall(update: Record<string, unknown>, isStart: boolean) {
    const id = update.toolCallId
    if (typeof id !== 'string' || !CALL_ID.test(id)) return true
    if (known.has(id) || (isStart && known.size < maxTrackedIds)) known.set(id, known.get(id) || isComputerCall(update))
    else if (isStart) overflow = true
    return overflow || known.get(id) !== false
  }

  return {
    /** Returns its argument unchanged when nothing must be hidden. */
    protectUpdate(params: unknown): unknown {
      const update = fieldsOf(params).update ?? params
      if (!isRecord(update)) return { update: { sessionUpdate: 'unknown' } }
      const kind = update.sessionUpdate || update.type
      const isCall = kind === 'tool_call' || kind === 'tool_call_update'
      if (!privateSession && !(isCall && hidesCall(update, kind === 'tool_call'))) return params
      const status = SAFE_STATUSES.includes(update.status) && { status: update.status }
      return { update: { sessionUpdate: SAFE_UPDATE_KINDS.includes(kind) ? kind : 'other', ...status } }
    },
  }
}

/** Returns whether a transcript mentions the computer tools, or is too large to be searched. */
export function transcriptHasComputerContent(items: unknown): boolean {
  let visited = 0
  function visit(value: unknown, depth: number): boolean {
    if (++visited > MOST_VALUES || depth > DEEPEST) return true
    if (typeof value === 'string') return COMPUTER_MARKER.test(value)
    return typeof value === 'object' && value !== null && Object.values(value).some((inner) => visit(inner, depth + 1))
  }
  try {
    return !Array.isArray(items) || visit(items, 0)
  } catch {
    return true
  }
}
