import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openServer, openShell, preloadFile, temporaryFolder } from '../../../../test/support/open-shell.js'
import type { ShellEvent, ShellWebContents } from '../../shell.js'

type Shell = Awaited<ReturnType<typeof openShell>>['shell']

const openPage = (shell: Shell, preload?: string) =>
  new shell.WebContentsView({ webPreferences: { preload } }).webContents
const nextEvent = (page: ShellWebContents, event: string) =>
  new Promise<unknown[]>((resolve) => page.on(event as 'did-fail-load', (...values: unknown[]) => resolve(values)))

/** Writes down the events of a page as one line each. */
function record(page: ShellWebContents) {
  const lines: string[] = []
  const note = (event: string, detail: (...values: never[]) => unknown = () => '') =>
    page.on(
      event as 'destroyed',
      ((...values: never[]) => void lines.push(`${event} ${detail(...values)}`.trim())) as never,
    )
  for (const event of ['did-start-navigation', 'will-frame-navigate', 'will-navigate', 'will-redirect']) {
    note(event, ({ url }: { url: string }) => new URL(url).pathname)
  }
  note('did-navigate', (_event: ShellEvent, url: string) => new URL(url).pathname)
  note('did-fail-load', (_event: ShellEvent, code: number) => code)
  for (const event of ['did-start-loading', 'dom-ready', 'did-finish-load', 'did-stop-loading']) note(event)
  return () => lines.splice(0)
}

async function openSite() {
  return openServer(({ url = '', socket }, response) => {
    if (url === '/broken') return void socket.destroy()
    if (url === '/untitled') return void response.writeHead(200, { 'content-type': 'text/plain' }).end('text')
    if (url === '/from') return void response.writeHead(302, { location: '/to' }).end()
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<title>${url}</title><a href="/next">next</a>`)
  })
}

test('loads, redirects, failures and clicks emit events in order, and a listener can prevent what a page or a server starts', async () => {
  const site = await openSite()
  const { shell } = await openShell()
  const page = openPage(shell)
  const lines = record(page)
  const loadWhole = (path: string) => Promise.all([nextEvent(page, 'did-stop-loading'), page.loadURL(site + path)])
  await loadWhole('/from')
  expect(lines()).toEqual([
    'did-start-loading',
    'did-start-navigation /from',
    'will-redirect /to',
    'did-navigate /to',
    'dom-ready',
    'did-finish-load',
    'did-stop-loading',
  ])
  expect([page.getURL(), page.getTitle()]).toEqual([`${site}/to`, '/to'])
  await loadWhole('/untitled')
  expect(page.getTitle()).toBe(`${new URL(site).host}/untitled`)

  await expect(page.loadURL(`${site}/broken`)).rejects.toMatchObject({ code: 'ERR_EMPTY_RESPONSE', errno: -324 })
  await expect(page.loadURL('http://no-such-host.invalid/')).rejects.toMatchObject({ errno: -105 })
  if (page.isLoading()) await nextEvent(page, 'did-stop-loading')
  await loadWhole('/start')
  lines()
  const stop = (event: ShellEvent) => event.preventDefault()
  page.on('will-frame-navigate', stop)
  const stopped = nextEvent(page, 'did-stop-loading')
  await page.executeJavaScript('document.querySelector("a").click()')
  await stopped
  page.removeListener('will-frame-navigate', stop)
  expect(page.getURL()).toBe(`${site}/start`)
  expect(lines()).toContain('will-frame-navigate /next')

  page.on('will-redirect', stop)
  await expect(page.loadURL(`${site}/from`)).rejects.toMatchObject({ errno: -3 })
  expect(page.getURL()).toBe(`${site}/start`)
}, 60_000)

test('an unload question is answered by the app', async () => {
  const site = await openSite()
  const { shell } = await openShell()
  const page = openPage(shell)
  await page.loadURL(`${site}/form`)
  await page.executeJavaScript('void addEventListener("beforeunload", (event) => event.preventDefault())')
  await page.executeJavaScript('1', true)
  const asked = nextEvent(page, 'will-prevent-unload')
  page.reload()
  await asked
  expect(await page.executeJavaScript('document.title')).toBe('/form')
  page.on('will-prevent-unload', (event) => event.preventDefault())
  const left = nextEvent(page, 'did-navigate')
  page.reload()
  await left
}, 60_000)

test('the preload script exchanges messages with the main process before the page runs, and out of its reach', async () => {
  const folder = temporaryFolder()
  writeFileSync(
    join(folder, 'page.html'),
    '<script>var first = api.theme(); var seen = Object.getOwnPropertyNames(window)</script>',
  )
  const { shell } = await openShell()
  let theme = 'light'
  shell.ipcMain.on('appearance.get', (event) => {
    event.returnValue = theme
  })
  shell.ipcMain.on('ask', ({ sender, senderFrame }, id, value) =>
    sender.send('answer', id, { value, none: undefined, isMainFrame: senderFrame === sender.mainFrame }),
  )
  const page = openPage(
    shell,
    preloadFile(`
      const { contextBridge, ipcRenderer } = require('electron')
      const open = new Map()
      let last = 0
      ipcRenderer.on('answer', (_event, id, value) => open.get(id)(value))
      contextBridge.exposeInMainWorld('api', {
        theme: () => ipcRenderer.sendSync('appearance.get'),
        ask: (value) => new Promise((resolve) => { open.set(++last, resolve); ipcRenderer.send('ask', last, value) }),
      })`),
  )
  await page.loadFile(join(folder, 'page.html'), { hash: 'part' })
  expect(page.getURL()).toMatch(/page\.html#part$/)
  expect(await page.executeJavaScript('first')).toBe('light')
  const answer = await page.executeJavaScript(`(async () => {
    const { value, ...rest } = await api.ask({ samples: new Float32Array([0.5]), at: new Date(7) })
    return [value.samples.constructor.name, value.samples[0], value.at.getTime(), 'none' in rest, rest.isMainFrame]
  })()`)
  expect(answer).toEqual(['Float32Array', 0.5, 7, true, true])

  // Ten thousand at once keep their order.
  const order = `(async () => {
    const answers = await Promise.all(Array.from({ length: 10_000 }, (_, index) => api.ask(index)))
    return answers.every(({ value }, index) => value === index)
  })()`
  expect(await page.executeJavaScript(order)).toBe(true)

  theme = 'dark'
  page.send('news')
  expect(await page.executeJavaScript('api.theme()')).toBe('dark')
  const names = (await page.executeJavaScript('seen')) as string[]
  expect(names.filter((name) => /wrenfield|deliver|relay|electron/i.test(name))).toEqual([])
  await expect(page.executeJavaScript('"use strict"; api.theme = 1')).rejects.toThrow(/read only/)
}, 60_000)

test('a window that a page opens is refused before it loads anything, or becomes a view that has its opener', async () => {
  const asked: string[] = []
  const site = await openServer(({ url = '' }, response) => {
    asked.push(url)
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<title>${url}</title><a href="/next">next</a>`)
  })
  const { shell } = await openShell()
  const page = openPage(shell)
  await page.loadURL(site)
  const refused = new Promise((resolve) =>
    page.setWindowOpenHandler(({ url }) => {
      resolve(url)
      return { action: 'deny' }
    }),
  )
  await page.executeJavaScript('void open("/outside")')
  expect(await refused).toBe(`${site}/outside`)

  const adopted = new Promise<ShellWebContents>((resolve) =>
    page.setWindowOpenHandler(() => ({
      action: 'allow',
      outlivesOpener: true,
      createWindow({ webContents }) {
        const view = new shell.WebContentsView({ webContents })
        resolve(view.webContents)
        return view.webContents
      },
    })),
  )
  await page.executeJavaScript('void open("/login")')
  const popup = await adopted
  await nextEvent(popup, 'did-finish-load')
  await expect.poll(popup.getTitle).toBe('/login')
  const links: string[] = []
  popup.setWindowOpenHandler(({ url }) => {
    links.push(url)
    return { action: 'deny' }
  })
  const ctrlClick = 'new MouseEvent("click", { bubbles: true, cancelable: true, ctrlKey: true })'
  await popup.executeJavaScript(`document.title = "later"; document.links[0].dispatchEvent(${ctrlClick})`)
  await expect.poll(popup.getTitle).toBe('later')
  expect(links).toEqual([`${site}/next`])
  await popup.executeJavaScript('opener.document.title = "signed in"; document.cookie = "login=1"')
  expect(await page.executeJavaScript('document.title + document.cookie')).toBe('signed inlogin=1')
  const closed = nextEvent(popup, 'destroyed')
  await popup.executeJavaScript('close()').catch(() => {})
  await closed
  expect(asked).not.toContain('/outside')
  expect(() => popup.getURL()).toThrow('Object has been destroyed')

  // An empty window that its opener sends on later, and that stays when the opener goes.
  const late = await new Promise<ShellWebContents>((resolve) => {
    page.setWindowOpenHandler(() => ({
      action: 'allow',
      outlivesOpener: true,
      createWindow({ webContents }) {
        const { webContents: opened } = new shell.WebContentsView({ webContents })
        opened.on('did-finish-load', () => opened.getURL().endsWith('/late') && resolve(opened))
        return opened
      },
    }))
    void page.executeJavaScript('{ const late = open(""); setTimeout(() => { late.location = "/late" }, 300) }')
  })
  expect(await late.executeJavaScript('opener.document.title')).toBe('signed in')
  page.close()
  expect(await late.executeJavaScript('document.title')).toBe('/late')
}, 60_000)

test('a restored history loads only its active entry, with its form values, and goes back and forward', async () => {
  const asked: string[] = []
  const site = await openServer(({ url = '' }, response) => {
    if (url !== '/favicon.ico') asked.push(url)
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<title>${url}</title><input name="memo">`)
  })
  const { shell } = await openShell()
  const first = openPage(shell)
  const mayGoBack: boolean[] = []
  first.on('did-navigate', () => mayGoBack.push(first.navigationHistory.canGoBack()))
  for (const path of ['/a', '/b#part', '/c']) await first.loadURL(site + path)
  expect(mayGoBack).toEqual([false, true, true])
  await expect.poll(() => first.navigationHistory.getActiveIndex()).toBe(2)
  await Promise.all([nextEvent(first, 'did-finish-load'), first.navigationHistory.goBack()])
  await first.executeJavaScript(`document.querySelector('input').focus()
    document.execCommand('insertText', false, '메모')
    document.activeElement.blur()`)
  const saved = { entries: first.navigationHistory.getAllEntries(), index: first.navigationHistory.getActiveIndex() }
  await expect(first.navigationHistory.restore(saved)).rejects.toThrow('previously loaded')

  asked.length = 0
  const view = new shell.WebContentsView()
  view.setVisible(false)
  const page = view.webContents
  const lines = record(page)
  await page.navigationHistory.restore(saved)
  expect([asked, page.getURL()]).toEqual([['/b'], `${site}/b#part`])
  expect(lines().filter((line) => line.startsWith('did-navigate'))).toEqual(['did-navigate /b'])
  expect(page.navigationHistory.getAllEntries().map(({ title }) => title)).toEqual(['/a', '/b', '/c'])
  expect(await page.executeJavaScript('document.querySelector("input").value')).toBe('메모')
  await Promise.all([nextEvent(page, 'did-finish-load'), page.navigationHistory.goForward()])
  expect(await page.executeJavaScript('[document.title, document.querySelectorAll("input").length]')).toEqual(['/c', 1])
}, 60_000)

test('a navigation takes the keyboard unless its view opts out, and zoom is shared by host', async () => {
  const site = await openSite()
  const { shell } = await openShell()
  new shell.BaseWindow()
  const plain = openPage(shell)
  const calm = new shell.WebContentsView({ webPreferences: { focusOnNavigation: false } }).webContents
  await plain.loadURL(site)
  await calm.loadURL(`${site}/other`)
  expect([plain.isFocused(), calm.isFocused()]).toEqual([true, false])
  plain.setZoomLevel(1)
  expect(calm.getZoomLevel()).toBeCloseTo(1)
  await calm.loadURL(site.replace('127.0.0.1', 'localhost'))
  expect(calm.getZoomLevel()).toBe(0)
}, 60_000)

test('long scripts that run side by side each return their own value, also on a page that allows no scripts', async () => {
  const { shell } = await openShell()
  const page = openPage(shell)
  await page.loadURL(`data:text/html,<meta http-equiv="Content-Security-Policy" content="default-src 'none'">`)
  const run = (letter: string) => page.executeJavaScript(`Promise.resolve('${letter.repeat(1_000_000)}'.at(-1))`)
  expect(await Promise.all(['a', 'b', 'c'].map(run))).toEqual(['a', 'b', 'c'])
})
