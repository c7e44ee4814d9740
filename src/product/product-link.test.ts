/*
 * Drives product links against a local sample shop that issues real tokens, with a stub in place
 * of the proxy process. Each test opens one or more tasks on a fresh user data folder, changes the
 * web cookie, the clock or the stored login, and then looks at the token file, the reported states
 * and the servers returned. Tasks in a test share one `login`, which is how the consent of one can
 * reach another.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type SampleShop, startSampleShop } from '../../sample/shop/server.js'
import { CATALOG } from '../../sample/shop/tools/catalog.js'
import { secretStorage } from '../../test/support/secret-storage.js'
import { listenOnLoopback } from '../base/loopback.js'
import type { McpServerEntry } from '../shared/sessions.js'
import type { ShellCookie } from '../shell/shell.js'
import { createProductLogin, TOKEN_FILE } from './login/product-login.js'
import { countMcpTools } from './mcp-probe.js'
import { createProductLink, type OpenLoginWindow } from './product-link.js'

const MINUTE = 60_000
/**
 * The stub proxy merely returns this entry, so nothing connects to its address.
 */
const entry: McpServerEntry = { name: 'wrenfield', type: 'http', url: 'http://127.0.0.1:1/mcp', headers: [] }

let shop: SampleShop
let userDataDir: string
let login: ReturnType<typeof createProductLogin>
const links: ReturnType<typeof createProductLink>[] = []

beforeAll(async () => {
  shop = await startSampleShop({ now: () => Date.now() })
})
afterAll(() => shop.close())
beforeEach(() => {
  // Only `Date` is faked. Moving the clock makes tokens age but doesn't fire the link's interval
  // timer, so the tests call `renew` themselves, while network requests run in real time.
  vi.useFakeTimers({ toFake: ['Date'] })
  userDataDir = mkdtempSync(join(tmpdir(), 'product-link-'))
  login = createProductLogin({ userDataDir, secretStorage })
})
afterEach(() => {
  // Disposing comes before the folder is removed, since it stops the timer and deletes the token
  // file. `splice(0)` also empties the list for the next test.
  for (const link of links.splice(0)) link.dispose()
  rmSync(userDataDir, { recursive: true })
  vi.useRealTimers()
})

/** A task whose web app has the login cookie that `signIn` sets. */
function openTask(
  name: string,
  signIn: () => string | null = () => null,
  { start = async () => entry, mcpUrl = `${shop.url}/mcp`, hasMember = false } = {},
) {
  const folder = join(userDataDir, 'task-runtime', name)
  const cookies = {
    async get() {
      // `signIn` is called at each read, so a test can change or end the web login while its task
      // is open.
      const [cookieName, value] = signIn()?.split('=') ?? []
      return cookieName ? [{ name: cookieName, value } as ShellCookie] : []
    },
  }
  const config = { wrenfieldUrl: shop.url, mcpUrl, mcpToken: null }
  const states: object[] = []
  const proxy = {
    start,
    stop: async () => {},
    clearReadCache() {},
    describe: async () => null,
  }
  const onState = (change: object) => states.push(change)
  const onLoginEnded = () => states.push({ status: 'login ended' })
  const link = createProductLink({ config, login, folder, cookies, hasMember, proxy, onState, onLoginEnded })
  links.push(link)
  const file = join(folder, TOKEN_FILE)
  return { link, states, file, token: () => (existsSync(file) ? readFileSync(file, 'utf8') : null) }
}

/**
 * Gives null when the server refuses the token, which lets a test tell a live token from an
 * expired one.
 */
const toolsWith = (accessToken: string | null) => countMcpTools({ mcpUrl: `${shop.url}/mcp`, accessToken })

/** The user's action in the login window: agrees, refuses, or closes it. */
const answerWith =
  (account: string | null): OpenLoginWindow =>
  (url, closed) => {
    if (account === null) closed(new Error('연결 창을 닫았어요. 다시 시도할 수 있어요.'))
    else {
      // The page's own query parameters are sent back with the chosen account added. An empty
      // account stands for a refusal.
      const body = new URLSearchParams([...new URL(url).searchParams, ['account', account]])
      void fetch(`${shop.url}/oauth/authorize`, { method: 'POST', body })
    }
    return () => {}
  }

test("the task's web login gives its agent the tools, and its end takes them away", async () => {
  let cookie: string | null = shop.cookieFor('m1', 'saebomgyeol')
  const { link, states, file, token } = openTask('one', () => cookie)
  await link.refreshWrenfieldState()
  expect(states).toEqual([
    { status: 'checking' },
    { status: 'connected', source: 'web', toolCount: CATALOG.size, error: null },
  ])
  // The mask removes the file type bits and leaves the permissions: the owner alone may read and
  // write the token.
  expect(statSync(file).mode & 0o777).toBe(0o600)

  const first = token()
  // A web token that lives an hour is due after 50 minutes, so nothing happens at 49 and the next
  // minute brings a new one.
  vi.advanceTimersByTime(49 * MINUTE)
  await link.renew()
  expect(token()).toBe(first)
  vi.advanceTimersByTime(MINUTE)
  await link.renew()
  expect(token()).not.toBe(first)
  // The first token is now 61 minutes old and refused, while its successor is 11 minutes old and
  // still works.
  vi.advanceTimersByTime(11 * MINUTE)
  expect([await toolsWith(first), await toolsWith(token())]).toEqual([null, CATALOG.size])

  // The server has ended the login, and no cookie has changed.
  const known = cookie
  cookie = 'wrenfield_session=ended'
  vi.advanceTimersByTime(50 * MINUTE)
  await link.renew()
  expect(states.at(-1)).toEqual({ status: 'login ended' })
  cookie = known
  // The failed renewal has left the old token as the current one, already due, so the next check
  // tries again and succeeds with the restored cookie.
  vi.advanceTimersByTime(MINUTE)
  await link.renew()
  expect(await toolsWith(token())).toBe(CATALOG.size)

  cookie = null
  // Without a cookie or a stored login no token can be chosen, so asking for the servers also
  // deletes the token file.
  link.webSessionChanged()
  expect(await link.currentMcpServers()).toBeNull()
  expect(token()).toBeNull()
})

test.each([
  { refusals: 1, state: { status: 'connected', source: 'web', toolCount: 2, error: null } },
  {
    refusals: 2,
    state: {
      status: 'disconnected',
      source: null,
      toolCount: null,
      error: expect.stringMatching(/^쇼핑몰 도구 서버\(127\.0\.0\.1:\d+\)가 답하지 않아요/),
    },
  },
])('a tool server that refuses $refusals lists is $state.status', async ({ refusals, state }) => {
  // Three entries but two names: the count is 2, the first `sales` keeps its title, and `orders`
  // is shown by its name.
  const tools = [{ name: 'sales', title: '매출' }, { name: 'orders' }, { name: 'sales', title: '다른 매출' }]
  let asked = 0
  const server = createServer((_request, response) => {
    // Counting tries twice. One refusal is therefore made good by the second try, while two use up
    // both.
    asked += 1
    if (asked > refusals) response.end(JSON.stringify({ result: { tools } }))
    else response.writeHead(503).end()
  })
  const mcpUrl = `http://127.0.0.1:${await listenOnLoopback(server)}/mcp`
  onTestFinished(() => void server.close().closeAllConnections())
  const { link, states } = openTask('one', () => shop.cookieFor('m1', 'saebomgyeol'), { mcpUrl })
  await link.refreshWrenfieldState()
  expect(states.at(-1)).toEqual(state)
  // Starting over makes `connect` meet the same refusals. It must not open a window, because the
  // web login already provides a token.
  asked = 0
  expect(await link.connect(() => expect.unreachable())).toMatchObject(
    state.error ? { ok: false, error: state.error } : { ok: true },
  )
  // The refusals are used up by now, and the token is still current even after a failed count, so
  // the list can be read.
  expect((await link.listTools()).tools).toMatchObject([{ title: '매출' }, { title: 'orders' }])
})

test('without a web login the user connects once, and all tasks share the login and its renewal', async () => {
  const [one, other] = [openTask('one'), openTask('other')]
  expect(await one.link.currentMcpServers()).toBeNull()
  expect(await one.link.connect(answerWith('m1 damsol'))).toEqual({ ok: true, notice: '렌필드 계정이 연결됐어요.' })
  // Reading as latin1 accepts arbitrary bytes, so the search works on an encrypted file too.
  expect(readFileSync(join(userDataDir, 'mcp-token.bin'), 'latin1')).not.toContain('accessToken')

  expect(await Promise.all([one.link.currentMcpServers(), other.link.currentMcpServers()])).toEqual([[entry], [entry]])
  const first = one.token()
  // A stored login is due in its last minute, so an hour's token is renewed at 59.5 minutes. Both
  // tasks ask at once and must end up with the same new token.
  vi.advanceTimersByTime(59.5 * MINUTE)
  await Promise.all([one.link.renew(), other.link.renew()])
  expect(one.token()).not.toBe(first)
  expect(other.token()).toBe(one.token())
  vi.advanceTimersByTime(MINUTE)
  expect(await toolsWith(one.token())).toBe(CATALOG.size)

  // Disconnected during a renewal, which must leave nothing behind.
  vi.advanceTimersByTime(59 * MINUTE)
  // The renewal isn't awaited yet, so `forget` runs while it is under way.
  const renewal = one.link.renew()
  login.forget()
  await renewal
  expect(existsSync(join(userDataDir, 'mcp-token.bin'))).toBe(false)
})

test("a member's conversation works by no consent until the user gives it there", async () => {
  // `hasMember` pins the task to its web login, so the consent given in the other task isn't used
  // here.
  const hers = openTask('hers', undefined, { hasMember: true })
  await openTask('his').link.connect(answerWith('m2 saebomgyeol'))
  expect(await hers.link.currentMcpServers()).toBeNull()
  // Closing the window makes the authorization fail before the pin is lifted.
  await hers.link.connect(answerWith(null))
  expect(await hers.link.currentMcpServers()).toBeNull()
  await hers.link.disconnect()
  // `allow` reverts the disconnect but leaves the pin, so there are still no servers.
  hers.link.allow()
  expect(await hers.link.currentMcpServers()).toBeNull()
  await hers.link.connect(answerWith('m2 saebomgyeol'))
  expect(await hers.link.currentMcpServers()).toEqual([entry])
})

test("a web login ends a member's consent, which would speak for whoever asks next", async () => {
  const [his, hers] = [openTask('his'), openTask('hers', () => shop.cookieFor('m1', 'saebomgyeol'))]
  await his.link.connect(answerWith('m2 saebomgyeol'))
  expect(await his.link.currentMcpServers()).toEqual([entry])
  // Taking up a web token makes the link forget the shared stored login, which leaves the next
  // task with neither.
  await hers.link.currentMcpServers()
  expect(await openTask('next').link.currentMcpServers()).toBeNull()
})

test('a token that a killed run has left goes at the next start', () => {
  const { file } = openTask('one')
  mkdirSync(dirname(file), { recursive: true })
  // A plain file among the task folders, which the cleanup has to get past.
  writeFileSync(join(userDataDir, 'task-runtime', '.DS_Store'), '')
  writeFileSync(file, 'left')
  // The shifted clock makes the file look 61 minutes old to the new login.
  createProductLogin({ userDataDir, secretStorage, now: () => Date.now() + 61 * MINUTE })
  expect(existsSync(file)).toBe(false)
})

test('a connection that the user refuses or gives up ends at once', async () => {
  const { link } = openTask('one')
  // The empty account is refused by the server, whereas null closes the window; both come back as
  // a result, not as an exception.
  expect(await link.connect(answerWith(''))).toEqual({ ok: false, error: '인증 거부: access_denied' })
  expect(await link.connect(answerWith(null))).toEqual({
    ok: false,
    error: '연결 창을 닫았어요. 다시 시도할 수 있어요.',
  })
})

test('disconnected stays disconnected, also after a restart, until the user connects', async () => {
  const signIn = () => shop.cookieFor('m1', 'saebomgyeol')
  const { link, token, states } = openTask('one', signIn)
  await link.currentMcpServers()
  await link.disconnect()
  expect([await link.currentMcpServers(), token()]).toEqual([null, null])
  // Just the disconnect reports states here: first the stored preference, then the connection.
  // Asking for the servers reports none.
  expect(states).toEqual([{ isOff: true }, { status: 'disconnected', source: null, toolCount: null, error: null }])

  // A second login on the same folder has to read the preference from disk, as after a restart.
  login = createProductLogin({ userDataDir, secretStorage })
  const later = openTask('later', signIn).link
  expect(await later.currentMcpServers()).toBeNull()
  // Closing the window would fail the connection, so this success shows that the web login
  // sufficed and no window was opened.
  expect(await later.connect(answerWith(null))).toMatchObject({ ok: true })
  expect(await later.currentMcpServers()).toEqual([entry])
})

test('disconnecting while the proxy starts is no failure', async () => {
  const { link } = openTask('one', () => shop.cookieFor('m1', 'saebomgyeol'), {
    async start() {
      // The disconnect takes effect before the throw, so the link finds that it may no longer
      // connect and returns null instead of passing the error on.
      void link.disconnect()
      throw new Error('the proxy has ended')
    },
  })
  expect(await link.currentMcpServers()).toBeNull()
})

test('a server that is away is told in a sentence', async () => {
  const { link, states } = openTask('one', () => shop.cookieFor('m1', 'saebomgyeol'))
  // Fetching the token now fails, and the refresh reports that as a state instead of rejecting.
  // Once the shop is back, the same link connects again.
  shop.setOffline(true)
  await link.refreshWrenfieldState()
  shop.setOffline(false)
  expect(states.at(-1)).toMatchObject({ status: 'disconnected', error: expect.stringMatching('연결하지 못했어요') })
  expect(await link.currentMcpServers()).toEqual([entry])
})

test('a cookie with Korean text is sent, and a request gets back a token file that has gone', async () => {
  const folder = join(userDataDir, 'task-runtime', 'korean')
  const cookies = { get: async () => [{ name: 'recent', value: '새봄결' } as ShellCookie] }
  // A configured token has no renewal time, so the later `prepareTurn` doesn't renew it.
  const config = { wrenfieldUrl: shop.url, mcpUrl: `${shop.url}/mcp`, mcpToken: 'fixed' }
  const proxy = {
    start: async () => entry,
    stop: async () => {},
    clearReadCache() {},
    describe: async () => null,
  }
  const link = createProductLink({ config, login, folder, cookies, proxy })
  links.push(link)
  // A 401 is an answer from the server, so the request was sent; a failure to send would have
  // thrown.
  expect((await link.request('/api/session/accounts/me')).status).toBe(401)
  await link.currentMcpServers()
  rmSync(join(folder, TOKEN_FILE))
  // The link still holds the token in memory and writes the deleted file again before the turn.
  await link.prepareTurn()
  expect(readFileSync(join(folder, TOKEN_FILE), 'utf8')).toBe('fixed')
})
