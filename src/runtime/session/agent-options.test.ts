/*
 * Checks how createAgentOptions accepts, stores and shows the user's choices, with a scripted
 * agent in place of a real one. The open helper starts a session, connects it, and publishes its
 * options in the app state. Tests then compare three places after a choice: the running session,
 * the state that the pickers read, and the calls that would save a preference. The OpenCode tests
 * also vary the plan, which decides the models that count as available.
 */
import { expect, test, vi } from 'vitest'
import { stateWith } from '../../../test/support/blank-state.js'
import { createScriptedAgent } from '../../../test/support/scripted-agent.js'
import type { ConfigOption, VendorId } from '../../shared/sessions.js'
import { createAppState } from '../create-app-state.js'
import { createAgentOptions } from './agent-options.js'

/**
 * The first value is the current one, so the order of values decides what a session starts on.
 */
const option = (id: string, values: string[], more: Partial<ConfigOption> = {}): ConfigOption => ({
  id,
  name: id,
  description: null,
  type: 'select',
  currentValue: values[0]!,
  options: values.map((value) => ({ value, name: value.toUpperCase(), description: null })),
  ...more,
})

async function open(vendor: VendorId, options: ConfigOption[], preferred: Record<string, string> = {}) {
  const state = createAppState(stateWith({ vendor, turn: { running: false, unseen: false } }), () => {})
  const stored: unknown[][] = []
  // Each vendor gets the same preferences. Saved choices are only collected, as argument lists in
  // call order.
  const onboarding = { prefs: () => preferred, setOption: (...values: unknown[]) => void stored.push(values) }
  const choices = createAgentOptions({ state }, onboarding, null)
  const agent = createScriptedAgent({ options })
  const session = agent.createSession({
    vendor,
    cwd: '/',
    mcpServers: [],
    onUpdate() {},
    decidePermission: () => null,
  })
  choices.follow(session)
  await session.start()
  // Until this runs the vendor has no catalog, and setOption would accept an unknown setting
  // instead of refusing it.
  choices.captureSessionOptions(session)
  // Reads the published state, so it sees the list after the plan's filter.
  const shown = (id: string) => state.get().sessionOptions[vendor]?.find((one) => one.id === id)
  return { choices, session, state, stored, shown, script: agent.script }
}

const claude = [
  option('model', ['sonnet', 'opus'], { category: 'model' }),
  option('mode', ['ask'], { category: 'mode' }),
]

// With no saved preferences, a model can only come from the conversation record. The go row ending
// in -free and big-pickle match the pattern that createAgentOptions drops. opencode/beam-free ends
// the same way but lacks the -go part, so it stays.
test.each([
  ['go', 'opencode-go/glm', 'opencode-go/glm'],
  ['zen', 'opencode/beam-free', 'opencode/beam-free'],
  // Nobody may have chosen these.
  ['go', 'opencode-go/beam-free', undefined],
  ['zen', 'opencode/big-pickle', undefined],
] as const)('a conversation keeps its model if that was chosen: %s, %s', (plan, model, kept) => {
  const state = createAppState(stateWith({ vendor: 'opencode' }), () => {})
  state.set({ opencode: { ...state.get().opencode, plan } })
  const onboarding = { prefs: () => ({}), setOption() {} }
  expect(createAgentOptions({ state }, onboarding, { vendor: 'opencode', model }).vendorPrefs('opencode').model).toBe(
    kept,
  )
})

test('a choice reaches the running session first, and is kept only when that takes it', async () => {
  const { choices, session, state, stored, script } = await open('claude', claude)
  expect(await choices.setOption('claude', 'model', 'opus')).toEqual({ ok: true })
  expect(state.get().models.claude?.current).toBe('opus')
  expect(stored).toEqual([['claude', 'model', 'opus']])
  // The next session begins with it.
  expect(session.opts.options).toEqual({ model: 'opus' })

  script.change = () => Promise.reject(new Error('지금은 바꿀 수 없어요.'))
  expect(await choices.setOption('claude', 'model', 'sonnet')).toEqual({ ok: false, error: '지금은 바꿀 수 없어요.' })
  // The agent never answers here, so only the time limit of 10,000 ms can end the call. Fake
  // timers must be on before setOption starts that limit.
  vi.useFakeTimers()
  script.change = () => new Promise(() => {})
  const late = choices.setOption('claude', 'model', 'sonnet')
  await vi.advanceTimersByTimeAsync(10_000)
  vi.useRealTimers()
  expect(await late).toEqual({ ok: false, error: '설정 변경 응답이 없어요.' })
  // Neither the rejection nor the timeout left a trace: opus is still current, and nothing more
  // was saved.
  expect(state.get().models.claude?.current).toBe('opus')
  expect(stored).toHaveLength(1)

  // A disposed session no longer counts as running, so the choice is only saved. Null stands for
  // the agent's own default.
  session.dispose()
  expect(await choices.setOption('claude', 'model', null)).toEqual({ ok: true })
  expect(stored.at(-1)).toEqual(['claude', 'model', null])
})

test.each([
  ['gpt', 'model', 'x', '알 수 없는 벤더'],
  ['claude', '', 'x', '알 수 없는 설정'],
  // No page may change the permission presets.
  ['claude', 'mode', 'ask', '모르는 설정이에요.'],
  ['claude', 'model', 'haiku', '모르는 값이에요.'],
  ['quorlix', 'model', 'opencode/other', '선택할 수 없는 모델이에요.'],
  // Codex's options have not been read yet.
  ['codex', 'reasoning_effort', 'high', undefined],
])('%s, %s, %s: %s', async (vendor, id, value, error) => {
  // Only Claude's options are captured, whichever vendor the row names. That is why codex has no
  // catalog to check against and its value passes, while quorlix is refused by its own model list.
  const { choices } = await open('claude', claude)
  expect(await choices.setOption(vendor, id, value)).toEqual(error ? { ok: false, error } : { ok: true })
})

test('OpenCode shows the models of the plan, and begins with one of them', async () => {
  const models = ['anthropic/opus', 'opencode-go/fast', 'opencode-go/deep', 'openrouter/any']
  const { choices, session, shown } = await open('opencode', [option('model', models)], { model: 'opencode-go/deep' })
  expect(shown('model')?.options.map(({ value }) => value)).toEqual(models.slice(1))
  // The session began on anthropic/opus and was created without options, so the saved
  // opencode-go/deep counts as missed and is applied now.
  await choices.applyOpencodeModel(session)
  expect(session.configOptions[0]?.currentValue).toBe('opencode-go/deep')
  expect(await choices.setOption('opencode', 'model', 'anthropic/opus')).toMatchObject({ ok: false })
  expect(await choices.setOption('opencode', 'model', 'openrouter/unlisted')).toEqual({ ok: true })
  // An OpenRouter model is left alone even though the plan's prefix doesn't match it.
  await choices.applyOpencodeModel(session)
  expect(session.configOptions[0]?.currentValue).toBe('openrouter/unlisted')
})

test.each([
  ['go', 'opencode-go/flash'],
  // It bills each use, and the other one may run on the user's computer.
  ['zen', 'ollama/own'],
] as const)('a session on a model of the user moves to a flat plan only: %s', async (plan, model) => {
  const models = ['ollama/own', 'opencode-go/flash', 'opencode/flash']
  const { choices, session, state } = await open('opencode', [option('model', models)])
  // The plan may change after the session has started, because the prefix is read from the state
  // at each call.
  state.set({ opencode: { ...state.get().opencode, plan } })
  await choices.applyOpencodeModel(session)
  expect(session.configOptions[0]?.currentValue).toBe(model)
})
