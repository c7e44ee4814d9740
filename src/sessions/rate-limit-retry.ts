/** The longest wait for a usage limit to lift that a user is asked to sit through. */
export const DEFAULT_MAX_WAIT_MS = 15 * 60_000
/** A server clock slightly behind would refuse a retry right at the reset. */
const RESET_MARGIN_MS = 2_000
const RATE_LIMIT_RE = /사용량 한도|rate_limit/i

/** Whether an agent was refused because the account's allowance is used up. An error's code counts before its text. */
export function isRateLimitError(error: unknown): boolean {
  if (!error) return false
  const { code, message } = error as { code?: unknown; message?: unknown }
  return code ? code === 'rate_limit' : RATE_LIMIT_RE.test(String(message ?? error))
}

const isFuture = (seconds: unknown, now: number): seconds is number =>
  Number.isFinite(seconds) && (seconds as number) * 1_000 > now

function nearestReset(windows: readonly unknown[], now: number): number | null {
  const resets = windows.map((window) => (window as { resetsAt?: unknown } | null)?.resetsAt)
  const future = resets.filter((seconds) => isFuture(seconds, now))
  return future.length > 0 ? Math.min(...future) : null
}

/** When a limit lifts, by the report that Claude sends with a refusal. Epoch seconds. */
export function resetSecondsFromLimit(report: unknown, now = Date.now()): number | null {
  if (typeof report !== 'object' || !report) return null
  const { resetsAt, unifiedWindows } = report as { resetsAt?: unknown; unifiedWindows?: unknown }
  // This is the window that refused. Another one may reset earlier, and the retry would be refused again.
  if (isFuture(resetsAt, now)) return resetsAt
  return nearestReset(Object.values(unifiedWindows ?? {}), now)
}

/** When the next window of an account resets. Epoch seconds. */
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

/** Looks at least once a second whether anybody still waits. */
async function waitUnlessCancelled(milliseconds: number, isCancelled: () => boolean) {
  const deadline = performance.now() + milliseconds
  for (let left = milliseconds; left > 0 && !isCancelled(); left = deadline - performance.now()) {
    const pause = Math.min(1_000, left)
    await new Promise((resolve) => setTimeout(resolve, pause))
  }
}

/**
 * Makes one attempt of a request and, when a usage limit refuses it and lifts soon, one more after the reset. The caller
 * gets the error of an attempt, never one of the waiting.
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
  getResetAt?(): number | null
  /** The request was stopped, replaced or closed. */
  isCancelled?(): boolean
  /** False once a second attempt could do something twice. */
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
    const plan = planRateLimitWait({ resetAt: getResetAt(), now: now(), maxWaitMs })
    if (plan.action === 'stop') throw error
    onWait(plan)
    await wait(plan.waitMs, isCancelled)
    if (!mayRetry()) throw error
  }
  return run()
}
