/*
 * Plays changes of account and key through the whole app, on a fake shell with scripted agents. A
 * test changes something through the settings page, the chat or the tray, then checks which
 * environment, folder or error the sessions and the chat's state end up with. `open` starts the
 * app and returns the tools for this. The tests share just the data folder's variable, which gets
 * a new folder before each of them, so files that must be there at the start are written before
 * `open`.
 */
import { EventEmitter } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { gunzipSync } from 'node:zlib'
import { beforeEach, expect, test, vi } from 'vitest'
import { createFakeShell } from '../../../test/support/fake-shell.js'
import type { AgentScript } from '../../../test/support/scripted-agent.js'
import { startScriptedApp, stateOf } from '../../../test/support/scripted-app.js'
import type { AccountEffects } from '../../accounts/accounts.js'
import { makeOnboardingState } from '../../setup/onboarding-store.js'
import type { ConfigOption, VendorId } from '../../shared/sessions.js'
import { nativeImage } from '../../shell/chromium/image.js'
import type { MenuItem } from '../../shell/shell.js'

/**
 * `vi.waitUntil` gives up after one second by default. This allows twenty, and still returns as
 * soon as the condition is truthy.
 */
const until = (condition: () => unknown) => vi.waitUntil(condition, { timeout: 20_000 })

/**
 * The `src` folder stands in for the built one, since the tray looks for `renderer/tray-icon.png`
 * below it.
 */
const SOURCES = fileURLToPath(new URL('../..', import.meta.url))
let userDataDir: string
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'app-accounts-'))
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return () => rmSync(userDataDir, { recursive: true, maxRetries: 3 })
})

/** The app with one task and the settings window, whose pages the test plays. */
async function open(vendor: VendorId, script: AgentScript = {}, accountEffects: AccountEffects = {}) {
  const desktop = createFakeShell({ userDataDir })
  const trayMenus: MenuItem[][] = []
  // Keeps each menu that the tray pops up, so that a test can click its items. `emit` returns
  // false when nobody listens, so `openTray` gives an empty menu where no tray was made.
  const icon = Object.assign(new EventEmitter(), { setToolTip() {}, popUpContextMenu: trayMenus.push.bind(trayMenus) })
  // The `construct` trap makes `new Tray(...)` return this one icon whatever its arguments are,
  // which lets the test send it clicks.
  Object.assign(desktop.shell, { nativeImage, Tray: new Proxy(class {}, { construct: () => icon }) })
  /** The first click; later ones would have to wait. */
  const openTray = () => (icon.emit('click') ? trayMenus[0]! : [])
  // Saved before the start, because the app's first task takes its agent from here.
  makeOnboardingState(userDataDir).setVendor(vendor)
  const app = await startScriptedApp(desktop, { script, accountEffects, builtFolder: SOURCES })
  const { pages } = app
  const { sessions } = app.agents
  const chat = app.newestChat()
  // Creates the setup page that `settings` sends from. Some requests are refused when they come
  // from a chat.
  await app.ask(chat, 'agent.openSettings')
  const settings = (name: string, ...values: unknown[]) => app.ask(pages('setup')[0]!, name, ...values)
  // A session counts from the moment it has an id until it is disposed, so one that is still
  // starting is left out.
  const live = () => sessions.filter(({ disposed, sessionId }) => !disposed && sessionId)
  const status = (wanted: string) => until(() => stateOf(chat)?.agent.status === wanted)

  /** Sends a prompt, and resolves when the agent has received it. */
  async function beginTurn() {
    await status('ready')
    const answer = app.ask(chat, 'agent.send', '안녕')
    await until(() => sessions.some(({ turn }) => turn))
    // The answer settles only after the test calls `finishTurn`. It is wrapped in an object
    // because an async function that returned the bare promise would wait for it.
    return { answer, session: sessions.find(({ turn }) => turn)! }
  }
  return { ...app, chat, state: () => stateOf(chat), settings, sessions, live, status, beginTurn, openTray }
}

test('a new key reaches an idle task at once and a working one after its turn, and no page or other agent', async () => {
  const { ask, pages, chat, newestChat, state, settings, live, beginTurn } = await open('opencode')
  await settings('setup.opencodeSave', { action: 'add', label: '업무', key: 'first-secret' })
  const { answer, session } = await beginTurn()
  // Adds an idle session beside the one in mid-turn, so that the key changes below meet both
  // cases.
  await ask(chat, 'agent.newConversation')
  newestChat()
  await until(() => live().length === 2)

  await settings('setup.claudeKeySave', { key: 'claude-secret', enabled: true })
  await settings('setup.openrouterSave', { action: 'add', label: '공용', key: 'sk-or-v1-secret' })
  await settings('setup.opencodeSave', { action: 'add', label: '개인', key: 'second-secret' })
  // The Claude key is absent, and `toEqual` would report it if it reached an OpenCode session.
  const next = { OPENCODE_API_KEY: 'second-secret', OPENROUTER_API_KEY: 'sk-or-v1-secret' }
  await until(() => live().length === 2)
  // The working session comes first and keeps the environment it started with, without even the
  // new OpenRouter key. The idle one has been replaced.
  expect(live().map(({ opts }) => opts.env)).toEqual([{ OPENCODE_API_KEY: 'first-secret' }, next])
  expect(state().accountChangePending).toEqual({ vendor: 'opencode' })
  expect(chat.received('agent.onNoticeEnd')).toEqual([])
  expect(await ask(chat, 'agent.accountActivate', 'codex', 'default')).toMatchObject({ ok: false })

  // The error is stored with the account that the turn ran on.
  session.finishTurn(new Error('API key first-secret has expired'))
  expect(await answer).toEqual({ error: expect.stringContaining('계정 키가 만료됐어요') })
  expect(state().opencode.accounts.map(({ status }) => status)).toEqual(['expired', undefined])
  // The end of the turn releases the pending change: the old session goes and a new one takes its
  // place, which makes two again.
  await until(() => session.disposed && live().length === 2)
  expect(live().map(({ opts }) => opts.env)).toEqual([next, next])
  expect(state().accountChangePending).toBeNull()
  expect(chat.received('agent.onNoticeEnd')).toEqual(['현재 작업이 끝난 뒤 선택한 계정이 적용돼요.'])
  // Each key in this test contains the word, as does the error of the turn, so one search through
  // everything sent to the pages covers them all.
  expect(JSON.stringify([...pages('chat'), ...pages('setup')].map(({ sent }) => sent))).not.toContain('secret')
})

test("Claude keeps its conversation when it changes to a key, and that key's failure asks for no login", async () => {
  const { state, settings, sessions, status, beginTurn } = await open('claude', { resumes: true })
  const first = await beginTurn()
  first.session.say('반가워요.')
  first.session.finishTurn()
  await first.answer
  await settings('setup.claudeKeySave', { key: 'claude-secret', enabled: true })
  // Checked without waiting: the replacement is already under way when the settings request
  // resolves.
  expect(state().agent.status).toBe('refreshing')
  await status('ready')
  // The last session is the replacement. It gets the id of the first one, which is how the
  // conversation goes on under the key.
  expect(sessions.at(-1)?.opts).toMatchObject({
    env: { ANTHROPIC_API_KEY: 'claude-secret' },
    resume: { sessionId: first.session.sessionId },
  })

  const second = await beginTurn()
  // The agent repeats the key in its answer and in its error, so the diagnostics get two chances
  // to leak it.
  second.session.say('환경에 claude-secret 값이 있어요.')
  second.session.finishTurn(new Error('Invalid API key: claude-secret'))
  expect(await second.answer).toEqual({ error: 'Claude API 키가 올바르지 않아요. 설정에서 키를 확인해 주세요.' })
  // The state is `failed` and not `login_required`, since a new login would not mend a wrong key.
  expect(state().agent.status).toBe('failed')

  // A key of unknown format is masked in the diagnostics too.
  const queue = join(userDataDir, 'diagnostics', 'queue')
  // Each file in the queue is one gzipped batch. Joining the buffers below turns them into text.
  const batches = readdirSync(queue).map((name) => gunzipSync(readFileSync(join(queue, name))))
  expect(batches.join()).toContain('환경에 [REDACTED] 값이')
  expect(batches.join()).not.toContain('claude-secret')
})

test('Codex follows the active account, which only the settings may add or remove', async () => {
  const { ask, chat, state, settings, live, status } = await open('codex')
  // Waits for `ready` before it looks, because a change of account replaces the session and with
  // it the folder.
  const homeInUse = async () => (await status('ready')) && live()[0]?.opts.env?.WRENFIELD_CODEX_HOME
  expect(await homeInUse()).toBe(join(userDataDir, 'codex'))
  expect(await ask(chat, 'setup.accountAdd', 'codex', '업무')).toMatchObject({ ok: false })
  await settings('setup.accountAdd', 'codex', '업무')
  // An added account becomes the active one at once, and its id is also the name of its folder.
  const id = state().agentAccounts.codex.activeId ?? ''
  expect(await homeInUse()).toBe(join(userDataDir, 'agent-accounts', 'codex', id))
  // Removing the active account sends the task back to the default folder.
  await settings('setup.accountRemove', 'codex', id)
  expect(await homeInUse()).toBe(join(userDataDir, 'codex'))
})

test("the tray moves the task to another vendor's account, but not in the middle of a turn", async () => {
  // The tray is made only on macOS and Windows, and the platform is checked once, during the
  // start. The real value returns as soon as `open` settles, also when it fails.
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  const { questions, state, live, beginTurn, openTray } = await open('claude').finally(() => platform.mockRestore())
  // The same menu item is clicked twice, during the turn and after it, so only the turn can
  // explain the different outcomes.
  const codexAccount = openTray().find(({ label }) => label === '기본 계정')
  const { answer, session } = await beginTurn()
  codexAccount?.click?.()
  // A click returns nothing to wait for, so the test watches for the error dialog, which the fake
  // shell records.
  await until(() => questions.length)
  expect(questions).toMatchObject([{ type: 'error', message: '현재 작업이 끝난 뒤 다른 에이전트로 전환해 주세요.' }])

  session.say('반가워요.')
  session.finishTurn()
  await answer
  codexAccount?.click?.()
  await until(() => live()[0]?.opts.accountProfileId === 'default')
  expect(state().vendor).toBe('codex')
})

test('damaged account files are reported, and no Codex starts on one', async () => {
  // The two broken files act differently: OpenCode's is just reported in its own state, while the
  // broken account list stops Codex from starting.
  mkdirSync(join(userDataDir, 'agent-accounts'))
  writeFileSync(join(userDataDir, 'agent-accounts', 'accounts.json'), '{broken')
  writeFileSync(join(userDataDir, 'opencode-config.bin'), '{broken')
  const { state, sessions, status } = await open('codex')
  await status('failed')
  expect(state().opencode.error).toContain('OpenCode 설정 파일을 읽지 못했어요.')
  // The empty list shows that no session was created at all, not that one was made and then
  // failed.
  expect([state().agent.error, sessions]).toEqual([expect.stringContaining('계정 목록을 읽지 못했어요.'), []])
})

test('a failed settings sync ends the start with its own sentence', async () => {
  const syncProfile = () => Promise.reject(new Error('Codex 설정 도구가 종료됐어요.'))
  const { state, sessions, status } = await open('codex', {}, { syncProfile })
  await status('failed')
  expect([state().agent.error, sessions]).toEqual(['Codex 설정 도구가 종료됐어요.', []])
})

test('another agent starts while Codex still reads its records', async () => {
  // A promise that never settles holds Codex in `starting` for the whole test.
  const { ask, chat, status } = await open('codex', {}, { syncProfile: () => new Promise(() => {}) })
  await status('starting')
  expect(await ask(chat, 'agent.setVendor', 'claude')).toMatchObject({ ok: true })
  await status('ready')
})

test("OpenCode's plan is that of the terminal login until a key is registered", async () => {
  // Stands for the terminal login. This provider gives the plan `zen` with the source `login`,
  // until the key saved below changes them to `go` and `account`.
  const readOpencodeProviders = async () => [{ provider: 'OpenCode Zen' }]
  const { state, settings, status } = await open('opencode', {}, { readOpencodeProviders })
  await status('ready')
  expect(state().opencode).toMatchObject({ plan: 'zen', planSource: 'login' })
  const onboarding = makeOnboardingState(userDataDir)
  onboarding.setOption('opencode', 'model', 'opencode/sample')
  await settings('setup.opencodeSave', { action: 'add', key: 'key' })
  expect(state().opencode).toMatchObject({ plan: 'go', planSource: 'account' })
  // The model was saved under the Zen plan, and the change to Go has cleared it.
  expect(onboarding.prefs('opencode').model).toBeNull()
})

/**
 * The first value is the agent's current model: `modelOption('a', 'b')` offers both and has `a`
 * selected.
 */
const modelOption = (...values: string[]) =>
  ({
    id: 'model',
    category: 'model',
    currentValue: values[0],
    type: 'select',
    options: values.map((value) => ({ value, name: value })),
  }) as ConfigOption

test("OpenCode starts without waiting for its terminal login's list, and still gets the saved model", async () => {
  // The list never arrives, so reaching `ready` proves that the start does not wait for it.
  const never = { readOpencodeProviders: () => new Promise<never>(() => {}) }
  await (await open('opencode', { options: [modelOption('opencode-go/one')] }, never)).status('ready')

  makeOnboardingState(userDataDir).setOption('opencode', 'model', 'opencode/saved')
  let started = () => {}
  // The Promise constructor calls its function at once, so `started` is already the resolver when
  // the script takes it below. The list therefore arrives only after the scripted agent has called
  // `start`.
  const late = new Promise<void>((resolve) => {
    started = resolve
  }).then(() => [{ provider: 'OpenCode Zen' }])
  const script = { options: [modelOption('opencode/own', 'opencode/saved')], start: started }
  const { state, status } = await open('opencode', script, { readOpencodeProviders: () => late })
  await status('ready')
  // The agent came up with `opencode/own`, so this value can only come from the app selecting the
  // saved model.
  expect(state().models.opencode?.current).toBe('opencode/saved')
})

test('an OpenCode key whose plan has no model is reported at the start', async () => {
  // Forces the Zen plan while the agent offers only a Go model, so that no model fits.
  const environment = { OPENCODE_PLAN: 'zen' }
  const { state, settings, live, status } = await open(
    'opencode',
    { options: [modelOption('opencode-go/sample')] },
    { environment },
  )
  // Without a registered key the mismatch does not matter. Saving one makes the app start again
  // and report it.
  await status('ready')
  await settings('setup.opencodeSave', { action: 'add', key: 'key' })
  await status('login_required')
  expect(state().agent.error).toContain('Zen 모델을 찾지 못했어요. OPENCODE_PLAN=zen 환경변수도')
  expect(live()).toEqual([])
})
