import { expect, it } from 'vitest'
import { reviewFixText, reviewHeadline, reviewSortedClaims } from './review-words.js'

const resultOf = (...verdicts: string[]) => ({
  summary: '모두 됐어요',
  claims: [
    null,
    ...verdicts.map((verdict, index) => ({ claim: `주장${index}`, verdict, evidence: index ? '' : '근거0' })),
  ],
})

it.each([
  [[], '확인할 완료 주장이 없어요'],
  [['done', 'not_done', 'different'], '요청과 다른 곳이 2개 있어요'],
  [['done', 'done'], '말한 대로 됐어요 · 2개 확인'],
  [['done', 'odd'], '1개 확인 · 1개는 확인 못 했어요'],
  [['unverified'], '1개는 확인 못 했어요'],
])('the verdicts %j read "%s"', (verdicts, headline) => {
  expect(reviewHeadline(resultOf(...verdicts))).toBe(headline)
})

it('shows problems first, and asks to fix only those', () => {
  const result = resultOf('different', 'done', 'unverified', 'not_done')
  expect(reviewSortedClaims(result).map(({ claim }) => claim)).toEqual(['주장0', '주장3', '주장2', '주장1'])
  expect(reviewFixText(result).split('\n').slice(1)).toEqual([
    '',
    '- 다르게 됨: 주장0',
    '  근거: 근거0',
    '',
    '- 안 됨: 주장3',
  ])
})
