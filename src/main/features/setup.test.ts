/*
 * Tests setup through the whole app, with a fake shell in place of the platform and scripted
 * agents in place of real ones. `open` starts the app in a fresh temporary folder and returns its
 * chat pages, its agents and helpers for the setup window. The tests send bridge requests with
 * `ask` and then check what the pages received, which sessions were started and which windows are
 * left. Loading is not automatic for the setup page: `setupPage` has to report it.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createFakeShell, FakePage } from '../../../test/support/fake-shell.js'
import type { AgentScript } from '../../../test/support/scripted-agent.js'
import { startScriptedApp, stateOf } from '../../../test/support/scripted-app.js'

/**
 * Tries again until `look` gives a truthy value, and fails after 20 seconds.
 */
const until = <Value>(look: () => Value) => vi.waitUntil(look, { timeout: 20_000 })
const untilStatus = (page: FakePage, status: string) => until(() => stateOf(page)?.agent.status === status)

async function open({ firstStart = false, ...script }: AgentScript & { firstStart?: boolean } = {}) {
  const userDataDir = mkdtempSync(join(tmpdir(), 'setup-'))
  const desktop = createFakeShell({ userDataDir, firstStart })
  onTestFinished(() => {
    // The main window's 'closed' event lets the app stop its own work before the data folder is
    // deleted.
    desktop.windows[0]?.emit('closed')
    rmSync(userDataDir, { recursive: true, maxRetries: 3 })
  })
  const app = await startScriptedApp(desktop, { script })
  // The newest window. Before setup has been opened, this is the main window.
  const window = () => desktop.windows.at(-1)!
  /** The setup page, once it has loaded. */
  async function setupPage() {
    // The main window counts as one, so setup needs a second. A closed window stays in the list,
    // hence the check that the last one is not destroyed.
    await until(() => desktop.windows.length > 1 && !window().destroyed)
    const page = window().views[0]!.webContents
    // The fake page does not report its load by itself. This event releases what the buffer has
    // held for it.
    page.emit('did-finish-load')
    return page
  }
  return { ...app, userDataDir, chat: app.newestChat(), window, setupPage }
}

test('no task starts a session until onboarding is completed, and then all do', async () => {
  const { ask, notify, chat, newestChat, agents, setupPage, window } = await open({ firstStart: true })
  const page = await setupPage()
  expect(page.getURL()).toMatch(/#onboarding$/)
  await ask(chat, 'agent.newConversation')
  const second = newestChat()
  await ask(second, 'agent.openTools')
  await ask(page, 'agent.setVendor', 'codex')
  // The request for the tools has opened no section, because onboarding overrides the wanted mode.
  // The mode was in the address, so no event for it either, and choosing an agent has started no
  // session.
  expect([page.received('setup.onSection'), page.received('setup.onMode'), agents.sessions]).toEqual([[], [], []])

  // The page is destroyed before the response.
  notify(page, 'setup.complete', { vendor: 'codex', prompt: '매출 알려줘' })
  await Promise.all([untilStatus(chat, 'ready'), untilStatus(second, 'ready')])
  // The prompt goes to the second task, since that is the one on screen.
  expect([window().destroyed, second.received('agent.onPrefill')]).toEqual([true, ['매출 알려줘']])
  expect(stateOf(second)).toMatchObject({ vendor: 'codex', onboardingCompleted: true })

  await ask(second, 'agent.openSettings', 'voice')
  const settings = await setupPage()
  // The voice section is reached through the address, not through an event.
  expect(settings.getURL()).toMatch(/#voice$/)
  await ask(settings, 'setup.resetOnboarding')
  // The page stays open, so the change back to onboarding reaches it as one event.
  expect(settings.received('setup.onMode')).toEqual(['onboarding'])
  expect(stateOf(settings)).toMatchObject({ onboardingCompleted: false, agent: { status: 'idle' } })
})

test('every task knows with which agent new ones start, and any of them can change that to its own', async () => {
  const { ask, chat, newestChat } = await open()
  await untilStatus(chat, 'ready')
  await ask(chat, 'agent.newConversation')
  const second = newestChat()
  await untilStatus(second, 'ready')
  await ask(second, 'agent.setVendor', 'codex')
  // The first task keeps its own agent and learns only of the new default.
  expect(stateOf(chat)).toMatchObject({ vendor: 'claude', defaultVendor: 'codex' })
  await ask(chat, 'agent.setVendor', 'claude')
  expect(stateOf(second)).toMatchObject({ vendor: 'codex', defaultVendor: 'claude' })
})

test('the settings close with the main window, which ends the app', async () => {
  const { app, ask, chat, setupPage, window, windows } = await open()
  await ask(chat, 'agent.openTools')
  await setupPage()
  // Closes the main window, not the setup window, which has to follow.
  windows[0]!.close()
  await vi.waitUntil(() => app.quits === 1)
  expect(window().destroyed).toBe(true)
})

test('the settings come back after a quit that the user has cancelled', async () => {
  const { ask, chat, setupPage, window, windows, questions } = await open()
  await ask(chat, 'agent.openSettings')
  await setupPage()
  await until(() => window().shown)
  const shop = windows[0]!.views.find(({ webContents }) => webContents.getURL().startsWith('http'))!
  // Makes the shop page answer true to any script. The close that follows then ends in a question
  // to the user instead of closing the app.
  shop.webContents.mainFrame.executeJavaScript = async () => true
  windows[0]!.close()
  await until(() => questions.length > 0)
  // Answer 1 is the choice that keeps the app open.
  questions[0]!.answer(1)
  await ask(chat, 'agent.openSettings')
  // `window()` would give a newly created window as well, so the checks are that the newest one is
  // alive and visible.
  expect([window().destroyed, window().shown]).toEqual([false, true])
})

test('the window follows the task on screen, except while a login runs in it', async () => {
  const { ask, chat, newestChat, setupPage, window, windows } = await open()
  // A small parent: 900 - 40 gives the width 860, while 600 - 40 = 560 is under the lower limit
  // and becomes 640.
  windows[0]!.content = { x: 0, y: 0, width: 900, height: 600 }
  await ask(chat, 'agent.openTools')
  expect(window().options).toMatchObject({ width: 860, height: 640, fullscreenable: false })
  // The page has not reported its load yet, so the section is still held back.
  expect(window().views[0]!.webContents.received('setup.onSection')).toEqual([])
  const page = await setupPage()
  expect(page.received('setup.onSection')).toEqual(['wrenfield-tools'])
  const firstId = stateOf(page).conversationId

  const { id } = (await ask(chat, 'agent.newConversation')) as { id: string }
  const second = newestChat()
  await untilStatus(second, 'ready')
  // Without a login, the new conversation on screen takes over the page.
  expect(stateOf(page).conversationId).toBe(id)
  await ask(page, 'setup.wrenfieldOpenLogin')
  await ask(chat, 'agent.openTask', firstId)
  // The first task is on screen again, but the login belongs to the second, and so does the page.
  expect(stateOf(page).conversationId).toBe(id)
  await ask(page, 'setup.wrenfieldCloseLogin')
  // Closing the login hands the page to the task on screen. The count of two shows that the same
  // setup window served throughout.
  expect([windows.length, stateOf(page).conversationId]).toEqual([2, firstId])
  expect(await ask(page, 'agent.getState')).toMatchObject({ conversationId: firstId })

  // Fails one load only, so the logins opened further below work.
  vi.spyOn(FakePage.prototype, 'loadURL').mockRejectedValueOnce(new Error('ERR_CONNECTION_REFUSED'))
  expect([await ask(page, 'setup.wrenfieldOpenLogin'), window().views.length]).toMatchObject([{ ok: false }, 1])
  // Three ways in which a login view can end after it has loaded. For each the view must go and
  // the next login must open, which needs the old record cleared. The last value of
  // 'did-fail-load' marks the main frame; without it the view would stay.
  for (const [name, ...values] of [['destroyed'], ['render-process-gone'], ['did-fail-load', {}, -106, '', '', true]]) {
    await ask(page, 'setup.wrenfieldOpenLogin')
    window().views[1]!.webContents.emit(String(name), ...values)
    expect([name, window().views.length]).toEqual([name, 1])
  }
  await ask(page, 'setup.wrenfieldOpenLogin')
  const login = window().views[1]!
  // 200 is the width of the rail, which must stay visible beside the login.
  expect([login.webContents.getURL(), login.bounds.x]).toEqual(['http://127.0.0.1:9/auth', 200])
  window().close()
  // Closing the window must also close both pages.
  expect([login.webContents.destroyed, page.destroyed]).toEqual([true, true])
})

test('a setting reaches every open task, and one that cannot be saved changes nothing', async () => {
  const { ask, chat, newestChat, setupPage } = await open()
  await ask(chat, 'agent.newConversation')
  const pages = [chat, newestChat()]
  await ask(chat, 'agent.openSettings')
  const settings = await setupPage()
  // Reads the latest state of each chat page at every call, so it shows what has really arrived
  // there.
  const shown = () => pages.map(stateOf).map(({ autoReview, theme }) => [autoReview, theme.controls])

  expect(await ask(settings, 'setup.autoReview', false)).toEqual({ ok: true })
  expect(await ask(settings, 'setup.setTheme', 'controls', 'dark')).toEqual({ ok: true })
  const refusal = { ok: false, error: '화면 테마를 저장하지 못했어요. 다시 선택해 주세요.' }
  // The refusal has the sentence for a failed save, so storing 'pink' threw and the theme was not
  // applied.
  expect(await ask(settings, 'setup.setTheme', 'controls', 'pink')).toEqual(refusal)
  // Both tasks still have the last values that could be saved.
  expect(shown()).toEqual(pages.map(() => [false, 'dark']))
})

test('model lists share one handshake, and a failed one says what to do without quoting the key', async () => {
  const model = {
    id: 'model',
    name: 'Model',
    category: 'model',
    currentValue: 'a',
    options: [{ value: 'a', name: 'A', description: null }],
  }
  const { ask, chat, agents, setupPage } = await open({ options: [{ ...model, description: null, type: 'select' }] })
  await untilStatus(chat, 'ready')
  await ask(chat, 'agent.openSettings')
  const page = await setupPage()
  // Two pages ask at the same moment, and both must be served by one codex session.
  const [list] = await Promise.all([ask(page, 'setup.listModels', 'codex'), ask(chat, 'setup.listModels', 'codex')])
  await ask(page, 'setup.listModels', 'claude')
  expect(list).toMatchObject({ ok: true, current: 'a' })
  // The list for claude has added no session to the one that the chat had started.
  expect(agents.sessions.map(({ opts }) => opts.vendor)).toEqual(['claude', 'codex'])

  await ask(page, 'setup.opencodeSave', { action: 'add', label: '가게', key: 'short-key' })
  // Puts the key into the error on purpose, as an agent might. The answer must show *** in its
  // place.
  agents.script.start = ({ opts }) => Promise.reject(new Error(`bad api key ${opts.env?.OPENCODE_API_KEY}`))
  expect(await ask(page, 'setup.testHandshake', 'opencode')).toMatchObject({
    error: 'bad api key ***',
    copy: { code: 'login_required', actions: ['login'] },
  })
  // Every plain object inherits a member called 'constructor', so a bare lookup by name would find
  // something. The name must count as an unknown agent.
  expect(await ask(page, 'setup.checkAgent', 'constructor')).toMatchObject({ code: 'unknown' })
})

test('a connection test that succeeds starts the sessions that had failed, also in other tasks', async () => {
  const { ask, chat, newestChat, agents, setupPage } = await open({
    // Makes every start fail, so both tasks wait for a login before the settings are opened.
    start: () => Promise.reject(new Error('Please run /login')),
  })
  await untilStatus(chat, 'login_required')
  await ask(chat, 'agent.newConversation')
  const second = newestChat()
  await untilStatus(second, 'login_required')
  await ask(second, 'agent.openSettings', 'agents')
  const settings = await setupPage()
  expect(settings.received('setup.onSection')).toEqual(['agents'])
  // A failed test first, to show that the script still refuses and that the later success comes
  // from the login.
  expect(await ask(settings, 'setup.testHandshake', 'claude')).toMatchObject({ ok: false })
  // The user has logged in again in the terminal.
  agents.script.start = undefined
  expect(await ask(settings, 'setup.testHandshake', 'claude')).toMatchObject({ ok: true })
  // Neither task was asked to restart; the successful test has to do that for both.
  await Promise.all([untilStatus(chat, 'ready'), untilStatus(second, 'ready')])
})

test.each([
  ['boom', 'ready', false],
  ['Please run /login', 'login_required', true],
])('a downloaded executable that fails with %j ends as %s', async (message, status, isKept) => {
  const { ask, chat, agents, userDataDir } = await open()
  await untilStatus(chat, 'ready')
  const folder = join(userDataDir, 'claude-runtime', '9.0.0')
  mkdirSync(folder, { recursive: true })
  agents.script.start = (session) => {
    // Fails only while the folder is there. Once the app has removed it, the next start succeeds,
    // which gives 'ready' for 'boom'.
    if (!existsSync(folder)) return
    const found = { command: folder, args: [], label: '', checkedPaths: [], skipped: [] }
    // Marks the executable as one that the app manages, with the version that names the folder.
    session.executable = { ...found, ok: true, source: 'managed', version: '9.0.0' }
    throw new Error(message)
  }
  await ask(chat, 'agent.restart')
  await untilStatus(chat, status)
  // A missing login says nothing against the executable, so in that case the folder must be kept.
  expect(existsSync(folder)).toBe(isKept)
})

test('a request about Figma offers its login; only the newest login reports and restarts the session', async () => {
  // Collects one resolver for each login, in the order in which they were started.
  const outcomes: ((isConnected: boolean) => void)[] = []
  const { ask, chat, agents, opened } = await open({
    start(session) {
      session.figmaStatus = async () => 'needs-auth'
      session.startFigmaLogin = async () => ({
        authUrl: 'https://figma.example/login',
        done: new Promise((resolve) => outcomes.push(resolve)),
      })
    },
  })
  await ask(chat, 'agent.setVendor', 'codex')
  const session = agents.sessions.at(-1)!
  const turn = ask(chat, 'agent.send', '피그마 시안을 봐 줘')
  await until(() => session.turn && chat.received('agent.onFigmaRequired').length)
  // The turn is waiting in the scripted session and has to be cancelled before `ask` can settle.
  await session.cancel()
  await turn

  await ask(chat, 'agent.figmaLogin', 'old')
  await ask(chat, 'agent.figmaLogin', 'new')
  // Finishes both logins, the old one first. Its result must be ignored, although it succeeded.
  for (const finish of outcomes) finish(true)
  await until(() => session.disposed)
  expect(chat.received('agent.onFigmaLoginProgress')).toMatchObject([
    { loginId: 'old', phase: 'url' },
    { loginId: 'new', phase: 'url' },
    { loginId: 'new', phase: 'done' },
  ])
  // Both login addresses were opened, but only one change was announced.
  expect([opened.length, chat.received('agent.onFigmaChanged').length]).toEqual([2, 1])
})
