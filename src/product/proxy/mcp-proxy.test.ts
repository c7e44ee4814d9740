/*
 * Bundles the proxy program, runs it as a child process in front of a sample shop and calls it
 * mostly through a real MCP client over HTTP. The tests share one folder, one shop and one proxy,
 * so what a test changes in the shop is there for the tests after it. The token file and the pin
 * file are the levers: the program reads both again at every call, so rewriting them in mid-test
 * plays a new login or another pinned shop. Expected values are read from the shop's own records,
 * past the proxy, and then compared with what the client received.
 */
import type { ChildProcess } from 'node:child_process'
import { EventEmitter, once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, request as httpRequest, type OutgoingHttpHeaders } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PassThrough } from 'node:stream'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { build } from 'esbuild'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { dayOf, dayText } from '../../../sample/shop/data/calendar.js'
import type { Coupon } from '../../../sample/shop/data/records.js'
import { type SampleShop, startSampleShop } from '../../../sample/shop/server.js'
import { CATALOG } from '../../../sample/shop/tools/catalog.js'
import { childProcesses } from '../../base/child-processes.js'
import type { McpServerEntry } from '../../shared/sessions.js'
import { REVIEWER_HEADER } from '../../shared/tools.js'
import { createProxyProcess, type ProxyProcess } from '../proxy-process.js'
import { shopPinFile, writeShopPin } from '../shop-pin.js'

// The sample creates its data at the first read.
vi.setConfig({ testTimeout: 20_000, hookTimeout: 20_000 })
// No order arrives between two reads.
const NOW = Date.now()
/**
 * The shop's clock starts from the same NOW, so day ranges computed here match those that the
 * tools use.
 */
const DAY = dayOf(NOW)
/** Added to the shop's clock. */
let later = 0
let folder: string
let shop: SampleShop
/** Called while a slow tool is running. */
let whileWaiting = () => {}
/** What the app does when the server refuses the token. */
let renewToken: () => Promise<boolean>
let proxy: ProxyProcess
/**
 * The child process started last. The wrapper around `start` replaces it whenever the program is
 * started again.
 */
let program: ChildProcess
/**
 * Address and headers for the agents. The test that loses the port assigns it anew, and `connect`
 * reads it at each call.
 */
let entry: Extract<McpServerEntry, { url: string }>
/**
 * A function, because `folder` has no value before `beforeAll` has run.
 */
const tokenFile = () => join(folder, 'token')
/**
 * Takes effect in sessions that are already connected, without a restart.
 */
const signIn = (member: string, shopId: string) => writeFileSync(tokenFile(), shop.tokenFor(member, shopId))
const pinTo = (tenantId: string, name: string) => writeShopPin(folder, { pinned: { tenantId, name }, answer: null })

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'mcp-proxy-'))
  const script = join(folder, 'mcp-proxy.mjs')
  // Bundled CommonJS packages call `require`, which an ES module doesn't have; the banner creates
  // one.
  const banner = { js: `import { createRequire } from 'node:module'; const require = createRequire(import.meta.url)` }
  const entryPoints = [join(import.meta.dirname, 'mcp-proxy.ts')]
  // Not awaited here, so that bundling and the start of the shop run side by side. Both must be
  // done before the proxy starts, as it runs the built script.
  const built = build({ entryPoints, bundle: true, platform: 'node', format: 'esm', outfile: script, banner })
  ;[shop] = await Promise.all([
    startSampleShop({ now: () => NOW + later, waitForExternalServer: async () => whileWaiting() }),
    built,
  ])
  const logFile = join(folder, 'log')
  const files = {
    tokenFile: tokenFile(),
    shopFile: shopPinFile(folder),
    logFile,
    script,
    // Wrapped in a function, so that the proxy process calls what the running test has assigned
    // and not the value at setup.
    renewToken: () => renewToken(),
  }
  // Remembers the child process, which the tests need to kill it and to notice its successor.
  const start: typeof childProcesses.start = (...values) => {
    program = childProcesses.start(...values)
    return program
  }
  proxy = createProxyProcess({ mcpUrl: `${shop.url}/mcp`, ...files }, { ...childProcesses, start })
  entry = (await proxy.start()) as typeof entry
})
afterAll(async () => {
  await proxy.stop()
  await shop.close()
  rmSync(folder, { recursive: true })
})
// Tests leave another member, shop or an ended login behind; each one starts again as m1 in the
// first shop, with a renewal that fails.
beforeEach(() => {
  renewToken = async () => false
  signIn('m1', 'saebomgyeol')
  pinTo('saebomgyeol', '새봄결')
})

const clients: Client[] = []
// `splice(0)` also empties the list, so that no client is closed a second time after the next
// test.
afterEach(() => Promise.all(clients.splice(0).map((client) => client.close())))

/** An agent's own client. */
async function connect(query = '', more = {}) {
  const client = new Client({ name: 'test', version: '1' })
  // `more` is spread last, so a test can add a header, such as the reviewer's, or override one of
  // the entry's.
  const headers = { ...Object.fromEntries(entry.headers.map(({ name, value }) => [name, value])), ...more }
  await client.connect(new StreamableHTTPClientTransport(new URL(entry.url + query), { requestInit: { headers } }))
  clients.push(client)
  // biome-ignore lint/suspicious/noExplicitAny: the tests compare what is in it
  const call = (name: string, values: object = {}): Promise<any> =>
    client.callTool({ name, arguments: values as Record<string, unknown> })
  return { client, call }
}

test("a card knows the tools and the shop's names after the login has ended, but no name in another shop", async () => {
  // The names on a card come from earlier results: this reading lets the proxy note that the id
  // `recent` has a name.
  await (await connect()).call('list_crm_segments')
  const call = { name: 'create_crm_scheduled_campaign', input: { segmentId: 'recent' } }
  const named = (text: string) => ({ title: 'CRM 캠페인 만들기', known: [['받을 고객군', text]], others: {} })
  // A different token makes a new identity, which clears the catalog, the stored results and the
  // cache. The noted names stay, because the pinned shop is the same.
  writeFileSync(tokenFile(), 'ended')
  expect(await proxy.describe(call)).toEqual(named('recent (최근 구매 고객)'))
  signIn('m1', 'damsol')
  pinTo('damsol', '담솔 리빙')
  // With the pin on another shop the noted names are cleared, so the same id is shown bare.
  expect(await proxy.describe(call)).toEqual(named('recent'))
})

test('a long list comes as a preview, and its handle answers for the whole table', async () => {
  const { client, call } = await connect()
  expect((await client.listTools()).tools.length).toBeGreaterThan(250)
  const list = await call('list_orders')
  // The tool is called without dates and covers 30 days: DAY - 29 up to and including DAY.
  const all = shop.shops.open('m1', 'saebomgyeol')!.orders(DAY - 29, DAY)
  // Guards the comparison: only a table that is really large proves that the reply below was
  // shortened.
  expect(JSON.stringify(all).length).toBeGreaterThan(100_000)
  expect(JSON.stringify(list).length).toBeLessThan(4_000)

  const { handle } = list.structuredContent._proxy
  const best = await call('wrenfield_result_query', {
    handle,
    sortBy: 'total',
    order: 'desc',
    limit: 3,
    fields: ['total'],
  })
  const totals = all.map(({ total }) => total).sort((one, other) => other - one)
  // The highest totals can lie anywhere in the table, so sorting the preview's five rows wouldn't
  // give them.
  expect(best.structuredContent).toMatchObject({
    total: all.length,
    rows: totals.slice(0, 3).map((total) => ({ total })),
  })
  const last = await call('wrenfield_result_rows', { handle, offset: all.length - 1 })
  expect(last.structuredContent).toMatchObject({ hasMore: false, rows: [{ number: all.at(-1)!.number }] })
  // Offsets count from 0 and the sentence from 1: with 400 rows, offset 399 returns one row and
  // reads 400~400.
  expect(last.content[0].text).toMatch(`data.orders ${all.length}행 중 ${all.length}~${all.length}행이에요.`)
})

test('the agent stays in the shop of its conversation', async () => {
  const { call } = await connect()
  // The web app shows another shop meanwhile.
  signIn('m1', 'damsol')
  // The first product's name tells the two shops apart; a refused call gives its message instead.
  const products = async (values = {}) => {
    const { isError, content, structuredContent } = await call('list_products', values)
    return isError ? content[0].text : structuredContent.data.products[0].name
  }
  // The token now belongs to the other shop, so this answer can only come from the pin.
  expect(await products()).toBe('쑥 진정 토너 250ml')
  const refusal =
    "이 대화는 '새봄결'(tenantId saebomgyeol)에 고정돼 있어요. 다른 몰 작업은 이 대화에서 실행하지 마세요."
  // Neither a confirmation by the user nor an array around the right id gets past the gate; the
  // value must be the pinned shop itself.
  for (const values of [
    { targetShopName: '담솔리빙' },
    { targetShopName: '담솔리빙', shop_confirmed_by_user: true },
    { tenantId: 'damsol' },
    { tenantId: ['saebomgyeol'] },
  ]) {
    expect(await products(values)).toBe(refusal)
  }
  expect(await products({ targetShopName: ' 새봄결 ' })).toBe('쑥 진정 토너 250ml')
  // A pin without a tenantId leaves nothing to compare a requested id with, and the call is still
  // refused.
  writeFileSync(shopPinFile(folder), '{"shopName":"새봄결","tenantId":null}')
  expect(await products({ tenantId: ['damsol'] })).toMatch('고정돼 있어요')
  pinTo('damsol', '담솔리빙')
  expect(await products()).toBe('워싱 리넨 이불 커버 Q')

  // The file can't be read for a moment.
  pinTo('saebomgyeol', '새봄결')
  const before = await products()
  rmSync(shopPinFile(folder))
  // A directory in the file's place makes reading fail, and the proxy keeps the last pin it has
  // read. Without that, the token's shop would answer with the bed linen.
  mkdirSync(shopPinFile(folder))
  const meanwhile = await products()
  rmSync(shopPinFile(folder), { recursive: true })
  expect([before, meanwhile]).toEqual(Array(2).fill('쑥 진정 토너 250ml'))
  // Unlike the unreadable file, this one can be read and says that no shop is pinned, so the
  // token's shop answers.
  writeShopPin(folder, { pinned: null, answer: null })
  expect(await products()).toBe('워싱 리넨 이불 커버 Q')

  // Her shops get one name, for which the server takes the first.
  const other = shop.shops.open('m1', 'damsol')!.shop
  onTestFinished(() => void Object.assign(other, { koreanName: '담솔리빙' }))
  other.koreanName = '새봄결'
  pinTo('damsol', '새봄결')
  // The name fits both shops now, so the pin's tenantId has to decide.
  expect(await products({ targetShopName: '새봄결' })).toBe('워싱 리넨 이불 커버 Q')
  // A member without access to this shop signs in.
  signIn('m2', 'saebomgyeol')
  expect(await products()).toBe('이 쇼핑몰을 볼 권한이 없어요.')
})

test('what a tool changes is in the shop, and the next reading knows it', async () => {
  const { call } = await connect()
  const names = async () =>
    (await call('list_crm_coupons')).structuredContent.data.coupons.map((entry: Coupon) => entry.name)
  const before = await names()
  const terms = { kind: 'amount', value: 3000, minimumOrder: 20000, startsOn: dayText(DAY), endsOn: dayText(DAY + 9) }
  const request = { explicit_user_request: true, user_request_quote: '쿠폰 만들어 줘', request_key: 'one' }
  const name = '대화에서 만든 쿠폰'
  const made = await call('create_crm_coupon', { name, issue: 'download', ...terms, ...request })
  expect(made.content[0].text).toMatch(`'${name}' 쿠폰을 만들었어요.`)
  // The list was read before and could come from the cache; the writing call clears it, so the new
  // coupon shows at once.
  expect((await names()).filter((entry: string) => !before.includes(entry))).toEqual([name])
  const { coupons } = shop.shops.open('m1', 'saebomgyeol')!
  expect(coupons.nameOf(made.structuredContent.data.coupon.id)).toBe(name)

  const byHand = '화면에서 만든 쿠폰'
  // Made in the shop directly, past the proxy, which therefore can't know that its cached list is
  // outdated.
  coupons.create({ name: byHand, issue: 'download', ...terms })
  proxy.clearReadCache()
  // The program clears its cache on a line from standard input, independently of the HTTP calls. A
  // reading may overtake that line, hence the polling.
  await expect.poll(names).toContain(byHand)
})

test('a dry run that the tool would carry out is refused', async () => {
  const { call } = await connect()
  const { messages } = shop.shops.open('m1', 'saebomgyeol')!
  const { id, status } = messages.list().find((inquiry) => inquiry.status === 'open')!
  const reply = { id, text: '답장', explicit_user_request: true, dry_run: true }
  expect((await call('reply_to_customer_inquiry', reply)).isError).toBe(true)
  // The refusal alone isn't enough: the inquiry must also be unchanged in the shop.
  expect(messages.get(id)!.status).toBe(status)
})

test('a web page or another program that calls the proxy gets nothing', async () => {
  const authorization = entry.headers[0]!.value
  /** By hand: the browser-like client sets some of these itself. */
  const statusOf = (headers: OutgoingHttpHeaders, body = '{"jsonrpc":"2.0","id":1,"method":"ping"}', method = 'POST') =>
    new Promise((resolve) => {
      // `resume` discards the body, which would otherwise stay unread and hold the connection.
      httpRequest(entry.url, { method, headers }, (response) => resolve(response.resume().statusCode)).end(body)
    })
  // The accepted request comes first; the cases after it then differ from it in one respect each.
  expect(await statusOf({ authorization })).toBe(200)
  expect(await statusOf({})).toBe(401)
  expect(await statusOf({ authorization: 'Bearer guessed' })).toBe(401)
  expect(await statusOf({ authorization, origin: 'https://elsewhere.example' })).toBe(403)
  expect(await statusOf({ authorization, host: 'rebound.example' })).toBe(403)
  expect(await statusOf({ authorization }, '', 'GET')).toBe(405)
  expect(await statusOf({ authorization }, '{"half')).toBe(400)
  // An array is valid JSON but not a single message, so the proxy has nothing to reply.
  expect(await statusOf({ authorization }, '[{"method":"notifications/initialized"}]')).toBe(202)
})

test('the agent hears a sentence when the login ends or the server is away, and goes on afterwards', async () => {
  const { call } = await connect()
  writeFileSync(tokenFile(), 'ended')
  // The new token has cleared the catalog, so the call already fails at loading the tools. That is
  // a JSON-RPC error, which the client throws, and not a result with `isError`.
  await expect(call('list_products')).rejects.toThrow('업무 도구 목록을 확인하지 못했어요.')
  signIn('m1', 'saebomgyeol')
  expect((await call('list_products')).isError).toBeUndefined()
  shop.setOffline(true)
  // This tool hasn't been read since the login changed; a cached answer would hide that the server
  // is away.
  await expect(call('list_crm_segments')).rejects.toThrow('렌필드 서버와 연결이 끊겼어요.')
  shop.setOffline(false)
  expect((await call('list_crm_segments')).isError).toBeUndefined()
})

test('a call whose login has run out meanwhile gets its result with the renewed one', async () => {
  const { call } = await connect()
  await call('list_products')
  // Moves the shop's clock past the hour for which a token lasts, after the tools were loaded with
  // a valid one.
  later = 61 * 60_000
  onTestFinished(() => void (later = 0))
  renewToken = async () => {
    // The new token must be in the file before this resolves with true, because the program then
    // reads the file again and repeats the message.
    signIn('m1', 'saebomgyeol')
    return true
  }
  expect((await call('sync_crm_coupons')).content[0].text).toMatch('쿠폰이 모두 맞아요.')
})

test('a session goes on when the program ends, and another one takes its place', async () => {
  const { call } = await connect()
  const first = program
  first.kill('SIGKILL')
  await expect.poll(() => program).not.toBe(first)
  // Calls fail until the new program listens, which counts as null here. The client keeps its old
  // address and headers, so the successor has to accept both.
  await expect.poll(() => call('list_crm_segments').catch(() => null)).toMatchObject({ content: expect.anything() })
})

test('when somebody else has taken its port, the next session finds it at another', async () => {
  const { port } = new URL(entry.url)
  const other = createServer()
  // Takes the port as soon as the program has exited, before its successor can listen there.
  program.once('exit', () => other.listen(Number(port), '127.0.0.1'))
  program.kill('SIGKILL')
  await once(other, 'listening')
  const start = async () => new URL(((await proxy.start()) as typeof entry).url).port
  // A failed start counts as the old port, so polling goes on until a start succeeds at a
  // different one.
  await expect.poll(() => start().catch(() => port), { timeout: 5_000 }).not.toBe(port)
  // Later tests connect through `entry`, and the old address is gone.
  entry = (await proxy.start()) as typeof entry
  other.close()
})

test('an answer for the account of before is withheld', async () => {
  const { call } = await connect()
  await call('list_products')
  // Changes the member while the tool is running. The identity after the reply then differs from
  // the one at the start of the call, and the result is dropped.
  whileWaiting = () => signIn('m2', 'saebomgyeol')
  expect((await call('analyze_home_profitability')).content[0].text).toMatch('이전 결과를 표시하지 않았어요.')
})

test('agents that take few tools find the others by search', async () => {
  const { client, call } = await connect('?profile=vint')
  const { tools } = await client.listTools()
  expect(tools.map(({ name }) => name)).toEqual([
    'list_accessible_shops',
    'get_wrenfield_guide',
    'get_meta_dashboard_summary',
    'get_google_dashboard_summary',
    'wrenfield_search_tools',
    'wrenfield_execute_tool',
    'wrenfield_result_rows',
    'wrenfield_result_query',
  ])
  const search = async (values: object) => (await call('wrenfield_search_tools', values)).structuredContent
  const found = await search({ query: '수익성', limit: 1 })
  expect(found.tools[0]).toMatchObject({ name: 'analyze_home_profitability', inputSchema: { type: 'object' } })
  // From the last offset one tool is left, so nothing follows. The total counts the shop's tools
  // without the proxy's own.
  expect(await search({ offset: CATALOG.size - 1 })).toMatchObject({ total: CATALOG.size, hasMore: false })

  const execute = async (name: string, values: object) => {
    const { content } = await call('wrenfield_execute_tool', { name, arguments: values })
    return content[0].text.split('\n')[0]
  }
  // The id is a string where the schema wants a number; the arguments are checked before the call
  // is forwarded.
  expect(await execute('get_crm_campaign', { id: '1' })).toMatch('입력 스키마와 맞지 않아요: /id type.')
  // These arguments fit the schema, so the call reaches the same shop gate as a direct one.
  expect(await execute('get_crm_campaign', { id: 1, targetShopName: '담솔리빙' })).toMatch('고정돼 있어요')
  expect(await execute('list_crm_segments', {})).toBe('고객군이에요.')
  expect(await execute('drop_everything', {})).toMatch('사용할 수 있는 도구 목록에 없어요.')
})

test('a reviewer finds and runs only what reads', async () => {
  const { call } = await connect('?profile=vint', { [REVIEWER_HEADER]: '1' })
  const { campaigns } = shop.shops.open('m1', 'saebomgyeol')!
  const scheduled = () => campaigns.list().filter(({ status }) => status === 'scheduled')
  // The default only serves the types: with no scheduled campaign, `others` is empty and the check
  // for `others.length + 1` fails with 0 instead of 1.
  const [{ id } = { id: 0 }, ...others] = scheduled()
  const cancel = { name: 'cancel_crm_scheduled_campaign', arguments: { id } }
  const refusal = { isError: true, content: [{ text: expect.stringContaining('목록에 없어요') }] }
  expect(await call(cancel.name, cancel.arguments)).toMatchObject(refusal)
  // The inner call is passed on without the reviewer flag, so the refusal depends on looking the
  // tool up in the list that was filtered before.
  expect(await call('wrenfield_execute_tool', cancel)).toMatchObject(refusal)
  expect(scheduled()).toHaveLength(others.length + 1)
  expect((await call('wrenfield_search_tools', { query: cancel.name })).structuredContent.total).toBe(0)
  const get = { name: 'get_crm_campaign', arguments: { id } }
  expect((await call('wrenfield_execute_tool', get)).structuredContent.data.campaign.id).toBe(id)
})

test('a program that a virus scanner reads first is waited for', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const pipes = { stdin: new PassThrough(), stdout: new PassThrough(), stderr: new PassThrough() }
  const child = Object.assign(new EventEmitter(), pipes) as unknown as ChildProcess
  // Not awaited yet: time is faked and moves only when it is advanced below, so waiting here would
  // never end.
  const slow = createProxyProcess({ mcpUrl: `${shop.url}/mcp` }, { start: () => child, end: async () => {} }).start()
  setTimeout(() => pipes.stdout.write('PROXY_LISTENING 7\n'), 20_000)
  // The async variant also lets promise callbacks run between timers, which the start needs to
  // read the line.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await slow).toMatchObject({ url: 'http://127.0.0.1:7/mcp' })
})
