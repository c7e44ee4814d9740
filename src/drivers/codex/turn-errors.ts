import { type Delay, type FailureReason, failureOf, failureWith, reasonOfText } from '../../sessions/failure-words.js'
import type { TurnError } from './protocol.js'

export const loginNeeded = () => failureWith('login', 'Codex 로그인이 필요해요 (login required)')

const REASONS: Readonly<Record<string, FailureReason>> = {
  contextWindowExceeded: 'context',
  sessionBudgetExceeded: 'spending',
  apiKeySpendLimitExceeded: 'spending',
  projectSpendLimitExceeded: 'spending',
  organizationSpendLimitExceeded: 'spending',
  rateLimitExceeded: 'busy',
  serverOverloaded: 'busy',
  internalServerError: 'busy',
  flexUnavailable: 'busy',
  policyCapacityUnavailable: 'busy',
  modelNotFound: 'model',
  cyberPolicy: 'policy',
  bioPolicy: 'policy',
  misalignmentPolicyViolation: 'policy',
  httpConnectionFailed: 'connection',
  responseStreamConnectionFailed: 'connection',
  responseStreamDisconnected: 'connection',
  responseTooManyFailedAttempts: 'connection',
}

/** Begins the message of an answer that broke off, also when the service has ended it and says why. */
const BROKE_OFF = /^stream disconnected before completion: /

function readInfo(error: TurnError | null | undefined) {
  const info = error?.codexErrorInfo
  const [name = '', details] = typeof info === 'object' && info ? Object.entries(info)[0]! : [info ?? '']
  const message = String(error?.message ?? '').replace(BROKE_OFF, '')
  return { name, status: details?.httpStatusCode ?? null, message }
}

/** Reads the end of "… or try again at Dec 29th, 2026 3:05 PM."; there is no day when it is today. In seconds. */
function resetTimeIn(message: string): number | undefined {
  const [, day, year, time] =
    /try again at (?:(\w{3} \d{1,2})\w{2}, (\d{4}) )?(\d{1,2}:\d{2} [AP]M)/.exec(message) ?? []
  const minute = Date.parse(`${day ? `${day} ${year}` : new Date().toDateString()} ${time}`)
  // The limit resets within that minute.
  return Number.isNaN(minute) ? undefined : minute / 1_000 + 60
}

/** Returns the error of a failed turn, with Codex's own words unless the task runtime handles it. */
export function describeTurnError(error: TurnError | null | undefined, fallback = 'Codex 턴이 실패했어요.'): Error {
  const { name, status, message } = readInfo(error)
  const told = reasonOfText(message)
  // Used-up credits and a plan without Codex have the same name. Waiting doesn't help there.
  if (name === 'usageLimitExceeded' && !['spending', 'plan'].includes(told)) {
    return Object.assign(failureOf('limit', message), { code: 'rate_limit', resetAt: resetTimeIn(message) })
  }
  if (name === 'unauthorized' || status === 401) return loginNeeded()
  const reason = name === 'badRequest' && told === 'unknown' ? 'rejected' : REASONS[name]
  // With a status, the server has answered. Codex quotes it.
  return failureOf(reason === 'connection' && status ? undefined : reason, message || fallback)
}

/** Returns why Codex sends its request again. */
export function delayOf(error: TurnError | undefined): Delay {
  const { name, status, message } = readInfo(error)
  const [, attempt, attempts] = /(\d+)\/(\d+)/.exec(message) ?? []
  const isBusy = status || [REASONS[name], reasonOfText(String(error?.additionalDetails))].includes('busy')
  const reason = isBusy ? 'busy' : 'connection'
  return { reason, ...(attempt && { attempt: Number(attempt), attempts: Number(attempts) }) }
}
