import type { TurnError } from './protocol.js'

const LOGIN_NEEDED = 'Codex 로그인이 필요해요 (login required)'

/** Why a turn failed. What the task runtime acts on gets our own sentence and code; the rest is told as Codex says it. */
export function describeTurnError(error: TurnError | null | undefined, otherwise: string): Error {
  const message = typeof error?.message === 'string' ? error.message : ''
  const info = error?.codexErrorInfo
  if (info === 'usageLimitExceeded') {
    // Its words say when the limit lifts.
    return Object.assign(new Error(`Codex 사용량 한도에 닿았어요. ${message}`.trim()), { code: 'rate_limit' })
  }
  const status = typeof info === 'object' && info ? Object.values(info)[0]?.httpStatusCode : null
  if (info === 'unauthorized' || status === 401) return new Error(LOGIN_NEEDED)
  return new Error(message || otherwise)
}
