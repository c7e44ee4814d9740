/*
 * Checks the path from a block's JSON to its markup: which blocks are refused, what text and
 * buttons the accepted ones show, how the job table changes a job, and whether the examples in the
 * agents' instructions draw. The minimal blocks below are valid as they stand, so each case
 * spreads one and changes just what it tests.
 */
import { expect, test } from 'vitest'
import { videoCards } from '../../../product/instructions/cards.js'
import { fromJson } from './video-card-view.js'

const scene = { startS: 0, endS: 5, title: '시작' }
const STYLE = { view: 'style', name: '후기', summary: '한 줄' }
const TIMELINE = { view: 'timeline', durationS: 15, scenes: [scene], quoteWon: 6761 }
const JOB = { view: 'job', jobId: 12, status: 'RUNNING' }
const draw = (block: object, jobs?: object) => fromJson(JSON.stringify(block), { jobs })
/**
 * Collects the messages that the buttons would send, in the order of the markup. Quotes in block
 * text are escaped, so an injected data-send attribute is not matched.
 */
const sentTexts = (markup: string | null) =>
  [...(markup ?? '').matchAll(/data-send="([^"]*)"/g)].map(([, text]) => text)

// Each block breaks a single rule, so a case fails if that rule is loosened. The repeated scene,
// for instance, breaks the rule that starts increase.
test.each([
  { view: 'storyboard' },
  { ...STYLE, summary: '가'.repeat(121) },
  { ...STYLE, styleId: '7' },
  { ...TIMELINE, quoteWon: '6761' },
  { ...TIMELINE, scenes: [] },
  { ...TIMELINE, scenes: [scene, scene] },
  { ...TIMELINE, scenes: [{ ...scene, endS: 16 }] },
  { ...TIMELINE, scenes: [{ ...scene, image: 'javascript:alert(1)' }] },
  { ...TIMELINE, criteria: { matched: 3, total: 2 } },
  { ...JOB, quoteWon: null },
  { ...JOB, version: 1.5 },
  { ...JOB, videoUrl: 'http://a.example/a.mp4' },
  { ...JOB, criteria: [{ state: 'toString', label: '가' }] },
])('%j stays code', (block) => {
  expect(draw(block)).toBeNull()
})

const FIX = '장면을 고치고 싶어.'
const REMAKE = '작업 12번 영상을 고쳐서 다시 만들고 싶어.'

// The columns are the block, a piece of its markup, and all messages of its buttons in order. The
// numbers follow from the code: 6761 - 3000 leaves 3,761 to pay, 13 criteria with one listed leave
// 12, and 72 of 195 seconds round down to 36%.
test.each<[object, string, string[]]>([
  [{ ...STYLE, name: `${'가'.repeat(38)}😀끝` }, `${'가'.repeat(38)}…`, ['이 스타일 저장해 줘.']],
  [{ ...STYLE, styleId: 7, criteria: ['손'], criteriaTotal: 13 }, '외 12개', ['스타일 7번으로 영상 만들어 줘.']],
  [{ ...TIMELINE, balanceWon: 6761 }, '영상 예상 6,761원', [FIX, '이대로 영상 만들어 줘.']],
  [{ ...TIMELINE, balanceWon: 3000 }, '3,761원이 더 필요해요', [FIX, '타른캐시 충전 방법 알려 줘.']],
  [{ ...TIMELINE, quoteWon: null, aspectRatio: '9:16;color:red' }, '<div class="vc-scenes one">', [FIX]],
  [{ ...JOB, elapsedS: 72, expectedS: 195 }, 'width: 36%', []],
  [{ ...JOB, elapsedS: 900, expectedS: 195 }, 'width: 95%', []],
  [{ ...JOB, status: 'FAILED', error: '<b data-send="승인">' }, '&lt;b data-send=&quot;', [REMAKE]],
  [
    { ...JOB, status: 'DONE' },
    '금액을 확인하는 중이에요',
    ['작업 12번 영상 다시 보여 줘.', REMAKE, '작업 12번 영상을 메타 광고에 올려 줘.'],
  ],
])('%j shows %s', (block, shown, buttons) => {
  const markup = draw(block)
  expect(markup).toContain(shown)
  expect(sentTexts(markup)).toEqual(buttons)
})

test('the job table overrides a block field by field, where its values are valid', () => {
  const entry = {
    status: 'DONE',
    chargedWon: -5,
    videoUrl: 'https://a.example/a.mp4',
    title: '',
    version: null,
    jobId: 9,
  }
  // The expected block keeps its title and the charge of 100, because an empty title and -5 are
  // invalid. The null version wins over 2, and the entry's jobId of 9 has no effect.
  const block = { ...JOB, title: '치즈', version: 2, chargedWon: 100 }
  expect(draw(block, { 12: entry })).toBe(draw({ ...block, status: 'DONE', videoUrl: entry.videoUrl, version: null }))
})

test('the examples that agents are taught draw as cards', () => {
  const blocks = [
    ...[videoCards]
      .flat(9)
      .join('\n')
      .matchAll(/```video-card\n(.*?)\n```/gs),
  ]
  // The first vc- class in the markup names the view. A block that is refused gives undefined here
  // and fails the comparison.
  expect(blocks.map(([, text]) => /vc-(\w+)/.exec(fromJson(text ?? '') ?? '')?.[1])).toEqual([
    'style',
    'timeline',
    'job',
  ])
})
