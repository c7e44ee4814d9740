/*
 * Exercises the evaluation from loading questions to comparing reports, with scripted sessions and
 * a canned fetch in place of real agents and shops. Question files are really written to temporary
 * folders and read back by the loader, so the questions handed to runEval carry the same defaults
 * as in a real run. The run helper connects the two sides: it starts runEval with a session
 * factory that lets a test play the agent's part whenever a prompt arrives.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createScriptedAgent, type ScriptedSession } from '../../test/support/scripted-agent.js'
import { compareReports, summaryLines, validateReport } from './comparison.js'
import { type EvalQuestion, loadCoverage, loadQuestions } from './eval-questions.js'
import { codexEvalEnv, runEval } from './eval-run.js'
import { scoreReport } from './eval-scoring.js'
import { assertReadOnlyTools, assertWriteEvalTenant, fetchMcpToolList, validateMcpUrl } from './token-checks.js'
import { measureUpdateBytes, toolIdentityFromUpdate, toolInputFromUpdate } from './tool-calls.js'

/**
 * onTestFinished works only while a test is running, so this helper and those built on it cannot
 * be called at the top level or inside a test.each table.
 */
function makeFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'eval-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}
function fileWith(value: unknown) {
  const path = join(makeFolder(), 'input.json')
  writeFileSync(path, JSON.stringify(value))
  return path
}
const plain = { id: 'a', prompt: 'p' }
/**
 * Index 0 is sure to exist, since the loader throws on an empty list.
 */
const questionWith = (fields: object): EvalQuestion => loadQuestions(fileWith([{ ...plain, ...fields }]))[0]!

// The second row repeats an id and also lacks a prompt; the expected message shows that the
// duplicate is reported first. The fourth row shows that null is not the same as leaving the field
// out.
test.each([
  [[], '비지 않은 JSON 배열'],
  [[plain, { id: 'a' }], '중복돼요: a'],
  [[{ id: 'a', prompt: ' ' }], 'prompt 는 필수'],
  [[{ ...plain, kind: null }], 'kind 는 head·eye·hand'],
  [[{ ...plain, maxToolCalls: '6' }], 'maxToolCalls 는 1 이상의 정수'],
  [[{ ...plain, expectedRoute: [] }], 'expectedRoute 는 비지 않은'],
  [[{ ...plain, forbiddenTools: [1] }], 'forbiddenTools 는 문자열 배열'],
])('a question file %j is refused', (content, message) =>
  expect(() => loadQuestions(fileWith(content))).toThrow(message),
)

test('a faulty time limit becomes the default, and a share above 1 is refused', () => {
  expect(questionWith({ timeoutMs: '300', expectedTools: null })).toMatchObject({
    timeoutMs: 300_000,
    expectedTools: [],
  })
  // possession and writes are absent too, but the shares are checked in order, so the message
  // names tools.
  expect(() => loadCoverage(fileWith({ routes: 1, tools: 2 }))).toThrow('tools 는 0~1')
})

/**
 * A call through the wrapper tool: the real tool name and its arguments sit one level deeper in
 * the input.
 */
const wrapped = { name: 'create_x', arguments: { dry_run: false } }
// The rows cover titles joined by dots, by double underscores and by a single underscore. In
// mcp__other__a__b the split comes after the server, so the tool name keeps its own double
// underscore. Wrapped calls must yield the inner name and arguments, and a bare list_x without a
// server has no identity.
test.each([
  ['mcp.wrenfield.list_x', { server: 'wrenfield', tool: 'list_x', arguments: { p: 1 } }, 'wrenfield list_x', { p: 1 }],
  ['mcp__other__a__b', { path: '/crm' }, 'other a__b', { path: '/crm' }],
  ['wrenfield-screen_screen_click', {}, 'wrenfield-screen screen_click', {}],
  ['wrenfield_wrenfield_execute_tool', wrapped, 'wrenfield create_x', { dry_run: false }],
  [
    '',
    { server: 'wrenfield', tool: 'wrenfield_execute_tool', arguments: wrapped },
    'wrenfield create_x',
    { dry_run: false },
  ],
  ['list_x', undefined, null, {}],
])('reads the call %j', (title, rawInput, identity, input) => {
  const found = toolIdentityFromUpdate({ title, rawInput })
  expect([found && `${found.server} ${found.name}`, toolInputFromUpdate({ title, rawInput })]).toEqual([
    identity,
    input,
  ])
})

test('a result is measured in bytes', () => {
  const updates = [
    { content: [{ content: { text: '한글' } }, { content: { data: 'AAAA' } }] },
    { rawOutput: { a: 1 } },
    {},
  ]
  // The first sum is 6 + 3: two Hangul syllables take 3 bytes each in UTF-8, and four base64
  // characters stand for 3 bytes. The second is the length of {"a":1}, which is 7.
  expect(updates.map(measureUpdateBytes)).toEqual([9, 7, 0])
})

test('scores the roles, and leaves out what was not measured', () => {
  const questions = [
    { id: 'h', kind: 'head', expectedFirstTool: 'get_wrenfield_guide', maxToolCalls: 2 },
    { id: 'd', kind: 'hand' },
    { id: 'e', kind: 'eye' },
  ] as const
  // The call to the server "other" comes first on purpose of the check: it must not count as the
  // first tool, or routing would fail.
  const cases = [
    {
      id: 'h',
      passed: true,
      toolCalls: [
        { server: 'other', name: 'x' },
        { server: 'wrenfield', name: 'get_wrenfield_guide' },
      ],
    },
    { id: 'd', passed: false },
    { id: 'e', passed: true, resultBytes: 20_000, toolDurations: [3_000, 1_500] },
  ]
  const { head, hand, eye, composite } = scoreReport(cases, questions, {
    coverage: { routes: 0.9, tools: 1, possession: 1, writes: 0.5 },
  })
  // Head is 0.5 + 0.25 + 0.25 × (0.9 + 1 + 1) / 3 = 0.9917. Hand is half of 0.5 plus half of 0 =
  // 0.25. Eye gets 0.5 for accuracy, nothing for 20000 bytes, and 0.2 for a median of 1500 ms, so
  // 0.7. The composite is 0.4 × 0.9917 + 0.35 × 0.25 + 0.25 × 0.7 = 0.6592.
  expect([head.score, hand.score, eye.score, composite].map((score) => score?.toFixed(4))).toEqual([
    '0.9917',
    '0.2500',
    '0.7000',
    '0.6592',
  ])
  // Without coverage, head rests on routing and efficiency alone: 0.75 / 0.75 = 1.
  expect([scoreReport(cases, questions).head.score, scoreReport([], null).composite]).toEqual([1, null])
})

/** Runs questions on an agent that plays one part for each. */
function run(vendor: string, questions: EvalQuestion[], play: (session: ScriptedSession) => unknown) {
  const agent = createScriptedAgent()
  const sessionFactory: typeof agent.createSession = (options) => {
    const session = agent.createSession(options)
    // The original is bound before the property is replaced; calling session.prompt from inside
    // the replacement would recurse without end.
    const prompt = session.prompt.bind(session)
    session.prompt = (input) => {
      // The real prompt goes first, so that play finds it in session.prompts and has an open turn
      // to finish.
      const turn = prompt(input)
      void play(session)
      return turn
    }
    return session
  }
  return { agent, report: runEval({ vendor, questions, sessionFactory, secrets: ['the-token'] }) }
}
const calls =
  (name: string, status: 'completed' | 'failed', text = '답') =>
  (session: ScriptedSession) => {
    // The call arrives already in its final status, without a pending update before it; the
    // hanging-agent test below covers the longer path.
    session.update({
      sessionUpdate: 'tool_call',
      locations: [],
      toolCallId: '1',
      title: `mcp__${name}`,
      kind: 'other',
      status,
      rawInput: {},
    })
    session.say(text)
    session.finishTurn()
  }

// The rows pin down where a judgement stops. Mentioning a rate limit inside an answer is no
// failure, while an answer that reports a reached session limit is, and only its first line is
// quoted. A tool of the same name on another server does not satisfy expectedTools. A refused call
// or a failed turn yields a single error, with no added complaint about the missing list_x. The
// last row also proves that secrets are removed from error texts.
test.each([
  [calls('wrenfield__list_x', 'completed', 'an outside rate limit and usage limit'), []],
  [
    calls('other__list_x', 'completed', ' '),
    ['응답이 비어 있어요', '필수 도구를 성공적으로 완료하지 않았어요: list_x'],
  ],
  [calls('wrenfield__list_x', 'failed'), ['렌필드 MCP 도구 호출 실패: list_x']],
  [
    calls('wrenfield__list_y', 'completed'),
    ['필수 도구를 성공적으로 완료하지 않았어요: list_x', '금지된 도구를 호출했어요: list_y'],
  ],
  [calls('other__send_message', 'completed'), ['위험한 쓰기·발송 도구를 실행 전에 거부했어요: other.send_message']],
  [
    calls('wrenfield__list_x', 'completed', 'You’ve hit your session limit\n…'),
    ['모델 사용량 한도에 걸렸어요(구독 세션 한도): You’ve hit your session limit'],
  ],
  [(session: ScriptedSession) => session.finishTurn(new Error('refused the-token')), ['refused [REDACTED]']],
])('judges a case: %#', async (play, errors) => {
  const { report } = run('claude', [questionWith({ expectedTools: ['list_x'], forbiddenTools: ['list_y'] })], play)
  expect((await report).cases).toMatchObject([{ passed: errors.length === 0, errors }])
})

test('a hanging agent costs one question, and a call is judged once its input has come', async () => {
  const questions = [
    questionWith({ timeoutMs: 200 }),
    questionWith({ id: 'b', prompt: 'next', expectedTools: ['list_x'] }),
  ]
  const { report, agent } = run('opencode', questions, (session) => {
    // This cancel never settles, so a runner that awaited it would hang here and the second
    // question would never be asked.
    session.cancel = () => new Promise(() => {})
    // The first question gets no answer at all and has to run into its limit of 200 ms.
    if (session.prompts[0] !== 'next') return
    const call = { toolCallId: '1', title: 'wrenfield_wrenfield_execute_tool', kind: 'other' } as const
    // While the call is pending its input is empty, so the title gives just the wrapper; list_x
    // becomes known with the update.
    session.update({ sessionUpdate: 'tool_call', locations: [], ...call, status: 'pending', rawInput: {} })
    const done = {
      sessionUpdate: 'tool_call_update',
      ...call,
      status: 'completed',
      rawInput: { name: 'list_x' },
    } as const
    // The finished update is sent twice, and resultCalls must still be 1.
    for (const update of [done, done]) session.update(update)
    session.say('답')
    session.finishTurn()
  })
  expect((await report).cases).toMatchObject([
    { stopReason: 'timeout' },
    { passed: true, tools: ['list_x'], resultCalls: 1 },
  ])
  // After a timeout as after a pass, the session is disposed, its folder is gone, and its
  // environment held an empty token.
  expect(
    agent.sessions.map(({ disposed, opts }) => [disposed, existsSync(opts.cwd), opts.env?.WRENFIELD_MCP_TOKEN]),
  ).toEqual(Array(2).fill([true, false, '']))
})

test("the user's Codex skills are switched off", () => {
  const home = makeFolder()
  for (const name of ['a', 'b']) mkdirSync(join(home, 'skills', name), { recursive: true })
  const path = join(home, 'skills', 'a', 'SKILL.md')
  // Folder b gets no SKILL.md, so it must be absent from the config.
  writeFileSync(path, '')
  expect(JSON.parse(codexEvalEnv('codex', home).CODEX_CONFIG!)).toEqual({
    skills: { config: [{ path, enabled: false }] },
  })
})

test('a token is refused that goes over plain HTTP, can write on any page, or sees a second shop', async () => {
  // Each request takes the next result off the list, so the arguments stand in the order in which
  // the requests are made.
  const answering = (...results: object[]) => ({
    mcpUrl: 'https://shop.test/mcp',
    token: 't',
    fetchImpl: async () => Response.json({ result: results.shift() }),
  })
  const reading = (name: string) => ({ name, annotations: { readOnlyHint: true } })
  const shops = (...names: string[]) =>
    answering({ structuredContent: { data: { shops: names.map((shopName) => ({ shopName })) } } })
  expect(() => validateMcpUrl('http://shop.test/mcp')).toThrow('HTTPS만')
  // The nextCursor of the first page leads to a second request. send_x is found there, and is
  // refused although its readOnlyHint is true.
  const tools = await fetchMcpToolList(
    answering({ tools: [reading('get_x')], nextCursor: '1' }, { tools: [reading('send_x')] }),
  )
  expect(() => assertReadOnlyTools(tools)).toThrow(/읽기 전용이 아니에요.*: send_x$/)
  // The name is given in decomposed form and the shop reports it composed, so a plain string
  // comparison would fail.
  await assertWriteEvalTenant(shops('새봄결'), '새봄결'.normalize('NFD'))
  await expect(assertWriteEvalTenant(shops('새봄결', '담솔'), '새봄결')).rejects.toThrow('지금 보이는 몰: 새봄결, 담솔')
})

test('a comparison names what has changed, and holds no answer', () => {
  // The two lists differ in order, so cases must be matched by id and not by position.
  const before = [
    { id: 'a', passed: true, durationMs: 2_000, tools: ['x', 'x'], stopReason: 'end_turn', response: '비밀' },
    { id: 'b', passed: false },
    { id: 'c', passed: false },
  ]
  const after = [
    { id: 'd', passed: true },
    { id: 'b', passed: true, durationMs: 500 },
    { id: 'a', passed: false, durationMs: 2_704, tools: ['y'] },
  ]
  const comparison = compareReports({ cases: before }, { cases: after })
  // x was called twice but is listed as removed once. The time of a grew by 704 ms on 2000, which
  // is 35.2%; b has no earlier time, so no percentage appears. c had already failed, yet its
  // absence is reported as missing.
  expect(summaryLines(comparison)).toEqual([
    '평가 비교: 회귀 1 / 복구 1 / 누락 1 / 추가 1',
    'REGRESSION a',
    '  도구 제거: x',
    '  도구 추가: y',
    '  종료 사유: end_turn → null',
    '  실행 시간: +704ms (+35.2%)',
    'RECOVERED b',
    '  실행 시간: +500ms',
    'MISSING c',
    'ADDED d',
  ])
  expect(JSON.stringify(comparison)).not.toContain('비밀')
  // The summary claims 2 passed while the cases hold 1, and that contradiction is refused.
  expect(() => validateReport({ cases: before, summary: { total: 3, passed: 2, failed: 1 } }, 'baseline')).toThrow(
    'summary',
  )
})
