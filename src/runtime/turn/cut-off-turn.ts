import { isTodoWriteCall } from '../../review/ledger-turn.js'
import { isReadOnlyTool } from '../../review/review-policy.js'
import { createTranscript } from '../../shared/transcript/transcript-model.js'
import { isOpenCall } from '../../shared/transcript/turn-activity.js'
import type { TranscriptItem, TranscriptToolCall } from '../../shared/transcript.js'
import { INNER_TOOL } from '../outside/ask-rules.js'
import { onlyPrints } from '../outside/harmless-command.js'
import { commandOf } from '../tool-call.js'

/** The notice of the failure says what helps. */
const BROKE_OFF = ['답하다가 여기서 끊겼어요.', ''] as const
/** How a turn can end without a whole answer: what has happened, and what helps. */
const ENDS = {
  exit: ['앱이 꺼져서 여기서 끊겼어요.', ''],
  cancelled: ['요청이 중지됐어요.', '다시 보내 주세요.'],
  error: BROKE_OFF,
  /** The session has ended, too. The next one doesn't know what was done. */
  lost: BROKE_OFF,
  max_tokens: ['답이 너무 길어서 여기서 잘렸어요.', '이어서 써 달라고 해 주세요.'],
  refusal: ['안전 정책에 걸려 여기서 잘렸어요.', '요청을 바꿔서 다시 보내 주세요.'],
  silent: ['마지막 작업 뒤로 답이 오지 않았어요.', '어떻게 됐는지 물어봐 주세요.'],
} as const
const MAY_BE_DONE = '하던 일은 처리됐을 수 있으니 결과를 먼저 확인해 주세요.'

export type TurnEnd = keyof typeof ENDS

/** Who stops a turn has still seen a call running that ended a moment ago. */
const MOMENT_MS = 3_000
const hasJustEnded = ({ status, endedAt }: TranscriptToolCall) =>
  status === 'completed' && endedAt !== null && Date.now() - endedAt < MOMENT_MS

export function mayChange({ toolName, title = '', toolKind, rawInput }: Partial<TranscriptToolCall>): boolean {
  if (toolKind === 'fetch' || isTodoWriteCall(title, rawInput)) return false
  if (toolKind === 'execute') return !onlyPrints(commandOf({ rawInput }))
  // A subagent's calls aren't reported.
  return toolKind === 'think' || (!INNER_TOOL.test(title) && !isReadOnlyTool(toolName || title, toolKind))
}

/**
 * Returns the line for the user about a turn that was cut off. A call without its result may have been carried out all the
 * same: `reminder` says so to the agent, before the next request.
 */
export function describeEnd(turn: readonly TranscriptItem[], end: TurnEnd): { text: string; reminder: string } {
  const calls = turn.flatMap((item) => (item.kind === 'tools' ? item.calls.filter(mayChange) : []))
  const open = calls.filter((call) => isOpenCall(call) || (end === 'lost' && call.status === 'completed'))
  const mayBeDone = open.length > 0 || (end === 'cancelled' && calls.some(hasJustEnded))
  const [what, help] = ENDS[end]
  const text = [what, mayBeDone ? MAY_BE_DONE : help].filter(Boolean).join(' ')
  const titles = open.map(({ title }) => title).join(', ')
  const unknown = titles && ` 결과를 받지 못한 도구: ${titles}`
  return { text, reminder: unknown || end === 'exit' ? `[지난 요청: ${text}${unknown}]` : '' }
}

/** What may follow a whole answer, beside a to-do list: a pointer on the screen, a closed tab, a note in Claude's memory. */
const AFTERWORD = / · (screen_highlight|탭 닫기)$|[\\/](claude-)?memory[\\/]/

/** Returns how a turn has ended without a whole answer; null when it has one. */
export function cutOffBy(stopReason: string, turn: readonly TranscriptItem[]): TurnEnd | null {
  if (Object.hasOwn(ENDS, stopReason)) return stopReason as TurnEnd
  const unanswered = turn.slice(turn.findLastIndex(({ kind }) => kind === 'agent' || kind === 'ask') + 1)
  const calls = unanswered.flatMap((item) => (item.kind === 'tools' ? item.calls : []))
  return calls.every(({ title, rawInput }) => AFTERWORD.test(title) || isTodoWriteCall(title, rawInput))
    ? null
    : 'silent'
}

/** Adds a line below a stored turn that the end of the app has cut off. */
export function closeCutOffTurn(stored: readonly TranscriptItem[]): {
  items: readonly TranscriptItem[]
  reminder: string
} {
  if (!stored.some((item) => item?.kind === 'user' && item.running)) return { items: stored, reminder: '' }
  const transcript = createTranscript(stored)
  const request = transcript.closeTurn()
  const turn = transcript.items.slice(request ? transcript.items.indexOf(request) : 0)
  const { text, reminder } = describeEnd(turn, 'exit')
  transcript.addNote(text)
  return { items: transcript.items, reminder }
}
