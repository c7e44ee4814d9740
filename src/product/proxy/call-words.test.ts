import { expect, it } from 'vitest'
import { createCallWords } from './call-words.js'

it('names what a call concerns as the user knows it', () => {
  const words = createCallWords()
  words.note('list_crm_coupons', { coupons: [{ id: 7, name: '첫 구매 쿠폰' }] })
  const greeting = { id: 7, name: '새해 인사', segmentName: '전체', segment: { id: 9, name: '전체' } }
  words.note('list_crm_campaigns', { campaigns: [{ id: 9, name: '봄 세일' }] })
  words.note('create_crm_scheduled_campaign', { campaign: greeting })
  words.note('list_customer_inquiries', { inquiries: [{ id: 7, customer: '신도현', subject: '교환\n문의' }] })
  words.note('update_crm_segment', { segment: { id: 7, name: '단골' } })
  const textsOf = (name: string, values: Record<string, unknown>, properties = {}) =>
    Object.values(words.describe({ name, inputSchema: { properties } }, values).fields).map(({ label, text }) => [
      label,
      text,
    ])

  expect(textsOf('cancel_crm_scheduled_campaign', { id: 7 })).toEqual([['대상', '새해 인사']])
  expect(textsOf('update_crm_scheduled_campaign', { id: 7 })).toEqual([['대상', '새해 인사']])
  expect(textsOf('cancel_crm_scheduled_campaign', { id: 9 })).toEqual([['대상', '봄 세일']])
  expect(textsOf('reply_to_customer_inquiry', { id: 7 })).toEqual([['대상', '신도현 · 교환 문의']])
  expect(textsOf('reply_to_customer_inquiry', { id: 8 })).toEqual([[undefined, undefined]])
  const kind = { description: '할인 방식: percent(정률), amount(정액)' }
  const couponId = { description: '함께 보낼 쿠폰' }
  expect(textsOf('create_crm_coupon', { kind: 'percent', couponId: 7 }, { kind, couponId })).toEqual([
    ['할인 방식', '정률'],
    ['함께 보낼 쿠폰', '첫 구매 쿠폰'],
  ])
  // Where it only stands in an example, the value itself is shown.
  const name = { description: '고객군 이름. 예: VIP 고객' }
  expect(textsOf('create_crm_segment', { name: 'VIP' }, { name })).toEqual([['고객군 이름', undefined]])
  const sendAt = { description: '보낼 시각' }
  expect(textsOf('create_crm_scheduled_campaign', { sendAt: '2026-12-29T16:30:00Z' }, { sendAt })).toEqual([
    ['보낼 시각', '2026년 12월 30일 01:30'],
  ])
})
