/*
 * Checks refuseQuote against one fixed user sentence: "90% 할인 쿠폰 만들어줘" reduces to 90할인쿠폰만들어줘,
 * which isn't a part of hers, and "페이지 요약하고" is hers but lacks 쿠폰.
 */
import { expect, it } from 'vitest'
import { refuseQuote } from './quote-gate.js'

const tool = { name: 'create_crm_coupon', title: 'CRM 쿠폰 만들기' }

it.each([
  ['10% 할인 쿠폰, 만들어줘!', true],
  ['쿠폰만들어줘', true],
  ['90% 할인 쿠폰 만들어줘', false],
  // Hers, but about something else.
  ['페이지 요약하고', false],
  ['', false],
  [undefined, true],
])('%s', (quote, isAllowed) => {
  const refusal = refuseQuote({ user_request_quote: quote }, tool, ['페이지 요약하고 10% 할인 쿠폰 만들어 줘'])
  expect(refusal === null).toBe(isAllowed)
})
