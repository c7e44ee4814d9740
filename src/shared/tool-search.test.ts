/*
 * Checks the tool search from its parts to its ranking: folding text to keys, measuring typos, and
 * choosing tools. The tools resemble each other in places, so a query must find all that fit and
 * no others.
 */
import { expect, test } from 'vitest'
import { searchTools, toKeys } from './tool-search.js'
import { typoDistance } from './typo-distance.js'

const tool = (name: string, title: string, description: string, category: string) => ({
  name,
  title,
  description,
  category,
})
const meta = tool('list_meta_campaigns', '메타 캠페인 목록', '메타 광고 캠페인을 조회해요.', '메타')
const coupons = tool('list_crm_coupons', 'CRM 쿠폰 목록', '쿠폰을 조회해요.', 'CRM')
const newCoupon = tool('create_crm_coupon', 'CRM 쿠폰 만들기', '새 쿠폰을 발급해요.', 'CRM')
const kakao = tool('list_kakao_campaigns', '카카오 캠페인 목록', '카카오 광고 캠페인을 조회해요.', '카카오')
const sales = tool('get_sales_channel_metrics', '판매채널 지표 조회', '판매채널별 매출 지표를 읽어요.', '분석')
const instagram = tool('publish_instagram_carousel', '인스타그램 캐러셀 게시', '여러 장 이미지를 게시해요.', '콘텐츠')
const TOOLS = [meta, coupons, newCoupon, kakao, sales, instagram]

// The order of the expected tools counts too. "조회" is in the title of `sales` (60 points) but only
// in the other descriptions (30), which is exactly half of the best and so still kept.
test.each([
  [['  '], TOOLS],
  [
    ['쿠폰', 'znvhs', 'crm', 'crmcoupon', 'cuopon', '쿠퐁', 'cuopn'],
    [coupons, newCoupon],
  ],
  [['메타 캠페인', 'ㅡㄷㅅㅁ', 'mtcmp'], [meta]],
  [
    ['캠페인', '캠패인', 'campain'],
    [meta, kakao],
  ],
  [['zkzkdh', 'kakoa', 'kakkaoo'], [kakao]],
  [['ㅋㅍ'], [meta, coupons, newCoupon, kakao]],
  [['ㅍㅁㅊㄴ'], [sales]],
  [['인스타그렘', '인스터그럼'], [instagram]],
  [['조회'], [sales, meta, coupons, kakao]],
  [['없는도구이름', 'zzzzqqq'], []],
])('the search for %j', (queries, expected) => {
  for (const query of queries) expect(searchTools(TOOLS, query), query).toEqual(expected)
})

// The full description contains "캠페인을" itself and would match directly. Without it, only the
// title's "캠페인" is left, which has to match as a typo.
test('a particle at the end of the query does no harm', () => {
  const bare = { ...meta, description: '' }
  expect(searchTools([bare, sales], '캠페인을')).toEqual([bare])
})

// Decomposed letters aren't in the key table, so they must be composed first. One letter may take
// two keys, as ㅙ gives "ho".
test('text folds to the keys that type it, also when it comes decomposed', () => {
  expect(['괜찮아', '쿠폰'.normalize('NFD'), 'Meta', null].map(toKeys)).toEqual(['rhoscksgdk', 'znvhs', 'meta', ''])
})

// With a limit of 2, any greater distance is reported as 3. Two swapped neighbours count as one
// typo.
test.each([
  ['kakoa', 'kakao', 1],
  ['coupn', 'coupon', 1],
  ['abcdef', 'uvwxyz', 3],
  ['ab', 'abcdef', 3],
  [`${'a'.repeat(100)}b`, 'a'.repeat(100), 1],
])('the typo distance of %s to %s', (a, b, distance) => {
  expect(typoDistance(a, b, 2)).toBe(distance)
})
