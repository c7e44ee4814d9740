/*
 * Checks what the user, and later the agent, is told when a turn ends. The cases play steps on a
 * scripted session and end the turn by a stop reason, an error, a crash or a cancel. Then they
 * compare the note in the chat, the answer to the send request or the next prompt. Much depends on
 * whether a step may have changed something, because then the user should look at the result
 * before sending again. The helpers share `late`, which the cancel test sends after the stop.
 */
import { expect, test, vi } from 'vitest'
import type { ScriptedSession } from '../../../test/support/scripted-agent.js'
import { prepareTasks, prompted, promptOf } from '../../../test/support/scripted-task.js'
import type { AgentUpdate } from '../../shared/sessions.js'

const { open, store } = prepareTasks()

/**
 * Counts on across all tests here, so no two calls get the same id.
 */
let calls = 0
/** What a stopped agent reports of the step for which it no longer waits. */
let late: AgentUpdate | undefined
type Status = 'in_progress' | 'completed' | 'failed'
/** The agent calls a tool, and reports how far it has come. */
function call(
  session: ScriptedSession,
  title: string,
  statuses: Status[] = ['completed'],
  rawInput: object = {},
  kind = 'other',
) {
  const toolCallId = `call-${++calls}`
  const tool = { toolCallId, title, kind, rawInput, locations: [] }
  session.update({ sessionUpdate: 'tool_call', status: 'in_progress', ...tool })
  // With an empty list the call stays in progress, which is how the tables below describe a step
  // that is cut off.
  for (const status of statuses) session.update({ sessionUpdate: 'tool_call_update', toolCallId, status })
  // Overwritten by each call, so it belongs to the latest one.
  late = { sessionUpdate: 'tool_call_update', toolCallId, status: 'failed' }
  return tool
}
function delegate(session: ScriptedSession) {
  const subagent = { id: 'helper', name: '쿠폰 만들기' }
  session.update({ sessionUpdate: 'subagent_activity', subagent: { ...subagent, status: 'running' } })
  // A subagent has its own kind of update, so its late report says stopped rather than failed.
  late = { sessionUpdate: 'subagent_activity', subagent: { ...subagent, status: 'stopped' } }
}

/**
 * The result is unknown so that a case can put several steps in an array, which run from left to
 * right.
 */
type Play = (session: ScriptedSession) => unknown
const half: Play = (session) => session.say('이번 주 매출은')

// The columns are the name, the steps, the end and a part of the expected note, with null for no
// note. A string is a stop reason, an Error makes the turn fail. After an answer, a to-do list, a
// pointer, a closed tab or a memory note needs no further words, while fetching sales does.
test.each<[string, Play, string | Error, string | null]>([
  ['a whole answer', half, 'end_turn', null],
  [
    'a tool without a word after it',
    (it) => [half(it), call(it, 'mcp__wrenfield__get_sales')],
    'end_turn',
    '답이 오지',
  ],
  ['a to-do list after the answer', (it) => [half(it), call(it, 'Update TODOs')], 'end_turn', null],
  [
    'a pointer after the answer',
    (it) => [half(it), call(it, 'mcp__wrenfield-screen__screen_highlight')],
    'end_turn',
    null,
  ],
  [
    'a tab that is closed after the answer',
    (it) => [half(it), call(it, 'mcp__wrenfield-browser__browser_close')],
    'end_turn',
    null,
  ],
  ['a note after the answer', (it) => [half(it), call(it, 'Write /data/claude-memory/a/shop.md')], 'end_turn', null],
  [
    'a note about a project after the answer',
    (it) => [half(it), call(it, 'Write /home/a/.claude/projects/-home-a-shop/memory/MEMORY.md')],
    'end_turn',
    null,
  ],
  ['a question', (it) => [call(it, 'Read'), it.askUser({ kind: 'question', questions: [] })], 'end_turn', null],
  ['the length limit', half, 'max_tokens', '답이 너무 길어서'],
  ['a content filter', half, 'refusal', '안전 정책에'],
  ['an error in the middle', half, new Error('boom'), '답하다가 여기서 끊겼어요.'],
  [
    'an error during a change',
    (it) => call(it, 'mcp__wrenfield__create_coupon', []),
    new Error('boom'),
    '답하다가 여기서 끊겼어요. 하던 일은 처리됐을 수',
  ],
  [
    'the end of its session after a change',
    (it) => call(it, 'mcp__wrenfield__create_coupon'),
    new Error('Request too large'),
    '답하다가 여기서 끊겼어요. 하던 일은 처리됐을 수',
  ],
  [
    'an error that ends the free engine after a change',
    (it) => [call(it, 'mcp__wrenfield__create_coupon'), it.markDisposed()],
    new Error('boom'),
    '답하다가 여기서 끊겼어요. 하던 일은 처리됐을 수',
  ],
  ['an error before the answer', () => {}, new Error('boom'), null],
])('a turn that ends with %s has the line for it below', async (_, play, end, line) => {
  const { ask, until, session, chat } = await open()
  await until('ready')
  const answer = ask('agent.send', '매출 알려줘')
  await prompted(session)
  play(session())
  // Lets promise callbacks that are already queued run before the turn ends.
  await Promise.resolve()
  if (typeof end === 'string') session().finishTurn(null, { stopReason: end })
  else session().finishTurn(end)
  await answer
  // Compares the whole list, so a second note would fail the test as well.
  expect(chat.received('agent.onTurnNote')).toEqual(line ? [expect.stringContaining(line)] : [])
})

// The last column is what follows the fixed message. After a change it is empty, even though the
// call was completed, because sending again could repeat it.
test.each<[string, Play, string]>([
  ['half an answer', half, ' 방금 요청을 다시 보내 주세요.'],
  ['a change', (it) => call(it, 'mcp__wrenfield__create_coupon'), ''],
])('who loses the agent after %s is told to send it again only if nothing may be done', async (_, play, advice) => {
  const { ask, until, session } = await open()
  await until('ready')
  const answer = ask('agent.send', '매출 알려줘')
  await prompted(session)
  play(session())
  session().crash()
  expect(await answer).toEqual({ error: `세션이 끊겨 새 세션을 준비했어요.${advice}`, closed: false })
})

test('a turn into which a correction went needs no answer', async () => {
  const { ask, until, session, chat } = await open()
  await until('ready')
  const answer = ask('agent.send', '매출 알려줘')
  await prompted(session)
  // Without the correction that follows, this would end like the tool without a word after it,
  // which gets a note.
  call(session(), 'mcp__wrenfield__get_sales')
  await ask('agent.steer', '아니, 됐어')
  session().finishTurn()
  await answer
  expect(chat.received('agent.onTurnNote')).toEqual([])
})

/**
 * The two notices after a stop. This one also goes to the agent, inside the reminder before its
 * next prompt.
 */
const MAY_BE_DONE = '요청이 중지됐어요. 하던 일은 처리됐을 수 있으니 결과를 먼저 확인해 주세요.'
const SEND_AGAIN = '요청이 중지됐어요. 다시 보내 주세요.'
const execute = 'mcp__wrenfield__wrenfield_execute_tool'

// The third column is what the user reads, the fourth the tool that the agent is told it got no
// result from. A change that has just ended warns the user but has null there, as its result had
// arrived. A command is judged by what it runs: "find old files" with `rm a.csv` counts as a
// change despite its title. A call through the search is judged by the name in its input, so
// get_sales is a look and sync_coupons a change. A change still waiting for permission has not
// begun.
test.each<[string, Play, string, string | null]>([
  ['a change', (it) => call(it, 'mcp__wrenfield__create_coupon', []), MAY_BE_DONE, '렌필드 · create_coupon'],
  ['a change that has just ended', (it) => call(it, 'mcp__wrenfield__create_coupon'), MAY_BE_DONE, null],
  ['a change that failed', (it) => call(it, 'mcp__wrenfield__create_coupon', ['failed']), SEND_AGAIN, null],
  ['a skill that was just read', (it) => call(it, 'Skill'), SEND_AGAIN, null],
  ['a to-do list', (it) => call(it, 'Update TODOs', ['completed'], {}, 'think'), SEND_AGAIN, null],
  [
    'a command that reads',
    (it) => call(it, 'Read a skill', [], { command: "sed -n '1,200p' SKILL.md" }, 'execute'),
    SEND_AGAIN,
    null,
  ],
  [
    'a command that changes',
    (it) => call(it, 'find old files', [], { command: 'rm a.csv' }, 'execute'),
    MAY_BE_DONE,
    'find old files',
  ],
  ['a look', (it) => call(it, 'mcp__wrenfield__get_sales', []), SEND_AGAIN, null],
  ['a look through the search', (it) => call(it, execute, [], { name: 'get_sales' }), SEND_AGAIN, null],
  [
    'a change through the search',
    (it) => call(it, execute, [], { name: 'sync_coupons' }),
    MAY_BE_DONE,
    '렌필드 · sync_coupons',
  ],
  [
    'a change that waits for her',
    (it) => it.requestPermission({ status: 'pending', ...call(it, 'mcp__wrenfield__create_coupon', []) }),
    SEND_AGAIN,
    null,
  ],
  ['a subagent', delegate, MAY_BE_DONE, '쿠폰 만들기'],
  ['an answer', half, SEND_AGAIN, null],
])('who stops %s reads whether it may be done, and so does the agent', async (_, play, notice, tool) => {
  // After a stranger's text, changes wait for the user.
  const { ask, until, session } = await open({ stored: store({ readOutside: true }), resumes: true })
  await until('ready')
  const answer = ask('agent.send', '쿠폰 만들어 줘')
  await prompted(session)
  // A plain answer sets no late report, so the one from the previous case would otherwise be sent
  // here.
  late = undefined
  // Not awaited, since the permission asked for in one case is never answered.
  void play(session())
  const { cancel } = session()
  // Sends the late report after the session is marked as cancelled but before the real cancel
  // runs. A call that fails only because it was stopped must still count as possibly done, unlike
  // "a change that failed", which reported that before the stop.
  session().cancel = async function (this: ScriptedSession) {
    this.markCancelled()
    if (late) this.update(late)
    // The method was taken off its object above, so it needs the session passed as `this`.
    await cancel.call(this)
  }
  await ask('agent.cancel')
  expect(await answer).toEqual({ stopReason: 'cancelled', notice })
  void ask('agent.send', '다음은?')
  await prompted(session)
  // Each case that names a tool also has this notice, so the text can be fixed. For the subagent
  // it ends with its name, 쿠폰 만들기; without a tool the prompt goes out unchanged.
  const reminder = `[지난 요청: ${MAY_BE_DONE} 결과를 받지 못한 도구: ${tool}]\n\n다음은?`
  expect(promptOf(session())).toBe(tool ? reminder : '다음은?')
})

test('who refuses one change and stops the next reads that the next may be done', async () => {
  const { ask, until, session, chat } = await open({ stored: store({ readOutside: true }), resumes: true })
  await until('ready')
  const answer = ask('agent.send', '쿠폰 만들어 줘')
  await prompted(session)
  // Codex doesn't always name the call for which it asks.
  const refused = {
    ...call(session(), 'mcp__wrenfield__create_coupon', []),
    toolCallId: '',
    status: 'pending',
  } as const
  // Kept as a promise, because it settles only once the question is answered below.
  const decision = session().requestPermission(refused)
  await vi.waitUntil(() => chat.received('agent.onAsk').length > 0)
  const [{ askId }] = chat.received('agent.onAsk') as [{ askId: string }]
  await ask('agent.answer', askId, { answers: { permission: ['거부'] } })
  expect(await decision).toBe(false)
  // Here `late` still belongs to the refused call and reports it as failed. The next line starts a
  // second change, which is in progress when the stop comes and so decides the notice.
  session().update(late!)
  call(session(), 'mcp__wrenfield__create_coupon', [])
  await ask('agent.cancel')
  expect(await answer).toEqual({ stopReason: 'cancelled', notice: MAY_BE_DONE })
})

test('what may be done is not forgotten when the next request fails unanswered', async () => {
  const { ask, until, session } = await open({ stored: store() })
  await until('ready')
  const answer = ask('agent.send', '쿠폰 만들어 줘')
  await prompted(session)
  call(session(), 'mcp__wrenfield__create_coupon', [])
  await ask('agent.cancel')
  await answer
  const next = ask('agent.send', '다음은?')
  await prompted(session)
  // This request fails before the agent has said a word, so the warning can't count as delivered
  // and has to be in the third prompt too.
  session().finishTurn(new Error('Request too large'))
  await next
  await until('ready')
  void ask('agent.send', '다음은?')
  await prompted(session)
  expect(promptOf(session())).toContain(MAY_BE_DONE)
})
