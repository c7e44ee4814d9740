/*
 * Drives a web app view on a fake shell by emitting the page events that its handlers listen for.
 * What they decide is read from the page's address, the addresses opened outside, the dialogs, the
 * records and the notices. Steps within a test build on each other, since login progress,
 * confirmations and retry delays live on in the view. The test of the automatic return connects
 * the offline page to a page of its own, so that it can say whether the server answers.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createFakeShell, FakePage, isPrevented } from '../../../test/support/fake-shell.js'
import { WRENFIELD_URL } from '../../shared/product-constants.js'
import { createPageBridge } from '../../shell/page-bridge.js'
import type { ShellWebContents, ShellWindow } from '../../shell/shell.js'
import type { Services } from '../services.js'
import { connectOfflinePage } from './offline-page.js'
import { createWebAppView } from './web-app-view.js'

const SHOP = 'http://shop.test'
const START = `https://login.test/authorize?client_id=a&redirect_uri=${encodeURIComponent(`${SHOP}/callback`)}`

let page: FakePage
let desktop: ReturnType<typeof createFakeShell>
let webApp: ReturnType<typeof createWebAppView>
let records: unknown[][]
let isAgentActing: boolean
let notices: string[]
beforeEach(() => {
  records = []
  desktop = createFakeShell({ userDataDir: '' })
  const app = {
    shell: desktop.shell,
    bridge: createPageBridge(desktop.shell.ipcMain),
    config: { wrenfieldUrl: SHOP },
    getTheme: () => ({ wrenfieldResolved: 'light' }),
    preloadFile: String,
    pageFile: (name: string) => `/${name}.html`,
    window: {} as ShellWindow,
    recordUrgent: (...record: unknown[]) => void records.push(record),
  } as unknown as Services
  isAgentActing = false
  notices = []
  webApp = createWebAppView(app, {
    taskId: 'a-1',
    openExternal: desktop.shell.shell.openExternal,
    isAgentActing: () => isAgentActing,
    onPersonUse() {},
    notice: (text) => void notices.push(text),
  })
  page = webApp.view.webContents as ShellWebContents & FakePage
  page.mainFrame.url = `${SHOP}/coupons`
})

test('the view stays on the web app and on the way through a login', () => {
  const steps = [
    { url: 'https://news.test/', stays: false, opened: ['https://news.test/'] },
    { url: `${SHOP}/reports`, stays: true },
    { url: 'mailto:help@shop.test', stays: false },
    { url: 'https://embed.test/', isMainFrame: false, stays: true },
    { url: START, stays: true },
    { url: 'https://login.test/password', stays: true },
    { url: `${SHOP}/callback`, stays: true },
    { url: 'https://login.test/password', stays: false, opened: ['https://login.test/password'] },
  ]
  // The steps share one login journey, so their order counts: login.test/password stays after
  // `START` but goes to the system browser once the callback has come.
  for (const { url, isMainFrame = true, stays, opened = [] } of steps) {
    desktop.opened.length = 0
    const prevented = isPrevented(page, 'will-redirect', { url, isMainFrame })
    expect({ url, stays: !prevented, opened: [...desktop.opened] }).toEqual({ url, stays, opened })
  }
  // The embedded page has gone with the one around it.
  page.emit('did-navigate', {}, SHOP, 200)
  expect(page.openWindow({ url: 'https://help.test/' })).toEqual({ action: 'deny' })
  page.openWindow({ url: 'file:///etc/passwd' })
  // The first entry is left over from the last step of the loop, which clears the list before a
  // step and not after it. The file address adds none.
  expect(desktop.opened).toEqual(['https://login.test/password', 'https://help.test/'])

  // The offline page leads back to the web app, wherever that is.
  page.mainFrame.url = 'file:///offline.html'
  // From a `file:` page the refused address isn't opened outside; the view loads the configured
  // shop instead. The count therefore stays at 2.
  expect(isPrevented(page, 'will-navigate', { url: WRENFIELD_URL, isMainFrame: true })).toBe(true)
  expect([page.getURL(), desktop.opened.length]).toEqual([SHOP, 2])
})

test.each([
  {
    code: -106,
    url: `${SHOP}/coupons?id=3`,
    shown: `file:///offline.html#${encodeURIComponent(`${SHOP}/coupons?id=3`)}`,
    recorded: `${SHOP}/coupons`,
  },
  {
    code: -106,
    url: 'https://login.test/',
    shown: `file:///offline.html#${encodeURIComponent(SHOP)}`,
    recorded: null,
  },
  { code: -3, url: SHOP, shown: `${SHOP}/coupons` },
  { code: -6, url: 'file:///offline.html', shown: `${SHOP}/coupons` },
  { code: -106, url: SHOP, isMainFrame: false, shown: `${SHOP}/coupons` },
])('a load of $url that fails with $code', ({ code, url, isMainFrame = true, shown, recorded }) => {
  page.emit('did-fail-load', {}, code, 'OFFLINE', url, isMainFrame)
  expect(page.getURL()).toBe(shown)
  // `recorded: null` expects a record whose address is withheld, as for login.test; a case without
  // `recorded` expects no record at all. The query `?id=3` is cut from the record but kept in the
  // offline page's fragment.
  const record = ['web.load-failed', { code, description: 'OFFLINE', url: recorded }]
  expect(records).toEqual(recorded === undefined ? [] : [record])
})

test('a first page that neither comes nor fails is written down', () => {
  vi.useFakeTimers()
  void webApp.load()
  vi.advanceTimersByTime(60_000)
  // The address is null because the offline page has replaced the silent one by now, and
  // `screenUrl` withholds a `file:` address.
  expect(records).toEqual([['web.load-timeout', { url: null, loading: true }]])
  vi.useRealTimers()
})

test('a page that has come stays, also when a new login loads it again before and after that', () => {
  vi.useFakeTimers()
  void webApp.load()
  void webApp.load()
  page.emit('did-navigate', {}, SHOP, 200)
  page.emit('did-finish-load')
  // Unsaved work prevents this one.
  void webApp.load()
  // The first `begin()` set the timer and `did-finish-load` cleared it, but the variable keeps its
  // handle. The third load therefore starts no other, which would expire here.
  vi.advanceTimersByTime(60_000)
  expect([page.getURL(), records]).toEqual([SHOP, []])
  vi.useRealTimers()
})

test('a prompt learns the path of the web app, and of no other page', () => {
  const report = (path: string) =>
    webApp.reportPath({ sender: webApp.page, senderFrame: page.mainFrame, role: 'webApp' }, { path })
  const pathAt = (url: string) => {
    page.mainFrame.url = url
    return webApp.getScreenPath()
  }
  expect(pathAt(`${SHOP}/coupons`)).toBeNull()
  report('/coupons')
  const pages = [`${SHOP}/reports?id=3`, 'https://login.test/authorize', 'file:///home/kim/offline.html']
  // The path comes from the current address, not from the report: `/coupons` was reported, yet
  // `/reports` is returned. The report merely unlocks it, and pages outside the web app yield `/`.
  expect(pages.map(pathAt)).toEqual(['/reports', '/', '/'])
  report('/<b>')
  // A refused report also discards the earlier one, so even a shop address gives null again.
  expect(pathAt(`${SHOP}/coupons`)).toBeNull()
})

test('the web app comes back by itself once its server answers, unless the user has gone on', async () => {
  vi.useFakeTimers()
  const page = new FakePage()
  let isBack = false
  const { begin, dispose } = connectOfflinePage(
    page as unknown as ShellWebContents,
    { wrenfieldUrl: SHOP, offlineFile: '/offline.html' },
    async () => isBack,
  )
  const shownAfter = async (seconds: number) => {
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    return page.getURL()
  }
  const fail = () => page.emit('did-fail-load', {}, -102, '', `${SHOP}/reports`, true)
  // A busy computer takes its time even for the offline page.
  vi.spyOn(page, 'loadFile').mockImplementationOnce(async (path) => {
    // Replaces one call. The inner `loadFile` reaches the fake's own method five seconds late, so
    // the retry has to cope with an offline page that isn't there yet.
    await new Promise((loaded) => setTimeout(loaded, 5_000))
    await page.loadFile(path)
  })
  fail()
  expect(await shownAfter(30)).toContain('/offline.html')
  isBack = true
  expect(await shownAfter(3)).toBe(`${SHOP}/reports`)

  // The address goes on failing although its server answers: the front page is next, and each try waits longer.
  for (const [seconds, url] of [
    [6, `${SHOP}/reports`],
    [12, `${SHOP}/reports`],
    [24, SHOP],
  ] as const) {
    fail()
    // Waits double from the 3 seconds above to 6, 12 and 24. One second before the end the offline
    // page still shows, with the next address in its fragment; the fourth try turns from
    // `/reports` to the front page.
    expect([await shownAfter(seconds - 1), await shownAfter(1)]).toEqual([
      `file:///offline.html#${encodeURIComponent(url)}`,
      url,
    ])
  }
  // An arrival resets both the delay and the choice of address, so the next failure is back to 3
  // seconds and `/reports`.
  page.emit('did-navigate', {}, SHOP)
  fail()
  expect(await shownAfter(3)).toBe(`${SHOP}/reports`)

  fail()
  page.mainFrame.url = `${SHOP}/coupons`
  expect(await shownAfter(30)).toBe(`${SHOP}/coupons`)
  // The shop's own error page stays. That of a server without the shop stays until the shop is back.
  const reload = vi.spyOn(page, 'loadURL')
  page.emit('did-navigate', {}, `${SHOP}/coupons`, 500)
  await shownAfter(30)
  isBack = false
  page.emit('did-navigate', {}, `${SHOP}/coupons`, 503)
  await shownAfter(30)
  expect(reload).not.toHaveBeenCalled()
  isBack = true
  await shownAfter(3)
  expect(reload.mock.calls).toEqual([[`${SHOP}/coupons`]])
  // The user was faster, and may be typing by now.
  page.emit('did-navigate', {}, `${SHOP}/coupons`, 503)
  page.emit('did-navigate', {}, `${SHOP}/coupons`, 200)
  await shownAfter(30)
  expect(reload).toHaveBeenCalledOnce()

  // A server that accepts the request and stays silent: the view must not remain empty.
  isBack = false
  page.mainFrame.url = ''
  begin()
  // Twenty seconds of silence bring up the offline page. The view has no address yet, so the
  // fragment holds the shop's front page.
  expect([await shownAfter(19), await shownAfter(1)]).toEqual(['', `file:///offline.html#${encodeURIComponent(SHOP)}`])

  fail()
  dispose()
  expect(await shownAfter(30)).toContain('/offline.html')
  vi.useRealTimers()
})

test('the user is asked before her reload, notice or link throws unsaved work away; the agent never leaves such a page', async () => {
  const { reloadWeb } = webApp
  // Preventing `will-prevent-unload` lets the page go despite its objection, so an event that
  // isn't prevented means that it stays.
  const staysOnUnload = () => !isPrevented(page, 'will-prevent-unload')
  expect([staysOnUnload(), desktop.questions.length]).toEqual([true, 0])

  for (const _press of ['first', 'second']) {
    reloadWeb()
    expect(staysOnUnload()).toBe(true)
  }
  await vi.waitUntil(() => desktop.questions.length > 0)
  expect(desktop.questions.map(({ message }) => message)).toEqual(['저장하지 않은 내용이 있어요'])
  desktop.questions[0]!.answer(0)
  // Two reloads come from the presses and one from the confirmed dialog, which both presses share.
  await vi.waitUntil(() => page.reloads === 3)
  expect(staysOnUnload()).toBe(false)
  const arrive = () => {
    page.emit('did-start-navigation', { isMainFrame: true, isSameDocument: false })
    page.emit('did-navigate', {}, page.getURL(), 200)
  }
  arrive()

  // This reload meets no objection. Once the page has arrived, a later unload must not count as
  // the user's, so no second question appears.
  reloadWeb()
  arrive()
  expect([staysOnUnload(), desktop.questions.length]).toEqual([true, 1])

  page.mainFrame.url = ''
  reloadWeb()
  expect(page.getURL()).toBe(SHOP)

  const loadURL = vi.spyOn(page, 'loadURL')
  webApp.openFromInbox(`${SHOP}/messages/3`)
  expect(staysOnUnload()).toBe(true)
  await vi.waitUntil(() => desktop.questions.length === 2)
  desktop.questions[1]!.answer(0)
  await vi.waitUntil(() => loadURL.mock.calls.length === 2)
  expect([staysOnUnload(), loadURL.mock.lastCall]).toEqual([false, [`${SHOP}/messages/3`]])
  arrive()
  await new Promise(setImmediate)

  page.emit('before-mouse-event', {}, { type: 'mouseDown' })
  // `isPersonLeaving` needs both a recent click and an idle agent. The same click leads to the
  // third question as soon as the agent is done.
  isAgentActing = true
  expect([staysOnUnload(), desktop.questions.length]).toEqual([true, 2])
  isAgentActing = false
  expect([staysOnUnload(), desktop.questions.length]).toEqual([true, 3])
  desktop.questions[2]!.answer(0)
  // It was no link that could be clicked again.
  await vi.waitUntil(() => notices.length === 1)
  expect(staysOnUnload()).toBe(false)
})

test('a page without a click opens one window in a while, and for a click twenty', () => {
  vi.useFakeTimers()
  const openMany = () => {
    for (let count = 0; count < 100; count++) page.openWindow({ url: 'https://help.test/' })
    return desktop.opened.length
  }
  // `openMany` returns the running total: 1 without a click, 20 more after one, and 1 more five
  // seconds later, which makes 22.
  expect([openMany(), openMany()]).toEqual([1, 1])
  page.emit('before-mouse-event', {}, { type: 'mouseDown' })
  expect(openMany()).toBe(21)
  vi.advanceTimersByTime(5_000)
  expect(openMany()).toBe(22)
  vi.useRealTimers()
})

test("a notice's page that redirects elsewhere opens no browser, until the newest one has loaded", async () => {
  const loads: (() => void)[] = []
  vi.spyOn(page, 'loadURL').mockImplementation(() => new Promise<void>((resolve) => loads.push(resolve)))
  const redirect = async () => {
    await new Promise(setImmediate)
    return [isPrevented(page, 'will-redirect', { url: 'https://news.test/', isMainFrame: true }), desktop.opened.length]
  }
  webApp.openFromInbox(`${SHOP}/a`)
  webApp.openFromInbox(`${SHOP}/b`)
  // The older notice finishes first. Its cleanup finds the newer one's object in `inboxNavigation`
  // and leaves it there, so the redirect is still stopped without opening a browser.
  loads[0]!()
  expect(await redirect()).toEqual([true, 0])
  loads[1]!()
  expect(await redirect()).toEqual([true, 1])
})
