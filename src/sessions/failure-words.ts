import { clockTime } from '../shared/clock-time.js'
import { messageOf } from '../shared/message-of.js'

/** What an agent's request to its model can fail with. */
export type FailureReason =
  | 'login'
  | 'key'
  | 'connection'
  | 'busy'
  | 'limit'
  | 'spending'
  | 'context'
  | 'model'
  | 'policy'
  | 'rejected'
  | 'unknown'

const SENTENCES: Readonly<Record<FailureReason, (agent: string) => string>> = {
  login: (agent) => `${agent} 로그인이 필요해요. 설정에서 다시 로그인해 주세요.`,
  key: (agent) => `${agent} API 키가 올바르지 않아요. 설정에서 키를 확인해 주세요.`,
  connection: (agent) => `${agent} 서버와 연결이 끊겼어요. 인터넷 연결을 확인하고 다시 시도해 주세요.`,
  busy: (agent) => `${agent} 서버가 붐벼 답하지 못했어요. 잠시 뒤 다시 시도해 주세요.`,
  limit: (agent) => `${agent} 사용량 한도에 닿았어요. 잠시 후 다시 시도해 주세요.`,
  spending: (agent) => `${agent} 계정에서 쓸 수 있는 금액을 모두 썼어요. 계정의 결제 설정을 확인해 주세요.`,
  context: () => '대화가 너무 길어서 답하지 못했어요. 새 대화를 열어 이어서 해 주세요.',
  model: () => '선택한 모델을 찾지 못했어요. 다른 모델을 골라 주세요.',
  policy: (agent) => `${agent}의 안전 정책에 걸려 답하지 못했어요. 요청을 바꿔서 다시 시도해 주세요.`,
  rejected: (agent) => `${agent} 서버가 이 요청을 거절했어요. 요청을 바꾸거나 새 대화에서 다시 시도해 주세요.`,
  unknown: (agent) => `${agent}가 답하지 못했어요. 다시 시도해 주세요.`,
}

/** For errors without a code of their own. The first match counts. */
const SIGNS: readonly [RegExp, FailureReason][] = [
  [/authenticat|unauthori[sz]ed|api key|\b40[13]\b/i, 'login'],
  [/rate.?limit|usage limit|quota|too many requests|\b429\b/i, 'limit'],
  [/context.?(window|length|limit)|(prompt|input) is too long|too many tokens/i, 'context'],
  [/model.{0,60}(not found|not exist|not supported)|(unknown|invalid) model/i, 'model'],
  [/overloaded|unavailable|server.?error|at capacity|\b5\d\d\b/i, 'busy'],
  [/network|connect|socket|fetch failed|ECONN|ENOTFOUND|timed? ?out|시간 초과/i, 'connection'],
  [/reject|invalid.?request|bad request|\b400\b/i, 'rejected'],
]

export const reasonOfText = (text: string): FailureReason => SIGNS.find(([sign]) => sign.test(text))?.[1] ?? 'unknown'

/** An error with the agent's own words, for the log, and what they mean. */
export const failureOf = (reason: FailureReason | undefined, words: string): Error =>
  Object.assign(new Error(words), reason && { reason })

/**
 * Returns why a request failed, for the user. The app's own sentences stay as they are; those of agents and their servers
 * are English or JSON, and only show the reason.
 */
export function describeFailure(error: unknown, agent: string): string {
  const message = messageOf(error)
  const { reason } = (error ?? {}) as { reason?: FailureReason }
  // Some of them end with words for other parts of the app.
  const own = /^(.*요\.?)(?: \([\w ,]+\))?$/s.exec(message)?.[1]
  if (!reason && own) return own
  return SENTENCES[reason ?? reasonOfText(message)](agent)
}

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
