import { randomBytes } from 'node:crypto'
import { firstUnits, lastUnits } from '../shared/cut-text.js'
import { type LedgerCall, type LedgerTurn, MAX_CALLS_PER_TURN, MAX_VALUE_CHARS, MIDDLE_OMITTED } from './ledger-turn.js'
import { buildHeader } from './review-instructions.js'

export const MAX_PROMPT_CHARS = 100_000
/** No less than the ledger keeps, or the tail that it has saved would be cut off here. */
export const MAX_CALL_VALUE_CHARS = MAX_VALUE_CHARS
const TURN_TEXT_HEAD_CHARS = 6_000
const TURN_TEXT_TAIL_CHARS = 2_000
const TRUNCATED = '…(잘림)'
const OMITTED = '…(길이 제한으로 생략)'
const OMITTED_TURNS = '…(오래된 턴은 길이 제한으로 생략)'
const END_NOTE = '\n…(끝부분 생략)'
const NOTHING = '(없음)'
const UNKNOWN = '알 수 없음'
/** Else the reviewer takes a call beyond the limit for one that was never made. */
const FULL_RECORD = `(한 턴에 ${MAX_CALLS_PER_TURN}개까지만 기록해요. 기록에 없는 동작도 했을 수 있으니 다시 조회해서 판정하고, 안 되면 unverified예요.)`
const GAP = '\n\n'

interface Boundary {
  open: string
  close: string
}

/** An input or an output: all of it, and what fits into the prompt. */
interface Value {
  text: string
  shown: string
}

interface PreparedTurn {
  head: string
  calls: { titleLine: string; input: Value; output: Value }[]
}

const makeBoundaryToken = () => randomBytes(8).toString('hex')
const asText = (value: unknown): string => (typeof value === 'string' ? value : (JSON.stringify(value) ?? ''))

function escapeBoundary(text: string, { open, close }: Boundary) {
  const escaped = (tag: string) => `&lt;${tag.slice(1, -1)}&gt;`
  return text.includes(open.slice(1)) ? text.replaceAll(open, escaped).replaceAll(close, escaped) : text
}

function clipMiddle(text: string) {
  if (text.length <= TURN_TEXT_HEAD_CHARS + MIDDLE_OMITTED.length + TURN_TEXT_TAIL_CHARS) return text
  return firstUnits(text, TURN_TEXT_HEAD_CHARS) + MIDDLE_OMITTED + lastUnits(text, TURN_TEXT_TAIL_CHARS)
}

function prepareValue(value: unknown, boundary: Boundary): Value {
  const whole = asText(value)
  const capped = whole.length > MAX_CALL_VALUE_CHARS ? firstUnits(whole, MAX_CALL_VALUE_CHARS) + TRUNCATED : whole
  const text = escapeBoundary(capped, boundary) || NOTHING
  return { text, shown: text }
}

function prepareCall({ title, kind, status, input, output }: LedgerCall, number: number, boundary: Boundary) {
  const name = boundary.open + (escapeBoundary(asText(title), boundary) || '(이름 없음)') + boundary.close
  return {
    titleLine: `- ${number}. ${name} | kind: ${asText(kind) || 'null'} | 상태: ${asText(status) || UNKNOWN}`,
    input: prepareValue(input, boundary),
    output: prepareValue(output, boundary),
  }
}

function prepareTurn(turn: LedgerTurn, number: number, boundary: Boundary): PreparedTurn {
  const { turnId, userText, answer, stopReason, calls = [] } = turn
  const block = (text: string) => [
    boundary.open,
    escapeBoundary(clipMiddle(asText(text)), boundary) || NOTHING,
    boundary.close,
  ]
  const lines = [
    `## 턴 ${number} (${turnId || UNKNOWN})`,
    '사용자 요청:',
    ...block(userText),
    '에이전트 최종 답변:',
    ...block(answer),
    `종료 사유: ${asText(stopReason) || UNKNOWN}`,
    calls.length > 0 ? `도구 호출 (${calls.length}개):` : '도구 호출: 없음',
    ...(calls.length >= MAX_CALLS_PER_TURN ? [FULL_RECORD] : []),
  ]
  return { head: lines.join('\n'), calls: calls.map((call, index) => prepareCall(call, index + 1, boundary)) }
}

/** The turn's text in pieces, so that it can be measured without joining them. */
const piecesOf = ({ head, calls }: PreparedTurn, { open, close }: Boundary) => [
  head,
  ...calls.flatMap(({ titleLine, input, output }) => [
    `\n${titleLine}\n  입력: ${open}`,
    input.shown,
    `${close}\n  출력: ${open}`,
    output.shown,
    close,
  ]),
]

/** Omits outputs, then inputs, oldest first, until `excess` characters are saved. Returns the remaining excess. */
function reduceValues(turns: readonly PreparedTurn[], excess: number) {
  const calls = turns.flatMap((turn) => turn.calls)
  for (const value of [...calls.map(({ output }) => output), ...calls.map(({ input }) => input)]) {
    if (excess <= 0) break
    const { text } = value
    const savings = text.length - OMITTED.length
    if (savings <= 0) continue
    value.shown = savings <= excess ? OMITTED : firstUnits(text, text.length - excess - TRUNCATED.length) + TRUNCATED
    excess -= text.length - value.shown.length
  }
  return excess
}

function resetValueLimits(turns: readonly PreparedTurn[]) {
  for (const { input, output } of turns.flatMap((turn) => turn.calls)) {
    input.shown = input.text
    output.shown = output.text
  }
}

/** Shortens and drops older material until the body fits into `room`; returns the turns that stay. */
function fitBody(turns: readonly PreparedTurn[], room: number, boundary: Boundary) {
  const lengthOf = (turn: PreparedTurn) =>
    piecesOf(turn, boundary).reduce((sum, { length }) => sum + length, GAP.length)
  const excessOf = (shown: readonly PreparedTurn[]) =>
    shown.reduce(
      (sum, turn) => sum + lengthOf(turn),
      shown.length < turns.length ? OMITTED_TURNS.length : -GAP.length,
    ) - room
  const shown = [...turns]
  let excess = reduceValues(shown.slice(0, -1), excessOf(shown))
  if (excess > 0 && shown.length > 1) {
    excess += OMITTED_TURNS.length + GAP.length
    while (excess > 0 && shown.length > 1) excess -= lengthOf(shown.shift()!)
    // A dropped turn may have made room for values that were omitted.
    resetValueLimits(shown)
    excess = reduceValues(shown.slice(0, -1), excessOf(shown))
  }
  reduceValues(shown.slice(-1), excess)
  return shown
}

/** For a record whose titles alone are too long. No boundary is left open. */
function trimToLimit(prompt: string, { open, close }: Boundary) {
  if (prompt.length <= MAX_PROMPT_CHARS) return prompt
  const cut = firstUnits(prompt, MAX_PROMPT_CHARS - END_NOTE.length - close.length).replace(/<[^<>]*$/, '')
  return cut + (cut.lastIndexOf(open) > cut.lastIndexOf(close) ? close : '') + END_NOTE
}

/** The message that opens a review. Each recorded value is enclosed in random boundaries, which it can't close. */
export function buildReviewPrompt(
  turns: readonly LedgerTurn[],
  { laterTurnsExist = false } = {},
  { token } = { token: makeBoundaryToken() },
): string {
  const boundary = { open: `<data-${token}>`, close: `</data-${token}>` }
  const header = buildHeader(laterTurnsExist) + GAP
  const prepared = turns.map((turn, index) => prepareTurn(turn, index + 1, boundary))
  const shown = fitBody(prepared, MAX_PROMPT_CHARS - header.length, boundary)
  const blocks = shown.map((turn) => piecesOf(turn, boundary).join(''))
  if (shown.length < turns.length) blocks.unshift(OMITTED_TURNS)
  return trimToLimit(header + blocks.join(GAP), boundary)
}
