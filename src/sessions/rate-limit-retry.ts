import { fieldsOf } from '../shared/read-value.js'

/** The longest time that a user has to wait for a usage limit to reset. */
export const DEFAULT_MAX_WAIT_MS = 15 * 60_000
/** If the server's clock is slightly behind, a retry exactly at the reset would be refused. */
const RESET_MARGIN_MS = 2_000

/**
 * True if an agent was refused because the account's usage limit is reached. An error's code has priority over its
 * text.
 */
export function isRateLimitError(error: unknown): boolean {
  if (!error) return false
  const { code, message } = error as { code?: unknown; message?: unknown }
  return code ? code === 'rate_limit' : /rate_limit/i.test(String(message ?? error))
}

const isFuture = (seconds: unknown, now: number): seconds is number =>
  Number.isFinite(seconds) && (seconds as number) * 1_000 > now

function nearestReset(windows: readonly unknown[], now: number): number | null {
  const resets = windows.map((window) => fieldsOf(window).resetsAt)
  const future = resets.filter((seconds) => isFuture(seconds, now))
  return future.length > 0 ? Math.min(...future) : null
}

/** Returns when a limit resets, from the report that Claude sends with a refusal. Epoch seconds. */
export function resetSecondsFromLimit(report: unknown, now = Date.now()): number | null {
  const { resetsAt, unifiedWindows } = fieldsOf(report)
  // This window caused the refusal. Another one may reset earlier, but a retry would then be refused again.
  if (isFuture(resetsAt, now)) return resetsAt
  return nearestReset(Object.values(unifiedWindows ?? {}), now)
}

/** Returns when the next window of an account resets. Epoch seconds. */
export const resetSecondsFromUsage = (
  usage: { windows?: readonly { resetsAt: number | null }[] | null } | null | undefined,
  now = Date.now(),
): number | null => nearestReset(usage?.windows ?? [], now)

export interface RateLimitPlan {
  action: 'wait' | 'stop'
  waitMs: number
  /** Epoch seconds; null when no reset is known. */
  resetAt: number | null
}

export function planRateLimitWait({
  resetAt,
  now = Date.now(),
  maxWaitMs = DEFAULT_MAX_WAIT_MS,
}: {
  resetAt?: number | null
  now?: number
  maxWaitMs?: number
}): RateLimitPlan {
  if (typeof resetAt !== 'number' || !Number.isFinite(resetAt)) return { action: 'stop', waitMs: 0, resetAt: null }
  const waitMs = Math.max(0, resetAt * 1_000 - now + RESET_MARGIN_MS)
  return { action: waitMs > maxWaitMs ? 'stop' : 'wait', waitMs, resetAt }
}

/** Checks for a cancellation at least once a second. */
async function waitUnlessCancelled(milliseconds: number, isCancelled: () => boolean) {
  const deadline = performance.now() + milliseconds
  for (let left = milliseconds; left > 0 && !isCancelled(); left = deadline - performance.now()) {
    const pause = Math.min(1_000, left)
    await new Promise((resolve) => setTimeout(resolve, pause))
  }
}

/**
 * Runs a request and, when it is refused by a usage limit that resets soon, retries once after the reset. Rejects with
 * the error of an attempt, never with one of the waiting.
 */
export async function runWithRateLimitRetry<Outcome>({
  run,
  getResetAt = () => null,
  isCancelled = () => false,
  canRetry = () => true,
  onWait = () => {},
  wait = waitUnlessCancelled,
  now = Date.now,
  maxWaitMs = DEFAULT_MAX_WAIT_MS,
}: {
  run(): Promise<Outcome>
  getResetAt?(error: unknown): number | null
  /** The request was stopped, replaced or closed. */
  isCancelled?(): boolean
  /** False once a second attempt could repeat an effect. */
  canRetry?(): boolean
  onWait?(plan: RateLimitPlan): void
  wait?(milliseconds: number, isCancelled: () => boolean): Promise<void>
  now?(): number
  maxWaitMs?: number
}): Promise<Outcome> {
  const mayRetry = () => !isCancelled() && canRetry()
  try {
    return await run()
  } catch (error) {
    if (!isRateLimitError(error) || !mayRetry()) throw error
    const plan = planRateLimitWait({ resetAt: getResetAt(error), now: now(), maxWaitMs })
    if (plan.action === 'stop') throw error
    onWait(plan)
    await wait(plan.waitMs, isCancelled)
    if (!mayRetry()) throw error
  }
  return run()
}
