import { clockTime } from '../shared/clock-time.js'
import { messageOf } from '../shared/message-of.js'
import { cutText, fieldsOf, parseJson } from '../shared/read-value.js'
import { maskSecrets } from './mask-secrets.js'

/** What an agent's request to its model can fail with. */
export type FailureReason =
  | 'login'
  | 'key'
  | 'connection'
  | 'busy'
  | 'limit'
  | 'plan'
  | 'spending'
  | 'context'
  | 'model'
  | 'policy'
  | 'rejected'
  | 'hook'
  | 'settings'
  | 'unknown'

const SENTENCES: Readonly<Record<FailureReason, (agent: string) => string>> = {
  login: (agent) => `${agent} 로그인이 필요해요. 설정에서 다시 로그인해 주세요.`,
  key: (agent) => `${agent} API 키가 올바르지 않아요. 설정에서 키를 확인해 주세요.`,
  connection: (agent) => `${agent} 서버와 연결이 끊겼어요. 인터넷 연결을 확인하고 다시 시도해 주세요.`,
  busy: (agent) => `${agent} 서버에 일시적인 문제가 있어 답하지 못했어요. 잠시 뒤 다시 시도해 주세요.`,
  limit: (agent) => `${agent} 사용량 한도에 닿았어요. 잠시 후 다시 시도해 주세요.`,
  plan: (agent) => `지금 요금제로는 ${agent}를 쓸 수 없어요. 요금제를 바꾸거나 다른 에이전트를 골라 주세요.`,
  spending: (agent) => `${agent} 계정에서 쓸 수 있는 금액을 모두 썼어요. 계정의 결제 설정을 확인해 주세요.`,
  context: () => '대화가 너무 길어서 답하지 못했어요. 새 대화를 열어 이어서 해 주세요.',
  model: () => '선택한 모델을 찾지 못했어요. 다른 모델을 골라 주세요.',
  policy: (agent) => `${agent}의 안전 정책에 걸려 답하지 못했어요. 요청을 바꿔서 다시 시도해 주세요.`,
  rejected: (agent) => `${agent} 서버가 이 요청을 거절했어요. 요청을 바꾸거나 새 대화에서 다시 시도해 주세요.`,
  hook: (agent) => `${agent} 설정에 있는 훅이 이 요청을 막았어요.`,
  settings: (agent) => `${agent} 설정 파일에 오류가 있어요:`,
  unknown: (agent) => `${agent}가 답하지 못했어요. 다시 시도해 주세요.`,
}

const status = (code: string) => new RegExp(`(?:error|status):? ${code}\\b`, 'i')

/** For errors without a code of their own. The first match counts. */
const SIGNS: readonly [RegExp, FailureReason][] = [
  // It may name the credits that would lift it.
  [/usage limit/i, 'limit'],
  [/^to use .{0,20} with your .{0,20} plan/i, 'plan'],
  [/safeguards|usage policy|content.(management.)?(policy|filter)|(inappropriate|sensitive) content/i, 'policy'],
  [status('402'), 'spending'],
  [/\bcredits?\b|\bbalance\b|billing|payment|\bspend|key limit/i, 'spending'],
  // The account is known, but may not do this.
  [status('403'), 'rejected'],
  [status('401'), 'login'],
  [/authenticat|unauthori[sz]ed|oauth|\blog(ged)? ?in\b|api key/i, 'login'],
  [status('429'), 'limit'],
  [/rate.?limit|quota|too many requests/i, 'limit'],
  // The request's tools or settings, whatever the conversation's length.
  [/tools\[|max_tokens is/i, 'rejected'],
  [/context.?(window|length|limit)|(is|string) too long|too large|too many tokens|bytes to request/i, 'context'],
  [/(image|input|content length).{0,30} exceed|too m.{0,15}(images|media)|\d image.{0,30} in \w+ request/i, 'context'],
  [/model.{0,60}(not found|not exist|not supported|disabled)|(unknown|invalid) model/i, 'model'],
  [status('5\\d\\d'), 'busy'],
  [/overloaded|unavailable|server.?error|error (occurred )?while processing|at capacity/i, 'busy'],
  // An agent that has ended closes its connection to the app.
  [/network|connect(?!ion closed)|stream closed|socket|fetch failed|ECONN|ENOTFOUND|timed? ?out/i, 'connection'],
  [/routing discovery failed/i, 'connection'],
  [status('400'), 'rejected'],
  [/reject|forbidden|invalid.?request|bad request/i, 'rejected'],
]

export const reasonOfText = (text: string): FailureReason => SIGNS.find(([sign]) => sign.test(text))?.[1] ?? 'unknown'

/** An error with the agent's own words, and what they mean. */
export const failureOf = (reason: FailureReason | undefined, words: string): Error =>
  Object.assign(new Error(words), reason && { reason })

/** One whose message is the app's own sentence for the user. What the agent says stands beside it. */
export const failureWith = (reason: FailureReason, sentence: string, words = ''): Error =>
  Object.assign(new Error(sentence), { reason, words })

export const reasonOf = (error: unknown): FailureReason =>
  (error as { reason?: FailureReason } | null)?.reason ?? reasonOfText(messageOf(error))

/** How an answer has ended that its service has cut off; null for any other failure. */
export function stopReasonOf(error: unknown): 'max_tokens' | 'refusal' | null {
  if (/max_output_tokens/i.test(messageOf(error))) return 'max_tokens'
  return reasonOf(error) === 'policy' ? 'refusal' : null
}

const LONGEST_WORDS = 400

/** Returns what the agent or its service says, without the codes, addresses and JSON around it. */
export function innermostMessage(text: string): string {
  const json = fieldsOf(parseJson(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)))
  const inner = fieldsOf(json.error).message ?? json.message ?? json.detail ?? json.error
  if (typeof inner === 'string') return innermostMessage(inner)
  const words = text
    .replace(/^.*?API Error: (\d{3}\b)?|^Internal error: |^unexpected status \d{3}[^:,]*:?/s, '')
    .replace(/, (url|cf-ray|request id): .*/s, '')
    // An incomplete JSON, or the page of a proxy.
    .replace(/[{[]\s*["{[].*|<(!doctype|html|head|body)\b.*/is, '')
    .replace(/(https?:\/\/)([^\s/@]*@)?([^\s?#)]*)[^\s)]*/g, '$1$3')
    .trim()
  return maskSecrets(words)
}

/** Their sentences say it all. A failed connection has brought no words of the service. */
const COMPLETE: ReadonlySet<FailureReason> = new Set(['login', 'key', 'connection', 'context', 'policy'])

/**
 * Returns why a request failed, for the user: a sentence of the app, then what the agent or its service says. An error may
 * have its own sentence, with the service's `words` beside it. `resetAt`: when a usage limit resets.
 */
export function describeFailure(error: unknown, agent: string, resetAt: number | null = null): string {
  const message = messageOf(error)
  const { reason, words } = (error ?? {}) as { reason?: FailureReason; words?: string }
  // Some of them end with words for other parts of the app.
  const own = /^(.*요)\.?(?: \([\w ,]+\))?$/s.exec(message)?.[1]
  if (own && (!reason || words !== undefined)) return joinWords(`${own}.`, words ?? '', resetAt)

  const known = reasonOf(error)
  // "Claude 턴이 실패했어요: <Claude's words>"
  const [, start = '', rest = ''] = /^([^:/\\]*)(?:: (.*))?$/s.exec(message) ?? []
  const lead = /[가-힣]/.test(start) && start
  if (known === 'unknown' && lead) return joinWords(rest ? `${lead}:` : lead, rest, resetAt)
  return joinWords(SENTENCES[known](agent), COMPLETE.has(known) ? '' : lead ? rest : message, resetAt)
}

const joinWords = (sentence: string, words: string, resetAt: number | null) =>
  [sentence + describeReset(resetAt), cutText(innermostMessage(words), LONGEST_WORDS)].filter(Boolean).join(' ')

/** Returns whether an error means a lost connection to the agent, and the message for the user. */
export function describeSessionError(error: unknown): { closed: boolean; message: string } {
  const message = messageOf(error)
  if (!/ACP connection closed|EPIPE|write after end|Connection closed/i.test(message)) return { closed: false, message }
  return { closed: true, message: '에이전트 세션이 끊겼어요. 새 세션을 열고 같은 질문을 다시 보내 주세요.' }
}

/** Returns when a usage limit resets, as the end of a sentence about it. */
export function describeReset(resetAt: number | null, now = new Date()): string {
  const time = new Date((resetAt ?? 0) * 1_000)
  if (time <= now) return ''
  const day = time.toDateString() === now.toDateString() ? '' : `${time.getMonth() + 1}월 ${time.getDate()}일 `
  return ` 한도는 ${day}${clockTime(time)}에 풀려요.`
}

/** What keeps an agent from going on. `until`: when it tries again, in milliseconds. */
export interface Delay {
  reason: FailureReason
  until?: number
  attempt?: number
  attempts?: number
}

/** Returns the line that stands below the conversation while an agent waits for its model. */
export function describeDelay({ reason, until, attempt, attempts }: Delay): string {
  if (reason === 'limit' && until) {
    return `사용량 한도가 ${clockTime(new Date(until))}에 풀려요. 그때 자동으로 이어서 할게요.`
  }
  const count = attempt ? ` (${attempts ? `${attempt}/${attempts}` : `${attempt}번째`})` : ''
  return `${reason === 'connection' ? '연결이 끊겨' : '서버가 붐벼'} 다시 시도하고 있어요${count}`
}
