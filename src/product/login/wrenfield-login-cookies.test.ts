/*
 * Moves logins between cookie stores that live in memory and checks what ends up in each. A store
 * keeps only names and values and adds the same fixed attributes to each cookie it returns. Its
 * `written` list records every `set`, which shows whether a store was left alone or written again.
 * The tokens are built from a member and a time of issue, the two claims by which the code under
 * test picks the newer one.
 */
import { expect, test } from 'vitest'
import type { ShellCookie, ShellCookies } from '../../shell/shell.js'
import { copyLogin, seedLoginCookies, shareRefreshToken } from './wrenfield-login-cookies.js'

const wrenfieldUrl = 'https://shop.test'
/**
 * Only the middle part is decoded, as base64url JSON, so the other two can be any text.
 */
const token = (sub: string, iat: number) =>
  `h.${Buffer.from(JSON.stringify({ sub, iat })).toString('base64url')}.signature`

/** A cookie store for a single host, which counts the writes. */
function createStore(cookies: Record<string, string>, domain = 'shop.test') {
  const written: Parameters<ShellCookies['set']>[0][] = []
  const held = new Map(Object.entries(cookies))
  // With an expiry date and no `session` flag, the cookie counts as lasting, and a copy has to
  // keep that date.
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
    // The address is ignored, as the store has one host; without a name, all cookies are returned.
    get: async ({ name }: { name?: string }) => [...held.keys()].filter((key) => !name || key === name).map(read),
    remove: async (_url: string, name: string) => void held.delete(name),
    set: async (details: Parameters<ShellCookies['set']>[0]) => {
      written.push(details)
      held.set(details.name!, details.value!)
    },
  }
}

const SESSION = 'authjs.session-token'
const seed = (target: ReturnType<typeof createStore>, sources: ReturnType<typeof createStore>[], others = sources) =>
  seedLoginCookies(target, { sources, others, wrenfieldUrl })

test('a new task gets the first login that it finds, whole and lasting', async () => {
  // A refresh token without a session cookie is not a login, so the target is filled from a
  // source, and the stray token goes because that source has none.
  const target = createStore({ refreshToken: 'of nobody' })
  // The parent has a cookie but no session, so the search moves on to the second store and never
  // reaches the third.
  const [parent, onScreen] = [createStore({ tracker: 'x' }), createStore({ [SESSION]: 'seed' })]
  await seed(target, [parent, onScreen, createStore({ [SESSION]: 'other' })])
  expect(target.values()).toEqual({ [SESSION]: 'seed' })
  expect(target.written).toEqual([
    {
      url: 'https://shop.test/',
      name: SESSION,
      value: 'seed',
      path: '/',
      secure: true,
      httpOnly: true,
      sameSite: 'lax',
      expirationDate: 2_000_000_000.5,
    },
  ])
})

// The target is signed in already, so only its refresh token may change. `new` and `old` have no
// readable claims, which lets the incoming one win; a token of member b never replaces one of
// member a, though it is newer.
test.each([
  { name: 'unreadable tokens', seed: 'new', task: 'old', kept: 'new' },
  { name: 'a newer token of the same member', seed: token('a', 2), task: token('a', 1), kept: token('a', 2) },
  { name: 'another member', seed: token('b', 2), task: token('a', 1), kept: token('a', 1) },
])('a reopened task keeps its shop; of its token, with $name: the right one', async ({ seed: other, task, kept }) => {
  const target = createStore({ [SESSION]: 'own shop', refreshToken: task })
  await seed(target, [createStore({ [SESSION]: 'other shop', refreshToken: other })])
  expect(target.values()).toEqual({ [SESSION]: 'own shop', refreshToken: kept })
})

// In the rows with the added `x`, both tokens have the issue time 3, so the texts decide. The
// longer text is the larger one, whether it arrives or is already held.
test.each([
  { name: 'a late, older token changes nothing', spread: token('a', 1), held: token('a', 2), writes: 0 },
  { name: 'a newer token reaches all', spread: token('a', 2), held: token('a', 1), writes: 1 },
  { name: 'of one second, the larger text wins', spread: `${token('a', 3)}x`, held: token('a', 3), writes: 1 },
  { name: 'and the smaller one loses', spread: token('a', 3), held: `${token('a', 3)}x`, writes: 0 },
  { name: 'another member keeps his own', spread: token('b', 2), held: token('a', 1), writes: 0 },
  { name: 'an equal value ends the spreading', spread: 'same', held: 'same', writes: 0 },
  { name: 'a login without a token gets none', spread: token('a', 2), held: undefined, writes: 0 },
])('$name', async ({ spread, held, writes }) => {
  const store = createStore(held ? { refreshToken: held } : {})
  await shareRefreshToken(createStore({ refreshToken: spread }).read('refreshToken'), [store])
  expect(store.written).toHaveLength(writes)
})

test('a login is replaced as a whole, and a sign-out replaces none', async () => {
  const kept = createStore({ [SESSION]: 'member 1', refreshToken: token('1', 9) })
  // The token of member 1 must go as well, although the source has no token to put in its place.
  expect(await copyLogin(createStore({ [SESSION]: 'member 2' }), kept, wrenfieldUrl)).toBe(true)
  // This source has a token but no session cookie, so it counts as signed out and the target stays
  // as it was.
  expect(await copyLogin(createStore({ refreshToken: token('1', 9) }), kept, wrenfieldUrl)).toBe(false)
  expect(kept.values()).toEqual({ [SESSION]: 'member 2' })
})
