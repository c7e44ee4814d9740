import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { launchBrowser } from '../../test/support/launch-browser.js'
import type { DesktopMarker } from '../shared/bridge/web-app.js'
import { PRODUCT_DOMAIN, WRENFIELD_URL } from '../shared/product-constants.js'

vi.setConfig({ testTimeout: 30_000, hookTimeout: 60_000 })

/** Defined by the test, and reported by the page's own script. */
declare const wrenfieldDesktop: DesktopMarker
declare const sent: unknown[][]
declare const events: string[]
declare const receive: (...values: unknown[]) => void
declare const document: { documentElement: { className: string } }
declare const localStorage: Record<string, string>
declare const history: { pushState(state: null, title: string, url: string): void }

// A web app that has drawn its old theme before it listens for another.
const WEB_APP = `<!doctype html><html class="light"><script>
  events = []
  addEventListener('storage', ({ key, oldValue, newValue }) => {
    events.push(key + ': ' + oldValue + ' > ' + newValue)
    document.documentElement.className = newValue
  })
</script>`

let browser: Browser
let script: string
beforeAll(async () => {
  const entry = fileURLToPath(new URL('web-app-preload.ts', import.meta.url))
  const [launched, bundle] = await Promise.all([
    launchBrowser(),
    build({ entryPoints: [entry], bundle: true, write: false, format: 'cjs', external: ['electron'] }),
  ])
  browser = launched
  script = `{
    window.sent = []
    const require = () => ({
      ipcRenderer: {
        send: (channel, ...values) => sent.push(values),
        sendSync: () => ({ wrenfieldResolved: 'dark' }),
        on: (channel, listener) => { window.receive = (...values) => listener({}, ...values) },
      },
      contextBridge: { executeInMainWorld: ({ func }) => func(), exposeInMainWorld: (name, value) => { window[name] = value } },
    })
    ${bundle.outputFiles[0]?.text}
  }`
})
afterAll(() => browser?.close())

async function open(url: string) {
  const page = await browser.newPage()
  await page.clock.install()
  await page.route('**', (route) => route.fulfill({ contentType: 'text/html', body: WEB_APP }))
  await page.addInitScript(script)
  await page.goto(url)
  return page
}

test('the web app follows the theme that the user chose for it', async () => {
  const page = await open(`https://app.${PRODUCT_DOMAIN}/orders`)
  const look = () => page.evaluate(() => [localStorage.theme, document.documentElement.className, ...events.splice(0)])
  const change = (theme: object) => page.evaluate((next) => receive('appearance.onChanged', next), theme)
  expect(await look()).toEqual(['dark', 'dark', 'theme: dark > dark'])
  await change({ controlsResolved: 'dark', wrenfieldResolved: 'light' })
  expect(await look()).toEqual(['light', 'light', 'theme: dark > light'])
  await change({ controlsResolved: 'light', wrenfieldResolved: 'light' })
  expect(await look()).toEqual(['light', 'light'])
  await page.evaluate(() => {
    document.documentElement.className = 'dark'
  })
  expect(await look()).toEqual(['light', 'light', 'theme: light > light'])
})

test('the page reports its path when that changed, and nothing more of its address', async () => {
  const page = await open(`${WRENFIELD_URL}/orders?customer=1#x`)
  const reports = () => page.evaluate(() => sent.splice(0))
  await page.clock.runFor(15_000)
  expect(await reports()).toEqual([['wrenfieldDesktop.reportPath', [{ path: '/orders' }]]])
  await page.evaluate(() => history.pushState(null, '', '/coupons?new'))
  await page.clock.runFor(1500)
  expect(await reports()).toEqual([['wrenfieldDesktop.reportPath', [{ path: '/coupons' }]]])
  await page.evaluate(() => void wrenfieldDesktop.video.compose(7 as never, 'x' as never))
  expect(await reports()).toEqual([['wrenfieldDesktop.compose', ['7', []], expect.any(Number)]])
})

test("on a login provider's page the marker is there and does nothing", async () => {
  const lines: string[] = []
  const page = await open('about:blank')
  page.on('console', (line) => lines.push(line.text()))
  await page.goto('https://login.example/back?code=secret')
  const seen = await page.evaluate(async () => {
    const snapshots: unknown[] = []
    wrenfieldDesktop.openAde()
    wrenfieldDesktop.video.onProgress((snapshot) => snapshots.push(snapshot))
    receive('wrenfieldDesktop.onProgress', {})
    receive('appearance.onChanged', { wrenfieldResolved: 'dark' })
    const error = await wrenfieldDesktop.video.listJobs().catch(({ message }) => message)
    return { bridge: wrenfieldDesktop.bridge, error, sent, snapshots, theme: localStorage.theme, events }
  })
  expect(seen).toEqual({ bridge: 3, error: '렌필드 화면에서만 쓸 수 있어요.', sent: [], snapshots: [], events: [] })
  expect(lines).toEqual(['[webPreload] https://login.example/back'])
})
