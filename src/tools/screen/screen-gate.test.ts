/*
 * Checks the pure gate functions with tables: filtering accepted and rejected samples together
 * must return exactly the accepted ones, in order.
 */
import { expect, test } from 'vitest'
import { findExternalLink, findGate, isApiPath, isGatedName } from './screen-gate.js'

test('gates names by their words', () => {
  const gated = [
    '테스트 발송',
    '등록일',
    '알림ON',
    'Pay now',
    '메일Send',
    'ＯＮ',
    '발\ufeff송하기',
    '발\ufe0f송',
    '삭\u3164제',
    'Pay\u200bnow',
  ]
  const harmless = ['다음 단계', '저장', 'ONBOARDING', 'resend later', 'send_email', 'payload', 'Confirm']
  expect([...gated, ...harmless].filter(isGatedName)).toEqual(gated)
})

test('gates a link only by its mark', () => {
  expect(findGate([{ role: 'link', name: '실등록 캠페인' }])).toBeNull()
  // The mark sits on an ancestor, and its value stands in for the missing name.
  expect(findGate([{}, { role: 'link', attributes: { 'data-agent-gate': 'send' } }])).toEqual({
    reason: 'attribute',
    name: 'send',
  })
})

test('finds foreign links however they are written', () => {
  // Browsers trim the space and read backslashes as slashes; `http:` alone makes another origin.
  const foreign = ['http://shop.test/', '//other.test', ' https://other.test', '\\\\other.test']
  const own = ['https://shop.test/a', '/crm', '#top']
  const isForeign = (href: string) => findExternalLink([{}, { attributes: { href } }], 'https://shop.test')
  expect([...foreign, ...own].filter(isForeign)).toEqual(foreign)
})

test('distinguishes API paths from screens', () => {
  const api = ['/api', '/API/x', '/%2e/api/x', '/.//api/x', '/api%2fx', '/x/..%5capi/x']
  // `/%` is a malformed escape and must not throw.
  expect([...api, '/apis', '/api?x=1', '/crm/api/x', '/x?next=/api/y', '/%'].filter(isApiPath)).toEqual(api)
})
