/*
 * Covers the steps from a server's answer to a restart decision and a shop name, on literal values
 * and in-memory responses, so no server is needed.
 */
import { expect, it } from 'vitest'
import { readIdentityResponse, sessionIdentityKey, shouldRestartForIdentity, tenantLabel } from './member-identity.js'

it.each([
  [{ memberId: 'm1', email: 'a@shop.kr', tenant: { tenantId: 't1' } }, 'm1:t1'],
  [{ memberId: 'm1', email: 'a@shop.kr', tenant: null }, 'm1:a@shop.kr'],
  [{ memberId: 7 }, '7'],
  [{ error: 'signed out' }, null],
  [{}, null],
  ['text', null],
  [null, null],
  [undefined, null],
])('names who is signed in: %j', (answer, key) => {
  expect(sessionIdentityKey(answer)).toBe(key)
})

// An undefined previous key means that no answer has come yet, so nothing restarts. A previous
// null is an answer, so a sign-in after it does restart.
it.each([
  [undefined, 'm1:t1', false],
  [undefined, null, false],
  ['m1:t1', 'm1:t1', false],
  [null, null, false],
  ['m1:t1', 'm1:t2', true],
  ['m1:t1', null, true],
  [null, 'm1:t1', true],
])('restarts for somebody else: %s to %s', (previous, next, restarts) => {
  expect(shouldRestartForIdentity(previous, next)).toBe(restarts)
})

// Only 401 gives null. A page that is not JSON and a 403 give undefined, which callers can tell
// from a sign-out.
it.each([
  [401, '{}', null],
  [200, '{"memberId":"m1"}', { memberId: 'm1' }],
  [200, '<html>', undefined],
  [403, '{}', undefined],
  [500, '{}', undefined],
])('takes only a clear answer for a sign-out: %i %s', async (status, body, outcome) => {
  expect(await readIdentityResponse(new Response(body, { status }))).toEqual(outcome)
})

it('names the shop, in Korean first', () => {
  const shops = [{ koreanName: ' 담솔 ', englishName: 'Damsol' }, { koreanName: ' ', englishName: 'Damsol' }, {}, null]
  expect(shops.map((tenant) => tenantLabel({ tenant }))).toEqual(['담솔', 'Damsol', null, null])
  expect(tenantLabel(null)).toBeNull()
})
