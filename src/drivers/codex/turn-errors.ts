import type { TurnError } from './protocol.js'

const LOGIN_NEEDED = 'Codex 로그인이 필요해요 (login required)'

/**
 * Returns the error of a failed turn. Those that the task runtime handles get a message and code of our own; the rest
 * keep Codex's text.
 */
export function describeTurnError(error: TurnError | null | undefined, otherwise: string): Error {
  const message = typeof error?.message === 'string' ? error.message : ''
  const info = error?.codexErrorInfo
  if (info === 'usageLimitExceeded') {
    // The text contains when the limit resets.
    return Object.assign(new Error(`Codex 사용량 한도에 닿았어요. ${message}`.trim()), { code: 'rate_limit' })
  }
  const status = typeof info === 'object' && info ? Object.values(info)[0]?.httpStatusCode : null
  if (info === 'unauthorized' || status === 401) return new Error(LOGIN_NEEDED)
  return new Error(message || otherwise)
}
