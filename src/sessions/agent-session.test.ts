/*
 * Runs the shared session class through turns that are scripted as lists of steps, without a real
 * agent. `prompt` reaches `runTurn`, which opens the turn and then runs one step per
 * `setImmediate`; the steps emit updates, cancel, dispose or call `finishTurn`, which settles the
 * promise that the test awaits. Around that path the tests cover the single retry of an empty
 * turn, the closing of question cards, exit reports, measurements, permissions and the masking of
 * keys. A script must contain a step that finishes the turn, or its prompt stays pending.
 */
import { PassThrough } from 'node:stream'
import { describe, expect, it, vi } from 'vitest'
import type { AgentMetricsRecord, AgentUpdate, AskRequest, PromptResult, SessionUpdate } from '../shared/sessions.js'
import { AgentSessionBase } from './agent-session.js'
import type { AgentSessionOptions } from './agent-session-options.js'
import { describeSessionError } from './failure-words.js'

const answer = (text: string): AgentUpdate => ({
  sessionUpdate: 'agent_message_chunk',
  content: { type: 'text', text },
})
/**
 * A thought counts neither as output nor as a tool call, so a turn with nothing else is still
 * empty.
 */
const thought: AgentUpdate = { sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text: '생각' } }
const tool: AgentUpdate = {
  sessionUpdate: 'tool_call',
  toolCallId: 't1',
  title: 'rm secret.txt',
  kind: 'execute',
  status: 'in_progress',
  rawInput: { command: 'rm secret.txt' },
  locations: [],
}
/**
 * Sent without the call before it, this is enough to mark the turn as one that used tools.
 */
const toolDone: AgentUpdate = { sessionUpdate: 'tool_call_update', toolCallId: 't1', status: 'completed' }
const question: AskRequest = { kind: 'question', questions: [] }

type Step = (session: ScriptedSession) => void

/** A driver whose turns follow a script: each step of a turn runs in a task of its own. */
class ScriptedSession extends AgentSessionBase {
  runs = 0

  constructor(
    readonly turns: Step[][],
    options: Partial<AgentSessionOptions> = {},
  ) {
    // The defaults come first, so that a test can replace each of them. No vendor is given, so the
    // base class fills in `claude`, which the measurements below expect.
    super({ cwd: '/', mcpServers: [], onUpdate: () => {}, decidePermission: () => null, ...options })
    this.sessionId = 'session-1'
  }

  /**
   * Reached through `start()` only. Tests that go straight to `prompt` have no config options and
   * name their model through `beginTurn`.
   */
  protected override async prepareSession() {
    const choices = [{ value: 'stub-model', name: 'Stub', description: null }]
    const model = { id: 'model', name: 'Model', description: null, category: 'model', type: 'select', options: choices }
    this.emitConfigOptions([{ ...model, currentValue: 'stub-model' }])
    return { protocolVersion: 1, agentCapabilities: {} }
  }

  protected override runTurn(): Promise<PromptResult> {
    // Runs before `prompt` returns to its caller, so a test can rely on `session.turn` right after
    // the call, without awaiting anything.
    const ended = this.beginTurn('stub-model')
    // `runs` is both the index of the next script and the count that the tests check. A retry
    // takes the next script, not the same one again.
    const steps = this.turns[this.runs++] ?? []
    const next = () => {
      const step = steps.shift()
      if (!step) return
      step(this)
      // A new task for each step lets the promise reactions of the last step finish first. Steps
      // after a `finishTurn` would still run.
      setImmediate(next)
    }
    setImmediate(next)
    return ended
  }

  logs = (output: PassThrough) => this.logErrorOutput(output, '[agent]')
}

/**
 * Emits all its updates within one task; separate `say` steps put them into separate tasks.
 */
const say =
  (...updates: AgentUpdate[]): Step =>
  (session) => {
    for (const update of updates) session.emitUpdate(update)
  }
const end: Step = (session) => session.finishTurn(null, { stopReason: 'end_turn' })
const fail: Step = (session) => session.finishTurn(new Error('작업이 실패했어요.'))
/**
 * Turns both endings into a plain value and never rejects. The code wins over the message, so an
 * empty answer reads `empty_response` instead of its Korean sentence.
 */
const outcomeOf = (prompt: Promise<PromptResult>) =>
  prompt.then(
    (result) => result.stopReason,
    (error) => error.code ?? error.message,
  )

describe('a prompt', () => {
  // With the retry on, a second run needs a turn without output, tools or cancellation. A failed
  // turn rejects before emptiness is checked, so it runs once. In the second row both turns are
  // empty, which gives the error after two runs.
  it.each([
    { turns: [[end], [say(answer('네')), end]], retry: true, outcome: 'end_turn', runs: 2 },
    { turns: [[say(thought), end], [end]], retry: true, outcome: 'empty_response', runs: 2 },
    { turns: [[end]], retry: false, outcome: 'end_turn', runs: 1 },
    { turns: [[say(toolDone), end]], retry: true, outcome: 'end_turn', runs: 1 },
    { turns: [[(session) => session.markCancelled(), end]], retry: true, outcome: 'end_turn', runs: 1 },
    { turns: [[fail]], retry: true, outcome: '작업이 실패했어요.', runs: 1 },
  ] satisfies { turns: Step[][]; retry: boolean; outcome: string; runs: number }[])(
    'runs again only when nothing was said or done: $outcome after $runs',
    async ({ turns, retry, outcome, runs }) => {
      const session = new ScriptedSession(turns, { emptyTurnRetry: retry })
      expect({ outcome: await outcomeOf(session.prompt('안녕')), runs: session.runs }).toEqual({ outcome, runs })
    },
  )

  it('refuses a second one without touching the one that runs', async () => {
    const onMetrics = vi.fn()
    const session = new ScriptedSession([[say(tool), end]], { emptyTurnRetry: true, onMetrics })
    const first = session.prompt('하나')
    // Set before the second prompt on purpose: a prompt that got as far as running would reset
    // `userCancelled` to false, and the check below would fail.
    session.markCancelled()
    await expect(session.prompt('둘')).rejects.toThrow('이미 답하는 중이에요.')
    expect(session.userCancelled).toBe(true)
    await first
    // The refused prompt throws before its measurement begins, so only the first one leaves a
    // record.
    expect(onMetrics).toHaveBeenCalledOnce()
    // The turn itself ends with `end_turn`, but `measure` replaces a status only while it is still
    // `error`, so the cancellation stays.
    expect(onMetrics.mock.calls[0]?.[0]).toMatchObject({ status: 'cancelled', toolCount: 1 })
  })

  it('ends once, with its error gone before the next turn', async () => {
    const session = new ScriptedSession([[end], [say(answer('둘')), end]])
    const first = session.prompt('하나')
    // Must come after `prompt`, because `beginTurn` clears this field.
    session.lastError = new Error('지난 오류')
    await first
    // No turn is open any more, so this returns early and the error reaches nobody.
    session.finishTurn(new Error('늦은 오류'))
    expect([session.turn, session.lastError]).toEqual([null, null])
    expect(await outcomeOf(session.prompt('둘'))).toBe('end_turn')
  })
})

describe('a question to the user', () => {
  // The first three close the cards through `cancelAsks`, which `finishTurn` calls even when no
  // turn is open, as here. The last one goes through the listener on the caller's signal.
  it.each([
    ['the turn ends', (session: ScriptedSession) => session.finishTurn()],
    ['the user stops', (session: ScriptedSession) => session.cancel()],
    ['the session closes', (session: ScriptedSession) => session.dispose()],
    ['the agent withdraws it', (_: ScriptedSession, caller: AbortController) => caller.abort()],
  ])('closes when %s, whatever is answered later', async (_, close) => {
    let shown: AbortSignal | undefined
    // Resolves in a later task, after the reactions to the abort, so the closed card wins the
    // race.
    const late = new Promise<{ approved: true }>((resolve) => setImmediate(() => resolve({ approved: true })))
    const session = new ScriptedSession([], {
      askUser: (_request, { signal }) => {
        shown = signal
        return late
      },
    })
    const caller = new AbortController()
    const asked = session.askUser(question, { signal: caller.signal })
    expect(shown).toBeUndefined()
    // One microtask is enough: the deferred call of `askUser` was queued before this continuation,
    // so the card is open when `close` runs.
    await Promise.resolve()
    close(session, caller)
    expect(await asked).toBeNull()
    expect(shown?.aborted).toBe(true)
    expect(session.asks.size).toBe(0)
  })

  it('gives the answer, and none when nobody can be asked', async () => {
    const response = { answers: { a: ['네'] } }
    // Without a callback `askUser` returns null at once. The one that throws does so inside a
    // promise chain, where the error is logged and becomes null.
    const ask = (askUser?: AgentSessionOptions['askUser']) => new ScriptedSession([], { askUser }).askUser(question)
    const failing = () => {
      throw new Error('페이지가 없어요')
    }
    expect([await ask(() => response), await ask(), await ask(failing)]).toEqual([response, null, null])
  })
})

describe('the end of a session', () => {
  it('tells a crash from a disposal, once, and silences the agent', () => {
    const onExit = vi.fn()
    const updates: SessionUpdate[] = []
    const options = { onExit, onUpdate: (update: SessionUpdate) => void updates.push(update) }
    const crashed = new ScriptedSession([], options)
    crashed.markExited(1, null)
    // `expected` was fixed when the child exited, so a later disposal can't turn the crash into a
    // planned end.
    crashed.dispose()
    const closed = new ScriptedSession([], options)
    closed.emitUpdate(thought)
    closed.dispose()
    closed.dispose()
    closed.emitUpdate(answer('늦은 답'))
    closed.markExited(0, null)
    closed.markExited(1, 'SIGKILL')
    expect(onExit.mock.calls.flat()).toEqual([
      { code: 1, signal: null, expected: false },
      { code: 0, signal: null, expected: true },
    ])
    expect(updates).toEqual([{ sessionId: 'session-1', update: thought }])
  })

  it.each([
    ['ACP connection closed', true],
    ['write EPIPE', true],
    [new Error('세션을 닫았어요 (Connection closed)'), true],
    ['서버 오류', false],
    [undefined, false],
  ])('reads a lost connection from %s', (error, closed) => {
    // Every lost connection gets the same sentence, whatever its wording. Other errors keep their
    // text, and a missing one gives an empty string.
    const message = closed ? '에이전트 세션이 끊겼어요. 새 세션을 열고 같은 질문을 다시 보내 주세요.' : (error ?? '')
    expect(describeSessionError(error)).toEqual({ closed, message })
  })
})

describe('measurements', () => {
  it('hold times and models, and nothing that was said', async () => {
    const records: AgentMetricsRecord[] = []
    // The tool call goes out a task before the answer, which is why the first tool can't be timed
    // after the first response.
    const session = new ScriptedSession([[say(thought, tool), say(toolDone, answer('비밀')), end]], {
      onMetrics: async (record) => {
        records.push(record)
        // This rejects, while `onUpdate` below throws directly. Neither may fail the prompt or
        // keep an update from being measured.
        throw new Error('디스크가 가득 찼어요')
      },
      onUpdate: () => {
        throw new Error('페이지가 닫혔어요')
      },
    })
    await session.start()
    await session.prompt('비밀 질문')
    const model = { vendor: 'claude', status: 'success', selectedModel: 'stub-model', attemptedModels: ['stub-model'] }
    const times = { durationMs: expect.any(Number), fallbackCount: 0 }
    const firsts = { firstResponseMs: expect.any(Number), firstToolMs: expect.any(Number), toolCount: 1 }
    // `toEqual` also fails on additional fields, so a record that carried the question or the
    // answer wouldn't pass.
    expect(records).toEqual([
      { stage: 'start', ...model, ...times },
      { stage: 'prompt', ...model, ...times, ...firsts },
    ])
    const { durationMs, firstResponseMs, firstToolMs } = records[1]!
    expect(durationMs).toBeGreaterThanOrEqual(firstResponseMs!)
    expect(firstResponseMs).toBeGreaterThanOrEqual(firstToolMs!)
  })

  // Disposal doesn't overwrite `cancelled`, so the second row keeps the user's decision although
  // the session is closed and the turn fails afterwards.
  it.each([
    ['error', [fail]],
    ['cancelled', [(session) => session.markCancelled(), (session) => session.dispose(), fail]],
    ['disposed', [(session) => session.dispose(), fail]],
  ] satisfies [string, Step[]][])('say "%s" for a prompt that fails', async (status, steps) => {
    const onMetrics = vi.fn()
    await outcomeOf(new ScriptedSession([steps], { onMetrics }).prompt('안녕'))
    expect(onMetrics.mock.calls).toEqual([
      [expect.objectContaining({ status, firstResponseMs: null, firstToolMs: null })],
    ])
  })

  it('are made of a start that nobody can serve', async () => {
    const onMetrics = vi.fn()
    const options = {
      vendor: 'unknown',
      cwd: '/',
      mcpServers: [],
      onUpdate: () => {},
      decidePermission: () => null,
      onMetrics,
    }
    // The base class has no driver behind it, so `prepareSession` throws. The record is still
    // reported, since `measure` does that in its `finally`.
    await expect(new AgentSessionBase(options).start()).rejects.toThrow('알 수 없는 벤더: unknown')
    expect(onMetrics.mock.calls).toEqual([[expect.objectContaining({ vendor: 'unknown', status: 'error' })]])
  })
})

// The answer must equal the id of the first permission option. Null, unknown words and a policy
// that throws all count as a refusal.
it.each([
  ['allow', true],
  [null, false],
  ['reject', false],
  ['something else', false],
  [new Error('정책이 실패했어요'), false],
])('lets a tool run only on a clear yes: %s', async (decision, allowed) => {
  const decidePermission = vi.fn(async () => {
    if (decision instanceof Error) throw decision
    return decision
  })
  const session = new ScriptedSession([], { decidePermission })
  const toolCall = { toolCallId: 't', title: 'ls', kind: 'execute', status: 'pending', rawInput: {} } as const
  expect(await session.requestPermission(toolCall)).toBe(allowed)
  const kinds = [expect.objectContaining({ kind: 'allow_once' }), expect.objectContaining({ kind: 'reject_once' })]
  expect(decidePermission).toHaveBeenCalledWith({ sessionId: 'session-1', toolCall, options: kinds })
})

it('logs what a child complains about without the keys of its session, and nothing once it is private', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const session = new ScriptedSession([], { env: { OPENCODE_API_KEY: 'made-up-key-123' } })
  const output = new PassThrough()
  session.logs(output)
  // The key is split over two chunks, so masking each chunk by itself would let both halves
  // through.
  output.write('refused made-up-')
  output.write('key-123 today\n')
  // Lets the finished line reach the log before the session turns private; the flag is read when a
  // line is written, not when the log is created.
  await new Promise(setImmediate)
  session.privateDiagnostics = true
  output.end('what the user wrote\n')
  // The log's own `close` listener was added earlier and so runs first: whatever it still held has
  // been handled by now.
  await new Promise((resolve) => output.once('close', resolve))
  expect(log.mock.calls).toEqual([['[agent]', 'refused *** today']])
  log.mockRestore()
})

it('tells no key of its session in an error', async () => {
  // The key has 11 characters. Values under 8 aren't treated as secrets, so a much shorter one
  // would stay in the message.
  const refused: Step = (session) => session.finishTurn(new Error('Incorrect API key provided: made-up-key'))
  const session = new ScriptedSession([[refused]], { env: { OPENCODE_API_KEY: 'made-up-key' } })
  const error = await session.prompt('안녕').catch((reason) => reason)
  expect(error.message).toBe('Incorrect API key provided: ***')
  // The stack is a string of its own that repeats the message, so it has to be masked separately.
  expect(error.stack).not.toContain('made-up-key')
})
