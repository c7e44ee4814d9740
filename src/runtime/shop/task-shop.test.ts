/*
 * Drives one task's shop against a loopback server whose signed-in member, open shop and failures
 * the tests set. `open` joins the real login, conversation and shop code to a fake page and proxy,
 * and returns the `world` to change along with views of the results. A test changes the world,
 * lets the shop settle or prepares a turn, and then looks at the refusal, the pinned shop or the
 * token on disk. The tests run concurrently in real time, so each has a server and a folder of its
 * own.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, type TestContext, test, vi } from 'vitest'
import { createFakeShell, FakePage } from '../../../test/support/fake-shell.js'
import { loadConfig } from '../../main/config.js'
import { createProductLogin, TOKEN_FILE } from '../../product/login/product-login.js'
import { readShopPin, shopPinFile } from '../../product/shop-pin.js'
import type { McpServerEntry } from '../../shared/sessions.js'
import { createTaskConversation } from '../task-conversation.js'
import { createMemberShops } from './member-shops.js'
import { createTaskShop } from './task-shop.js'

const PROXY_ENTRY: McpServerEntry = { name: 'wrenfield', type: 'http', url: 'http://127.0.0.1:9/mcp', headers: [] }

/** One task's shop, on a server whose signed-in member the test sets. */
async function open({ onTestFinished }: TestContext, { mcpToken = '', tokenSeconds = 3600 } = {}) {
  const world = { member: 1 as number | null, tenant: 1, isFailing: false, isAway: false }
  const server = createServer(({ url }, response) => {
    // Being away cuts the connection, and nobody signed in means 401 for every path. A failing
    // server still hands out tokens: only the reading of member and shop gets 503.
    if (world.isAway) response.destroy()
    else if (world.member === null) response.writeHead(401).end()
    else if (url === '/api/mcp/desktop-token') {
      response.end(JSON.stringify({ access_token: `of-${world.member}`, expires_in: tokenSeconds }))
    } else if (world.isFailing) response.writeHead(503).end()
    else response.end(JSON.stringify({ memberId: world.member, tenant: { tenantId: world.tenant } }))
  })
  // Port 0 takes a free one, as the tests run side by side.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const userDataDir = mkdtempSync(join(tmpdir(), 'task-shop-'))
  const { shell } = createFakeShell({ userDataDir })
  const page = new FakePage()
  const { cookies } = page.session
  // Read from `world` on each call, so the value changes with member and shop, as in '2-1'.
  const sessionCookie = () => ({
    name: 'authjs.session-token',
    domain: '127.0.0.1',
    value: `${world.member}-${world.tenant}`,
  })
  Object.assign(cookies, { get: async () => (world.member === null ? [] : [sessionCookie()]) })
  const notices: string[] = []
  const state: { memberId: string | null } = { memberId: null }
  const task = {
    id: 't',
    state: { get: () => state, set: (change: object) => void Object.assign(state, change) },
    sendToChat() {},
    features: () => ({
      taskCards: { followShop() {} },
      screen: { clearData() {} },
      setup: { signedIn() {} },
      browser: { setIdentity() {} },
    }),
    notice: (text: string) => void notices.push(text),
  }
  const conversation = createTaskConversation({ save: () => ({ saved: false }), setReadOutside() {} }, task, null)
  const config = loadConfig('/', {
    WRENFIELD_URL: url,
    TALVERN_URL: 'http://127.0.0.1:9',
    WRENFIELD_MCP_TOKEN: mcpToken,
  })
  const services = {
    userDataDir,
    config,
    memberShops: createMemberShops({ shell, config, userDataDir }, () => []),
    productLogin: createProductLogin({ userDataDir, secretStorage: shell.safeStorage }),
  }
  const onIdentityChange = vi.fn()
  const proxy = {
    start: async () => PROXY_ENTRY,
    stop: async () => {},
    clearReadCache() {},
    describe: async () => null,
  }
  const shop = createTaskShop(
    services,
    task as never,
    {
      webApp: { page } as never,
      login: { checked() {} },
      conversation,
      onIdentityChange,
      onOtherMember() {},
      isOnScreen: () => true,
      openPage() {},
    },
    { proxy },
  )
  onTestFinished(() => {
    // The shop goes first, while its server and folder still exist.
    shop.dispose()
    server.close()
    rmSync(userDataDir, { recursive: true, maxRetries: 3 })
  })
  const folder = join(userDataDir, 'task-runtime', 't')
  return {
    shop: {
      ...shop,
      // The part is read when the request is sent, not once the session has settled.
      prepareTurn: (sessionSettled: () => Promise<unknown>) =>
        shop.prepareTurn(async () => void (await sessionSettled()), conversation.part),
    },
    world,
    notices,
    conversation,
    onIdentityChange,
    /** Gets a token as a session start does. */
    connect: () => Promise.all([shop.link.currentMcpServers(), shop.identity.refreshIdentityBaseline()]),
    // Undefined when there is no pin to read; null when the pin names no shop.
    pinned: () => readShopPin(shopPinFile(folder))?.tenantId,
    token: () => readFileSync(join(folder, TOKEN_FILE), 'utf8'),
    /** The new cookie can be read at once, and is reported after `delayMs`. */
    change(next: Partial<typeof world>, delayMs = 0) {
      // The world changes before the event, so a cookie read in between already shows the new
      // login. A delayed report carries the state at its own time.
      Object.assign(world, next)
      const report = () => cookies.emit('changed', {}, sessionCookie(), '', world.member === null)
      if (delayMs > 0) setTimeout(report, delayMs)
      else report()
    },
  }
}
const atOnce = async () => {}

test.concurrent.for([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12])(
  'a request runs on the shop that was open when it was sent, or not at all (seed %i)',
  async (seed, context) => {
    let last = seed * 7_919
    // The same seed draws the same numbers: for 1, 7,919 times 48,271 gives 382,258,049, whose
    // remainder by 3 is 2, so `stir` first makes two changes. The product stays below 2^53 and is
    // thus exact.
    const random = (below: number) => (last = (last * 48_271) % 2_147_483_647) % below
    const { shop, world, change, pinned } = await open(context)
    await shop.identity.refreshIdentityBaseline()
    const stir = async () => {
      for (let count = random(3); count > 0; count -= 1) {
        await wait(random(600))
        // The shop id only rises, so no change returns to an earlier shop and a wrong pin can't
        // pass by chance.
        change({ member: 1 + random(2), tenant: world.tenant + 1, isFailing: random(4) === 0 }, random(30))
      }
    }
    await stir()
    let meant = String(world.tenant)
    // The request is sent before the second round of changes begins, so it means the shop noted
    // above, however long the session takes to settle.
    const [refusal] = await Promise.all([shop.prepareTurn(() => wait(random(900))), stir()])
    world.isFailing = false
    if (refusal) {
      // After a refusal the request has to be sent again, and then means the shop that is open
      // now.
      meant = String(world.tenant)
      // It is refused once more when it brings out that another member has signed in.
      await expect.poll(() => shop.prepareTurn(atOnce)).toBeNull()
    }
    // A shop opened after the request was let through must not move the pin.
    change({ tenant: 99 })
    await shop.identity.settled()
    expect(pinned()).toBe(meant)
  },
)

test.concurrent("a running turn keeps the tools when its member signs out, and never gets the next one's", async (context) => {
  // Tokens last a tenth of a second, so the old one soon runs out, while the server would already
  // give out the next member's.
  const { shop, connect, change, token } = await open(context, { tokenSeconds: 0.1 })
  await connect()
  change({ member: null })
  await shop.identity.settled()
  await shop.link.renew()
  expect(token()).toBe('of-1')
  // Also while the server hasn't yet said who has signed in.
  for (const isFailing of [true, false]) {
    change({ member: 2, isFailing })
    await shop.link.renew()
    expect(token()).toBe('of-1')
  }
  // Only a new session start takes the next member's token.
  await connect()
  expect(token()).toBe('of-2')
})

test.concurrent('a web login whose shop was never read gets no request, and a failed reading is repeated', async (context) => {
  const { shop, world, connect, change, pinned } = await open(context)
  world.isFailing = true
  await connect()
  expect(await shop.prepareTurn(atOnce)).toContain('확인하지 못했어요')
  change({ tenant: 2 })
  await shop.identity.settled()
  world.isFailing = false
  // No further cookie event comes, so the pin shows that the failed reading was repeated by
  // itself.
  await vi.waitUntil(() => pinned() === '2', 10_000)
})

test.concurrent('the agent can be asked without tools while the server has been away from the start', async (context) => {
  const { shop, connect, change, pinned } = await open(context)
  change({ isAway: true })
  await expect(connect()).rejects.toThrow('연결하지 못했어요')
  // Unlike a 503 before the first reading, a cut connection doesn't refuse the request; it leaves
  // no pin.
  expect([await shop.prepareTurn(atOnce), pinned()]).toEqual([null, undefined])
})

test.concurrent('a later request waits for a login whose cookie was not reported yet', async (context) => {
  const { shop, connect, change, conversation, onIdentityChange } = await open(context)
  await connect()
  await shop.prepareTurn(atOnce)
  // The cookie is new at once but reported 100 ms later, so the next request has to notice the
  // login without the event.
  change({ member: 2 }, 100)
  await shop.prepareTurn(atOnce)
  expect([onIdentityChange.mock.calls.length, conversation.part]).toEqual([1, 1])
})

test.concurrent('a message from before the next member has signed in is not sent', async (context) => {
  const { shop, connect, change } = await open(context)
  await connect()
  await shop.prepareTurn(atOnce)
  change({ member: 2 })
  expect(await shop.prepareTurn(atOnce)).toContain('다른 분이 로그인해서')
  expect(await shop.prepareTurn(atOnce)).toBeNull()

  expect(shop.memoryFolder()).toContain('member-2')
  change({ member: null })
  await shop.identity.settled()
  expect(shop.memoryFolder()).toBeNull()
  const signsInMeanwhile = () => {
    change({ member: 1 })
    return shop.identity.settled()
  }
  // Member 1 signs in only while the session settles, so the message from before that is refused.
  expect(await shop.prepareTurn(signsInMeanwhile)).toContain('다른 분이 로그인해서')
})

test.concurrent('a conversation whose tools ran without a shop is told when it gets one', async (context) => {
  const { shop, world, connect, change, pinned, notices } = await open(context, { mcpToken: 'fixed' })
  world.member = null
  await connect()
  expect(await shop.prepareTurn(atOnce)).toBeNull()
  change({ member: 1, tenant: 5 })
  await shop.identity.settled()
  // Null, not undefined: the conversation is pinned to no shop, and the new one replaces that only
  // with the next turn.
  expect([pinned(), notices]).toEqual([null, [expect.stringContaining("'쇼핑몰 5' 일을 해요")]])
  await shop.prepareTurn(atOnce)
  expect([pinned(), shop.promptNote()]).toEqual(['5', expect.stringContaining('"쇼핑몰 5"')])
  await shop.prepareTurn(atOnce)
  // The next turn stays on shop 5 and has nothing new to tell.
  expect(shop.promptNote()).toBe('')
})

test.concurrent('a conversation without a shop forgets the one that was open when the user agrees to another login', async (context) => {
  const { shop, connect, change, pinned } = await open(context)
  await connect()
  change({ member: null })
  await shop.identity.settled()
  // Signing out alone leaves the pin; `forgetShown` clears it.
  expect(pinned()).toBe('1')
  shop.forgetShown()
  expect(pinned()).toBeNull()
})
