/*
 * Plays several tasks on one computer against a real loopback server that maps a cookie value to a
 * member. Each task has a fake cookie store, and a further one keeps the last login for the next
 * start. A test edits a store or the accepted logins and then calls `check` or `show`, which pass
 * the new state on to the shared logins. Their work runs on in promises, so results are polled
 * for, and what must not happen is looked at after a pause.
 */
import { EventEmitter } from 'node:events'
import { createServer } from 'node:http'
import { beforeEach, expect, test } from 'vitest'
import { listenOnLoopback } from '../../base/loopback.js'
import type { ShellCookies } from '../../shell/shell.js'
import { createSharedLogins, type SharedLogin } from './shared-login.js'

/** The logins that the server accepts, with their members. */
let accepted: Record<string, string>
let wrenfieldUrl: string
beforeEach(async () => {
  accepted = { 'new of 1': '1', 'other of 1': '1', 'new of 2': '2' }
  const server = createServer(({ headers }, response) => {
    const memberId = accepted[headers.cookie?.split('=')[1] ?? '']
    response.writeHead(memberId ? 200 : 401).end(JSON.stringify({ memberId }))
  })
  wrenfieldUrl = `http://127.0.0.1:${await listenOnLoopback(server)}`
  return () => server.close()
})

const NAME = 'authjs.session-token'
function createStore(login: string | null) {
  const cookie = () => ({ name: NAME, domain: '127.0.0.1', path: '/', value: store.login })
  const store = Object.assign(new EventEmitter(), {
    login,
    /** What an answer that is on its way to the page will set. */
    late: null as string | null,
    flushStore: async () => {},
    get: async () => (store.login ? [cookie()] : []),
    // A late answer sets the cookie again after the removal, so the login is gone only if `stop`
    // has cleared `late` first.
    remove: async () => void (store.login = store.late),
    // No 'changed' event comes from here, so a copied login reaches the kept store only after
    // `check` or `show`.
    set: async ({ value }: { value: string }) => void (store.login = value),
    /** The browser removes a cookie whose time is over. */
    expire() {
      // Taken before the login is cleared, as the event must carry the cookie that is gone.
      const gone = cookie()
      store.login = null
      store.emit('changed', {}, gone, 'expired', true)
    },
  })
  return store
}

function createComputer(keptLogin: string | null) {
  const kept = createStore(keptLogin)
  const parent = createStore(null)
  let signedOut: string[] = []
  const openLogin = createSharedLogins({
    shell: { session: { defaultSession: { cookies: kept }, fromPartition: () => ({ cookies: parent }) } },
    config: { wrenfieldUrl },
    uiState: { signedOut: () => signedOut, setSignedOut: (next: string[]) => void (signedOut = next) },
  } as never)
  let onScreen: object | null = null

  /** Opens a task with the login that it had when it was last open. */
  async function open(own: string | null, { owner = null as string | null, isHidden = false } = {}) {
    const cookies = createStore(own)
    const task = { cookies, owner, loads: 0, hasLeft: false, shared: null as unknown as SharedLogin, check, show }
    task.shared = openLogin({
      cookies: cookies as unknown as ShellCookies,
      isOnScreen: () => onScreen === task,
      load: () => void (task.loads += 1),
      stop: () => void (cookies.late = null),
      memberLeft: () => void (task.hasLeft = true),
    })
    await task.shared.seeded
    function show() {
      onScreen = task
      task.shared.shown()
    }
    /** The server says who is signed in. */
    function check() {
      const memberId = accepted[cookies.login ?? ''] ?? null
      task.owner ??= memberId
      // A cookie that the server refuses has ended; a missing one counts as a sign-out if a member
      // was known before.
      task.shared.checked(memberId, { hasEnded: !memberId && cookies.login !== null, owner: task.owner })
    }
    if (!isHidden) show()
    check()
    return task
  }
  return { kept, open }
}
const settled = () => new Promise((resolve) => setTimeout(resolve, 100))

test.each([
  { name: 'that is kept', kept: 'new of 1', other: null, owner: '1', next: 'new of 1' },
  { name: 'that is kept, for a new conversation', kept: 'new of 2', other: 'new of 1', owner: null, next: 'new of 2' },
  { name: "that isn't the other member's", kept: 'new of 2', other: 'new of 1', owner: '1', next: 'new of 1' },
])('a login that has ended gives way to the one $name', async ({ next, kept, other, owner }) => {
  const computer = createComputer(kept)
  if (other) await computer.open(other, { isHidden: true })
  const task = await computer.open('old', { owner })
  // The server doesn't know 'old', so the first check starts the takeover. In the third case the
  // hidden task holds a login of the owner '1', which goes before the kept one of '2'.
  await expect.poll(() => [task.cookies.login, task.loads]).toEqual([next, 1])
  task.check()
  await expect.poll(() => computer.kept.login).toBe(next)
})

test("another member's login is never taken over, and an ended one never kept", async () => {
  const computer = createComputer('new of 2')
  const task = await computer.open('old', { owner: '1' })
  await settled()
  // The kept login belongs to '2' and the conversation to '1', so nothing is copied; without a
  // confirmed member 'old' isn't kept either.
  expect([task.cookies.login, task.loads, computer.kept.login]).toEqual(['old', 0, 'new of 2'])
})

test.each([
  { server: 'accepts', accepts: true },
  { server: 'refuses', accepts: false },
])(
  'who signs out is signed out everywhere until the next sign-in, when the server $server the old login',
  async ({ accepts }) => {
    const { kept, open } = createComputer(null)
    const hidden = await open('other of 1')
    const colleague = await open('new of 2')
    const task = await open('new of 1')
    await expect.poll(() => kept.login).toBe('new of 1')

    task.cookies.login = null
    if (!accepts) delete accepted['new of 1']
    const early = await open(null)
    hidden.cookies.late = 'other of 1'
    // The confirmed '1' becomes nobody with no cookie left: a sign-out. The other tasks of '1' are
    // stopped, emptied and loaded again, but not this one, whose member is already null.
    task.check()
    await expect.poll(() => [kept.login, hidden.cookies.login, hidden.loads]).toEqual([null, null, 1])
    expect([task.hasLeft, hidden.hasLeft, colleague.hasLeft]).toEqual([true, true, false])
    hidden.check()

    const [fresh, stored] = [await open(null), await open('other of 1')]
    // The server may still accept this login, but it is removed during seeding, without a load.
    expect([stored.cookies.login, stored.loads]).toEqual([null, 0])
    const left = [task, hidden, early, fresh, stored]
    for (const shown of left) shown.show()
    await settled()
    expect(left.flatMap(({ cookies }) => accepted[cookies.login ?? ''] ?? [])).toEqual([])
    expect(colleague.cookies.login).toBe('new of 2')

    accepted['newest of 1'] = '1'
    task.cookies.login = 'newest of 1'
    task.show()
    // The member was null before, so this is a new sign-in and takes '1' off the signed-out list.
    // After undefined or '1' the login would count as an old copy and be ended.
    task.check()
    const showAgain = () => {
      hidden.show()
      return hidden.cookies.login
    }
    await expect.poll(showAgain).toBe('newest of 1')
    expect((await open('other of 1')).cookies.login).toBe('other of 1')

    // She signs out before the server has been asked about the login that was taken over.
    hidden.cookies.login = null
    // The takeover has set the member itself, so the empty store already counts as a sign-out.
    hidden.check()
    await expect.poll(() => [kept.login, task.cookies.login]).toEqual([null, null])
  },
)

test('a sign-out counts also when the app ends at once', async () => {
  const { kept, open } = createComputer(null)
  const task = await open('new of 1')
  await expect.poll(() => kept.login).toBe('new of 1')
  task.cookies.login = null
  // No check has run since the cookie went: `save` sees the empty store itself and waits until the
  // kept login is removed.
  await task.shared.save()
  expect(kept.login).toBeNull()
})

test('a member who signs in before the server has noticed the sign-out of another stays signed in, alone', async () => {
  const { kept, open } = createComputer(null)
  const hidden = await open('other of 1')
  const task = await open('new of 1')
  task.cookies.login = 'new of 2'
  // The member goes straight from '1' to '2'. This task is set to '2' before those of '1' are
  // ended, which spares it, and the kept store is emptied before the new login is copied in.
  task.check()
  await expect
    .poll(() => [kept.login, hidden.cookies.login, task.cookies.login])
    .toEqual(['new of 2', null, 'new of 2'])
})

test.each(['server', 'browser'])('a login that the %s ends costs nobody another one', async (by) => {
  const { open } = createComputer(null)
  const hidden = await open('other of 1')
  const task = await open('new of 1')
  if (by === 'server') delete accepted['new of 1']
  else task.cookies.expire()
  // With the server, the cookie is still there but refused. With the browser, the expiry has
  // already set the member to null, so the empty store isn't taken for a sign-out.
  task.check()
  task.show()
  await expect.poll(() => task.cookies.login).toBe('other of 1')
  expect([hidden.cookies.login, hidden.loads, task.hasLeft]).toEqual(['other of 1', 0, false])
})
