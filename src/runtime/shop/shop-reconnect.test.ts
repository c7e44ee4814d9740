/*
 * Runs the reconnect on fake timers with a link whose answer the test switches, and records polls
 * and calls.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createShopReconnect } from './shop-reconnect.js'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('tells once when the tools can be had again, and looks less and less often until then', async () => {
  let answer: 'away' | 'no tools' | 'signed out' | 'back' = 'away'
  let polls = 0
  const calls: boolean[] = []
  const link = {
    async currentMcpServers() {
      polls++
      if (answer === 'away') throw new Error('away')
      // An empty list still means signed in, so `count` is asked; null skips it.
      return answer === 'signed out' ? null : []
    },
    count: async () => (answer === 'back' ? 288 : null),
  }
  const reconnect = createShopReconnect(
    { link, identity: { refreshIdentityBaseline: async () => false } },
    (isSignedIn) => calls.push(isSignedIn),
  )
  reconnect.start()
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  // With waits of 3, 6, 12, 24 and 48 seconds and then 60 each time, ten minutes hold 13 polls; a
  // fixed 3 seconds would give 200.
  expect(polls).toBeLessThan(20)
  answer = 'no tools'
  await vi.advanceTimersByTimeAsync(60_000)
  expect(calls).toEqual([])
  answer = 'back'
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  expect(calls).toEqual([true])

  answer = 'signed out'
  reconnect.start()
  await vi.advanceTimersByTimeAsync(60_000)
  reconnect.start()
  // Stopped before its first poll, so this start adds no call.
  reconnect.stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(calls).toEqual([true, false])
})
