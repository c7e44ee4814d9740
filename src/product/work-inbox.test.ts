/*
 * Drives the notifier with a fixed clock and an in-memory world that serves as server, screen and
 * store at once. A poll reads the state that the previous one saved, so the order of the polls
 * within a test matters. The last tests check the notice's text and the page that a click opens,
 * without a notifier.
 */
import { expect, test } from 'vitest'
import { createWorkInboxNotifier, noticeOf, pageOf, type WorkInboxState } from './work-inbox.js'

const NOW = Date.parse('2026-11-14T00:00:00Z')
const DAY = 86_400_000
const signal = (id: number, priority = 70, age = 0) => ({ id, priority, createdAt: new Date(NOW - age).toISOString() })

function open(state: WorkInboxState | null = null) {
  const world = { state, status: 200, items: [] as unknown[], canShow: true, requests: 0 }
  const shown: string[] = []
  const notifier = createWorkInboxNotifier({
    now: () => NOW,
    async fetchSignals() {
      world.requests += 1
      return world
    },
    // Gives false while nothing can be shown, which keeps the signal unsaved; otherwise `push`
    // gives the new length, which counts as shown.
    notify: ({ id }, extra) => world.canShow && shown.push(extra ? `${id}+${extra}` : `${id}`),
    store: { load: () => world.state, save: (next) => Object.assign(world, { state: next }) },
  })
  async function poll(...items: unknown[]) {
    world.items = items
    await notifier.poll()
    return shown.splice(0)
  }
  return { world, notifier, poll }
}

test('a signal is announced once, when it is urgent and could be shown', async () => {
  const { world, poll } = open()
  // An age of exactly one day is still recent, so the first signal counts and its duplicate is
  // skipped. Priority 69 is below the limit of 70, signal 3 is a millisecond too old, and the last
  // two have no integer id.
  const items = [signal(1, 70, DAY), signal(1), signal(2, 69), signal(3, 90, DAY + 1), { id: '4' }, null]
  expect(await poll(...items)).toEqual(['1'])
  expect(await poll(...items)).toEqual([])
  world.canShow = false
  await poll(signal(2, 71))
  world.canShow = true
  // Age matters only at the first look, so the signal that could not be shown is still announced
  // at nine days.
  expect(await poll(signal(2, 71, 9 * DAY))).toEqual(['2'])
})

test('the third notice stands for the rest, and the oldest ids make room', async () => {
  const { world, poll } = open({ initialized: true, ids: Array.from({ length: 500 }, (_, index) => index + 1) })
  const items = [501, 502, 503, 504, 505].map((id) => signal(id))
  expect([await poll(...items), await poll(...items)]).toEqual([['501', '502', '503+2'], []])
  // 500 old and 5 new ids make 505; the last 500 are kept, which start at 6.
  expect([world.state?.ids.length, world.state?.ids[0]]).toEqual([500, 6])
})

test('after three failures only every sixth tick asks, until one succeeds', async () => {
  const { world, notifier } = open()
  world.status = 401
  for (let count = 0; count < 8; count++) await notifier.tick()
  expect([world.requests, world.state]).toEqual([3, null])
  world.status = 200
  // Ticks 4 to 8 were skipped. Tick 9 is the sixth and asks; its success ends the pause, so tick
  // 10 asks too.
  for (let count = 0; count < 2; count++) await notifier.tick()
  expect(world.requests).toBe(5)
})

test('long texts are cut between whole characters', () => {
  // The suffix takes 5 of the body's 120 characters, which leaves 115.
  expect(noticeOf({ id: 1, title: '😀'.repeat(100), summary: '😀'.repeat(130) }, 2, '담솔리빙')).toEqual({
    title: `담솔리빙 · 챙길 일: ${'😀'.repeat(80)}`,
    body: `${'😀'.repeat(115)} 외 2건`,
  })
})

test.each([
  [{ linkUrl: '/crm?a=1' }, '/crm?a=1'],
  [
    {
      linkUrl: '//evil.test/',
      actions: [
        { type: 'x', href: '/x' },
        { type: 'open_dashboard', href: '/ads' },
      ],
    },
    '/ads',
  ],
  [{ linkUrl: 'javascript:alert(1)' }, '/dashboard'],
  [{ linkUrl: 'https://shop.test@evil.test/' }, '/dashboard'],
  [{ linkUrl: '' }, '/dashboard'],
])('a click on %j opens %s', (fields, path) => {
  expect(pageOf({ id: 1, ...fields }, 'https://shop.test')).toBe(`https://shop.test${path}`)
})
