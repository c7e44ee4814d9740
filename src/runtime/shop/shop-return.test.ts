/*
 * Lets fake time pass during the wait for an absent shop, while the test changes what the shop
 * answers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createShopReturn } from './shop-return.js'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('tells once when the tools can be had again, and looks less and less often until then', async () => {
  let answer: 'away' | 'no tools' | 'signed out' | 'back' = 'away'
  let looks = 0
  const told: boolean[] = []
  const link = {
    async servers() {
      looks++
      if (answer === 'away') throw new Error('away')
      return answer === 'signed out' ? null : []
    },
    count: async () => (answer === 'back' ? 288 : null),
  }
  const shopReturn = createShopReturn(
    { link, identity: { refreshIdentityBaseline: async () => false } },
    (isSignedIn) => told.push(isSignedIn),
  )
  shopReturn.wait()
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  // Each failed look doubles the wait from 3 up to 60 seconds: looks fall at 3, 9, 21, 45 and 93
  // seconds, then once a minute.
  expect(looks).toBeLessThan(20)
  answer = 'no tools'
  await vi.advanceTimersByTimeAsync(60_000)
  expect(told).toEqual([])
  answer = 'back'
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  // The timer isn't set again after a success, so the rest of the ten minutes adds nothing.
  expect(told).toEqual([true])

  answer = 'signed out'
  shopReturn.wait()
  await vi.advanceTimersByTimeAsync(60_000)
  shopReturn.wait()
  shopReturn.stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(told).toEqual([true, false])
})
