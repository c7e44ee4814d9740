/*
 * Runs the hub client against a token store that writes to a real file, mostly with a scripted
 * `fetch` in place of the hub. A test gives `start` its answers by path, drives the client, and
 * compares the pushed statuses, the requests asked and the login left in the store. Each test gets
 * a fresh folder, and clients started in the same test share one token file in it. Some tests sign
 * out while a request is pending, to check that its late reply changes nothing.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startSampleShop } from '../../sample/shop/server.js'
import { secretStorage } from '../../test/support/secret-storage.js'
import type { HubStatus } from '../shared/hub.js'
import { createTalvern } from './talvern.js'
import { createTokenStore, type TalvernLogin } from './talvern-token-store.js'

const customer = { role: 'customer', shops: [{ tenantId: 't1' }, { tenantId: 't2' }] }

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'talvern-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

/** One task's client, with a server that answers by path: each list in its order, the last answer repeatedly. */
function start(answers: Record<string, unknown[]>, login: TalvernLogin | null = null) {
  const tokenStore = createTokenStore(join(folder, 'talvern-token.bin'), secretStorage, 'm1')
  if (login) tokenStore.write(login)
  const asked: string[] = []
  const pushed: HubStatus[] = []
  // An object rather than a plain value: `getTenantId` reads it at each call, so a test can move
  // the task to another shop midway.
  const task = { tenantId: 't1' }
  const client = createTalvern({
    baseUrl: 'https://agents.test/',
    async fetch(address, init) {
      const path = String(address).replace('https://agents.test/app/v1/', '')
      const { authorization = '' } = init!.headers as Record<string, string>
      // An entry is the path and the token, such as `shop old`; without a token the filter leaves
      // the path alone, as in `login/desktop`.
      asked.push([path, authorization.replace('Bearer ', '')].filter(Boolean).join(' '))
      const list = answers[path] ?? [{}]
      // The answer is taken from the list at once and only then awaited, so a promise in a list
      // holds that one request back while later ones get their own answers. The last entry stays,
      // which lets a list of one answer repeated requests.
      const answer = await (list.length > 1 ? list.shift() : list[0])
      if (answer === 'away') throw new TypeError('fetch failed')
      if (answer === 'cut off') return new Response(new ReadableStream({ pull: (body) => body.error(new TypeError()) }))
      return typeof answer === 'number'
        ? new Response(answer === 409 ? '{"error":"password_needed"}' : '', { status: answer })
        : Response.json(answer)
    },
    tokenStore,
    getCookie: async () => 'session=1',
    getTenantId: () => task.tenantId,
    onStatus: (status) => pushed.push(status),
  })
  return { client, tokenStore, asked, pushed, task }
}

test('a stored login needs only its shop, once', async () => {
  const { client, asked, task, pushed } = start({}, { token: 'old', member: customer })
  expect(await client.connect()).toEqual({ state: 'ready', shopMatched: true, role: 'customer' })
  await client.syncShop()
  task.tenantId = 't2'
  await client.syncShop()
  task.tenantId = 'elsewhere'
  expect(await client.syncShop()).toMatchObject({ shopMatched: false })
  // Four calls lead to two requests: the second finds t1 already reported, and `elsewhere` is not
  // among the member's shops, so neither reaches the hub.
  expect(asked).toEqual(['shop old', 'shop old'])
  expect(pushed[0]).toEqual({ state: 'connecting', shopMatched: false, role: 'customer' })

  const staff = start({}, { token: 'old', member: { role: 'staff' } })
  expect([await staff.client.connect(), staff.asked]).toEqual([
    { state: 'ready', shopMatched: true, role: 'staff' },
    [],
  ])
})

test('a new device asks for the password once', async () => {
  const { client, tokenStore } = start({ 'login/desktop': [409], login: [401, { token: 'new', member: customer }] })
  expect(await client.connect()).toEqual({ state: 'password_needed', shopMatched: false, role: null })
  await expect(client.login('a@b.c', 'wrong')).rejects.toThrow('이메일 또는 비밀번호가 올바르지 않아요')
  expect(await client.login('a@b.c', 'right')).toEqual({ state: 'ready', shopMatched: true, role: 'customer' })
  expect(tokenStore.read()).toEqual({ token: 'new', member: customer })
  const file = join(folder, 'talvern-token.bin')
  // Latin-1 maps every byte to one character, so the search for the plain token covers the raw
  // file; the mask removes the file type bits from the mode.
  expect([readFileSync(file, 'latin1').includes('new'), statSync(file).mode & 0o777]).toEqual([false, 0o600])
})

test('a refused token is renewed by one login, however many requests hear of it', async () => {
  const login = { token: 'new', member: customer }
  const { client, asked, tokenStore } = start(
    { 'login/desktop': [login], shop: [401, {}], 'knowledge/context': [401, { text: '화요일' }] },
    { token: 'old', member: customer },
  )
  // Both go out with `old` and get 401. The background request then waits for the same shared run
  // that renews the token for `connect`, and repeats itself with `new`.
  const [status, knowledge] = await Promise.all([client.connect(), client.knowledgeContext({ query: '쿠폰' })])
  expect([status.state, knowledge, tokenStore.read()]).toEqual(['ready', { text: '화요일' }, login])
  expect(asked.filter((entry) => entry === 'login/desktop')).toHaveLength(1)
  expect(asked.at(-1)).toBe('knowledge/context new')
})

test('in the background nobody is asked to log in', async () => {
  const offline = { code: 'offline', message: '아직 서버에 연결하지 않았어요' }
  const empty = start({})
  await expect(empty.client.listSkills()).rejects.toMatchObject(offline)
  expect(empty.asked).toEqual([])

  // The refusal drops `old`, and the silent login by cookie is answered with 409. No token is
  // stored after that, so the retry ends as offline without a third request.
  const refused = start({ skills: [401], 'login/desktop': [409] }, { token: 'old', member: customer })
  await expect(refused.client.listSkills()).rejects.toMatchObject(offline)
  expect([refused.asked, refused.pushed.at(-1)?.state]).toEqual([['skills old', 'login/desktop'], 'password_needed'])

  const closed = start({ skills: [401] }, { token: 'old', member: customer })
  // A disposed client gives up before it drops the token, which other tasks may still use.
  closed.client.dispose()
  await expect(closed.client.listSkills()).rejects.toMatchObject(offline)
  expect([closed.asked.length, closed.tokenStore.read()?.token]).toEqual([1, 'old'])
})

test.each(['away', 'cut off'])('a server that is %s neither fails the login nor empties the skills', async (answer) => {
  const { client } = start({ 'login/desktop': [answer] })
  expect(await client.connect()).toEqual({ state: 'unreachable', shopMatched: false, role: null })
  const known = start({ skills: [answer] }, { token: 'old', member: customer })
  await expect(known.client.listSkills()).rejects.toMatchObject({ code: 'offline' })
})

test('a server error leaves a state from which the next try starts', async () => {
  // 503 is neither a refusal nor a lost connection, so `connect` rejects; the status must still
  // leave `connecting`.
  const { client, pushed } = start({ 'login/desktop': [503] })
  await expect(client.connect()).rejects.toMatchObject({ code: 503 })
  expect(pushed.at(-1)?.state).toBe('unreachable')
})

test('another person who logs in elsewhere is not taken for the one of before', async () => {
  const { client, tokenStore } = start({}, { token: 'old', member: { role: 'staff' } })
  await client.connect()
  tokenStore.write({ token: 'other', member: customer })
  expect(await client.syncShop()).toMatchObject({ role: 'customer', shopMatched: true })
})

test("the sample's hub knows a shop by its web login", async () => {
  const shop = await startSampleShop()
  const client = createTalvern({
    baseUrl: shop.url,
    tokenStore: createTokenStore(join(folder, 'real.bin'), secretStorage, 'm1'),
    getCookie: async () => shop.cookieFor('m1', 'saebomgyeol'),
    getTenantId: () => 'saebomgyeol',
  })
  expect(await client.connect()).toEqual({ state: 'ready', shopMatched: true, role: 'customer' })
  const { text } = await client.knowledgeContext({ query: '메시지는 언제 보내?', tenantId: 'saebomgyeol' })
  expect(text).toMatch('화요일 오전 10시 30분')
  await expect(client.knowledgeContext({ query: '쿠폰', tenantId: 'other' })).rejects.toMatchObject({ code: 400 })
  await shop.close()
})

test('a login that is answered after the sign-out is not kept', async () => {
  const { client, tokenStore } = start({ 'login/desktop': [{ token: 'late', member: customer }] })
  const connecting = client.connect()
  // The sign-out comes before the hub's answer is handled, so the run finds a newer generation and
  // returns the current status without storing `late`.
  await client.forgetIdentity()
  expect([(await connecting).state, tokenStore.read()]).toEqual(['off', null])
})

test('each member has a login of her own; one from an earlier version goes to the member that it names', () => {
  const file = join(folder, 'talvern-token.bin')
  const storeOf = (memberId: string) => createTokenStore(file, secretStorage, memberId)
  const old = { token: 'old', member: { ...customer, id: 'm2' } }
  writeFileSync(file, secretStorage.encryptString(JSON.stringify(old)))
  // m1 asks first, yet the login is filed under m2, the id inside it. The write and the clear
  // below must each keep the other member's entry.
  expect([storeOf('m1').read(), storeOf('m2').read()]).toEqual([null, old])
  storeOf('m1').write({ token: 'new', member: null })
  storeOf('m2').clear()
  expect([storeOf('m1').read()?.token, storeOf('m2').read()]).toEqual(['new', null])
})

test("late refusals for a member who has left neither end the next one's login nor use it", async () => {
  let refuse = (_status: number) => {}
  // One promise is the first answer to both the login and the import, so a single call of `refuse`
  // lets both fail after the next member has connected.
  const refused = new Promise((resolve) => (refuse = resolve))
  const { client, asked, pushed } = start(
    { 'login/desktop': [refused, { token: 'next', member: customer }], 'conversations/import': [refused, { id: 'c' }] },
    { token: 'old', member: null },
  )
  // The catch is attached at once, since the rejection may come before the test awaits it; the
  // error then arrives as a plain value.
  const sending = client.sendToVexly({ title: '쿠폰', messages: [] }).catch((error) => error)
  const connecting = client.connect()
  await client.forgetIdentity()
  await client.connect()
  refuse(401)
  await connecting
  expect(await sending).toMatchObject({ code: 'offline' })
  // A retry would have sent the first member's conversation with the next one's token.
  expect(asked).not.toContain('conversations/import next')
  expect(pushed.at(-1)).toEqual({ state: 'ready', shopMatched: true, role: 'customer' })
})
