/*
 * Runs the registry of members and shops against a fake shell and a fake hub, with small objects
 * as the tasks' web apps. Tasks enter and show a member in a shop; the features' work and the page
 * openings write lines to one list, and the hub's logins go to another. The tests compare both
 * lists to see when work begins and ends, when a stored login is reused, and which task may speak
 * for a shop.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { createFakeShell } from '../../../test/support/fake-shell.js'
import { loadConfig } from '../../main/config.js'
import { createMemberShops, type WebApp } from './member-shops.js'

let userDataDir: string
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'member-shops-'))
  // Vitest runs a function returned from beforeEach after the test, so no stored login reaches the
  // next one.
  return () => rmSync(userDataDir, { recursive: true })
})

/** The registry with a hub that logs in everybody by the name in the cookie, and notes what features are told. */
function open() {
  const told: string[] = []
  const { shell } = createFakeShell({ userDataDir })
  const logins: string[] = []
  const shops = createMemberShops(
    { shell, userDataDir, config: loadConfig('/', { TALVERN_URL: 'http://hub.test' }) },
    ({ tenantId, member }) => {
      const name = `${member.id}/${tenantId}`
      told.push(`begin ${name}`)
      return [
        {
          hubReady: () => void told.push(`ready ${name}`),
          end: (signedOut) => void told.push(`${signedOut ? 'leave' : 'end'} ${name}`),
        },
      ]
    },
    {
      async fetch(url, init) {
        if (!String(url).endsWith('/login/desktop')) return Response.json({})
        const { cookie } = JSON.parse(String(init?.body))
        logins.push(cookie)
        return Response.json({ token: `token of ${cookie}`, member: { role: 'staff' } })
      },
    },
  )
  function enter(name: string, more: Partial<WebApp> = {}) {
    const webApp: WebApp = {
      // The cookie is the task's name, so the list of logins shows which task spoke for the
      // member.
      cookieHeader: async () => name,
      request: async (path) => new Response(`${name} ${path}`),
      isOutdated: () => false,
      settled: async () => {},
      isOnScreen: () => false,
      open: (url) => void told.push(`${name} opens ${url}`),
      hubChanged() {},
      ...more,
    }
    const task = shops.enter(webApp)
    return {
      ...task,
      show: (memberId: string | null, tenantId = 't1', hasEnded = false) =>
        task.show(memberId === null ? null : { memberId, shop: { tenantId, name: null } }, hasEnded),
    }
  }
  // Reading also empties the list, so an expectation sees just the lines since the last call.
  return { shops, enter, logins, told: () => told.splice(0) }
}

test("a shop's work lasts from its first task to its last, and a sign-out in one task leaves the others alone", async () => {
  const { shops, enter, logins, told } = open()
  const [first, second] = [enter('first'), enter('second')]
  first.show('m1')
  second.show('m1')
  await vi.waitUntil(() => first.member()?.hubStatus().state === 'ready')
  expect([told(), logins]).toEqual([['begin m1/t1', 'ready m1/t1'], ['first']])

  second.show('m1', 't2')
  expect(told()).toEqual(['begin m1/t2', 'ready m1/t2'])
  // The second task still shows m1, so the shop's work gets "end" rather than "leave" and the hub
  // login stays.
  first.show(null)
  expect(told()).toEqual(['end m1/t1'])
  expect(second.member()?.hubStatus().state).toBe('ready')

  // Another member never gets her login, and hers is kept for the next start when the task is only closed.
  first.show('m2')
  await vi.waitUntil(() => first.member()?.hubStatus().state === 'ready')
  second.leave()
  enter('third').show('m1')
  await vi.waitUntil(() => shops.member('m1')?.hubStatus().state === 'ready')
  // The second login is that of m2, made through the first task. m1 comes back in the third task
  // on her kept token, without a login of her own.
  expect([told().filter((line) => line.includes('m1')), logins]).toEqual([
    ['end m1/t2', 'begin m1/t1', 'ready m1/t1'],
    ['first', 'first'],
  ])
})

test('after the sign-out of her last task a member logs in to the hub anew, but not when her login has run out', async () => {
  const { enter, logins, told } = open()
  const task = enter('task')
  // The count is that of logins so far: the sign-out in round one forces a second login in round
  // two, while the expiry there keeps the token for round three.
  for (const [hasEnded, end, count] of [
    [false, 'leave m1/t1', 1],
    [true, 'end m1/t1', 2],
    [false, 'leave m1/t1', 2],
  ] as const) {
    task.show('m1')
    await vi.waitUntil(() => task.member()?.hubStatus().state === 'ready')
    task.show(null, undefined, hasEnded)
    expect([told().at(-1), logins.length]).toEqual([end, count])
  }
})

test('an answer counts only from a task that shows the member and the shop from the question to the answer', async () => {
  const { shops, enter, told } = open()
  const changing = enter('changing', {
    isOnScreen: () => true,
    async request() {
      // Moves the task to t2 while its answer for t1 is under way, so that answer is discarded.
      changing.show('m1', 't2')
      return new Response('of the other shop')
    },
  })
  enter('outdated', { isOutdated: () => true }).show('m1')
  changing.show('m1')
  // The outdated task still shows t1, which keeps this record open after the other task has moved
  // on.
  const shop = shops.find('t1')!
  expect(await shop.request('/signals')).toBeNull()
  enter('steady').show('m1')
  expect(await (await shop.request('/signals'))?.text()).toBe('steady /signals')
  told()
  shop.open('/inbox')
  // Opening a page needs a task that shows the shop, not a confirmed login, so the outdated task,
  // which entered before the steady one, is chosen.
  expect(told()).toEqual(['outdated opens /inbox'])
})
