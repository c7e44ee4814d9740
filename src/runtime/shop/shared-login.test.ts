import { EventEmitter } from 'node:events'
import { createServer } from 'node:http'
import { beforeEach, expect, test } from 'vitest'
import { listenOnLoopback } from '../../base/loopback.js'
import type { ShellCookies } from '../../shell/shell.js'
import { connectSharedLogin } from './shared-login.js'

/** The logins that the server accepts, with their members. */
const accepted: Record<string, string> = { 'new of 1': '1', 'new of 2': '2' }
let wrenfieldUrl: string
beforeEach(async () => {
  const server = createServer(({ headers }, response) => {
    const memberId = accepted[headers.cookie?.split('=')[1] ?? '']
    response.writeHead(memberId ? 200 : 401).end(JSON.stringify({ memberId }))
  })
  wrenfieldUrl = `http://127.0.0.1:${await listenOnLoopback(server)}`
  return () => server.close()
})

const NAME = 'authjs.session-token'
function createStore(login: string | null) {
  const store = Object.assign(new EventEmitter(), {
    login,
    flushStore: async () => {},
    get: async () => (store.login ? [{ name: NAME, domain: '127.0.0.1', path: '/', value: store.login }] : []),
    remove: async () => void (store.login = null),
    set: async ({ value }: { value: string }) => void (store.login = value),
  })
  return store
}

/** A task on screen beside another open one. The server refuses its login. */
async function open({ own, kept, other, member }: Record<'own' | 'kept' | 'other' | 'member', string | null>) {
  const [cookies, keptStore, otherStore] = [createStore(own), createStore(kept), createStore(other)]
  const pageWith = (store: object) => ({ isDestroyed: () => false, session: { cookies: store as ShellCookies } })
  const task = { webAppPage: pageWith(cookies) }
  let loads = 0
  const login = connectSharedLogin(
    { shell: { session: { defaultSession: { cookies: keptStore } } }, config: { wrenfieldUrl } } as never,
    { present: () => [task, { webAppPage: pageWith(otherStore) }], isActive: () => true } as never,
    task as never,
    { webApp: { page: task.webAppPage, load: async () => void (loads += 1) } as never, sources: [] },
  )
  await login.seeded
  login.shown()
  login.checked(false, member)
  await new Promise((resolve) => setTimeout(resolve, 200))
  return { login, cookies, seen: () => ({ own: cookies.login, kept: keptStore.login, loads }) }
}

test.each([
  { name: 'kept', own: 'old', kept: 'new of 1', other: null, member: '1', next: 'new of 1' },
  {
    name: 'of another task, for a new conversation',
    own: 'old',
    kept: 'old',
    other: 'new of 2',
    member: null,
    next: 'new of 2',
  },
  {
    name: "that isn't the other member's",
    own: 'old',
    kept: 'new of 2',
    other: 'new of 1',
    member: '1',
    next: 'new of 1',
  },
])('a login that has ended gives way to the one $name', async ({ next, ...logins }) => {
  const { login, seen } = await open(logins)
  expect(seen()).toEqual({ own: next, kept: logins.kept, loads: 1 })
  login.checked(true, logins.member)
  await expect.poll(() => seen().kept).toBe(next)
})

test("another member's login is never taken over, and an ended one never kept; it is replaced once there is one", async () => {
  const { login, cookies, seen } = await open({ own: 'old', kept: 'new of 2', other: null, member: '1' })
  expect(seen()).toEqual({ own: 'old', kept: 'new of 2', loads: 0 })
  accepted.old = '1'
  login.checked(true, '1')
  await expect.poll(() => seen().kept).toBe('old')
  delete accepted.old

  // A user who signs out stays signed out, also when the task is shown again.
  await cookies.remove()
  login.checked(false, '1')
  accepted.old = '1'
  login.shown()
  await new Promise((resolve) => setTimeout(resolve, 200))
  delete accepted.old
  expect(seen()).toEqual({ own: null, kept: 'old', loads: 0 })
})

test('a member who signs in right after another has signed out stays signed in', async () => {
  const { seen } = await open({ own: 'new of 1', kept: 'new of 2', other: null, member: '2' })
  expect(seen()).toEqual({ own: 'new of 1', kept: 'new of 2', loads: 0 })
})
