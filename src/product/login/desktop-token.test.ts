/*
 * Checks how replies of the token endpoint are read, and that the token cache survives a change of
 * login during a request. The second test answers the requests by hand, which fixes the moment at
 * which each token arrives.
 */
import { expect, test } from 'vitest'
import { createWebTokenMint, type DesktopToken, readDesktopTokenResponse } from './desktop-token.js'

// With now at 10, a missing expires_in gives 10 + 3600 * 1000 = 3_600_010, and 60 seconds give
// 60_010.
test.each([
  { status: 401, body: 'gone', outcome: null },
  { status: 404, body: '', outcome: null },
  { status: 403, body: '{"error":"tenant_required"}', outcome: null },
  { status: 403, body: '{"message":"구독이 필요해요."}', outcome: ['구독이 필요해요.', 403] },
  { status: 500, body: '<html>', outcome: ['렌필드 세션 토큰 발급 실패(HTTP 500)', 500] },
  { status: 200, body: '{"access_token":""}', outcome: ['렌필드 세션 토큰 응답이 올바르지 않습니다.', 502] },
  { status: 200, body: '<html>', outcome: ['렌필드 세션 토큰 응답이 올바르지 않습니다.', 502] },
  { status: 200, body: '{"access_token":"t"}', outcome: { accessToken: 't', expiresAt: 3_600_010 } },
  { status: 200, body: '{"access_token":"t","expires_in":60}', outcome: { accessToken: 't', expiresAt: 60_010 } },
])('$status $body', async ({ status, body, outcome }) => {
  const read = readDesktopTokenResponse(new Response(body, { status }), 10)
  const found = await read.catch((error) => [error.message, error.status])
  expect(found).toEqual(outcome)
})

test('a token of the login before is never used', async () => {
  const waiting: ((token: DesktopToken) => void)[] = []
  let connected = true
  const mint = createWebTokenMint({
    fetchToken: () => new Promise((resolve) => waiting.push(resolve)),
    canConnect: () => connected,
    now: () => 0,
  })
  // At time 0 this expiry is just enough for the cache: 60_001 less the reserve of 60_000 is 1.
  const token = (accessToken: string, expiresAt = 60_001) => ({ accessToken, expiresAt })

  const asked = mint.get()
  mint.invalidate()
  waiting.shift()!(token('earlier account'))
  // The outdated token makes get ask again, so a second request turns up.
  await expect.poll(() => waiting.length).toBe(1)
  waiting.shift()!(token('account'))
  expect(await asked).toEqual(token('account'))
  // Comes from the cache; a new request would wait here for an answer.
  expect(await mint.get()).toEqual(token('account'))

  mint.invalidate()
  const late = mint.get()
  // The connection ends while the request is under way, so its token is dropped.
  connected = false
  waiting.shift()!(token('too late'))
  expect([await late, await mint.get()]).toEqual([null, null])
})
