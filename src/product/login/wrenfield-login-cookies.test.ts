import { expect, test } from 'vitest'
import type { ShellCookie, ShellCookies } from '../../shell/shell.js'
import { seedLoginCookies, shareLoginCookie } from './wrenfield-login-cookies.js'

const wrenfieldUrl = 'https://shop.test'
const token = (sub: string, iat: number) =>
  `h.${Buffer.from(JSON.stringify({ sub, iat })).toString('base64url')}.signature`

/** A cookie store for a single host, which counts the writes. */
function createStore(cookies: Record<string, string>, domain = 'shop.test') {
  const written: Parameters<ShellCookies['set']>[0][] = []
  const held = new Map(Object.entries(cookies))
  const read = (name: string): ShellCookie => ({
    name,
    value: held.get(name)!,
    domain,
    hostOnly: true,
    path: '/',
    secure: true,
    httpOnly: true,
    sameSite: 'lax',
    expirationDate: 2_000_000_000.5,
  })
  return {
    written,
    read,
    values: () => Object.fromEntries(held),
    flushStore: async () => {},
    get: async ({ name }: { name?: string }) => [...held.keys()].filter((key) => !name || key === name).map(read),
    set: async (details: Parameters<ShellCookies['set']>[0]) => {
      written.push(details)
      held.set(details.name!, details.value!)
    },
  }
}

test('a new task starts signed in, with lasting cookies', async () => {
  const target = createStore({})
  await seedLoginCookies(createStore({ session: 'seed' }), target, wrenfieldUrl)
  expect(target.written).toEqual([
    {
      url: 'https://shop.test/',
      name: 'session',
      value: 'seed',
      path: '/',
      secure: true,
      httpOnly: true,
      sameSite: 'lax',
      expirationDate: 2_000_000_000.5,
    },
  ])
})

test.each([
  { name: 'unreadable tokens', seed: 'new', task: 'old', kept: 'new' },
  { name: 'a newer token of the same member', seed: token('a', 2), task: token('a', 1), kept: token('a', 2) },
  { name: 'another member', seed: token('b', 2), task: token('a', 1), kept: token('a', 1) },
])('a reopened task keeps its shop; of its token, with $name: the right one', async ({ seed, task, kept }) => {
  const target = createStore({ session: 'own shop', refreshToken: task })
  await seedLoginCookies(createStore({ session: 'other shop', refreshToken: seed }), target, wrenfieldUrl)
  expect(target.values()).toEqual({ session: 'own shop', refreshToken: kept })
})

test.each([
  { name: 'a late, older token changes nothing', spread: token('a', 1), held: token('a', 2), writes: [0, 0] },
  { name: 'a newer token reaches all', spread: token('a', 2), held: token('a', 1), writes: [1, 1] },
  {
    name: 'of one second, the larger text wins',
    spread: `${token('a', 3)}x`,
    held: token('a', 3),
    writes: [1, 1],
  },
  { name: 'and the smaller one loses', spread: token('a', 3), held: `${token('a', 3)}x`, writes: [0, 0] },
  { name: 'another member only becomes the seed', spread: token('b', 2), held: token('a', 1), writes: [1, 0] },
  { name: 'an equal value ends the spreading', spread: 'same', held: 'same', writes: [0, 0] },
])('$name', async ({ spread, held, writes }) => {
  const [seed, sibling] = [createStore({ refreshToken: held }), createStore({ refreshToken: held })]
  const cookie = createStore({ refreshToken: spread }).read('refreshToken')
  await shareLoginCookie({ cookie, removed: false, wrenfieldUrl, seed, siblings: [sibling] })
  expect([seed, sibling].map(({ written }) => written.length)).toEqual(writes)
})

test('the shop choice goes to the seed alone; a sign-out and other sites go nowhere', async () => {
  const [seed, sibling] = [createStore({}), createStore({ session: 'own' })]
  const share = (cookie: ShellCookie, removed = false) =>
    shareLoginCookie({ cookie, removed, wrenfieldUrl, seed, siblings: [sibling] })
  await share(createStore({ session: 'new' }).read('session'))
  await share(createStore({ refreshToken: 'x' }).read('refreshToken'), true)
  await share(createStore({ tracker: 'x' }, 'test.evil').read('tracker'))
  expect([seed.values(), sibling.written]).toEqual([{ session: 'new' }, []])
})
