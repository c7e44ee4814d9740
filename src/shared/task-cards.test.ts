/*
 * Checks how task cards are ordered and labelled, how a shop's name fills a prompt, and how far a
 * sent text may stray from its card's prompt.
 */
import { expect, test } from 'vitest'
import { countLabel, fillPrompt, isSimilarPrompt, sortCards } from './task-cards.js'

test('cards with a reason come first, then those that more shops asked for', () => {
  const cards = [
    { id: 'requests', advertiserCount: null, requestCount: 99 },
    { id: 'advertisers', advertiserCount: 6, requestCount: 1 },
    { id: 'active', reason: '지금이에요', advertiserCount: null, requestCount: 4 },
    { id: 'more-requests', advertiserCount: 6, requestCount: 4 },
  ]
  // A missing advertiser count ranks as 0, so 99 requests still come last. "active" has only 4
  // requests, under the 5 that earn a label.
  expect(sortCards(cards).map((card) => [card.id, countLabel(card)])).toEqual([
    ['active', ''],
    ['more-requests', '광고주 6곳이 맡겼어요'],
    ['advertisers', '광고주 6곳이 맡겼어요'],
    ['requests', '최근 99번 맡겨졌어요'],
  ])
})

// As a plain replacement string, `$&` would insert the matched placeholder again.
test("the shop's name goes into a prompt as it is", () => {
  const template = '{쇼핑몰}의 {기간}을 {쇼핑몰}에서'
  expect([fillPrompt(template, '가게 $&'), fillPrompt(template, null)]).toEqual([
    '가게 $&의 {기간}을 가게 $&에서',
    template,
  ])
})

test.each([
  ['  이번 주  매출을 채널별로 분석하고 변화를 정리해줘.\n', true],
  ['지난 주 매출을 채널별로 분석하고 변화도 정리해줘!', true],
  ['이번 주 매출을 채널별로 분석하고 변화를 정리해줘. 빨리요', true],
  ['지난 달 광고를 상품별로 분석하고 변화를 정리해줘.', false],
  ['이번 주 광고를 모두 중단해줘.', false],
  ['', false],
])('%j counts as the card: %s', (sent, counts) => {
  // The prompt has 28 characters, so 7 edits are allowed. The fourth text changes 8; the fifth is
  // 11 shorter.
  expect(isSimilarPrompt('이번 주 매출을 채널별로 분석하고 변화를 정리해줘.', sent)).toBe(counts)
})
