/*
 * Checks how a session turns Claude's frames into turn results and chat updates, without starting
 * a real Claude. A scripted peer plays the other side of one query, and `setUp` builds a session
 * whose SDK hands out such peers and records what the session reports. A test starts the session,
 * emits frames with `say` and compares the outcome. `say` also gives pending reads time to finish,
 * so effects can be checked right after it. The messages that the session sends appear in `heard`
 * only after such a pause.
 */
import type { Options, SDKMessage, SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'
import { expect, it, vi } from 'vitest'
import type { SessionExit } from '../../sessions/agent-session-options.js'
import type { AgentUpdate } from '../../shared/sessions.js'
import { answerAfter } from '../../shared/transcript/answer-so-far.js'
import { ClaudeSdkSession, type ClaudeSessionOptions } from './claude-sdk-session.js'
import { MessageQueue, toUserMessage } from './message-queue.js'
import type { ClaudeQuery, ClaudeSdk } from './sdk.js'

/**
 * Frames carry just the fields that a test needs, so they aren't typed as SDK messages. The peer
 * casts them when it yields them.
 */
type Frame = Record<string, unknown>
const words = (text: string): Frame => ({
  type: 'stream_event',
  event: { type: 'content_block_delta', delta: { type: 'text_delta', text } },
})
const result = (more: Frame = {}): Frame => ({ type: 'result', subtype: 'success', stop_reason: 'end_turn', ...more })
const assistant = (...content: Frame[]): Frame => ({ type: 'assistant', message: { content } })

/** A fake Claude: the test emits its frames and reads what it received. */
function scriptedPeer(options: Options, prompt: AsyncIterable<SDKUserMessage>) {
  const frames = new MessageQueue()
  const heard: SDKUserMessage[] = []
  // Assigned inside the promise's executor, which runs at once, so the functions below can rely on
  // it.
  let settle: { resolve(init: object): void; reject(error: Error): void }
  const ready = new Promise<object>((resolve, reject) => {
    settle = { resolve, reject }
  })
  // Closing may reject this promise when nobody waits for it. Without a handler the test run would
  // report an unhandled rejection.
  ready.catch(() => {})
  const interrupt = vi.fn(async () => undefined)
  // Runs beside the test and takes messages as the session pushes them.
  void (async () => {
    for await (const message of prompt) heard.push(message)
  })()
  const query = {
    initializationResult: () => ready,
    interrupt,
    // Closing during the start makes the wait for the initialization fail. Once `ready` has
    // resolved, this has no effect.
    close: () => settle.reject(new Error('closed')),
    async *[Symbol.asyncIterator]() {
      for await (const frame of frames) {
        // An Error in the queue isn't a frame: it makes the stream itself break at that point.
        if (frame instanceof Error) throw frame
        yield frame as unknown as SDKMessage
      }
    },
  } as unknown as ClaudeQuery
  return {
    query,
    options,
    heard,
    interrupt,
    ready: (init = {}) => settle.resolve(init),
    refuse: (text: string) => settle.reject(new Error(text)),
    /** Emits frames, and waits until the session has handled them. */
    async say(...all: (Frame | Error)[]) {
      for (const frame of all) frames.push(frame as never)
      // The pending promise callbacks run before `setImmediate` fires, so the session's read loop
      // has taken the frames by then. Called without frames, `say` just lets the session's own
      // messages reach `heard`.
      await new Promise(setImmediate)
    },
    // Ends the stream without an error, as when Claude exits by itself.
    async leave() {
      frames.end()
      await new Promise(setImmediate)
    },
  }
}

function setUp(more: Partial<ClaudeSessionOptions> = {}) {
  // Has one entry for each query. A failed resume leads to a second one.
  const peers: ReturnType<typeof scriptedPeer>[] = []
  const updates: AgentUpdate[] = []
  const exits: SessionExit[] = []
  const sdk: ClaudeSdk = {
    query({ prompt, options = {} }) {
      const peer = scriptedPeer(options, prompt as AsyncIterable<SDKUserMessage>)
      peers.push(peer)
      return peer.query
    },
  }
  const session = new ClaudeSdkSession({
    cwd: '/',
    mcpServers: [],
    sdk,
    strictMcp: true,
    decidePermission: () => 'allow',
    onUpdate: ({ update }) => updates.push(update),
    onExit: (exit) => exits.push(exit),
    ...more,
  })
  // The session awaits other work before it calls `query`, so the peer doesn't exist right after
  // `start`. `expect.fail` throws, which makes `waitFor` try again.
  const peerAt = (index: number) => vi.waitFor(() => peers[index] ?? expect.fail('not opened yet'))
  return {
    session,
    peers,
    updates,
    exits,
    peerAt,
    // Folds the updates into the answer as the chat would show it, so that a test can compare the
    // text and not its pieces.
    text: () => updates.reduce(answerAfter, ''),
    async start() {
      // Must not be awaited yet: the start waits for `ready`, which is called only below.
      const started = session.start()
      const peer = await peerAt(0)
      peer.ready()
      await started
      return peer
    },
  }
}

// Each row gives the frames of one turn and what must come of it. With several answers, the first
// result still counts one queued turn and so doesn't end the turn; the second has no count, which
// is read as zero.
it.each<[string, Frame[], object]>([
  ['an ordinary end', [result()], { stopReason: 'end_turn' }],
  ['another reason', [result({ stop_reason: 'max_tokens' })], { stopReason: 'max_tokens' }],
  ['a reason of no interest', [result({ stop_reason: 'tool_use' })], { stopReason: 'end_turn' }],
  ['the last of several answers', [result({ queued_turn_count: 1 }), result()], { stopReason: 'end_turn' }],
  [
    'a reported error',
    [{ type: 'assistant', error: 'rate_limit' }, result({ is_error: true, result: 'API Error' })],
    { code: 'rate_limit', message: expect.stringContaining('사용량 한도') },
  ],
  ['the error of a success', [result({ is_error: true, result: 'boom' })], { message: 'boom' }],
  [
    'a failure',
    [result({ subtype: 'error_during_execution', errors: ['a', 'b'] })],
    { message: 'Claude 턴이 실패했어요: a; b' },
  ],
  [
    'the refusal of a hook',
    [
      { type: 'system', subtype: 'informational', prompt_submit_outcome: { reason: 'no secrets' } },
      result({ result: 'blocked by hook: no secrets. Original prompt: …', prompt_ending: {} }),
    ],
    { reason: 'hook', message: 'no secrets' },
  ],
])('ends a turn with %s', async (_, frames, expected) => {
  const { session, start } = setUp()
  const peer = await start()
  // An error outside a turn doesn't belong to the next one.
  await peer.say({ type: 'assistant', error: 'authentication_failed' })
  // Turns a rejection into a value, so one comparison serves both good and failed turns. The
  // handler is attached before the frames come, so a failure never goes unhandled.
  const turn = session.prompt('안녕').catch((error) => error)
  await peer.say(...frames)
  expect(await turn).toMatchObject(expected)
})

it('names a settings file that Claude ignores', async () => {
  const onNotice = vi.fn()
  const peer = await setUp({ onNotice }).start()
  // Three lines name two files, the first of them twice, so two notices are expected. The last
  // path has no field in parentheses, and the unindented first and last lines must not be taken
  // for paths.
  const content = `These settings did not load:
  /home/a/.claude/settings.json (permissions.deny): Expected array, but received string
  /home/a/.claude/settings.json (hooks): Expected object, but received string
  /shop/.claude/settings.json: Invalid or malformed JSON
Fix each problem listed, then start Claude Code again.`
  await peer.say({ type: 'system', subtype: 'informational', tag: 'settings_not_in_effect', content })
  expect(onNotice.mock.calls).toEqual([
    [expect.stringMatching(/금지한 일도 막지 못해요: \/home\/a\/\.claude\/settings\.json$/)],
    [expect.stringMatching(/금지한 일도 막지 못해요: \/shop\/\.claude\/settings\.json$/)],
  ])
})

it('tells the chat what Claude says and does, but not what its subagents say', async () => {
  const { session, updates, start } = setUp()
  const peer = await start()
  const turn = session.prompt('안녕')
  // Builds the request for a tool; `answer` below builds its result. They belong together by the
  // same id.
  const use = (id: string, name: string, input: Frame) => ({ type: 'tool_use', id, name, input })
  const answer = (id: string, more = {}) => ({ type: 'tool_result', tool_use_id: id, content: '됐어요', ...more })
  await peer.say(
    { type: 'stream_event', event: { type: 'content_block_delta', delta: { type: 'thinking_delta', thinking: '음' } } },
    words('네'),
    assistant({ type: 'text', text: '네' }),
    { ...words('속말'), parent_tool_use_id: 'x' },
    assistant(
      use('1', 'mcp__wrenfield__coupons', { page: 1 }),
      use('2', 'AskUserQuestion', {}),
      use('3', 'TodoWrite', { todos: [{ content: '쿠폰', status: 'odd' }] }),
    ),
    { type: 'user', isReplay: true, message: { content: [answer('1')] } },
    {
      type: 'user',
      message: { content: [answer('1'), answer('2', { is_error: true }), answer('3', { is_error: true })] },
      tool_use_result: { rows: 3 },
    },
    // The answer to a command isn't streamed.
    assistant({ type: 'text', text: '사용량: 0' }),
    result(),
  )
  await turn
  const content = [{ type: 'content', content: { type: 'text', text: '됐어요' } }]
  // What is missing here matters as much as what is listed: the streamed word isn't repeated by
  // the full message, the subagent's words and the replayed result are left out, and the question
  // with id 2 has no tool call. The unknown status `odd` becomes `pending`.
  expect(updates).toEqual([
    { sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text: '음' } },
    { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: '네' } },
    {
      sessionUpdate: 'tool_call',
      toolCallId: '1',
      title: 'mcp__wrenfield__coupons',
      kind: 'other',
      locations: [],
      status: 'in_progress',
      rawInput: { page: 1 },
    },
    expect.objectContaining({ sessionUpdate: 'tool_call', toolCallId: '3', title: 'Update TODOs' }),
    { sessionUpdate: 'plan', entries: [{ content: '쿠폰', status: 'pending', priority: 'medium' }] },
    { sessionUpdate: 'tool_call_update', toolCallId: '1', status: 'completed', content, rawOutput: { rows: 3 } },
    { sessionUpdate: 'tool_call_update', toolCallId: '3', status: 'failed', content, rawOutput: { rows: 3 } },
    { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: '사용량: 0' } },
  ])
})

// The stream has delivered only the first word when a complete message follows. The expected text
// is always that message alone, so the first word must neither appear twice nor stay in front of
// other words.
it.each<[string, Frame, string]>([
  ['the same words', { id: 'again', text: '쿠폰은 셋이에요.' }, '쿠폰은 셋이에요.'],
  [
    'the same words after a refused try',
    { id: 'again', text: '쿠폰은 셋이에요.', isRefused: true },
    '쿠폰은 셋이에요.',
  ],
  ['other words', { id: 'again', text: '셋 있어요.' }, '셋 있어요.'],
  ['what had come', { id: 'cut', text: '쿠폰은', aborted: true }, '쿠폰은'],
])('gives the whole answer when its stream broke and %s follow in one piece', async (_, again, expected) => {
  const { session, start, text } = setUp()
  const peer = await start()
  const turn = session.prompt('안녕')
  // `isRefused` only steers the test and must not get into the frame. What remains in `more`, such
  // as `aborted`, does.
  const { id, text: whole, isRefused, ...more } = again
  await peer.say(
    { type: 'stream_event', event: { type: 'message_start', message: { id: 'first' } } },
    words('쿠폰은'),
    ...(isRefused ? [{ type: 'system', subtype: 'api_retry', attempt: 1, error_status: 529 }] : []),
    { type: 'assistant', message: { id, content: [{ type: 'text', text: whole }] }, ...more },
    result(),
  )
  await turn
  expect(text()).toBe(expected)
})

// Runs once with frames that name the message they answer and once with frames that don't. In the
// second case the session has to tell the two turns apart without such names.
it.each(['names', 'no names'])(
  'keeps what is late of a stopped turn out of the next (%s in the frames)',
  async (mode) => {
    const { session, start, text } = setUp()
    const peer = await start()
    const named = (index: number, frame: Frame) =>
      mode === 'names' ? { ...frame, user_message_uuids: [peer.heard[index]!.uuid] } : frame
    const opening = { type: 'stream_event', event: { type: 'message_start' } }

    const stopped = session.prompt('하나')
    // `named` reads the uuid from `heard` while the arguments of the next `say` are built, so the
    // message must have arrived before that.
    await peer.say()
    await peer.say(named(0, opening), words('하나'))
    // No result comes for the stopped turn, so this returns only after the short wait for last
    // results has run out.
    await session.cancel()
    expect(await stopped).toEqual({ stopReason: 'cancelled' })

    const next = session.prompt('둘')
    await peer.say()
    // Both frames belong to the first turn. The failed result must not end the second one, and the
    // repeated word must not be shown again.
    await peer.say(assistant({ type: 'text', text: '하나' }), named(0, result({ subtype: 'error_during_execution' })))
    expect(session.turn).not.toBeNull()
    await peer.say(named(1, opening), words('둘'), named(1, result()))
    expect(await next).toEqual({ stopReason: 'end_turn' })
    // One copy of each word: the late repeat of the first has been dropped.
    expect(text()).toBe('하나둘')
  },
)

it('goes on while a word that came with the end of the answer has none of its own', async () => {
  const { session, start } = setUp()
  const peer = await start()
  const turn = session.prompt('하나')
  await session.steer('더')
  await peer.say()
  // Claude counts no queued turn here although the added word is still unanswered. Only the uuid
  // shows which message the result belongs to.
  const answered = (index: number) => result({ queued_turn_count: 0, user_message_uuids: [peer.heard[index]!.uuid] })
  await peer.say(answered(0))
  // The first result answers message 0, and message 1 is still open, so the turn goes on.
  expect(session.turn).not.toBeNull()
  await peer.say(answered(1))
  expect(await turn).toEqual({ stopReason: 'end_turn' })
})

it('sends a message as text, also when it reads like a command', async () => {
  const { session, start } = setUp()
  const peer = await start()
  void session.prompt('/clear').catch(() => {})
  await session.steer('/clear')
  await peer.say()
  // The pattern asks for a first line without a slash before the command, so the text no longer
  // starts with one.
  const asText = [{ type: 'text', text: expect.stringMatching(/^[^/]+\n\/clear$/) }]
  expect(peer.heard.map(({ message }) => message.content)).toEqual([asText, asText])
})

// Package names and paths within the folder stay as they are. Absolute, home and drive paths are
// changed, and so is `docs/../../a.txt`: its first `..` leads back to the folder and its second
// one out of it.
it.each([
  ['npm i @scope/name', false],
  ["import '@src/app.ts' of @src/app.ts", false],
  ['@brand', false],
  ['see @/etc/passwd', true],
  ['see @~/.ssh/id_rsa', true],
  ['see @"C:\\a b.txt"', true],
  ['see @C:\\a.txt', true],
  ['see @docs/../../a.txt', true],
])('lets a message name no file outside the folder: %s', (text, isBroken) => {
  const { content } = toUserMessage([{ type: 'text', text }]).message
  // U+2060 is an invisible word joiner. Right after the @ it breaks the mention, while the text
  // looks the same to a reader.
  expect(content).toEqual([{ type: 'text', text: isBroken ? text.replace('@', '@\u2060') : text }])
})

it('stops again when the stop has overtaken the request', async () => {
  const { session, start } = setUp()
  const peer = await start()
  const turn = session.prompt('하나')
  // Not awaited, because the stop itself waits for the turn to end and the frames below have to
  // arrive in the meantime.
  const stopped = session.cancel()
  await peer.say({ type: 'stream_event', event: { type: 'message_start' } })
  // The first call comes from `cancel`, the second from the answer that begins after it.
  expect(peer.interrupt).toHaveBeenCalledTimes(2)
  await peer.say(result())
  await stopped
  expect(await turn).toEqual({ stopReason: 'cancelled' })
})

it('stops again when a word that was added before the stop is answered after it', async () => {
  const { session, start, text } = setUp()
  const peer = await start()
  const turn = session.prompt('하나')
  await session.steer('더')
  await peer.say()
  expect(peer.heard[1]).toMatchObject({ priority: 'now', message: { content: [{ type: 'text', text: '더' }] } })
  const stopped = session.cancel()
  // This result answers only the first message and still counts one queued turn. It ends the
  // cancelled turn and causes the second interrupt.
  await peer.say(result({ queued_turn_count: 1, user_message_uuids: [peer.heard[0]!.uuid] }))
  await stopped
  expect(await turn).toEqual({ stopReason: 'cancelled' })
  expect(peer.interrupt).toHaveBeenCalledTimes(2)

  // Claude now begins to answer the added word although no turn is running. That brings the third
  // interrupt, and the word stays out of the text.
  await peer.say(
    { type: 'stream_event', event: { type: 'message_start' }, user_message_uuid: peer.heard[1]!.uuid },
    words('더'),
  )
  expect(peer.interrupt).toHaveBeenCalledTimes(3)
  expect(text()).toBe('')
  // Tools are refused as well while Claude works on the stopped message. The default decision of
  // `setUp` would have allowed this one.
  const mayRun = await peer.options.canUseTool!('Bash', { command: 'ls' }, {} as never)
  expect(mayRun).toMatchObject({ behavior: 'deny' })
})

// A stream that just ends is reported with code 0, one that throws with code 1. Neither was asked
// for, so `expected` is false in both cases.
it.each<[string, (peer: ReturnType<typeof scriptedPeer>) => Promise<void>, string, number]>([
  ['ends', (peer) => peer.leave(), 'Claude 세션이 끝났어요 (Connection closed)', 0],
  ['breaks', (peer) => peer.say(new Error('killed')), 'killed (Connection closed)', 1],
])('fails the turn when Claude %s, and every later one', async (_, end, message, code) => {
  const { session, exits, start } = setUp()
  const peer = await start()
  const turn = session.prompt('안녕').catch((error) => error)
  await end(peer)
  expect(await turn).toMatchObject({ message })
  expect(exits).toEqual([{ code, signal: null, expected: false }])
  await expect(session.prompt('또')).rejects.toThrow('에이전트 세션이 없어요 (Connection closed)')
  session.dispose()
  // The exit has been reported already, so closing the session afterwards adds no second one.
  expect(exits).toHaveLength(1)
})

it('shows nothing of a conversation that is read back', async () => {
  const { session, updates, peerAt, text } = setUp({ resume: { sessionId: 'saved' } })
  const started = session.start()
  const peer = await peerAt(0)
  // These frames come before `ready`, so they count as replay. A tool call and a subagent task are
  // among them because they take other paths to the chat than text does.
  await peer.say(words('옛말'), assistant({ type: 'tool_use', id: '1', name: 'Agent', input: {} }), {
    type: 'system',
    subtype: 'task_started',
    task_id: 'a',
    task_type: 'local_agent',
  })
  expect(updates).toEqual([])
  peer.ready()
  await started
  await peer.say(words('새말'))
  expect(session).toMatchObject({ resumed: true, resumeError: null, sessionId: 'saved' })
  expect(text()).toBe('새말')
})

it('starts anew when the conversation is gone', async () => {
  const { session, peers, exits, peerAt } = setUp({ resume: { sessionId: 'lost' } })
  const started = session.start()
  const first = await peerAt(0)
  // The stream ends before the initialization fails. That must not be reported as an exit, since
  // the session goes on with a second query.
  await first.leave()
  first.refuse('No conversation found')
  const second = await peerAt(1)
  second.ready()
  await started
  // Only the first query asks to resume. The second carries a new session id instead.
  expect(peers.map(({ options }) => options.resume)).toEqual(['lost', undefined])
  expect(session).toMatchObject({
    resumed: false,
    resumeError: '지난 세션을 찾지 못해 새 세션으로 시작해요.',
    sessionId: second.options.sessionId,
  })
  expect(exits).toEqual([])
})

it('opens nothing more once it is closed', async () => {
  const { session, peers, peerAt } = setUp({ resume: { sessionId: 'saved' } })
  const started = session.start()
  await peerAt(0)
  // Closing makes the wait for the initialization fail, just as a lost conversation does. The
  // single peer shows that the session doesn't take it for one and open a second query.
  session.dispose()
  await expect(started).rejects.toThrow('세션 시작이 취소됐어요 (Connection closed)')
  expect(peers).toHaveLength(1)
})
