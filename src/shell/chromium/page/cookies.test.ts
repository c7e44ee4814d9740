/*
 * Checks cookies from both ends: through whole shells with a server and pages, and, for polling,
 * through createCookies with a fake browser call. The shell tests cover what survives a restart,
 * which events a change emits and which addresses a cookie goes to. Restarts are made by opening
 * another shell on the same userDataPath after the earlier one has quit.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { openServer, openShell } from '../../../../test/support/open-shell.js'
import type { ShellCookie, ShellEvent } from '../../shell.js'
import { createCookies } from './cookies.js'

/**
 * Sorted, so that the expectations don't depend on the order in which the browser lists cookies.
 */
const names = (cookies: ShellCookie[]) => cookies.map(({ name }) => name).sort()

test('cookies with a date and page storage outlive the app, and two copies of it keep both their changes', async () => {
  const address = await openServer((request, response) => {
    // Only `login` has an age. `visit` ends with the session and must be missing after the
    // restart.
    const dated = request.url === '/sign-in' ? ['login=1; Max-Age=1000; HttpOnly', 'visit=1'] : []
    response.writeHead(200, { 'content-type': 'text/html', 'set-cookie': dated })
    response.end('<title>shop</title>')
  })
  const first = await openShell()
  // Both shells run on the same folder at once, so each has changes that the other one hasn't
  // seen.
  const second = await openShell(first.userDataPath)
  const pageOf = ({ shell }: typeof first) =>
    new shell.WebContentsView({ webPreferences: { partition: 'persist:shop' } }).webContents
  const page = pageOf(first)
  await page.loadURL(`${address}/sign-in`)
  // The deleted key checks that a removal is kept as well, and doesn't come back with the restored
  // storage.
  await page.executeJavaScript('localStorage.theme = "dark"; localStorage.gone = "1"; delete localStorage.gone')
  await second.shell.session
    .fromPartition('persist:shop')
    .cookies.set({ url: address, name: 'other', expirationDate: 4e9 })
  // They quit at the same time, so whichever writes last must not drop the cookie of the other.
  await Promise.all([first.quit(), second.quit()])

  const again = await openShell(first.userDataPath)
  const { cookies } = again.shell.session.fromPartition('persist:shop')
  expect(names(await cookies.get({ url: address }))).toEqual(['login', 'other'])
  const kept = 'JSON.stringify(localStorage)'
  const reopened = pageOf(again)
  await reopened.loadURL(address)
  expect(await reopened.executeJavaScript(kept)).toBe('{"theme":"dark"}')
  await again.quit()

  // Also when a page of another site leads there.
  const visitor = pageOf(await openShell(first.userDataPath))
  // The visitor starts on localhost, where the shop's storage doesn't belong, and it has to be
  // there once the page moves on to 127.0.0.1.
  await visitor.loadURL(address.replace('127.0.0.1', 'localhost'))
  const arrived = new Promise((resolve) => visitor.on('did-finish-load', () => resolve(null)))
  await visitor.executeJavaScript(`void (location.href = "${address}/next")`)
  await arrived
  expect(await visitor.executeJavaScript(kept)).toBe('{"theme":"dark"}')
}, 60_000)

test('each change of a cookie emits an event, whether a server, a page or the app made it', async () => {
  const address = await openServer((request, response) => {
    // Only the root sets the cookie, so no other request of the page can add events.
    response.writeHead(200, request.url === '/' ? { 'set-cookie': 'from=server' } : {}).end()
  })
  const { shell } = await openShell()
  const page = new shell.WebContentsView({ webPreferences: { partition: 'shop' } }).webContents
  const { cookies } = page.session
  const events: string[] = []
  let wanted = ''
  let arrived = () => {}
  cookies.on('changed', (_event: ShellEvent, { name, value }: ShellCookie, cause: string, removed: boolean) => {
    events.push(`${removed ? '-' : '+'}${name}=${value} ${cause}`)
    if (events.at(-1) === wanted) arrived()
  })
  // Must be called before the action, since it only sees events that come later. There is one
  // slot, so a second call would replace the first.
  const waitFor = (line: string) =>
    new Promise<void>((resolve) => {
      wanted = line
      arrived = resolve
    })

  const fromServer = waitFor('+from=server inserted')
  await page.loadURL(address)
  await fromServer
  const fromPage = waitFor('+from=page inserted')
  await page.executeJavaScript('document.cookie = "from=page"')
  await fromPage
  // Here no waiting is needed: `remove` and `set` resolve only after a refresh has compared the
  // cookies and emitted the events.
  await cookies.remove(address, 'from')
  for (let count = 0; count < 2; count++) await cookies.set({ url: address, name: 'same', value: '1' })
  // An overwrite comes as two events, the old value removed and then the new one inserted. Setting
  // the same cookie again changes nothing, yet is reported with a cause of its own.
  expect(events).toEqual([
    '+from=server inserted',
    '-from=server overwrite',
    '+from=page inserted',
    '-from=page explicit',
    '+same=1 inserted',
    '+same=1 inserted-no-change-overwrite',
  ])
}, 60_000)

test('cookies are set for the hosts that were meant, and go only there', async () => {
  const { shell } = await openShell()
  const { cookies } = shell.session.defaultSession
  await cookies.set({ url: 'https://www.shop.test/', name: 'host' })
  await cookies.set({ url: 'https://www.shop.test/', name: 'all', domain: 'shop.test', secure: true, path: '/' })
  await cookies.set({ url: 'https://www.shop.test/', name: 'deep', path: '/deep', sameSite: 'lax' })
  const at = async (url: string) => names(await cookies.get({ url }))
  // `sibling` gets only the cookie with a domain, and `unsafe` loses that one because it is
  // secure. `notshop.test` ends with "shop.test" but not with ".shop.test", so it gets nothing.
  expect({
    host: await at('https://www.shop.test/'),
    deep: await at('https://www.shop.test/deep/er'),
    sibling: await at('https://img.shop.test/deep'),
    unsafe: await at('http://www.shop.test/'),
    stranger: await at('https://notshop.test/'),
  }).toEqual({ host: ['all', 'host'], deep: ['all', 'deep', 'host'], sibling: ['all'], unsafe: ['host'], stranger: [] })
}, 60_000)

test('cookies are polled only while a page is open', async () => {
  // The clock is replaced before createCookies runs, so that its interval is a fake one too.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let reads = 0
  const call = async <Result>() => {
    reads++
    return { cookies: [] } as Result
  }
  const { watch } = createCookies(call, async () => 'context', null)
  async function readsLater() {
    const before = reads
    // With a poll each second, 3,500 ms hold the ticks at 1,000, 2,000 and 3,000, thus three
    // reads.
    await vi.advanceTimersByTimeAsync(3_500)
    return reads - before
  }
  // Two open pages share one timer: three reads, not six, and the first end must not stop it.
  const [endFirst, endSecond] = [watch(), watch()]
  endFirst()
  expect(await readsLater()).toBe(3)
  endSecond()
  expect(await readsLater()).toBe(0)
  // A page opened after the complete stop has to start the polling anew.
  watch()
  expect(await readsLater()).toBe(3)
})
