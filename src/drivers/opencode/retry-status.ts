import { type Delay, failureOf, reasonOfText } from '../../sessions/failure-words.js'
import { DEFAULT_MAX_WAIT_MS } from '../../sessions/rate-limit-retry.js'

/** OpenCode's state while it waits to send a request again. */
export interface RetryStatus {
  type?: string
  attempt?: number
  message?: string
  /** When it tries again, in milliseconds. */
  next?: number
}

/** Its own pauses between two attempts are shorter. Longer ones are those that the server has named. */
const LONGEST_PAUSE_MS = 35_000

export function delayOf({ attempt, message = '', next: until = 0 }: RetryStatus): Delay {
  const reason = reasonOfText(message)
  if (reason === 'limit' && until - Date.now() > LONGEST_PAUSE_MS) return { reason, until }
  return { reason: ['limit', 'spending', 'busy'].includes(reason) ? 'busy' : 'connection', attempt }
}

/** OpenCode waits for the end of a usage limit, however long that takes. Returns the error that ends the turn instead. */
export function longLimitError({ message = '', next = 0 }: RetryStatus): Error | null {
  if (next - Date.now() <= DEFAULT_MAX_WAIT_MS) return null
  return Object.assign(failureOf('limit', message), { code: 'rate_limit', resetAt: next / 1_000 })
}
