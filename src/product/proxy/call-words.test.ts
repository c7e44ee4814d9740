/*
 * Checks how a tool call is turned into labelled text against fixed lists of shop records. Each
 * case builds fresh words, feeds them the same answers, then describes one call with a small
 * schema. The expected strings pin down which names may stand beside an id, and when a label or
 * text is quoted or falls back to the raw field name.
 */
import { expect, it } from 'vitest'
import { createCallWords } from './call-words.js'

/**
 * Two lists end in "campaigns", so a plain `campaignId` matches both and gets no name, while
 * `couponId` matches just one.
 */
const TOOLS = [
  'list_crm_coupons',
  'list_crm_campaigns',
  'list_kakao_campaigns',
  'list_customers',
  'list_customer_inquiries',
].map((name) => ({ name }))

/**
 * Id 7 stands in four lists under different names, so a lookup in the wrong list shows up in the
 * text. Id 8 occurs only in a nested `segment`, and id 9 only in the answer of a tool without the
 * `list_` prefix; neither is learned.
 */
function describeWith(name: string, values: object, properties: Record<string, object>) {
  const words = createCallWords()
  words.note('list_crm_coupons', { coupons: [{ id: 7, name: '첫 구매 쿠폰' }], total: 1 })
  words.note('list_crm_campaigns', { campaigns: [{ id: 7, name: '봄 세일', segment: { id: 8, name: '전체' } }] })
  words.note('list_customers', { customers: [{ id: 7, name: '김하늘' }] })
  words.note('list_customer_inquiries', { inquiries: [{ id: 7, customer: '신도현', subject: '교환\n문의' }] })
  words.note('create_crm_coupon', { coupons: [{ id: 9, name: '다른 답의 이름' }] })
  return words.describe({ name, inputSchema: { properties } }, values, TOOLS)
}

it.each([
  ['reply_to_customer_inquiry', 'id', 7, '7 (신도현 · 교환 문의)'],
  ['reply_to_customer_inquiry', 'id', 8, '8'],
  ['update_crm_coupon', 'id', 7, '7 (첫 구매 쿠폰)'],
  ['update_crm_coupon', 'id', 9, '9'],
  ['update_crm_coupon', 'id', [7, 9], '7 (첫 구매 쿠폰), 9'],
  // No list is that of scheduled campaigns, and two could be that of campaigns.
  ['cancel_crm_scheduled_campaign', 'id', 7, '7'],
  ['copy_message', 'campaignId', 7, '7'],
  ['copy_message', 'coupon_ids', [7, 8], '7 (첫 구매 쿠폰), 8'],
  ['copy_message', 'couponId', '7 (봄 세일)', '"7 (봄 세일)"'],
  ['copy_message', 'couponId', null, '없음'],
])('%s, %s %j: a name stands only beside its own number', (name, field, value, text) => {
  const { known } = describeWith(name, { [field]: value }, { [field]: {} })
  expect(known).toEqual([[field === 'id' ? '대상' : field, text]])
})

it("puts a call into the user's words, in the tool's order, apart from fields that it may ignore", () => {
  const properties = {
    kind: { description: '할인 방식: percent(정률), amount(정액)' },
    // Where it only stands in an example, the value itself is shown.
    name: { description: '고객군 이름. 예: VIP 고객' },
    sendAt: { description: '보낼 시각' },
    request_key: {},
  }
  // The input order is the reverse of the schema's, and the result follows the schema.
  // `request_key` is dropped from both parts, and 16:30 UTC becomes 01:30 of the next day in
  // Seoul.
  const values = { 할인: '10%', request_key: 'x', sendAt: '2026-12-29T16:30:00Z', name: 'VIP', kind: 'percent' }
  expect(describeWith('create_crm_coupon', values, properties)).toEqual({
    title: 'create_crm_coupon',
    known: [
      ['할인 방식', '정률'],
      ['고객군 이름', 'VIP'],
      ['보낼 시각', '2026년 12월 30일 01:30'],
    ],
    others: { 할인: '10%' },
  })
})

/**
 * `any_of` refers back to this schema by path, so it resolves only while the tool's property is
 * called `filters`.
 */
const CONDITION = {
  properties: {
    field: { description: '조건 항목: order_count(주문 수)' },
    operator: { anyOf: [{ enum: ['gte'], description: '비교 방식: gte(이상)' }, { type: 'null' }] },
    value: { description: '비교할 값' },
    any_of: { description: '또는', items: { $ref: '#/properties/filters/items' } },
    coupon_id: {},
    id: {},
  },
}
const RATE = { properties: { rate: { description: '할인율(%)' }, until: { description: '마지막 날' } } }
const AMOUNT = { properties: { rate: { description: '할인 금액' }, until: { description: '마지막 날' } } }

// Inside a list or an object, text with a comma, colon or line break is quoted so that it can't
// pass for another part. A bare `id` there gets no name, but `coupon_id` does.
it.each<[string, unknown, string]>([
  [
    'conditions within conditions',
    [{ value: 3, operator: 'gte', field: 'order_count', any_of: [{ field: 'order_count', value: [1, 2] }] }, {}],
    '(조건 항목: 주문 수, 비교 방식: 이상, 비교할 값: 3, 또는: (조건 항목: 주문 수, 비교할 값: 1, 2)), ()',
  ],
  [
    'a text like a field',
    [{ value: '3, 또는: 없음' }, { value: 'VIP 고객' }],
    '(비교할 값: "3, 또는: 없음"), (비교할 값: VIP 고객)',
  ],
  ['a field that the tool lacks', [{ '비교할 값': 9, value: 3 }], '(비교할 값: 3, "비교할 값": 9)'],
  [
    'ids, of which only one says of what',
    [{ id: 7, ids: [7], coupon_id: 7 }],
    '(coupon_id: 7 (첫 구매 쿠폰), 대상: 7, "ids": 7)',
  ],
  ['lists of lists', [['가\n나', null], []], '["가\\n나", 없음], [없음]'],
])('shows all of %s', (_, filters, text) => {
  const properties = { filters: { description: '대상 조건. 모두 맞는 고객', items: CONDITION } }
  expect(describeWith('update_crm_coupon', { filters }, properties).known).toEqual([['대상 조건', text]])
})

it('gives a field no name that another one has, or on which the kinds of an object disagree', () => {
  // `to` resolves to the schema of `from`, so both would be labelled "날짜"; each falls back to its
  // field name.
  const days = { from: { description: '날짜' }, to: { $ref: '#/properties/from' } }
  expect(describeWith('x', { from: 1, to: 2 }, days).known).toEqual([
    ['from', '1'],
    ['to', '2'],
  ])
  // The two kinds label `rate` differently, so its field name is shown, but they agree on `until`,
  // which keeps its label.
  const properties = { discount: { description: '할인', oneOf: [RATE, AMOUNT] } }
  const { known } = describeWith('x', { discount: { rate: 5_000, until: '2030-01-01' } }, properties)
  expect(known).toEqual([['할인', '(rate: 5,000, 마지막 날: 2030-01-01)']])
})
