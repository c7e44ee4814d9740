/*
 * Runs a QuorlixSession against a scripted engine and checks what the user gets to see and what
 * the engine is asked to do. A script gives the options the engine offers and the steps of each
 * turn, either per model or for any model. Each test builds its own session and starts it before
 * any prompt, because the start is where the model and the effort are set. The assertions then
 * compare the delivered text, the recorded requests, the metrics and whether the session still
 * lives.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { makeAcpSession } from '../../../test/support/acp-session.js'
import type { ConfigOption } from '../../shared/sessions.js'
import { QuorlixSession, type QuorlixSessionOptions } from './quorlix-session.js'

/**
 * The given options are spread last, so a test can replace the engine or the limits that were set
 * up before them. The test for an unusable computer relies on this.
 */
const makeSession = (script: object, options: Partial<QuorlixSessionOptions> = {}) =>
  makeAcpSession(script, ({ binPath, ...common }) => {
    const engine = { supported: true, path: binPath }
    return new QuorlixSession({ ...common, vendor: 'quorlix', engine, ...options })
  })

describe('the free engine', () => {
  const DEFAULT = 'opencode/big-pickle'
  const HIDDEN = 'opencode/mimo-v2.5-free'
  // The engine starts on the hidden model and lists it first, so a session that merely passed the
  // options on would fail.
  const model: Partial<ConfigOption> = {
    id: 'model',
    category: 'model',
    type: 'select',
    currentValue: HIDDEN,
    options: [HIDDEN, DEFAULT].map((value) => ({ value, name: value, description: null })),
  }
  // The effort starts at 'high' because changeOption sends 'low' only when the engine reports
  // another value and offers 'low' as a choice.
  const effort: Partial<ConfigOption> = {
    id: 'effort',
    category: 'thought_level',
    type: 'select',
    currentValue: 'high',
    options: ['low', 'high'].map((value) => ({ value, name: value, description: null })),
  }
  const options = [model, effort]
  // The effort is filtered out, the hidden choice is dropped, and the remaining one gets its brand
  // name.
  const shown = [{ ...model, currentValue: DEFAULT, options: [{ value: DEFAULT, name: 'Tavoni', description: null }] }]
  // In providerRetryError, the type 'retry' and this text together give an error that contains
  // 429.
  const LIMIT = { status: { type: 'retry', message: 'Free usage exceeded' } }
  const ANSWER = { steps: [{ say: ['answer', '안녕하세요.'] }] }
  const SET = 'session/set_config_option'

  it('shows one model under its brand name, at low effort', async () => {
    // The hidden model is also the saved preference here. It isn't in MODELS, so applyPreferences
    // falls back to the default one.
    const { session, requests, folder } = makeSession({ options }, { options: { model: HIDDEN } })
    await session.start()
    expect(session.configOptions).toEqual(shown)
    expect(requests(SET)).toMatchObject([
      { configId: 'model', value: DEFAULT },
      { configId: 'effort', value: 'low' },
    ])
    // Outside a fallback only MODELS may be chosen. The effort is refused whatever its value,
    // since changeOption accepts no id but 'model' from outside.
    await expect(session.setConfigOption('model', HIDDEN)).rejects.toThrow('선택할 수 없는 모델이에요.')
    await expect(session.setConfigOption('effort', 'high')).rejects.toThrow('추론 강도는 낮음으로 고정돼요.')
    // The single star makes git ignore everything in the engine's folder within the user's
    // project.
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
    const { session, updates, text, requests } = makeSession({
      options,
      lookupMs: 30,
      turns: { any: { steps } },
    })
    await session.start()
    await session.prompt('안녕')
    // Chunks of one message join directly, and another message starts after a blank line. The text
    // of 'own-1' must not appear.
    expect(text()).toBe('첫째 둘째 \n\n셋째')
    expect(updates.map(({ update }) => update)).toContainEqual({
      sessionUpdate: 'config_option_update',
      configOptions: shown,
    })
    // Three text chunks and one option update make four; the summary and the thought are held
    // back.
    expect(updates).toHaveLength(4)
    // One lookup for each message, however many chunks it has.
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
      // The hidden model's answer has the same limit, also on a busy computer.
      limits: { attemptMs: 1_000 },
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
    // A case without limits passes undefined, which adds nothing when runAttempt spreads it over
    // its defaults.
    const made = makeSession({ options, turns, refuses }, { limits })
    const { session, metrics, fallbacks, requests, text } = made
    await session.start()
    // A rejection becomes the outcome, so that the checks on metrics and options below also run
    // for failed turns.
    const outcome = await session.prompt('안녕').catch((reason) => reason)
    if (error) {
      expect(outcome.message).toContain(error)
    } else {
      expect(outcome).toEqual({ stopReason: 'end_turn' })
      expect(text()).toBe('안녕하세요.')
      // The last request is the one from leaveFallback, which puts the visible model back before
      // the turn returns. No effort request follows it.
      expect(requests(SET).at(-1)).toMatchObject({ configId: 'model', value: DEFAULT })
    }
    // Two tried models mean one fallback, and a single one means none.
    expect(metrics.at(-1)).toMatchObject({
      status: error ? 'error' : 'success',
      attemptedModels: tried,
      fallbackCount: tried.length - 1,
    })
    // The user is told of a switch under the brand name, never under the hidden model's id.
    expect(fallbacks).toEqual(tried.slice(1).map(() => 'Tavoni'))
    // Each failure here ends the agent, while a turn saved by the fallback leaves the session
    // usable.
    expect(session.disposed).toBe(Boolean(error))
    expect(session.configOptions).toEqual(shown)
  })

  it.each([{ error: 'Session too large to compact' }, {}])(
    'has answered when only its own summary takes too long or fails: %o',
    async (end) => {
      // Message 'a' is finished before the wait of 1_500 ms outlasts the attempt's 1_000 ms. An
      // error that comes after the answer is dropped in runAttempt, which returns the recorded
      // answer instead.
      const steps = [
        { message: { id: 'a' } },
        { say: ['a', '쿠폰을 만들까요?'] },
        { message: { id: 'a', finish: 'stop' } },
        { message: { id: 'own', summary: true } },
        { wait: 1_500 },
      ]
      const { session, text } = makeSession(
        { options, turns: { any: { steps, ...end } } },
        { limits: { attemptMs: 1_000 } },
      )
      await session.start()
      expect(await session.prompt('안녕')).toEqual({ stopReason: 'end_turn' })
      expect(text()).toBe('쿠폰을 만들까요?')
      expect(session.disposed).toBe(false)
    },
  )

  it('sends nothing when the user stops it before its model was checked', async () => {
    const { session, requests } = makeSession({ options })
    await session.start()
    // Not awaited, so that the stop arrives while the turn is still being prepared.
    const turn = session.prompt('안녕')
    await session.cancel()
    expect(await turn).toEqual({ stopReason: 'cancelled' })
    expect(requests('session/prompt')).toEqual([])
    // A stop must not end the agent: the same session answers the next prompt.
    expect(await session.prompt('다시')).toEqual({ stopReason: 'end_turn' })
  })

  it('needs a computer that can run it, and a program', async () => {
    // The support check comes before the path is used, so the bad path plays no part in this
    // error.
    const { session } = makeSession({}, { engine: { supported: false, path: '/nowhere' } })
    await expect(session.start()).rejects.toThrow('Apple Silicon')
    const missing = makeSession({}, { engine: { supported: true, path: '/nowhere' } })
    await expect(missing.session.start()).rejects.toThrow('내장 무료 엔진이 준비되지 않았어요.')
  })
})
