import { isWatchableTool } from '../sessions/loop-guard.js'
import { firstUnits, lastUnits } from '../shared/cut-text.js'
import { executedTool } from '../shared/executed-tool.js'
import { fieldsOf, isRecord } from '../shared/read-value.js'
import type { AgentUpdate, ToolCallChange, ToolCallStart } from '../shared/sessions.js'
import { answerAfter } from '../shared/transcript/answer-so-far.js'
import { isReadOnlyTool } from './review-policy.js'

export interface LedgerCall {
  id: string
  title: string
  kind: string | null
  status: string | null
  input: unknown
  output: unknown
}

/** Stored as it is, with its keys in this order. */
export interface LedgerTurn {
  turnId: string
  userText: string
  answer: string
  stopReason: string | null
  startedAt: number
  endedAt: number | null
  calls: LedgerCall[]
  /** Counts the calls that weren't stored, too. Older files don't have it. */
  mutating?: boolean
  /** The folder in which the agent worked. Older files don't have it. */
  cwd?: string
}

export type TurnBegin = Pick<LedgerTurn, 'turnId' | 'userText' | 'startedAt' | 'cwd'>

export const MAX_VALUE_CHARS = 12_000
export const MIDDLE_OMITTED = '…(중간 생략)…'
/** The result of a command or a save is usually at the end. */
const VALUE_TAIL_CHARS = 4_000
const VALUE_HEAD_CHARS = MAX_VALUE_CHARS - MIDDLE_OMITTED.length - VALUE_TAIL_CHARS
export const MAX_CALLS_PER_TURN = 200
const DELEGATION_TOOLS = ['Agent', 'Task']

const isImage = (value: unknown) => isRecord(value) && value.type === 'image'

function stripImages(_key: string, value: unknown) {
  if (isImage(value)) return undefined
  return Array.isArray(value) ? value.filter((item) => !isImage(item)) : value
}

/** A copy without images; a long one becomes the head and the tail of its JSON text. */
function compactValue(value: unknown): unknown {
  const text: string = JSON.stringify(value, stripImages) ?? 'null'
  if (text.length <= MAX_VALUE_CHARS) return JSON.parse(text)
  // Joined rather than added: a slice would keep the whole text in memory.
  return [firstUnits(text, VALUE_HEAD_CHARS), MIDDLE_OMITTED, lastUnits(text, VALUE_TAIL_CHARS)].join('')
}

interface Judged {
  title: string
  kind: string | null
  isTodoWrite: boolean
  /** The tool that the call runs through another one. */
  executed: string | undefined
}

export const isTodoWriteCall = (title: string, input: unknown) =>
  title === 'Update TODOs' || Array.isArray(fieldsOf(input).todos)

const judge = (title: string, kind: string | null, input: unknown): Judged => ({
  title,
  kind,
  isTodoWrite: isTodoWriteCall(title, input),
  executed: executedTool(title, input),
})

function isMutatingCall({ title, kind, isTodoWrite, executed }: Judged) {
  if (isReadOnlyTool(executed ?? title, kind) || kind === 'fetch' || kind === 'read' || kind === 'search') return false
  // Claude reports a delegation as thinking, and the subagent's changes are not reported.
  if (kind === 'think') return !isTodoWrite
  return DELEGATION_TOOLS.includes(title) || isWatchableTool(title, kind)
}

/** Whether a turn ran to its end and changed something. */
export function isMutatingTurn(turn: LedgerTurn | null): boolean {
  if (turn?.stopReason !== 'end_turn') return false
  return turn.mutating ?? turn.calls.some(({ title, kind, input }) => isMutatingCall(judge(title, kind, input)))
}

/** Collects the updates of one running turn in its record. `store` keeps what a sudden end of the app must not lose. */
export function openLedgerTurn(
  { turnId, userText, startedAt, cwd }: TurnBegin,
  store: (part: string | LedgerCall) => void,
) {
  const calls = new Map<string, LedgerCall>()
  const judged = new Map<string, Judged>()
  /** What was stored of each call. Its output alone, which may grow in many updates, is not worth another line. */
  const stored = new Map<string, string>()
  let answer = ''
  let storedAnswer = 0

  function storeCall(call: LedgerCall) {
    const facts = [call.title, call.status, JSON.stringify(call.input).length].join(' ')
    if (stored.get(call.id) === facts) return
    stored.set(call.id, facts)
    if (answer.length > storedAnswer) store(answer.slice(storedAnswer))
    storedAnswer = answer.length
    store(call)
  }

  function rememberCall(update: ToolCallStart | ToolCallChange, title: string, kind: string | null) {
    const known = update.rawInput === undefined ? judged.get(update.toolCallId) : undefined
    judged.set(update.toolCallId, known ? { ...known, title, kind } : judge(title, kind, update.rawInput))
  }

  function startCall(update: ToolCallStart) {
    const { toolCallId: id, kind = null, status = null, rawInput, rawOutput } = update
    const title = update.title || update.name || ''
    rememberCall(update, title, kind)
    if (calls.size >= MAX_CALLS_PER_TURN || calls.has(id)) return
    const call = { id, title, kind, status, input: compactValue(rawInput), output: compactValue(rawOutput) }
    calls.set(id, call)
    storeCall(call)
  }

  function changeCall(update: ToolCallChange) {
    const known = judged.get(update.toolCallId)
    const title = update.title || known?.title || ''
    const kind = update.kind || known?.kind || null
    rememberCall(update, title, kind)
    const call = calls.get(update.toolCallId)
    if (!call) return
    Object.assign(call, { title, kind, status: update.status ?? call.status })
    if (update.rawInput !== undefined) call.input = compactValue(update.rawInput)
    if (update.rawOutput !== undefined) call.output = compactValue(update.rawOutput)
    storeCall(call)
  }

  return {
    observe(update: AgentUpdate) {
      if (update.sessionUpdate === 'tool_call' && update.toolCallId) startCall(update)
      else if (update.sessionUpdate === 'tool_call_update' && update.toolCallId) changeCall(update)
      else answer = answerAfter(answer, update)
    },

    close: (stopReason: string | null, endedAt: number): LedgerTurn => ({
      turnId,
      userText,
      answer,
      stopReason,
      startedAt,
      endedAt,
      calls: [...calls.values()],
      mutating: [...judged.values()].some(isMutatingCall),
      ...(cwd && { cwd }),
    }),
  }
}
