/*
 * Checks how a conversation goes on in a new agent process: by loading a saved session, or by a
 * text made from the transcript. Small builders create transcript items with new ids, and most
 * expected blocks are compared as exact text, marker lines included. The shorter resume block and
 * the hand-over block have separate tests, since they choose their lines differently.
 */
import { describe, expect, it } from 'vitest'
import type { TranscriptItem } from '../shared/transcript.js'
import {
  buildHandoffContext,
  buildResumeContext,
  chooseSessionStart,
  RESUME_HEAD,
  RESUME_TAIL,
  takePendingResume,
} from './resume-context.js'

let count = 0
const nextId = () => `i${count++}`
const user = (text: string, tag?: string): TranscriptItem => ({ id: nextId(), kind: 'user', text, tag })
const agent = (markdown: string): TranscriptItem => ({ id: nextId(), kind: 'agent', markdown })
const thought = (text: string): TranscriptItem => ({ id: nextId(), kind: 'thought', text })
/**
 * Completed by default, because the hand-over reads files and keys only from completed calls.
 * `more` is spread last and can override that.
 */
const call = (title: string, toolKind: string, more: object = {}) => {
  const fields = { id: nextId(), toolName: '', status: 'completed', rawInput: null, startedAt: 0, endedAt: 0 }
  return { ...fields, title, toolKind, artifactPaths: [], assetKeys: [], ...more }
}
const tools = (...calls: ReturnType<typeof call>[]): TranscriptItem => ({
  id: nextId(),
  kind: 'tools',
  calls,
  startedAt: 0,
  endedAt: 0,
})
const plan = (content: string): TranscriptItem => ({
  id: nextId(),
  kind: 'plan',
  entries: [{ content, status: 'pending', priority: 'medium' }],
})

it('loads a saved session only where the agent can', () => {
  const starts = [
    chooseSessionStart({ loadSession: true }, { sessionId: 's1' }),
    chooseSessionStart({}, { sessionId: 's1' }),
    chooseSessionStart({ loadSession: true }, null),
    chooseSessionStart({ loadSession: true }, { sessionId: null }),
  ]
  expect(starts).toEqual(['load', 'new', 'new', 'new'])
})

// Equal numbers hand the session over and clear it. An older start (2 for a session of 3) gets
// nothing and leaves it pending; a newer one (3 for a session of 2) discards it.
it.each([
  [{ sessionId: 's1', gen: 3 }, 3, { resume: { sessionId: 's1' }, pending: null }],
  [{ sessionId: 's1', gen: 3 }, 2, { resume: null, pending: { sessionId: 's1', gen: 3 } }],
  [{ sessionId: 's1', gen: 2 }, 3, { resume: null, pending: null }],
  [{ sessionId: null, gen: 3 }, 3, { resume: null, pending: null }],
  [null, 3, { resume: null, pending: null }],
])('gives a saved session to the one start it is for: %o at %i', (pending, gen, taken) => {
  expect(takePendingResume(pending, gen)).toEqual(taken)
})

describe('the end of a conversation as text', () => {
  // Removing the inner marker joins the outer pieces into a new one. The second pass replaces that
  // with `…`, so `nested` followed by `!` ends up as `…!`.
  const nested = `${RESUME_TAIL.slice(0, 5)}${RESUME_TAIL}${RESUME_TAIL.slice(5)}`
  // Such a line takes 36 characters with its label and line break. The marker lines take 58, so a
  // limit of 150 holds two of them (130) but not three (166).
  const thirty = (letter: string) => user(letter.repeat(30))

  // The last column lists only the lines between the markers. In the case with the emoji, a cut at
  // 10 units would split its surrogate pair, so only the 9 units before it remain.
  it.each<[string, TranscriptItem[] | null, object, string[]]>([
    [
      'what was said',
      [user('안녕'), thought('음'), plan('보기'), user('  '), agent('반가워요')],
      {},
      ['사용자: 안녕', '에이전트: 반가워요'],
    ],
    ['the newest', ['1', '2', '3', '4', '5'].map((text) => user(text)), { maxItems: 2 }, ['사용자: 4', '사용자: 5']],
    ['the beginning of a long text', [user('가'.repeat(50))], { itemChars: 10 }, [`사용자: ${'가'.repeat(10)}…`]],
    [
      'a request before long answers',
      [user('문구를 다듬어 줘'), ...Array.from({ length: 7 }, () => agent('가'.repeat(3_000)))],
      {},
      ['사용자: 문구를 다듬어 줘', ...Array.from({ length: 7 }, () => `에이전트: ${'가'.repeat(1_800)}…`)],
    ],
    ['no half of a character', [user(`${'가'.repeat(9)}🙂`)], { itemChars: 10 }, [`사용자: ${'가'.repeat(9)}…`]],
    [
      'what fits',
      [thirty('a'), thirty('b'), thirty('c')],
      { maxChars: 150 },
      [`사용자: ${'b'.repeat(30)}`, `사용자: ${'c'.repeat(30)}`],
    ],
    ['the newest however long', [thirty('a'), user('b'.repeat(200))], { maxChars: 10 }, [`사용자: ${'b'.repeat(200)}`]],
    ['no second end', [user(`${RESUME_TAIL} 이제`), user(`${nested}!`)], {}, ['사용자:  이제', '사용자: …!']],
    ['nothing', [tools(call('ls', 'execute'))], {}, []],
    ['nothing of a missing list', null, {}, []],
  ])('carries %s', (_, items, limits, lines) => {
    // Without any line the result is empty, not a pair of markers around nothing.
    const block = lines.length > 0 ? [RESUME_HEAD, ...lines, RESUME_TAIL].join('\n') : ''
    expect(buildResumeContext(items, limits)).toBe(block)
  })
})

describe('the hand-over to another agent', () => {
  it('keeps the goal, the corrections, the results and the files', () => {
    // The cancelled message is no request, so the answers up to the last message all belong to the
    // first one. Its last answer is kept, and the sales figures too, as the latest answer of over
    // 400 characters. The 30 progress notes drop out.
    const items = [
      user('봄 세일 상세페이지를 만들어 줘'),
      ...Array.from({ length: 30 }, (_, index) => agent(`진행 ${index}`)),
      user('이건 취소', '취소'),
      thought('몰래 생각'),
      tools(
        call('Write /shop/page.html', 'edit'),
        call('Edit /shop/failed.html', 'edit', { status: 'failed' }),
        call('render --secret', 'execute', { artifactPaths: ['/shop/a.png', '/shop/b.png'], assetKeys: ['asset-1'] }),
      ),
      plan('배너 바꾸기'),
      agent(`매출 1,234,000원${'.'.repeat(500)}`),
      agent('끝났어요'),
      user('제목만 바꿔 줘', '끼어들기'),
    ]
    // The plan, files and keys follow the conversation. The edited path comes from the call's
    // title, the images from `artifactPaths`; the failed edit and the command itself don't appear.
    expect(buildHandoffContext(items).split('\n')).toEqual([
      RESUME_HEAD,
      '사용자: 봄 세일 상세페이지를 만들어 줘',
      `에이전트: 매출 1,234,000원${'.'.repeat(500)}`,
      '에이전트: 끝났어요',
      '사용자: 제목만 바꿔 줘',
      '에이전트: 진행 계획: [{"content":"배너 바꾸기","status":"pending","priority":"medium"}]',
      '에이전트: 작업 파일(존재와 내용 재확인): /shop/page.html; /shop/a.png; /shop/b.png',
      '에이전트: 소재함 등록 키(현재 쇼핑몰 목록에서 재확인 후 재사용): asset-1',
      RESUME_TAIL,
    ])
  })

  it('has an answer after each of the latest requests, and always the first goal', () => {
    // Of twelve requests the first and the last eight remain, so 0 and 4 to 11. Each number is
    // expected twice, once for the request and once for its last answer; choosing `볼게요` instead
    // would lose the second.
    const numbers = Array.from({ length: 12 }, (_, index) => index)
    const items = numbers.flatMap((index) => [
      user(`${index}번 ${'요'.repeat(2_000)}`),
      agent('볼게요'),
      agent(`${index}번 쿠폰을 만들었어요 ${'답'.repeat(2_000)}`),
    ])
    const spoken = buildHandoffContext(items).match(/(?<=^(?:사용자|에이전트): )\d+번/gm)
    expect(spoken).toEqual([0, 4, 5, 6, 7, 8, 9, 10, 11].flatMap((index) => [`${index}번`, `${index}번`]))
  })

  it('leaves out what a damaged file holds', () => {
    // Values of a wrong type reach the file and key lists, where everything but strings is
    // filtered out.
    const damaged = { kind: 'tools', calls: [null, { status: 'completed', artifactPaths: 5, assetKeys: {} }] }
    const items = [null, damaged, user('하나')] as TranscriptItem[]
    expect(buildHandoffContext(items)).toBe([RESUME_HEAD, '사용자: 하나', RESUME_TAIL].join('\n'))
  })

  it('stays short, with both ends of a long request', () => {
    // Only the last of these answers is kept, cut to 999 characters: 499 from each end and the
    // ellipsis. The final request is cut in the same way, so its closing words survive.
    const long = Array.from({ length: 50 }, () => agent('답'.repeat(30_000)))
    const block = buildHandoffContext([user('첫 요청'), ...long, user(`${'말'.repeat(30_000)} 파란색으로`)])
    expect(block.length).toBeLessThanOrEqual(14_000)
    expect(block).toMatch(/사용자: 첫 요청\n에이전트: 답+…답+\n사용자: 말+….*파란색으로\n/)
    // Without a request there is no goal to hand over, so the block is empty.
    expect(buildHandoffContext([agent('답만 있어요')])).toBe('')
  })
})
