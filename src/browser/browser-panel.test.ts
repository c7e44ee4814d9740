/*
 * Drives a browser panel over a fake shell, fake views and fake page drivers, and compares what is
 * visible after each step. `start` builds the panel in an area of 800 by 700. The tests then act
 * as the user, through `act`, `open`, `selectTab` and `toggle`, or as the agent, through tool
 * calls to the panel's host. Clicks, keys, pop-ups and closing pages are played on the fake pages
 * by hand. Some tests replace the driver, the worker or the clock to reach failures and waiting
 * times, and one speaks to the tool server over HTTP.
 */
import { randomUUID } from 'node:crypto'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createFakeShell, type FakePage, FakeView, FakeWindow, isPrevented } from '../../test/support/fake-shell.js'
import { createFakeTab, createGate } from '../../test/support/fake-tab.js'
import type { Rectangle, ShellWindow } from '../shell/shell.js'
import { watchPerson } from '../tools/person-use.js'
import { browserContextPrefix, captureBrowserContext } from './browser-chat-context.js'
import { type BrowserPanelOptions, createBrowserPanel } from './browser-panel.js'
import { browserError } from './runtime/browser-error.js'

const [A, B] = ['https://a.test/', 'https://b.test/']
const LOST = '참조 페이지의 연결이 바뀌었어요.'

/**
 * The given options are spread last and so override the defaults. `effects` replaces the factory
 * of the script worker; when it is undefined, the panel's own default parameter applies.
 */
function start(options: Partial<BrowserPanelOptions> = {}, effects?: Parameters<typeof createBrowserPanel>[1]) {
  const window = new FakeWindow()
  const webView = new FakeView()
  // Shared between the panel and the test: the host reads its time from here, and the panel
  // reports the toolbar's place into it, which `screen` then reads.
  const world = { time: 0, toolbar: null as Rectangle | null }
  const panel = createBrowserPanel(
    {
      shell: createFakeShell({ userDataDir: '' }).shell,
      window: window as unknown as ShellWindow,
      webView,
      toolbar: { place: (toolbar) => Object.assign(world, { toolbar }), focusAddress() {} },
      createDriver: (page) => createFakeTab(page as unknown as FakePage),
      hostOptions: { now: () => world.time },
      figmaFileKeyOf: (url) => /file\/(\w+)/.exec(url)?.[1] ?? null,
      ...options,
    },
    effects,
  )
  // Swallows a failing disposal. Without this, the test whose worker rejects in `dispose` too
  // would fail during its cleanup.
  onTestFinished(() => panel.dispose().catch(() => {}))
  panel.layout({ x: 200, y: 40, width: 800, height: 700 })
  panel.setVisible(true)

  // Each call gets a fresh `commandId`. A result without data yields the text "undefined" rather
  // than an error, so a refused call shows only in what the test compares afterwards.
  const agent = async (tool: string, args: object) =>
    String((await panel.host.execute(tool, { commandId: randomUUID(), ...args })).data?.tabId)
  /** What the user sees, from the top, with the height of each. */
  const screen = () => [
    ...(world.toolbar ? [`toolbar ${world.toolbar.height}`] : []),
    ...[webView, ...window.views]
      .filter(({ visible }) => visible)
      .map((view) => `${view === webView ? 'shop' : view.webContents.getURL()} ${view.bounds.height}`),
  ]
  // Ignores the outcome of the action and returns whichever tab is active afterwards.
  async function open(url: string) {
    await panel.act({ type: 'open', url })
    return panel.state().activeTabId
  }
  return { panel, window, world, agent, screen, open }
}
function closeItself(page?: FakePage | null) {
  page?.close()
  page?.emit('destroyed')
}
/**
 * Of the height of 700, the toolbar takes 52 and leaves 648 to the view below it. Folded, the shop
 * has all 700.
 */
const onTab = (url: string) => ['toolbar 52', `${url} 648`]
const FOLDED = ['shop 700']

test("the user's tabs share the web area with the shop", async () => {
  const { panel, screen, open } = start()
  expect(screen()).toEqual(FOLDED)
  panel.show()
  expect(screen()).toEqual(onTab('shop'))
  const { tabId } = await panel.newTab()
  // A new tab has no page view yet, so the toolbar fills the whole area, while the context already
  // names the tab.
  expect([screen(), panel.context()?.title]).toEqual([['toolbar 700'], '새 탭'])
  await panel.act({ type: 'navigate', tabId, url: A })
  const second = await open(B)
  expect(screen()).toEqual(onTab(B))

  // Folding gives up the context but not the tab: `toggle` brings B back.
  panel.selectTab('wrenfield')
  panel.selectTab('wrenfield')
  expect([screen(), panel.context()]).toEqual([FOLDED, null])
  panel.toggle()
  expect(screen()).toEqual(onTab(B))
  await panel.act({ type: 'close', tabId: second })
  expect(screen()).toEqual(onTab(A))
  // The refused address must not leave a tab behind, or closing the last known tab below would not
  // fold the panel.
  await panel.act({ type: 'open', url: 'file:///etc/passwd' })
  expect(panel.state().notice).toBe('HTTP(S) 주소를 입력해 주세요.')
  await panel.act({ type: 'close', tabId })
  expect(screen()).toEqual(FOLDED)

  // In this order: no object at all, a type that `act` doesn't accept, a tab that was closed
  // above, and a login, for which `start` passes no credentials.
  const refused = [null, { type: 'show' }, { type: 'select', tabId }, { type: 'cafe24-login' }]
  // `act` is handed to `map` unbound and gets the index as a second argument, so it may depend on
  // neither `this` nor the number of its arguments.
  expect((await Promise.all(refused.map(panel.act))).map(({ code }) => code)).toEqual([
    'invalid_arguments',
    'invalid_arguments',
    'tab_not_found',
    'unavailable',
  ])
})

test("the screen follows the agent until the user chooses, and never in a task that isn't shown", async () => {
  const { panel, window, agent, screen } = start()
  panel.begin()
  const tabId = await agent('browser_open', { url: A })
  expect(screen()).toEqual(onTab(A))
  // Hiding the panel is a choice of the user that lasts for the rest of the turn: B opens behind
  // the shop, and only the next `begin` lets the screen follow the agent again.
  await panel.act({ type: 'hide' })
  await agent('browser_open', { url: B })
  expect(screen()).toEqual(FOLDED)

  panel.begin()
  await agent('browser_act', { tabId, action: 'reload' })
  expect(screen()).toEqual(onTab(A))
  panel.setVisible(false)
  const hidden = await agent('browser_open', { url: B })
  // Nothing of a hidden task is visible, yet the new page's view already has the full width of
  // 800.
  expect([screen(), window.views.at(-1)?.bounds.width]).toEqual([[], 800])
  panel.setVisible(true)
  expect(screen()).toEqual(onTab(B))
  // Unlike the user's own closing, which moved on to the next tab in the test above, this folds
  // the panel although A was not closed.
  await agent('browser_close', { tabId: hidden })
  expect(screen()).toEqual(FOLDED)
})

/** Tabs that notice the user's clicks and keys. */
const watched: Partial<BrowserPanelOptions> = {
  createDriver(page, options) {
    // The fallback makes the test fail on a click or key if the panel has passed no callback, so a
    // missing connection can't go unnoticed.
    const person = watchPerson(page, () => false, options?.onPersonUse ?? (() => expect.unreachable()))
    // The watcher's members come last and replace those of the same name in the fake tab.
    return { ...createFakeTab(page as unknown as FakePage), ...person }
  },
}
const click = (page?: FakePage) => page?.emit('before-mouse-event', {}, { type: 'mouseDown' })
const write = (page?: FakePage) => page?.emit('before-input-event', {}, { type: 'keyDown', key: 'a' })
/**
 * A pop-up takes two steps: the opener's handler answers, and only an allowed answer is asked to
 * create the page. Null therefore means that the panel has refused it.
 */
function askWindow(opener: FakePage, url: string) {
  const answer = opener.openWindow({ url })
  return answer.action === 'allow' ? (answer.createWindow({}) as FakePage) : null
}

test('the agent leaves the page on screen in which the user writes', async () => {
  const { panel, window, agent, screen, open } = start(watched)
  const tabId = await agent('browser_open', { url: A })
  await open(B)
  panel.begin()
  // The last view is the newest, so the user writes in B. That outweighs the turn that has just
  // begun: neither the agent's use of A nor its new tab takes the screen.
  write(window.views.at(-1)?.webContents)
  await agent('browser_act', { tabId, action: 'reload' })
  await agent('browser_open', { url: A })
  expect(screen()).toEqual(onTab(B))
})

test("what the agent opens waits while the user clicks, and comes with one of the agent's next steps", async () => {
  const { panel, window, agent, screen } = start(watched)
  let now = 10_000
  // The clock stands still unless the test moves it, so a tool call directly after `noteUse` comes
  // zero milliseconds after the user's last use, however slow the test runs.
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  onTestFinished(() => void vi.restoreAllMocks())
  panel.begin()
  panel.noteUse(false)
  const tabId = await agent('browser_open', { url: A })
  // Not even the toolbar, which would move the shop's page.
  expect(screen()).toEqual(FOLDED)
  // Five seconds without use are enough. The page that was left behind then comes forward with the
  // next tool call, here a reload.
  now += 5_000
  await agent('browser_act', { tabId, action: 'reload' })
  expect(screen()).toEqual(onTab(A))

  // A click in the agent's own page counts as use as well, so B has to wait behind A.
  click(window.views[0]?.webContents)
  await agent('browser_open', { url: B })
  expect(screen()).toEqual(onTab(A))
  // Whoever has sent a message watches the agent, and another task may have been on screen meanwhile.
  const ends = [panel.endUse, () => [false, true].forEach(panel.setVisible)]
  // The clock is not moved here. Ending the use, or hiding the task and showing it again, must
  // each lift the wait at once. The index gives each round an address of its own.
  for (const [index, end] of ends.entries()) {
    panel.noteUse(false)
    end()
    const url = `https://${index}.test/`
    await agent('browser_open', { url })
    expect(screen()).toEqual(onTab(url))
  }
})

test("the title bar's button shows the agent's page that has stayed behind", async () => {
  const { panel, agent, screen } = start()
  panel.begin()
  panel.noteUse(false)
  await agent('browser_open', { url: A })
  expect(screen()).toEqual(FOLDED)
  // No time has passed and no further tool call has come: the user's own request needs neither.
  panel.toggle()
  expect(screen()).toEqual(onTab(A))
})

test("a pop-up comes to the front when the user has asked for it or has chosen its opener, and else as the agent's tabs do", async () => {
  const { panel, window, agent, screen, open } = start(watched)
  for (const url of [A, B]) await open(url)
  // The views stand in the order of opening, so the first page is A, which the agent will use, and
  // the second is B, in which the user writes.
  const [agents, hers] = window.views.map(({ webContents }) => webContents) as [FakePage, FakePage]
  write(hers)
  askWindow(agents, 'https://invoice.test/')
  expect(screen()).toEqual(onTab(B))
  askWindow(hers, 'https://preview.test/')
  expect(screen()).toEqual(onTab('https://preview.test/'))

  panel.begin()
  // Forgets the writing in B, so that the agent's reload may bring A to the front. The `noteUse`
  // below starts the wait anew, and the pop-up of A stays behind.
  panel.endUse()
  const tabId = panel.state().tabs[0]?.tabId
  await agent('browser_act', { tabId, action: 'reload' })
  panel.noteUse(false)
  askWindow(agents, 'https://invoice.test/')
  expect(screen()).toEqual(onTab(A))
  // The same opener under the same recent use, but now the user has chosen its tab, and that alone
  // lets the pop-up through.
  panel.selectTab(tabId)
  askWindow(agents, 'https://label.test/')
  expect(screen()).toEqual(onTab('https://label.test/'))
  panel.begin()
  panel.endUse()
  await agent('browser_act', { tabId, action: 'reload' })
  // The new turn has ended the earlier choice, so this click is what brings the pop-up forward.
  click(agents)
  askWindow(agents, 'https://slip.test/')
  expect(screen()).toEqual(onTab('https://slip.test/'))
})

test("the user's own click on a button that asks for a text says why nothing happens, also once the page is left", async () => {
  let isHers = false
  const { panel, window, open } = start({
    createDriver: (page) => ({ ...createFakeTab(page as unknown as FakePage), hasJustActed: () => isHers }),
  })
  await open(A)
  const noticeAfter = (hers: boolean) => {
    // Must be set before the event, because the panel may ask the driver while it handles the
    // canceled prompt.
    isHers = hers
    window.views.at(-1)?.webContents.emit('prompt-canceled', {}, '반려 사유는?')
    return panel.state().notice
  }
  const reason = '이 페이지의 입력 창은 앱에서 열 수 없어요. 다른 브라우저에서 하세요.'
  expect([noticeAfter(false), noticeAfter(true)]).toEqual(['', reason])
  window.views.at(-1)?.webContents.emit('did-navigate')
  expect(panel.state().notice).toBe(reason)
})

test('a tab that is closed while it loads leaves no notice', async () => {
  const { opened: closed, open: goOn } = createGate()
  const { panel } = start({
    createDriver: (page) =>
      createFakeTab(page as unknown as FakePage, async () => {
        // Holds the load open until the tab is gone, and only then fails. The outcome has to be a
        // canceled action, and this error's sentence must not appear as a notice.
        await closed
        throw browserError('tab_closed', '브라우저 연결을 확인해 주세요.')
      }),
  })
  const opening = panel.act({ type: 'open', url: A })
  // The opening can't be awaited, as it hangs at the gate. The tab must be listed first, because
  // closing it needs its id.
  await vi.waitFor(() => expect(panel.state().tabs).toHaveLength(1))
  await panel.act({ type: 'close', tabId: panel.state().activeTabId })
  goOn()
  expect(await opening).toEqual({ ok: false, code: 'execution_canceled' })
  expect(panel.state()).toMatchObject({ tabs: [], notice: '' })
})

test('a reference keeps its tab, and ends with the tab or the profile', async () => {
  const { panel, screen, open } = start({ initialScope: 'one' })
  const tabId = await open(A)
  // Of a request, only the tab id and the scope revision count. The made-up address is dropped,
  // and the prompt below names A.
  const captured = captureBrowserContext(panel, { ...panel.context(), url: 'https://made-up.test/' })
  await open(B)
  // Setting the scope that already applies changes nothing, so the captured reference stays valid.
  panel.setScope('one')
  const prefix = (isOwnPage: boolean) => browserContextPrefix(panel, captured, () => !isOwnPage)
  expect(prefix(true)).toContain(`\n${JSON.stringify({ tabId, url: A, title: `제목 ${A}` })}\n\n`)
  // Nothing that a stranger has written.
  expect(prefix(false)).toContain(`\n${JSON.stringify({ tabId, url: new URL(A).origin })}\n\n`)
  expect([captureBrowserContext(panel, null), captureBrowserContext(panel, undefined)?.url]).toEqual([null, B])
  // The tab exists, but the revision is not the current one, and both have to match.
  expect(() => captureBrowserContext(panel, { tabId, scopeRevision: '0' })).toThrow(LOST)

  // Deliberately not awaited: the scope changes before the new tab is done, which cancels it.
  const overtaken = panel.newTab()
  panel.setScope('two')
  expect([await overtaken, screen()]).toEqual([{ ok: false, code: 'execution_canceled' }, onTab('shop')])
  panel.setScope('one')
  expect(() => prefix(true)).toThrow(LOST)
  // Returning to the profile brings back its tab but not the old revision. The array is evaluated
  // from left to right: no context while the shop is in front, then the selection, then the screen
  // that results.
  expect([panel.context(), panel.selectTab(tabId), screen()]).toEqual([null, true, onTab(A)])
})

test('pop-ups become tabs that stay awake with their opener, and give the screen back to it', async () => {
  let isInChat = false
  const { panel, window, world, screen, open } = start({ isInChat: () => isInChat })
  await open(A)
  const sleeper = await open(B)
  const opener = window.views[0]!.webContents
  expect([askWindow(opener, 'javascript:1'), isPrevented(opener, 'will-navigate', { url: 'file:///' })]).toEqual([
    null,
    true,
  ])
  opener.focus()
  const popup = askWindow(opener, 'https://login.test/')
  popup?.emit('did-navigate')
  expect([screen(), popup?.isFocused()]).toEqual([onTab('https://login.test/'), true])

  // Ten minutes on the host's clock. The sweep puts B to sleep and spares the pop-up and its
  // opener. A sleeping tab stays listed but loses its view, which makes three tabs and two views.
  world.time += 600_000
  await panel.host.sweep()
  expect([panel.state().tabs.map(({ sleeping }) => sleeping ?? false), window.views.length]).toEqual([
    [false, true, false],
    2,
  ])
  // While the user is in the chat, the opener gets the screen back, but not the keyboard focus.
  isInChat = true
  closeItself(popup)
  expect([screen(), opener.isFocused()]).toEqual([onTab(A), false])
  panel.selectTab(sleeper)
  // Waking a tab takes a while after `selectTab` has returned, so the screen is polled.
  await vi.waitFor(() => expect(screen()).toEqual(onTab(B)))

  panel.setScope('another member')
  // A page of a profile that isn't shown may not open a pop-up.
  expect(askWindow(opener, B)).toBe(null)
  panel.setScope(null)
  // A and B are left, so ten of the twenty pop-ups fit under the limit of twelve tabs. The others
  // are refused with the notice.
  for (let count = 0; count < 20; count++) askWindow(opener, B)
  expect(panel.state()).toMatchObject({ tabs: { length: 12 }, notice: expect.stringContaining('탭이 너무 많아') })
})

test('a tab goes with a page that closes itself, also in a profile that is not shown', async () => {
  const { panel, window, screen, open } = start()
  for (const url of [B, A, B]) await open(url)
  const [first, , last] = window.views.map(({ webContents }) => webContents)
  closeItself(last)
  expect(screen()).toEqual(onTab(A))
  panel.setScope('another member')
  closeItself(first)
  panel.setScope(null)
  // The array must match in length too, so this also proves that the first B is gone, though it
  // closed while another profile was shown.
  expect(panel.state().tabs).toMatchObject([{ url: A }])
})

test('a Figma file gets one tab', async () => {
  const { panel, screen } = start()
  const target = { fileKey: 'abc', url: `${A}file/abc` }
  // Two calls at once share one pending opening. The third comes after it has settled, and finds
  // the tab by the file key in its address.
  await Promise.all([panel.showFigma(target), panel.showFigma(target)])
  await panel.showFigma(target)
  expect([panel.state().tabs.length, screen()]).toEqual([1, onTab(target.url)])
})

test('a worker that cannot be cleaned up becomes a notice', async () => {
  const fail = () => Promise.reject(browserError('worker_cleanup_failed', '실패'))
  const { panel } = start({}, { createRepl: () => ({ run: fail, cancel: fail, reset: fail, dispose: fail }) })
  // `cancel` turns the worker's failure into a notice and resolves. `restart` runs the same
  // `cancel`, but then passes the rejection of `reset` on to its caller.
  await panel.cancel()
  expect(panel.state().notice).toContain('워커 정리를 확인하지 못했어요')
  await expect(panel.restart()).rejects.toMatchObject({ code: 'worker_cleanup_failed' })
})

test('the tool server answers with outcomes, and locks the last session out', async () => {
  const { panel } = start({ fetchCafe24Credentials: () => Promise.reject(browserError('unauthorized', '없어요.')) })
  const { url, headers } = await panel.mcpServerEntry()
  const client = new Client({ name: 'test', version: '1' })
  const requestInit = { headers: headers.map(({ name, value }): [string, string] => [name, value]) }
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit }))
  onTestFinished(() => client.close())
  // The first content item is the outcome as JSON text; further items, such as an image, are left
  // as they came.
  async function call(name: string, args = {}) {
    const { content, isError } = await client.callTool({ name, arguments: args })
    const [first, ...rest] = content as { text: string }[]
    return { outcome: JSON.parse(first!.text), rest, isError }
  }

  // The login tool is among the eight, because this panel was given a function for the
  // credentials. The first call below is invalid for lack of a `commandId`.
  expect((await client.listTools()).tools).toHaveLength(8)
  expect(await call('browser_open', { url: A })).toMatchObject({
    isError: true,
    outcome: { code: 'invalid_arguments' },
  })
  expect(await call('browser_cafe24_login')).toMatchObject({ isError: true, outcome: { code: 'unauthorized' } })
  const { tabId } = (await call('browser_open', { url: A, commandId: 'c' })).outcome.data
  expect(await call('browser_screenshot', { tabId })).toEqual({
    outcome: { status: 'succeeded', data: { tabId, cssPerPixel: 1 } },
    rest: [{ type: 'image', data: 'iVBORw0KGgo=', mimeType: 'image/png' }],
  })
  const { data } = (await call('browser_snapshot', { tabId })).outcome
  expect([data.snapshotId, data.items]).toEqual(['s', undefined])

  // A restart changes the server's secret first, so the connected client still sends the old one
  // and gets a 401.
  await panel.restart()
  await expect(client.ping()).rejects.toMatchObject({ code: 401 })
})
