/*
 * Checks which cookie changes and server answers count as another member or shop. An event emitter
 * plays the browser's cookies, and a variable holds what the server answers next. With fake timers
 * a test emits changes, moves the clock past the settle delay of 500 ms and then looks at the
 * callbacks. The steps of the first test build on each other, because the watch compares an answer
 * with the identity it stored before.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createIdentityWatch } from './identity-watch.js'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const member = (memberId: string, tenantId: string) => ({ memberId, tenant: { tenantId } })

test('another account or shop is noticed, a renewed login is not, and an expired one is no sign-out', async () => {
  const cookies = Object.assign(new EventEmitter(), { get: async () => [] })
  let changes = 0
  let hasEnded = false
  let answer: object | number = 401
  const watch = createIdentityWatch({
    wrenfieldUrl: 'https://shop.test',
    cookies: cookies as never,
    request: async () =>
      typeof answer === 'number' ? new Response(null, { status: answer }) : new Response(JSON.stringify(answer)),
    onCookie() {},
    onAnswer: (_answer, step) => void (hasEnded = step.hasEnded),
    onIdentityChange: () => void (changes += 1),
  })
  const cookie = { name: '__Secure-next-auth.session-token', domain: 'shop.test' }
  /** The cookie changes as given, one right after the other; returns how many changes are reported. */
  async function change(next: typeof answer, ...removed: boolean[]) {
    const before = changes
    answer = next
    for (const isRemoved of removed) cookies.emit('changed', {}, cookie, '', isRemoved)
    // Taken before the clock moves: the settle timer is still pending then, so the promise waits
    // for the check which that timer starts.
    const settled = watch.settled()
    await vi.advanceTimersByTimeAsync(500)
    await settled
    return changes - before
  }

  // The 401 stores "signed out" without a call of onIdentityChange, so the sign-in below is the
  // first change counted.
  await watch.refreshIdentityBaseline()
  expect(await change(member('1', '7'), false)).toBe(1)
  expect(await change(member('1', '7'), true, false)).toBe(0)
  expect(watch.isOutdated()).toBe(false)
  // A busy page sets the same cookie again and again.
  cookies.emit('changed', {}, cookie, 'inserted-no-change-overwrite', false)
  expect(watch.isOutdated()).toBe(false)
  // A failed request keeps the stored identity, so the next line still compares shop 8 with shop
  // 7.
  expect(await change(500, false)).toBe(0)
  expect(await change(member('1', '8'), false)).toBe(1)
  cookies.emit('changed', {}, cookie, 'expired', true)
  // No event is emitted by this call; the expiry above has already started the timer.
  expect([await change(401), hasEnded]).toEqual([1, true])
  expect(await change(member('1', '8'), false)).toBe(1)
  expect([await change(401, true), hasEnded]).toEqual([1, false])
  expect(await change(member('2', '8'), false)).toBe(1)
  watch.dispose()
  expect(await change(member('1', '8'), false)).toBe(0)
})

test.each([
  { what: 'a login that the server refuses', isHeld: true },
  { what: 'a sign-out while the server is asked', isHeld: false },
])('$what has ended by itself: $isHeld', async ({ isHeld }) => {
  const cookie = { name: '__Secure-next-auth.session-token', domain: 'shop.test', value: 'hers' }
  let held = [cookie]
  const cookies = Object.assign(new EventEmitter(), { get: async () => held })
  const steps: boolean[] = []
  const watch = createIdentityWatch({
    wrenfieldUrl: 'https://shop.test',
    cookies: cookies as never,
    async request() {
      // The watch reads the cookies again after a refusal and drops the answer if they differ.
      // Only the check after the removal event then reports a step, with an empty login: false.
      if (!isHeld) held = []
      return new Response(null, { status: 401 })
    },
    onCookie() {},
    onAnswer: (_answer, { hasEnded }) => void steps.push(hasEnded),
    onIdentityChange() {},
  })
  await watch.refreshIdentityBaseline()
  if (!isHeld) cookies.emit('changed', {}, cookie, 'explicit', true)
  await vi.advanceTimersByTimeAsync(500)
  expect(steps).toEqual([isHeld])
  watch.dispose()
})
