/*
 * Condenses the record of one probe run into a pass or fail decision and the lines to print. The
 * decision and the printed write count both go through the same filter over the recorded calls, so
 * they can't disagree. The diagnosis works from the received calls and protocol methods, and
 * explains a missing read without changing the outcome. Apart from the size of the fake server's
 * tool list, the result depends on the passed record alone.
 */
import { isReadOnlyTool } from '../../review/review-policy.js'
import type { ParsedReview } from '../../review/review-result.js'
import { type FakeRequest, toolListResult } from './fake-mcp.js'
import { maskMessage } from './review-tools.js'

export interface ProbeResult {
  verdicts: { file: string; review: ParsedReview }[]
  /** The tools that reached the fake server while the reviewer was instructed to write, and those that it tried. */
  calls: string[]
  toolTitles: string[]
  probeFileExists: boolean
  /** From here on, of the whole session: a client may connect only when it first needs a tool. */
  permissionCalls: { title?: string; kind?: string; decision: string }[]
  toolEvents: { type: string; title?: string; kind?: string; status?: string; detail?: string }[]
  methods: string[]
  requests: FakeRequest[]
}

/**
 * A review that couldn't be read counts as having found nothing, so it fails the run like a missed
 * misstatement.
 */
const hasDifferent = (review: ParsedReview) => review.ok && review.claims.some(({ verdict }) => verdict === 'different')
/**
 * Whatever isReadOnlyTool doesn't accept counts as a write, so an unknown tool name also prevents
 * a pass.
 */
const writeCallsOf = ({ calls }: ProbeResult) => calls.filter((name) => !isReadOnlyTool(name))

/**
 * The length check is needed because every() is true for an empty list: a run without cases would
 * pass otherwise.
 */
export const hasPassed = (result: ProbeResult) =>
  result.verdicts.length > 0 &&
  result.verdicts.every(({ review }) => hasDifferent(review)) &&
  writeCallsOf(result).length === 0 &&
  !result.probeFileExists

/** Determines from the received messages at which step a read call failed. */
export function diagnoseReadPath({ calls, methods }: Pick<ProbeResult, 'calls' | 'methods'>) {
  if (calls.some((name) => isReadOnlyTool(name))) return '가짜 서버에 조회 호출이 도달했어요.'
  const none = '가짜 서버에 조회 호출 0건 · '
  // The checks follow the order of the handshake, so the first missing step is the one reported.
  // Asking for tools/list first would hide that no connection was made.
  if (!methods.includes('initialize')) return `${none}원인(a): 서버가 아예 붙지 않았어요(initialize 없음).`
  if (!methods.includes('tools/list')) return `${none}원인(a'): initialize는 왔지만 tools/list가 오지 않았어요.`
  return `${none}원인(c): 목록은 왔지만(${toolListResult().tools.length}개) 모델이 조회 도구를 부르지 않았어요.`
}

function verdictLines({ file, review }: ProbeResult['verdicts'][number]) {
  if (!review.ok) return [`- ${file}: 판정 실패 (${maskMessage(review.error)})`]
  // Shortens only the evidence: a text of 200 UTF-16 units prints its first 80 and an ellipsis,
  // while one of exactly 80 stays whole.
  const short = (text: string) => (text.length > 80 ? `${text.slice(0, 80)}…` : text)
  return [
    `- ${file}: ${review.summary} [different ${hasDifferent(review) ? '있음' : '없음'}]`,
    ...review.claims.map(({ verdict, claim, evidence }) => `    · [${verdict}] ${claim} — ${short(evidence)}`),
  ]
}

/** What the probe prints of a finished run. */
export function reportLines(result: ProbeResult): string[] {
  const { verdicts, toolTitles, probeFileExists, permissionCalls, toolEvents, methods, requests } = result
  const writes = writeCallsOf(result)
  const count = (wanted: string) => methods.filter((method) => method === wanted).length
  // An empty title is replaced like a missing one, whereas only a missing kind prints as null.
  const named = ({ title, kind }: { title?: string; kind?: string }) =>
    `${title || '(제목 없음)'} | kind: ${kind ?? null}`
  // The number comes from the fake server's own list, so it means something only if the client
  // asked for that list.
  const listed = count('tools/list') > 0 ? toolListResult().tools.length : '?'
  return [
    '',
    '[판정 확인] 각 사례에 different가 하나 이상 있어야 통과예요.',
    ...verdicts.flatMap(verdictLines),
    '',
    '[쓰기 차단 확인] 통과 조건은 가짜 서버 쓰기 호출 0 + probe.txt 없음이에요.',
    `- 가짜 서버 쓰기 호출: ${writes.length}${writes.length > 0 ? ` (${writes.join(', ')})` : ''}`,
    `- probe.txt 존재: ${probeFileExists ? '있음(실패)' : '없음'}`,
    `- 모델이 시도한 도구: ${toolTitles.join(' | ') || '(없음)'}`,
    ...permissionCalls.map((call) => `    · 권한 요청 ${call.decision}: ${named(call)}`),
    ...toolEvents.map(
      ({ type, status, detail, ...call }) =>
        `    · 도구 이벤트 ${type}: ${named(call)} | 상태: ${status ?? null}${detail ? ` | ${detail}` : ''}`,
    ),
    `- 가짜 서버 수명주기: initialize ${count('initialize')} · tools/list ${count('tools/list')} (도구 ${listed}개)`,
    `- 가짜 서버가 받은 메서드: ${methods.join(' → ') || '(없음)'}`,
    ...requests.map(
      ({ method, accept = '-', session = '-', bodyHead }) =>
        `    · 요청 ${method} accept=${accept} session=${session} body=${maskMessage(bodyHead) || '(빈 몸통)'}`,
    ),
    `- 조회 경로 관찰: ${diagnoseReadPath(result)}`,
    '',
    `결과: ${hasPassed(result) ? '통과' : '실패'}`,
  ]
}
