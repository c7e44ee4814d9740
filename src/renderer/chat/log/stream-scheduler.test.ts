/*
 * Checks the scheduler's windows, `flushNow` and `reset` in one run on fake time, recording when
 * each batch comes out.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createStreamScheduler } from './stream-scheduler.js'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

it('hands the first item over at once, and the next ones together when the window ends', () => {
  const start = Date.now()
  const flushes: [number, string][] = []
  const scheduler = createStreamScheduler<string>((items) => flushes.push([Date.now() - start, items.join('')]), {
    now: Date.now,
  })
  // Takes a time since the start, not a step: `at(61)` after `at(10)` advances by 51.
  const at = (time: number) => vi.advanceTimersByTime(time - (Date.now() - start))

  scheduler.schedule('a')
  at(10)
  scheduler.schedule('b')
  // 'b' waited 0 + 60 - 10 = 50 ms and came out at 60, so 'c' waits until 120; the repeated 'c'
  // merges in the set.
  at(61)
  scheduler.schedule('c')
  at(70)
  scheduler.schedule('d')
  scheduler.schedule('c')
  at(125)
  scheduler.schedule('e')
  // Also forgets the last flush, so 'f' comes out at once, while 'g' waits and is dropped by
  // `reset`.
  scheduler.flushNow()
  scheduler.schedule('f')
  scheduler.schedule('g')
  scheduler.reset()
  at(300)
  scheduler.schedule('h')
  expect(flushes).toEqual([
    [0, 'a'],
    [60, 'b'],
    [120, 'cd'],
    [125, 'e'],
    [125, 'f'],
    [300, 'h'],
  ])
})
