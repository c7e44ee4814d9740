import { expect, it } from 'vitest'
import type { AgentUpdate } from '../sessions.js'
import type { ToolsItem } from '../transcript.js'
import { splitSystemNotice } from './system-notice.js'
import { createTranscript } from './transcript-model.js'

const FAST_OFF = 'Fast mode turned off: requires extra usage to be enabled for this account.'
type Update = Record<string, unknown>

const text = (words: string) => ({ type: 'text', text: words })
const say = (words: string): Update => ({ sessionUpdate: 'agent_message_chunk', content: text(words) })
const think = (words: string): Update => ({ sessionUpdate: 'agent_thought_chunk', content: text(words) })
const start = (toolCallId: string, more: Update = {}): Update => ({ sessionUpdate: 'tool_call', toolCallId, ...more })
const tell = (toolCallId: string, more: Update = {}): Update => ({
  sessionUpdate: 'tool_call_update',
  toolCallId,
  ...more,
})
const plan = (...contents: string[]): Update => ({
  sessionUpdate: 'plan',
  entries: contents.map((content) => ({ content })),
})
const replace = (original: string, words: string): Update => ({
  sessionUpdate: 'agent_message_replace',
  original,
  content: text(words),
})

function createFolding(seed?: unknown) {
  let time = 1_000
  const transcript = createTranscript(seed, () => time)
  const fold = (...updates: Update[]) => {
    const touched = updates.map((update) =>
      transcript.apply({ sessionId: 's', update: update as unknown as AgentUpdate }),
    )
    return touched.at(-1)
  }
  return { transcript, fold, setTime: (next: number) => (time = next) }
}

/** A short form of the list: the text of each item. */
const brief = ({ items }: ReturnType<typeof createTranscript>) =>
  items.map((item) => {
    if (item.kind === 'agent') return item.markdown
    if (item.kind === 'thought') return `(${item.text})`
    if (item.kind === 'tools') return item.calls.map(({ id, status }) => `${id}:${status}`)
    if (item.kind === 'plan') return item.entries.map(({ content, status }) => `${content}:${status}`)
    return item.kind
  })

const retract = (words: string): Update => ({ sessionUpdate: 'agent_message_retract', content: text(words) })

it.each<[string, Update[], unknown[]]>([
  ['an answer grows', [say('안녕'), say('하세요')], ['안녕하세요']],
  ['an answer loses its end', [say('하나'), say('\n\n두'), retract('\n\n두'), say('\n\n둘')], ['하나\n\n둘']],
  ['an answer that is taken back whole goes', [start('a'), say('두'), retract('두'), say('둘')], [['a:pending'], '둘']],
  ['a tool ends the answer', [say('하나'), start('a'), say('둘')], ['하나', ['a:pending'], '둘']],
  [
    'a thought does not end a group of tools',
    [start('a'), think('음'), start('b')],
    [['a:pending', 'b:pending'], '(음)'],
  ],
  ['an answer does', [start('a'), say('음'), start('b')], [['a:pending'], '음', ['b:pending']]],
  ['an unannounced call starts', [tell('z', { status: 'in_progress' })], [['z:in_progress']]],
  ['an update finds its call', [start('a'), say('음'), tell('a', { status: 'failed' })], [['a:failed'], '음']],
  [
    'the newer of two calls of one id',
    [start('a'), start('a'), tell('a', { status: 'completed' })],
    [['a:pending', 'a:completed']],
  ],
  ['there is one plan', [plan('조회'), say('음'), plan('조회', '보고')], [['조회:pending', '보고:pending'], '음']],
  ['a plan is taken away', [plan('조회'), say('음'), { sessionUpdate: 'plan_removed' }], ['음']],
  [
    'only the very last answer is replaced',
    [say('하나'), replace('다른', '둘'), replace('하나', '셋'), start('a'), replace('셋', '넷')],
    ['셋', ['a:pending']],
  ],
  ['a notice in front is no answer', [say(FAST_OFF), say(`${FAST_OFF}네. `), say(FAST_OFF)], [`네. ${FAST_OFF}`]],
  [
    'what says nothing',
    [
      say(''),
      { sessionUpdate: 'agent_message_chunk', content: { type: 'image' } },
      { sessionUpdate: 'usage_update' },
      { sessionUpdate: 'plan' },
    ],
    [],
  ],
])('folds updates: %s', (_, updates, expected) => {
  const { transcript, fold } = createFolding()
  fold(...updates)
  expect(brief(transcript)).toEqual(expected)
})

it('rewords an answer above the review that has begun, and above a message sent into its last paragraph', () => {
  const reviewed = createFolding()
  reviewed.transcript.addUser('고쳐 줘')
  reviewed.fold(say('커밋했어요'))
  reviewed.transcript.markTurn('t1')
  reviewed.transcript.addReview({ reviewId: 'r1', turnIds: ['t1'] })
  reviewed.fold(replace('커밋했어요', '고쳤어요'))
  expect(brief(reviewed.transcript)).toEqual(['user', '고쳤어요', 'review'])

  const steered = createFolding()
  steered.fold(say('커밋'))
  steered.transcript.addUser('빨리', '끼어들기')
  steered.fold(say('했어요'), replace('커밋했어요', '고쳤어요'))
  expect(brief(steered.transcript)).toEqual(['고쳤어요', 'user'])
})

it('hands a notice on once, in Korean', () => {
  const { transcript, fold } = createFolding()
  fold(say(`${FAST_OFF}안녕하세요!`))
  expect([transcript.takeNotice(), transcript.takeNotice()]).toEqual([
    '빠른 모드가 꺼졌어요. 이 계정에 추가 사용량이 켜져 있어야 써요.',
    '',
  ])
  expect(splitSystemNotice('Fast mode is on for this session.본문')).toEqual({
    notice: 'Fast mode is on for this session.',
    body: '본문',
  })
})

it('times a group of calls, and closes what the agent leaves open', () => {
  const { transcript, fold, setTime } = createFolding()
  fold(start('a'), start('b', { title: 'mcp__wrenfield__get_cac' }))
  setTime(3_200)
  fold(tell('a', { status: 'completed' }))
  setTime(4_000)
  const [group] = transcript.closeOpenCalls() as [ToolsItem]
  expect(group).toMatchObject({
    startedAt: 1_000,
    endedAt: 4_000,
    calls: [
      { status: 'completed', endedAt: 3_200 },
      { status: 'cancelled', endedAt: 4_000, title: '렌필드 · get_cac', toolName: 'get_cac' },
    ],
  })
  expect(transcript.closeOpenCalls()).toEqual([])
})

it('goes on from a stored list', () => {
  const stored = [
    { id: 'i1', kind: 'user', text: '질문' },
    null,
    { id: 'i12', kind: 'tools', calls: [{ id: 'c1', title: '도구', status: 'pending' }], startedAt: 1, endedAt: null },
    { id: 'n3', kind: 'ask', askId: 'q', request: { kind: 'plan' }, status: 'pending', answerText: null },
    { id: 'i4', kind: 'review', reviewId: 'r', status: 'running' },
  ]
  const { transcript, fold } = createFolding(stored)
  fold(tell('c1', { status: 'completed' }))
  expect(transcript.addUser('다음')).toEqual({ id: 'i13', kind: 'user', text: '다음' })
  expect(transcript.pendingAsk()).toBeNull()
  // The agent still waits: only the page was reloaded.
  expect(transcript.addAsk('q', { kind: 'plan' })).toBe(transcript.pendingAsk())
  transcript.settleAsk('q', 'cancelled')
  expect(transcript.snapshot()).toMatchObject([
    { id: 'i1' },
    { id: 'i12', calls: [{ id: 'c1', status: 'completed', endedAt: 1_000 }] },
    { status: 'cancelled' },
    { status: 'cancelled' },
    { id: 'i13' },
  ])
})

it('ties recorded turns and their reviews to the last answer of the turn, or to its last tools', () => {
  const { transcript, fold } = createFolding()
  const kinds = () => transcript.items.map((item) => ('turnId' in item ? `${item.kind} ${item.turnId}` : item.kind))
  transcript.addUser('하나')
  fold(say('답'))
  transcript.addUser('끼어든 말', '끼어들기')
  transcript.markTurn('t1')
  transcript.addUser('둘')
  expect(transcript.markTurn('t0')).toBeNull()
  fold(start('a'))
  transcript.addAsk('q', { kind: 'plan', plan: '' })
  transcript.addNote('멈췄어요.')
  transcript.markTurn('t2')
  transcript.addReview({ reviewId: 'r1', turnIds: ['t1'] })
  transcript.addReview({ reviewId: 'r2', turnIds: ['', 't2'] })
  transcript.addReview({ reviewId: 'r1', turnIds: ['t1'] })
  expect(kinds()).toEqual(['user', 'agent t1', 'review', 'user', 'user', 'tools t2', 'review', 'ask', 'note'])

  expect(transcript.settleReview('r1', { status: 'failed', reason: 'timeout' })).toMatchObject({ result: null })
  expect(transcript.settleReview('r1', { status: 'done' })).toBeNull()
  expect(transcript.hasRunningReview()).toBe(true)
})

it('settles a card once, and moves a queued message below the answer', () => {
  const { transcript, fold } = createFolding()
  fold(say('첫 '))
  const queued = transcript.addUser('나중에', '대기')
  fold(say('답'))
  expect(brief(transcript)).toEqual(['첫 답', 'user'])
  transcript.moveToEnd(queued)
  fold(say('둘째 답'))
  expect(brief(transcript)).toEqual(['첫 답', 'user', '둘째 답'])
  transcript.addAsk('q', { kind: 'plan', plan: '' })
  expect(transcript.settleAsk('q', 'answered', '좋아요')).toMatchObject({ status: 'answered', answerText: '좋아요' })
  expect(transcript.settleAsk('q', 'cancelled')).toBeNull()
})

it('ends a paragraph above the message that came in between, and answers below it', () => {
  const { transcript, fold } = createFolding()
  fold(say('| 쿠폰 | 사용 |\n|---|'))
  transcript.addUser('영어로', '끼어들기')
  fold(say('---|\n| 첫 구매 | 41 |'))
  fold(say('\n\nSure.'))
  expect(brief(transcript)).toEqual(['| 쿠폰 | 사용 |\n|---|---|\n| 첫 구매 | 41 |', 'user', '\n\nSure.'])
})

it('answers below the message that came in between, also when a code block was left open', () => {
  const { transcript, fold } = createFolding()
  fold(say('```js\nconst a'))
  transcript.addUser('그만', '끼어들기')
  fold({ ...say('\n\n알겠어요.'), startsMessage: true })
  expect(brief(transcript)).toEqual(['```js\nconst a', 'user', '\n\n알겠어요.'])
})

it('repairs a stored answer without text', () => {
  expect(createTranscript([{ id: 'i3', kind: 'agent' }]).items).toEqual([{ id: 'i3', kind: 'agent', markdown: '' }])
})
