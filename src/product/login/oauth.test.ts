/*
 * Runs the login against local HTTP servers: a sample shop for the redirects, and a small server
 * per test for bad metadata and replies. The function passed as the browser opener plays the user,
 * taking the redirect address and the state out of the login address and calling the app's
 * callback itself. The last table needs no server, because it hands `ensureFreshToken` a plain
 * object as its store.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type SampleShop, startSampleShop } from '../../../sample/shop/server.js'
import { authorize, ensureFreshToken, MCP_SCOPE_POLICY, type OAuthBundle } from './oauth.js'

let shop: SampleShop
beforeAll(async () => {
  shop = await startSampleShop()
})
afterAll(() => shop.close())

/** Requests the app's callback address, as the login page's redirect does. */
const redirect = (query: (state: string) => object, path?: string) => async (url: string) => {
  const { searchParams } = new URL(url)
  const target = new URL(searchParams.get('redirect_uri')!)
  if (path) target.pathname = path
  target.search = new URLSearchParams({ ...query(searchParams.get('state')!) }).toString()
  // The status goes back to the test, which can then tell a refused path from a handled callback.
  return (await fetch(target)).status
}

// The second row sends no state and still reports its error, because the callback looks at `error`
// before it compares the state. The last row passes the callback and fails only when the shop
// refuses to exchange the code.
test.each([
  ['인증 거부: access_denied', (state: string) => ({ state, error: 'access_denied' })],
  ['인증 거부: invalid_scope', () => ({ error: 'invalid_scope' })],
  ['state 불일치', () => ({ state: 'guessed', code: 'x' })],
  ['인증 코드를 보내지 않았어요', (state: string) => ({ state })],
  ['HTTP 400: {"error":"invalid_grant"}', (state: string) => ({ state, code: 'x' })],
])('an answer that proves nothing: %s', async (message, query) => {
  const statuses: unknown[] = []
  const open = async (url: string) => {
    // Neither request may end the wait. The first has another path; `//` can't be parsed as an
    // address at all, and has to give a 404 instead of an exception in the server.
    for (const path of ['/favicon.ico', '//']) statuses.push(await redirect(() => ({}), path)(url))
    statuses.push(await redirect(query)(url))
  }
  await expect(authorize(`${shop.url}/mcp`, open)).rejects.toThrow(message)
  expect(statuses.slice(0, 2)).toEqual([404, 404])
})

test('a browser that does not open ends the wait at once', async () => {
  // This throws before any promise exists. The test shows that `authorize` turns it into a
  // rejection and does not wait for the callback's five minutes.
  const open = () => {
    throw new Error('브라우저를 열지 못했어요.')
  }
  await expect(authorize(`${shop.url}/mcp`, open)).rejects.toThrow('브라우저를 열지 못했어요.')
})

/**
 * Only the token endpoint is plain http on a foreign host, and that one address is enough to
 * refuse the server.
 */
const OPEN_ENDPOINT =
  '{"authorization_endpoint":"https://a.test","registration_endpoint":"https://a.test","token_endpoint":"http://a.test/token"}'
test.each([
  ['no secret goes to an address that others can listen to', OPEN_ENDPOINT, '안전하지 않은 주소'],
  ["a foreign network's own page is no answer", '<!doctype html>', '답을 읽지 못했어요'],
  ['an answer without content', 'null', '답을 읽지 못했어요'],
])('%s', async (_name, answer, message) => {
  // The answer is the same on each path, so the second discovery request, without `/mcp`, gets it
  // too.
  const server = createServer((_request, response) => response.end(answer))
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`
  await expect(authorize(url, () => expect.unreachable())).rejects.toThrow(message)
  server.close()
})

// A record is sent as JSON, while a string is the target of a redirect. A 307 asks the client to
// repeat the POST with its body, which is how the secrets would move on.
test.each([
  ['a registration without an id', { '/register': {} }, '답을 읽지 못했어요'],
  ['a login without a token', { '/token': { scope: 'shop:read' } }, '답을 읽지 못했어요'],
  ['a redirect of the secrets to another address', { '/token': 'http://127.0.0.2:9/' }, '연결하지 못했어요'],
])('%s is no login', async (_name, answers: Record<string, unknown>, message) => {
  const server = createServer(({ url: path = '' }, response) => {
    // Read for each request, since the port is known only after the server listens.
    const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    const all: Record<string, unknown> = { '/register': { client_id: 'app' }, ...answers }
    const endpoints = {
      authorization_endpoint: `${base}/authorize`,
      registration_endpoint: `${base}/register`,
      token_endpoint: `${base}/token`,
      scopes_supported: ['shop:read'],
    }
    // Paths without an entry, such as the discovery address, get the metadata.
    const answer = all[path] ?? endpoints
    if (typeof answer === 'string') response.writeHead(307, { location: answer }).end()
    else response.end(JSON.stringify(answer))
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`
  await expect(
    authorize(
      url,
      redirect((state) => ({ state, code: 'x' })),
    ),
  ).rejects.toThrow(message)
  server.close()
})

const HOUR = 3_600_000
const SCOPES = { scope: 'shop:read shop:write', expectedScopes: ['shop:read'], scopePolicy: MCP_SCOPE_POLICY }
// With 30 seconds left, a login is inside the reserve of 60 seconds, and without a refresh token
// the result is null.
test.each<[string, object | null, boolean]>([
  ['nothing stored', null, false],
  ['a good one', { ...SCOPES, expiresAt: HOUR }, true],
  ['one that ends within the minute, without a way to renew it', { ...SCOPES, expiresAt: 30_000 }, false],
  ['one of earlier rules', { ...SCOPES, scopePolicy: undefined, expiresAt: HOUR }, false],
  ['one that lacks a right', { ...SCOPES, expectedScopes: ['shop:read', 'shop:send'], expiresAt: HOUR }, false],
  ['one that proves no right', { ...SCOPES, expectedScopes: [], expiresAt: HOUR }, false],
])('a stored login: %s', async (_name, stored, usable) => {
  const bundle = stored && ({ refreshToken: null, ...stored } as OAuthBundle)
  // The table holds the time that is left; this makes it a point in time.
  if (bundle) bundle.expiresAt += Date.now()
  // Saving or clearing fails the test: a login that is refused here stays stored.
  const store = { load: () => bundle, save: () => expect.unreachable(), clear: () => expect.unreachable() }
  expect(await ensureFreshToken(store)).toBe(usable ? bundle : null)
})
