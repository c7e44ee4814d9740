import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, describe, expect, it, vi } from 'vitest'
import type {
  AgentMetricsRecord,
  ConfigOption,
  McpServerEntry,
  PermissionRequest,
  SessionUpdate,
} from '../../shared/sessions.js'
import { AcpAgentSession, type AcpSessionOptions } from './acp-session.js'

const AGENT = fileURLToPath(new URL('../../../test/support/scripted-acp-agent.mjs', import.meta.url))
const cleanUps: (() => void)[] = []
afterEach(() => {
  vi.restoreAllMocks()
  for (const cleanUp of cleanUps.splice(0)) cleanUp()
})

/** A session with an agent that does what the script says. */
function makeSession(vendor: 'opencode' | 'quorlix', script: object, options: Partial<AcpSessionOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'acp-'))
  const program = join(folder, 'agent')
  writeFileSync(program, `#!/bin/sh\nexec '${process.execPath}' '${AGENT}' "$@"\n`, { mode: 0o700 })
  writeFileSync(join(folder, 'script.json'), JSON.stringify(script))
  const updates: SessionUpdate[] = []
  const metrics: AgentMetricsRecord[] = []
  const fallbacks: string[] = []
  const session = new AcpAgentSession({
    vendor,
    cwd: folder,
    mcpServers: [],
    env: { HOME: folder },
    binPath: program,
    engine: { supported: true, path: program },
    onUpdate: (record) => updates.push(record),
    onMetrics: (record) => metrics.push(record),
    onFallback: (model) => fallbacks.push(model),
    decidePermission: () => null,
    ...options,
  })
  cleanUps.push(() => {
    session.dispose()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
  })
  const requests = (method: string): unknown[] =>
    readFileSync(join(folder, 'requests.jsonl'), 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line))
      .filter((request) => request.method === method)
      .map(({ params }) => params)
  const text = () =>
    updates.map(({ update }) => (update.sessionUpdate === 'agent_message_chunk' ? update.content.text : '')).join('')
  return { session, folder, updates, metrics, fallbacks, requests, text }
}

describe('an ACP agent', () => {
  const servers: McpServerEntry[] = [
    { name: 'shop', type: 'http', url: 'http://127.0.0.1:1/mcp', headers: [] },
    { name: 'files', command: 'files', args: [], env: [] },
  ]

  it('gets what it can take, and sends its words back unchanged', async () => {
    const init = { _meta: { steering: { supported: true } }, agentCapabilities: {} }
    const { session, folder, requests } = makeSession('opencode', { init }, { mcpServers: servers })
    await session.start()
    expect(requests('session/new')).toEqual([{ cwd: folder, mcpServers: [servers[1]] }])
    expect(session).toMatchObject({ usedMcp: true, usedMcpNames: ['files'], steeringSupported: true })

    const blocks = [{ type: 'resource_link' as const, name: 'a.md', uri: 'file:///a.md' }]
    await session.prompt('안녕')
    await session.prompt(blocks)
    const sessionId = 'session-1'
    expect(requests('session/prompt')).toEqual([
      { sessionId, prompt: [{ type: 'text', text: '안녕' }] },
      { sessionId, prompt: blocks },
    ])
    expect(await session.steer('잠깐')).toEqual({ outcome: 'steered' })
    expect(requests('_session/steering')).toEqual([
      {
        sessionId,
        prompt: [{ type: 'text', text: '잠깐' }],
        _meta: { steering: { idleBehavior: 'promptRequired' } },
      },
    ])
  })

  it.each([
    { title: 'loads it', script: { init: { agentCapabilities: { loadSession: true } } }, error: null },
    {
      title: 'says why it cannot',
      script: { init: { agentCapabilities: { loadSession: true } }, refuses: { 'session/load': ['no such session'] } },
      error: '세션 복원을 못 해 이전 내용을 요약해 전달해요.',
    },
    { title: 'knows no saved ones', script: {}, error: '이 에이전트는 세션 복원을 지원하지 않아요' },
  ])('takes over a saved session: $title', async ({ script, error }) => {
    const { session, updates } = makeSession('opencode', script, { resume: { sessionId: 'saved' } })
    await session.start()
    expect(session).toMatchObject({
      resumed: !error,
      resumeError: error,
      sessionId: error ? 'session-1' : 'saved',
    })
    expect(updates).toEqual([])
  })

  it('asks the policy with its own options, and closes what a stop leaves open', async () => {
    const options = [{ optionId: 'once', kind: 'allow_once', name: 'Allow' }]
    const script = { turns: { any: { steps: [{ ask: options }] } } }
    const answers = ['once', null, new Promise<string>(() => {})]
    const seen: PermissionRequest[] = []
    const { session, text } = makeSession('opencode', script, {
      decidePermission(request) {
        seen.push(request)
        // The third one stays open until the user stops the turn.
        if (seen.length === 3) void session.cancel()
        return answers[seen.length - 1]
      },
    })
    await session.start()
    for (const _ of answers) await session.prompt('해 줘')
    const refused = '{"outcome":{"outcome":"cancelled"}}'
    expect(text()).toBe(`{"outcome":{"outcome":"selected","optionId":"once"}}${refused}${refused}`)
    expect(seen[0]).toMatchObject({ sessionId: 'session-1', toolCall: { title: 'ls' }, options })
  })

  it('leaves no question open when its turn ends', async () => {
    const answers: Promise<unknown>[] = []
    const { session } = makeSession(
      'opencode',
      { turns: { any: { steps: [{ say: ['a', '지울게요.'] }] } } },
      {
        askUser: () => new Promise(() => {}),
        onUpdate: () => answers.push(session.askUser({ kind: 'question', questions: [] })),
      },
    )
    await session.start()
    await session.prompt('둘 다 지워 줘')
    expect(await Promise.all(answers)).toEqual([null])
  })

  it('is left alone when it does not confirm a stop', async () => {
    const script = { deaf: true, turns: { any: { steps: [{ say: ['a', '음'] }], hangs: true } } }
    const { session } = makeSession('opencode', script, { limits: { stopMs: 50 }, onUpdate: () => session.cancel() })
    await session.start()
    expect(await session.prompt('안녕')).toEqual({ stopReason: 'cancelled' })
    await expect(session.prompt('다시')).rejects.toThrow('(Connection closed)')
    expect(session.disposed).toBe(true)
  })

  it('may send what nobody understands', async () => {
    const metadata = { todos: [null, { content: { toString: 1 } }] }
    const todos = { sessionUpdate: 'tool_call_update', status: 'completed', rawOutput: { metadata } }
    const steps = [{ update: undefined }, { update: null }, { update: todos }, { say: ['a', '안녕하세요.'] }]
    const { session, text } = makeSession('opencode', { turns: { any: { steps } } })
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    await session.start()
    await session.prompt('안녕')
    expect(text()).toBe('안녕하세요.')
    expect(log).toHaveBeenCalledOnce()
  })

  it('that does not start fails the start', async () => {
    const missing = makeSession('opencode', {}, { binPath: '/nowhere/opencode', env: { HOME: '/nowhere', PATH: '' } })
    await expect(missing.session.start()).rejects.toThrow(/찾지 못했어요|ENOENT/)
    const refusing = makeSession('opencode', { refuses: { 'session/new': ['not signed in'] } })
    await expect(refusing.session.start()).rejects.toThrow('not signed in')
  })
})

describe('the free engine', () => {
  const DEFAULT = 'opencode/big-pickle'
  const HIDDEN = 'opencode/mimo-v2.5-free'
  const model: Partial<ConfigOption> = {
    id: 'model',
    category: 'model',
    type: 'select',
    currentValue: HIDDEN,
    options: [HIDDEN, DEFAULT].map((value) => ({ value, name: value, description: null })),
  }
  const effort: Partial<ConfigOption> = {
    id: 'effort',
    category: 'thought_level',
    type: 'select',
    currentValue: 'high',
    options: ['low', 'high'].map((value) => ({ value, name: value, description: null })),
  }
  const options = [model, effort]
  const shown = [{ ...model, currentValue: DEFAULT, options: [{ value: DEFAULT, name: 'Tavoni', description: null }] }]
  const LIMIT = { status: { type: 'retry', message: 'Free usage exceeded' } }
  const ANSWER = { steps: [{ say: ['answer', '안녕하세요.'] }] }
  const SET = 'session/set_config_option'

  it('shows one model under its brand name, at low effort', async () => {
    const { session, requests, folder } = makeSession('quorlix', { options }, { options: { model: HIDDEN } })
    await session.start()
    expect(session.configOptions).toEqual(shown)
    expect(requests(SET)).toMatchObject([
      { configId: 'model', value: DEFAULT },
      { configId: 'effort', value: 'low' },
    ])
    await expect(session.setConfigOption('model', HIDDEN)).rejects.toThrow('선택할 수 없는 모델이에요.')
    await expect(session.setConfigOption('effort', 'high')).rejects.toThrow('추론 강도는 낮음으로 고정돼요.')
    expect(readFileSync(join(folder, '.quorlix-engine/.gitignore'), 'utf8')).toBe('*\n')
  })

  it('hands on what is meant for the user, in order, before the turn ends', async () => {
    const steps = [
      { say: ['own-1', '요약'] },
      { say: ['a', '첫째 '] },
      { update: { sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text: '음' } } },
      { update: { sessionUpdate: 'config_option_update', configOptions: options } },
      { say: ['a', '둘째 '] },
      { say: ['b', '셋째'] },
    ]
    const { session, updates, text, requests } = makeSession('quorlix', {
      options,
      lookupMs: 30,
      turns: { any: { steps } },
    })
    await session.start()
    await session.prompt('안녕')
    expect(text()).toBe('첫째 둘째 셋째')
    expect(updates.map(({ update }) => update)).toContainEqual({
      sessionUpdate: 'config_option_update',
      configOptions: shown,
    })
    expect(updates).toHaveLength(4)
    // One lookup a message, however many pieces it has.
    expect(requests('GET').filter((path) => String(path).includes('/message/'))).toHaveLength(3)
  })

  it.each([
    {
      title: 'a used-up limit moves the request to the hidden model',
      turns: { [DEFAULT]: { steps: [LIMIT], hangs: true }, [HIDDEN]: { steps: [{ status: {} }, ...ANSWER.steps] } },
      tried: [DEFAULT, HIDDEN],
    },
    {
      title: 'so does an answer that takes too long',
      turns: { [DEFAULT]: { hangs: true }, [HIDDEN]: ANSWER },
      limits: { attemptMs: 50 },
      tried: [DEFAULT, HIDDEN],
    },
    {
      title: 'not after a word was written, not even a hidden one',
      turns: { [DEFAULT]: { steps: [{ say: ['own-1', '요약'] }], error: 'rate limit' }, [HIDDEN]: ANSWER },
      tried: [DEFAULT],
      error: 'rate limit',
    },
    {
      title: 'not when a tool was called while the first attempt ended',
      turns: {
        [DEFAULT]: {
          steps: [LIMIT],
          hangs: true,
          afterStop: [{ update: { sessionUpdate: 'tool_call', toolCallId: '1', title: 'ls' } }],
        },
        [HIDDEN]: ANSWER,
      },
      tried: [DEFAULT],
      error: '429',
    },
    {
      title: 'not for an error that another model would have, too',
      turns: { [DEFAULT]: { error: 'bad request' }, [HIDDEN]: ANSWER },
      tried: [DEFAULT],
      error: 'bad request',
    },
    {
      title: 'the second failure is the last',
      turns: { [DEFAULT]: { error: '429' }, [HIDDEN]: { error: 'service unavailable' } },
      tried: [DEFAULT, HIDDEN],
      error: 'service unavailable',
    },
    {
      title: 'a model that cannot be set back ends the session',
      turns: { [DEFAULT]: { error: '429' }, [HIDDEN]: ANSWER },
      // The start sets the model and the effort, the fallback the model.
      refuses: { [SET]: [null, null, null, 'no'] },
      tried: [DEFAULT, HIDDEN],
      error: 'no',
    },
  ])('$title', async ({ turns, limits, refuses, tried, error }) => {
    const made = makeSession('quorlix', { options, turns, refuses }, { limits })
    const { session, metrics, fallbacks, requests, text } = made
    await session.start()
    const outcome = await session.prompt('안녕').catch((reason) => reason)
    if (error) {
      expect(outcome.message).toContain(error)
    } else {
      expect(outcome).toEqual({ stopReason: 'end_turn' })
      expect(text()).toBe('안녕하세요.')
      expect(requests(SET).at(-1)).toMatchObject({ configId: 'model', value: DEFAULT })
    }
    expect(metrics.at(-1)).toMatchObject({
      status: error ? 'error' : 'success',
      attemptedModels: tried,
      fallbackCount: tried.length - 1,
    })
    expect(fallbacks).toEqual(tried.slice(1).map(() => 'Tavoni'))
    expect(session.disposed).toBe(Boolean(error))
    expect(session.configOptions).toEqual(shown)
  })

  it('sends nothing when the user stops it before its model was checked', async () => {
    const { session, requests } = makeSession('quorlix', { options })
    await session.start()
    const turn = session.prompt('안녕')
    await session.cancel()
    await expect(turn).rejects.toThrow('요청이 취소됐어요.')
    expect(requests('session/prompt')).toEqual([])
  })

  it('needs a computer that can run it, and a program', async () => {
    const { session } = makeSession('quorlix', {}, { engine: { supported: false, path: '/nowhere' } })
    await expect(session.start()).rejects.toThrow('Apple Silicon')
    const missing = makeSession('quorlix', {}, { engine: { supported: true, path: '/nowhere' } })
    await expect(missing.session.start()).rejects.toThrow('내장 무료 엔진이 준비되지 않았어요.')
  })
})
