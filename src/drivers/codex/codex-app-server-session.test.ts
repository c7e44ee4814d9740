/*
 * Runs a Codex session against a fake server, to check what it shows, what it sends and how its
 * turns end. The fake records what is sent, answers the start requests from a table and leaves
 * others, such as turn/start, open until a test settles them. Tests play the server's side with
 * notifications and requests of their own, in a chosen order. That order is the point of most
 * cases: output, stops and approvals arrive before the turn has an id, after it was given up, or
 * from another thread.
 */
import type { ChildProcess } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
import type { SessionExit } from '../../sessions/agent-session-options.js'
import type { AgentUpdate, AskRequest } from '../../shared/sessions.js'
import { CodexAppServerSession, type CodexSessionOptions } from './codex-app-server-session.js'
import type { CodexRpcOptions, RequestSettings } from './codex-rpc.js'

type Fields = Record<string, unknown>

/**
 * "a" is the default, and a later test has the server report the model "old", which is missing
 * here, to see the session settle on "a".
 */
const MODELS = [
  { id: 'a', isDefault: true, supportedReasoningEfforts: [{ reasoningEffort: 'low' }] },
  { id: 'b', supportedReasoningEfforts: [{ reasoningEffort: 'high' }] },
]
/**
 * Answers that let start() run through without help from the test. The MCP server "taken" is
 * already configured here, so a test can offer a second one of that name.
 */
const STARTS: Record<string, unknown> = {
  initialize: {},
  'account/read': { account: { type: 'apiKey' } },
  'config/read': { config: { mcp_servers: { taken: {} } } },
  'thread/start': { thread: { id: 'thread' }, model: 'a', reasoningEffort: 'low' },
  'thread/resume': { thread: { id: 'saved' }, model: 'a' },
  'model/list': { data: MODELS },
}

/** A fake Codex server. Requests that it doesn't answer by itself wait for `answer`. */
function setUp(more: Partial<CodexSessionOptions> = {}, answers: Record<string, unknown> = {}) {
  // Holds requests and notifications together in the order they were sent, so tests can check
  // sequences as well as contents.
  const sent: [method: string, params: Fields][] = []
  // Keyed by method, so a second request of the same method replaces the first, and only the
  // latest can be answered.
  const waiting = new Map<string, { resolve(answer: unknown): void; reject(error: Error): void }>()
  // Set once the session calls spawnRpc. Until then tell, ask and exit have nobody to talk to and
  // would throw.
  let listener: CodexRpcOptions
  const close = vi.fn()
  const updates: AgentUpdate[] = []
  const exits: SessionExit[] = []
  const notices: string[] = []

  const session = new CodexAppServerSession({
    vendor: 'codex',
    cwd: '/shop',
    mcpServers: [],
    binary: {
      ok: true,
      command: 'codex',
      args: [],
      source: 'cli',
      label: '',
      version: null,
      checkedPaths: [],
      skipped: [],
    },
    onUpdate: ({ update }) => updates.push(update),
    onExit: (exit) => exits.push(exit),
    onNotice: (text) => notices.push(text),
    decidePermission: () => 'allow',
    spawnRpc: (options) => {
      listener = options
      return {
        child: { stderr: null } as ChildProcess,
        notify: (method) => sent.push([method, {}]),
        close,
        request<Answer>(method: string, params: object = {}, { onAnswer }: RequestSettings<Answer> = {}) {
          sent.push([method, params as Fields])
          // A test's answers override the table. An Error rejects at once, and null counts as no
          // answer, which makes a normally instant request wait.
          const answer = { ...STARTS, ...answers }[method]
          if (answer instanceof Error) return Promise.reject(answer)
          if (answer) return Promise.resolve(answer as Answer)
          return new Promise<Answer>((resolve, reject) => {
            const take = (answer: unknown) => {
              // onAnswer runs before the promise resolves, so the session can act on the answer,
              // such as a turn's id, before a notification that follows directly. Answers from the
              // table skip this callback.
              onAnswer?.(answer as Answer)
              resolve(answer as Answer)
            }
            waiting.set(method, { resolve: take, reject })
          })
        },
      }
    },
    ...more,
  })

  // setImmediate fires after the pending promise callbacks have run, so awaiting this lets the
  // session finish reacting.
  const settled = () => new Promise(setImmediate)
  return {
    session,
    /** The test may await its failure later. */
    prompt(text: string) {
      const ended = session.prompt(text)
      // Marks a rejection as handled, or the test run would report it before the test looks at it.
      // The promise returned is still the original one, so it still rejects.
      ended.catch(() => {})
      return ended
    },
    sent,
    updates,
    exits,
    notices,
    close,
    settled,
    /** The turns that the session asked to stop. */
    stopped: () => sent.flatMap(([method, { turnId }]) => (method === 'turn/interrupt' ? [turnId] : [])),
    // The params come last, so a test can replace the thread's id, for example with "other" for a
    // foreign thread.
    tell: (method: string, params: Fields) => listener.onNotification?.(method, { threadId: 'thread', ...params }),
    ask: (method: string, params: Fields) =>
      Promise.resolve(listener.onRequest?.(method, { threadId: 'thread', itemId: 'i', ...params })),
    exit: (code: number) => listener.onExit?.(code, null),
    async answer(method: string, answer: unknown) {
      // If no such request was sent, the optional call does nothing, and the test only notices by
      // what fails to happen later.
      if (answer instanceof Error) waiting.get(method)?.reject(answer)
      else waiting.get(method)?.resolve(answer)
      await settled()
    },
  }
}

async function ready(more?: Partial<CodexSessionOptions>) {
  const peer = setUp(more)
  await peer.session.start()
  /** Starts a turn and sends its id. */
  const begin = async (id: string) => {
    // The answer looks for the waiting request at once, so this relies on prompt() sending
    // turn/start before it returns.
    const ended = peer.prompt('안녕')
    await peer.answer('turn/start', { turn: { id } })
    // Wrapped in an object on purpose: an async function that returned the promise itself would
    // wait for the turn to end.
    return { ended }
  }
  return { ...peer, begin }
}

const says = (turnId: string, delta: string) => ({ turnId, itemId: 'm', delta })
const DELTA = 'item/agentMessage/delta'
const completed = (id: string, status = 'completed', error?: Fields) => ({ turn: { id, status, error } })
/**
 * Every update that isn't text becomes "|", so "하나|둘" means two texts with something else, such as
 * a tool call, between them.
 */
const textOf = (updates: AgentUpdate[]) =>
  updates.map((update) => (update.sessionUpdate === 'agent_message_chunk' ? update.content.text : '|')).join('')

it('opens a conversation with the servers of the task, and settles on a model that Codex knows', async () => {
  const http = (name: string) => ({ name, type: 'http' as const, url: `http://127.0.0.1/${name}`, headers: [] })
  // "taken" clashes with a server in Codex's own configuration, so only "wrenfield" is expected in
  // usedMcpNames. The session to resume is gone, which must lead to a new conversation and not to
  // a failed start.
  const options = { mcpServers: [http('taken'), http('wrenfield')], resume: { sessionId: 'lost' } }
  const gone = { 'thread/resume': new Error('no rollout found') }
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { session, sent } = setUp(options, { ...gone, 'thread/start': { thread: { id: 'thread' }, model: 'old' } })
  await session.start()
  warned.mockRestore()

  const methods = sent.map(([method]) => method)
  // The handshake comes first: initialize, then the initialized notification, and only then the
  // account and the configuration.
  expect(methods.slice(0, 4)).toEqual(['initialize', 'initialized', 'account/read', 'config/read'])
  expect(sent.find(([method]) => method === 'thread/start')?.[1]).toMatchObject({
    cwd: '/shop',
    config: { mcp_servers: { wrenfield: { url: 'http://127.0.0.1/wrenfield' } } },
  })
  expect(session).toMatchObject({
    sessionId: 'thread',
    resumed: false,
    resumeError: '지난 세션을 찾지 못해 새 세션으로 시작해요.',
    usedMcpNames: ['wrenfield'],
    modelFallback: { from: 'old', to: 'a' },
    optionErrors: {},
  })
})

// A missing account is fatal only together with requiresOpenaiAuth in this case. In the second,
// the server's own message reaches the caller.
it.each([
  [{ 'account/read': { account: null, requiresOpenaiAuth: true } }, 'Codex 로그인이 필요해요 (login required)'],
  [{ 'thread/start': new Error('bad config') }, 'bad config'],
])('fails to start with a reason: %j', async (answers, message) => {
  await expect(setUp({}, answers).session.start()).rejects.toThrow(message)
})

it('starts without a list of models', async () => {
  const { session } = setUp({}, { 'model/list': new Error('offline') })
  await session.start()
  // The start goes on without the list. The failure is kept under "model", and the one option left
  // shows the model that thread/start reported.
  expect(session.optionErrors).toEqual({ model: '모델 목록을 불러오지 못했어요: offline' })
  expect(session.configOptions.map(({ currentValue }) => currentValue)).toEqual(['a'])
})

it.each(['thread/start', 'model/list'])('ends a start that is no longer wanted during %s', async (step) => {
  // null keeps this step open, so the session is disposed of in the middle of its start.
  const slow = setUp({}, { [step]: null })
  const start = slow.session.start()
  await slow.settled()
  // Attached before dispose(), because the rejection may come before the expectation below listens
  // for it.
  start.catch(() => {})
  slow.session.dispose()
  await expect(start).rejects.toThrow('세션 시작이 취소됐어요 (Connection closed)')
  expect(slow.close).toHaveBeenCalledOnce()
})

it('keeps a turn that was given up apart from the next one', async () => {
  const { prompt, tell, answer, updates, stopped } = await ready()
  const lost = prompt('첫째')
  // The request times out, so the session never learns the id of this turn, though the server may
  // still run it.
  await answer('turn/start', new Error('Codex 응답 시간 초과: turn/start'))
  await expect(lost).rejects.toThrow('시간 초과')
  tell(DELTA, says('old', '유령'))

  const ended = prompt('둘째')
  // The lost turn reports its start while the second turn has no id yet. The session must not take
  // the first turn that starts for its own.
  tell('turn/started', { turn: { id: 'old' } })
  tell('turn/started', { turn: { id: 'new' } })
  tell(DELTA, says('old', '유령'))
  tell(DELTA, says('new', '하나'))
  tell('item/started', { turnId: 'new', item: { id: 'c', type: 'commandExecution', command: 'ls' } })
  tell(DELTA, { ...says('new', '남의 것'), threadId: 'other' })
  tell(DELTA, says('new', '둘'))
  // The failure of the lost turn must not fail the second one.
  tell('turn/completed', completed('old', 'failed'))
  tell('turn/completed', completed('new'))
  // Nothing is shown until the answer to turn/start tells which id is the right one. The output is
  // held back until then.
  expect(updates).toEqual([])
  await answer('turn/start', { turn: { id: 'new' } })
  expect(await ended).toEqual({ stopReason: 'end_turn' })
  // The held output is replayed in order: the text, the command, the second text. The lost turn's
  // output and the foreign thread's are left out.
  expect(textOf(updates)).toBe('하나|둘')
  expect(stopped()).toEqual(['old'])
})

it('gives up a turn that says more than can be held before it has an id', async () => {
  const { prompt, tell, answer, updates, stopped } = await ready()
  const ended = prompt('안녕')
  tell(DELTA, says('n', '짧게'))
  // One delta of 256 × 1024 = 262,144 characters, on top of the short one, exceeds what the
  // session holds for a turn without an id.
  tell(DELTA, says('n', 'x'.repeat(256 * 1024)))
  await answer('turn/start', { turn: { id: 'n' } })
  await expect(ended).rejects.toThrow('에이전트 시작 응답이 늦거나 출력이 너무 많아 작업을 중단했어요.')
  // Even the short text that would have fitted is dropped, and the turn is stopped as soon as its
  // id is known.
  expect({ updates, stopped: stopped() }).toEqual({ updates: [], stopped: ['n'] })
})

it('stops a turn that has hardly begun', async () => {
  const { prompt, session, tell, answer, stopped } = await ready()
  const ended = prompt('안녕')
  await session.cancel()
  // A stop request needs the turn's id, so nothing can be sent yet and the stop has to be
  // remembered.
  expect(stopped()).toEqual([])
  await answer('turn/start', { turn: { id: 'n' } })
  // The server refuses to stop a turn that hasn't begun.
  await answer('turn/interrupt', new Error('no active turn to interrupt'))
  tell('turn/started', { turn: { id: 'n' } })
  // The first request followed the answer to turn/start and was refused. The second follows
  // turn/started, when the server can obey.
  expect(stopped()).toEqual(['n', 'n'])
  // The turn hasn't ended, but a text sent into it now would be lost with it, so the caller is
  // told to start a new turn.
  expect(await session.steer('그리고')).toEqual({ outcome: 'promptRequired', reason: 'noRunningTurn' })
  tell('turn/completed', completed('n', 'interrupted'))
  expect(await ended).toEqual({ stopReason: 'cancelled' })
})

it('sends a text into a turn that has hardly begun', async () => {
  const { prompt, session, sent, answer } = await ready()
  void prompt('안녕')
  // turn/steer must name the turn it expects, so the text waits for the id and is sent right after
  // it arrives.
  const steered = session.steer('그리고')
  await answer('turn/start', { turn: { id: 'n' } })
  expect(sent.at(-1)).toMatchObject(['turn/steer', { expectedTurnId: 'n' }])
  await answer('turn/steer', {})
  expect(await steered).toEqual({ outcome: 'steered' })
})

it('ends the commands that a stopped turn has begun', async () => {
  const { session, sent, tell, begin } = await ready()
  const { ended } = await begin('n')
  // This command never reports its end, so the session still counts it as running when the turn
  // stops.
  tell('item/started', { turnId: 'n', item: { id: 'c', type: 'commandExecution', processId: '7' } })
  void session.cancel()
  tell('turn/completed', completed('n', 'interrupted'))
  await ended
  // The command is ended by its process id, in a request of its own.
  expect(sent.at(-1)).toEqual(['thread/backgroundTerminals/terminate', { threadId: 'thread', processId: '7' }])
})

it('stops the subagents of a stopped turn, and no others', async () => {
  const { session, tell, begin, stopped } = await ready()
  // A subagent's turn runs in its own thread, whose id replaces the default one.
  const subagent = (threadId: string, news = 'started') =>
    tell(`turn/${news}`, { threadId, turn: { id: `turn of ${threadId}`, status: news } })
  const first = await begin('first')
  // It starts during the first turn, which ends normally. Stopping the second turn must leave it
  // alone.
  subagent('background')
  tell('turn/completed', completed('first'))
  await first.ended

  await begin('n')
  subagent('done')
  subagent('done', 'completed')
  subagent('busy')
  void session.cancel()
  subagent('late')
  // "done" had already ended and gets no request. "busy" is stopped before the main turn, and
  // "late", which began after the stop, is stopped as soon as it appears.
  expect(stopped()).toEqual(['turn of busy', 'n', 'turn of late'])
})

it('ends a turn whose stop nobody confirms, and drops what still comes of it', async () => {
  const { prompt, session, tell, begin, updates } = await ready({ stopTimeoutMs: 5 })
  const { ended } = await begin('deaf')
  // The fake never confirms this stop, so only the limit of 5 ms can end the turn.
  void session.cancel()
  // A second stop doesn't extend the wait.
  session.opts.stopTimeoutMs = 60_000
  void session.cancel()
  // If the second stop had restarted the wait, it would now last 60 seconds and the test would
  // time out.
  expect(await ended).toEqual({ stopReason: 'cancelled' })

  const next = prompt('다음')
  tell(DELTA, says('deaf', '유령'))
  tell('turn/completed', completed('deaf', 'interrupted'))
  // The fake leaves this turn/start open, so the test ends the turn by hand.
  session.finishTurn(null, { stopReason: 'end_turn' })
  await next
  expect(updates).toEqual([])
})

// Each row has an earlier error, the error in turn/completed and the failure expected. The earlier
// error wins over the later one, unless the server said that it would retry: then it explains
// nothing, and a general text is used. An exceeded usage limit becomes the code "rate_limit".
it.each([
  [{}, { message: 'broken' }, { message: 'broken' }],
  [{ error: { message: 'first' } }, { message: 'broken' }, { message: 'first' }],
  [{ error: { message: 'tries again' }, willRetry: true }, undefined, { message: 'Codex 턴이 실패했어요.' }],
  [{}, { message: 'until 5', codexErrorInfo: 'usageLimitExceeded' }, { code: 'rate_limit' }],
])('tells why a turn failed: %j %j', async (warning, end, error) => {
  const { tell, begin } = await ready()
  const { ended } = await begin('n')
  if ('error' in warning) tell('error', { turnId: 'n', ...warning })
  tell('turn/completed', completed('n', 'failed', end))
  await expect(ended).rejects.toMatchObject(error)
})

it('fails the turn when the program dies, and refuses the next one', async () => {
  const { session, begin, exit, exits } = await ready()
  const { ended } = await begin('n')
  exit(137)
  await expect(ended).rejects.toThrow('Codex 프로세스가 종료됐어요 (Connection closed)')
  // The exit counts as unexpected, because nobody had disposed of the session before.
  expect(exits).toEqual([{ code: 137, signal: null, expected: false }])
  session.dispose()
  await expect(session.prompt('안녕')).rejects.toThrow('에이전트 세션이 없어요 (Connection closed)')
})

/**
 * Each kind of request has its own form of yes and no. A refusal of permissions or questions is an
 * empty set rather than a decision, and granted permissions repeat what was asked, for this turn
 * only.
 */
const REQUESTS: [method: string, params: Fields, yes: unknown, refusal: unknown][] = [
  ['item/commandExecution/requestApproval', { command: 'ls' }, { decision: 'accept' }, { decision: 'cancel' }],
  ['item/fileChange/requestApproval', {}, { decision: 'accept' }, { decision: 'cancel' }],
  [
    'item/permissions/requestApproval',
    { permissions: { network: true } },
    { permissions: { network: true }, scope: 'turn' },
    { permissions: {}, scope: 'turn' },
  ],
  [
    'item/tool/requestUserInput',
    { questions: [{ id: 'q', question: '언제?', options: null }] },
    { answers: { q: { answers: ['답'] } } },
    { answers: {} },
  ],
  [
    'mcpServer/elicitation/request',
    { mode: 'form' },
    { action: 'accept', content: { a: 1 }, _meta: null },
    { action: 'cancel', content: null, _meta: null },
  ],
]

it.each(REQUESTS)('answers %s for the running turn only', async (method, params, yes, refusal) => {
  // One mock stands behind all three ways to decide, so its calls can be counted for every method.
  // It returns undefined unless told otherwise, and "??" then supplies the yes.
  const decide = vi.fn()
  const { prompt, session, ask, answer, notices } = await ready({
    decidePermission: () => decide() ?? 'allow',
    askUser: () => decide() ?? { answers: { q: ['답'] } },
    requestElicitation: () => decide() ?? { action: 'accept', content: { a: 1 } },
  })
  // No turn is running, so the request is refused without asking anybody.
  expect(await ask(method, { turnId: 'n', ...params })).toEqual(refusal)
  const ended = prompt('안녕')
  // These arrive before the turn has an id, so they must wait: only the id tells that "n" belongs
  // to the turn and "old" doesn't.
  const early = ['n', 'old'].map((turnId) => ask(method, { turnId, ...params }))
  const foreign = ask(method, { turnId: 'n', threadId: 'other', ...params })
  expect(decide).not.toHaveBeenCalled()
  await answer('turn/start', { turn: { id: 'n' } })
  expect(await Promise.all([...early, foreign])).toEqual([yes, refusal, refusal])
  // Only the request of the running turn reached the policy or the user. The other two were
  // refused without them.
  expect(decide).toHaveBeenCalledOnce()

  // The stop comes while the user, or the policy, still decides.
  let allow = (_answer: unknown) => {}
  decide.mockReturnValueOnce(new Promise((resolve) => (allow = resolve)))
  const late = ask(method, { turnId: 'n', ...params })
  // The stop must come after the decision has begun, or this would test the plain refusal again.
  await vi.waitFor(() => expect(decide).toHaveBeenCalledTimes(2))
  void session.cancel()
  allow(method.startsWith('mcp') ? { action: 'accept', content: {} } : 'allow')
  // The yes comes after the stop and no longer counts. Only MCP confirmations leave a notice about
  // it.
  expect(await late).toEqual(refusal)
  expect(notices).toEqual(method.startsWith('mcp') ? ['사용자가 실행을 중지해 확인 요청이 취소됐어요.'] : [])
  session.dispose()
  // Disposing may make the open turn reject, which doesn't matter here.
  await ended.catch(() => {})
})

it('refuses a tool call with "decline", so that the turn goes on', async () => {
  const { begin, ask } = await ready({ decidePermission: () => null })
  await begin('n')
  // A refusal by the policy differs from the "cancel" of a stopped turn: only this one call is
  // turned down.
  expect(await ask(REQUESTS[0]![0], { turnId: 'n' })).toEqual({ decision: 'decline' })
  await expect(ask('item/tool/call', {})).rejects.toThrow('지원하지 않는 요청: item/tool/call')
})

it('shows questions that the model does not wait for, and passes the answer on', async () => {
  const asked: AskRequest[] = []
  const { begin, tell, updates, sent, settled } = await ready({
    askUser(card) {
      asked.push(card)
      // The key 1 stands for the first question, as the text sent below shows. The second question
      // stays unanswered.
      return { answers: { 1: ['지난달'] } }
    },
  })
  await begin('n')
  const questions = [{ title: '어느 기간?', options: ['이번 주', '지난달'] }, { title: '누구에게?' }]
  tell('item/completed', {
    turnId: 'n',
    item: { id: 'q', type: 'agentMessage', text: '어느 기간? 누구에게?', questions },
  })
  await settled()
  expect(textOf(updates)).toBe('어느 기간? 누구에게?')
  // The card says that the agent goes on meanwhile, and a question without options gets an empty
  // list.
  const asks = { kind: 'question', agentGoesOn: true, questions: [{ allowOther: true }, { options: [] }] }
  expect(asked).toMatchObject([asks])
  // The turn is still running, so the answer goes into it as a steering text: the question, a line
  // break and the answer. The unanswered question is left out.
  const input = [{ type: 'text', text: '어느 기간?\n지난달', text_elements: [] }]
  expect(sent.at(-1)).toEqual(['turn/steer', { threadId: 'thread', expectedTurnId: 'n', input }])
})

// The first row has no turn at all and is still put to the user, whose "decline" passes without a
// notice and without its content. The others end in "cancel", each with a notice of the reason.
// The last notice speaks of five minutes whatever the limit is, here 20 ms.
it.each<[string, Fields, CodexSessionOptions['requestElicitation'], string[]]>([
  ['of a server on its own account', { turnId: null }, () => ({ action: 'decline', content: 1 }), []],
  ['that opens a page', { mode: 'url' }, undefined, ['이 앱은 URL 방식의 MCP 확인 요청을 지원하지 않아 취소했어요.']],
  ['nobody can answer', {}, undefined, ['확인 창을 사용할 수 없어 MCP 요청을 취소했어요.']],
  [
    'whose answer fails',
    {},
    () => Promise.reject(new Error()),
    ['확인 창 처리 중 오류가 발생해 MCP 요청을 취소했어요.'],
  ],
  ['nobody answers', {}, () => new Promise(() => {}), ['5분 동안 응답이 없어 확인 요청이 취소됐어요.']],
])('tells the user of a confirmation %s', async (_name, params, requestElicitation, told) => {
  const { begin, ask, notices } = await ready({ requestElicitation, elicitationTimeoutMs: 20 })
  await begin('n')
  const action = told.length ? 'cancel' : 'decline'
  const answer = await ask('mcpServer/elicitation/request', { turnId: 'n', mode: 'form', ...params })
  expect({ answer, notices }).toEqual({ answer: { action, content: null, _meta: null }, notices: told })
})

it('waits as long as the user needs to allow a tool', async () => {
  let allow = (_answer: string) => {}
  const { begin, ask, notices } = await ready({
    mustAsk: () => true,
    decidePermission: () => new Promise((resolve) => (allow = resolve)),
    requestElicitation: () => ({ action: 'accept', content: {} }),
    elicitationTimeoutMs: 20,
  })
  await begin('n')
  // This marks the confirmation as the approval of a tool call, which the permission policy
  // decides.
  const _meta = { codex_approval_kind: 'mcp_tool_call', tool_name: 'create_coupon' }
  const answer = ask('mcpServer/elicitation/request', { turnId: 'n', mode: 'form', serverName: 'wrenfield', _meta })
  // 60 ms is three times the limit for confirmations. If that limit applied here, the answer would
  // be "cancel" and a notice would appear.
  await wait(60)
  allow('allow')
  expect({ answer: await answer, notices }).toMatchObject({ answer: { action: 'accept' }, notices: [] })
})

it('lets Codex sign in to Figma, wherever the end of the login is noticed', async () => {
  // Two entries could be meant. The login is expected for "remote", although the other one is
  // named "figma".
  const servers = { figma: { url: 'http://127.0.0.1:3845' }, remote: { url: 'https://mcp.figma.com/mcp' } }
  const { session, tell, sent } = setUp(
    {},
    {
      'config/read': { config: { mcp_servers: servers } },
      'mcpServerStatus/list': { data: [{ name: 'remote', authStatus: 'notLoggedIn' }] },
      'mcpServer/oauth/login': { authorizationUrl: 'https://figma.example/login' },
    },
  )
  await session.start()
  expect(await session.figmaStatus()).toBe('needs-auth')
  const first = await session.startFigmaLogin()
  const second = await session.startFigmaLogin()
  // A second login replaces the first, whose promise ends with false instead of staying open.
  expect(await first.done).toBe(false)
  expect(sent).toContainEqual(['mcpServer/oauth/login', { name: 'remote', timeoutSecs: 300 }])
  // The end of a login belongs to no thread, so the default thread id is removed. The news about
  // "figma" comes before that about "remote", the server that the login was for.
  tell('mcpServer/oauthLogin/completed', { threadId: undefined, name: 'figma', success: true })
  tell('mcpServer/oauthLogin/completed', { threadId: undefined, name: 'remote', success: true })
  expect(await second.done).toBe(true)
})
