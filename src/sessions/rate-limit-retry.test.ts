import { describe, expect, it, vi } from 'vitest'
import {
  isRateLimitError,
  planRateLimitWait,
  resetSecondsFromLimit,
  resetSecondsFromUsage,
  runWithRateLimitRetry,
} from './rate-limit-retry.js'

/**
 * In milliseconds, while resets are epoch seconds. `inSeconds(60)` is therefore 1,800,000,060.
 */
const now = 1_800_000_000_000
const inSeconds = (seconds: number) => now / 1_000 + seconds
/**
 * The text doesn't contain `rate_limit`, so only the code can identify this error.
 */
const limit = Object.assign(new Error('Claude 사용량 한도에 닿았어요.'), { code: 'rate_limit' })

it('tells a usage limit by the code of an error before its text', () => {
  const texts = [limit, new Error('RATE_LIMIT reached')]
  // A truthy code settles the question, so the matching text of the last two is never read.
  const others = [
    null,
    new Error('서버 오류'),
    { code: 'overloaded', message: 'rate_limit' },
    { code: -32000, message: 'rate_limit' },
  ]
  expect([...texts, ...others].map(isRateLimitError)).toEqual([true, true, false, false, false, false])
})

it('reads when a limit lifts', () => {
  // `broken` must be skipped without an error, as `null` has no fields to read.
  const windows = { five_hour: { resetsAt: inSeconds(60) }, seven_day: { resetsAt: inSeconds(900) }, broken: null }
  // The first report's own reset is still ahead, so 900 wins although a window lifts at 60. In the
  // second it has passed, so the nearest future window counts: 60.
  const reports = [
    { resetsAt: inSeconds(900), unifiedWindows: windows },
    { resetsAt: inSeconds(-60), unifiedWindows: windows },
  ]
  const none = [{ unifiedWindows: { five_hour: { resetsAt: inSeconds(-60) } } }, {}, null, 'text']
  const resets = [...reports, ...none].map((report) => resetSecondsFromLimit(report, now))
  expect(resets).toEqual([inSeconds(900), inSeconds(60), null, null, null, null])
  // No window is known to have caused a refusal here, so the nearest future reset is taken: 600
  // before 7,200.
  const usage = { windows: [{ resetsAt: inSeconds(7_200) }, { resetsAt: inSeconds(600) }, { resetsAt: null }] }
  expect([resetSecondsFromUsage(usage, now), resetSecondsFromUsage(null, now)]).toEqual([inSeconds(600), null])
})

// The wait is the time to the reset plus a margin of 2,000 ms, and never negative. 898 s gives
// exactly the limit of 900,000 ms and still waits; 900 s gives 902,000 and stops. For -5 the sum
// is -3,000, which becomes 0.
it.each([
  [600, 'wait', 602_000],
  [898, 'wait', 900_000],
  [900, 'stop', 902_000],
  [-5, 'wait', 0],
  [-1, 'wait', 1_000],
  [null, 'stop', 0],
])('waits for a limit that lifts soon: in %s seconds', (seconds, action, waitMs) => {
  const resetAt = seconds === null ? null : inSeconds(seconds)
  expect(planRateLimitWait({ resetAt, now })).toEqual({ action, waitMs, resetAt })
})

describe('a refused request', () => {
  // A separate object, so that `toBe` can tell the error of the second attempt from that of the
  // first.
  const second = new Error('또 안 돼요')
  interface Case {
    /**
     * The results of the runs in order: a string is returned, an error is thrown.
     */
    attempts: (Error | string)[]
    reset?: number
    canRetry?: boolean
    stopsWhileWaiting?: boolean
    outcome: Error | string
    runs: number
    waits: number
  }
  it.each<[string, Case]>([
    ['goes again after the reset', { attempts: [limit, '답'], reset: 600, outcome: '답', runs: 2, waits: 1 }],
    ['goes again once', { attempts: [limit, second], reset: 600, outcome: second, runs: 2, waits: 1 }],
    ['ends when the reset is far', { attempts: [limit], reset: 3_600, outcome: limit, runs: 1, waits: 0 }],
    ['ends when no reset is known', { attempts: [limit], outcome: limit, runs: 1, waits: 0 }],
    [
      'ends when it has used a tool',
      { attempts: [limit], reset: 1, canRetry: false, outcome: limit, runs: 1, waits: 0 },
    ],
    [
      'ends when stopped',
      { attempts: [limit], reset: 600, stopsWhileWaiting: true, outcome: limit, runs: 1, waits: 1 },
    ],
    ['ends with another error', { attempts: [second], reset: 600, outcome: second, runs: 1, waits: 0 }],
  ])('%s', async (_, { attempts, reset, canRetry = true, stopsWhileWaiting = false, outcome, runs, waits }) => {
    let cancelled = false
    const run = vi.fn(async () => {
      // A run beyond the list throws `undefined`, which matches no expected outcome.
      const attempt = attempts.shift()
      if (typeof attempt === 'string') return attempt
      throw attempt
    })
    const wait = vi.fn(async () => {
      // The stop arrives during the wait, after the first check has passed. Only the check after
      // the wait can prevent a second run.
      cancelled = stopsWhileWaiting
    })
    const onWait = vi.fn()
    const getResetAt = () => (reset ? inSeconds(reset) : null)
    const options = {
      run,
      wait,
      onWait,
      getResetAt,
      canRetry: () => canRetry,
      isCancelled: () => cancelled,
      now: () => now,
    }
    // Turns a rejection into a value, so answers and errors are compared in the same way, by
    // identity.
    const ended = await runWithRateLimitRetry(options).catch((error) => error)
    expect(ended).toBe(outcome)
    expect([run.mock.calls.length, wait.mock.calls.length, onWait.mock.calls.length]).toEqual([runs, waits, waits])
  })

  it('stops waiting within a second of a stop', async () => {
    // The wait computes its remaining time from `performance.now()`, so that clock has to move
    // together with the timers. `Date` stays real.
    vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] })
    let cancelled = false
    const run = vi.fn().mockRejectedValue(limit)
    const resetAt = Math.ceil(Date.now() / 1_000) + 600
    // The handler is attached at once, because the promise may reject while the timers advance and
    // before it is awaited.
    const ended = runWithRateLimitRetry({ run, getResetAt: () => resetAt, isCancelled: () => cancelled }).catch(
      (error) => error,
    )
    await vi.advanceTimersByTimeAsync(5_000)
    cancelled = true
    // A pause lasts 1,000 ms at most, so the flag is seen by the end of this step. With a longer
    // pause the `await` below would hang, since nothing moves the timers any more.
    await vi.advanceTimersByTimeAsync(1_000)
    expect(await ended).toBe(limit)
    vi.useRealTimers()
  })
})
