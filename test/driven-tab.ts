import { readFileSync } from 'node:fs'
import { createBrowserDriver } from '../src/browser/runtime/driver/create-browser-driver.js'
import type { ActArguments, SnapshotOptions } from '../src/browser/runtime/tab-driver.js'
import { openServer, openShell } from './open-shell.js'

const TYPES: Record<string, string> = { js: 'text/javascript', css: 'text/css' }

/**
 * A tab with its driver on real Chromium, and a site of the given pages. In a page, OTHER stands for the same server
 * under another host name, and installed packages are served below /node_modules.
 */
export async function openDrivenTab(pages: Record<string, string>, { shown = true } = {}) {
  const site = await openServer(({ url = '' }, response) => {
    const { pathname } = new URL(url, site)
    const type = TYPES[pathname.split('.').at(-1) ?? '']
    response.setHeader('content-type', `${type ?? 'text/html'}; charset=utf-8`)
    if (type) response.end(readFileSync(new URL(`..${pathname}`, import.meta.url)))
    else response.end(`<!doctype html>${(pages[pathname] ?? '').replaceAll('OTHER', other)}`)
  })
  const other: string = site.replace('127.0.0.1', 'localhost')
  const { shell } = await openShell(undefined, { answersDialogs: false })
  const view = new shell.WebContentsView()
  view.setBounds({ x: 0, y: 0, width: 1000, height: 800 })
  view.setVisible(shown)
  view.webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
  const options = { domInputFallback: true, fileChooserFallback: true, actionWaitMs: 400 }
  const driver = createBrowserDriver(view.webContents, options)
  const context = { signal: new AbortController().signal, check() {}, changed() {} }
  const act = (args: ActArguments) => driver.act(args, context)
  const snapshot = (scope?: SnapshotOptions) => driver.snapshot(context, scope)

  /** Takes a snapshot and returns the ref of its first item with this name. */
  async function ref(name: string | RegExp, role?: string) {
    const { items, text } = await snapshot()
    const isNamed = (given: string) => (typeof name === 'string' ? given === name : name.test(given))
    const found = items.find((item) => isNamed(item.name) && (role ?? item.role) === item.role)?.ref
    if (!found) throw new Error(`no ${role ?? 'item'} ${name} in:\n${text}`)
    return found
  }

  return {
    site,
    other,
    driver,
    act,
    snapshot,
    ref,
    open: (path: string) => driver.navigate(site + path, context),
    screenshot: async () => Buffer.from(await driver.screenshot(context), 'base64'),
    click: async (name: string | RegExp, role?: string) => act({ action: 'click', ref: await ref(name, role) }),
    fill: async (name: string, text: string, role = 'textbox') =>
      act({ action: 'fill', ref: await ref(name, role), text }),
    read: async (code: string, frame?: string) => (await act({ action: 'evaluate', code, frame })).value,
    until: (code: string) => act({ action: 'waitFor', code, timeoutMs: 20_000, intervalMs: 20 }),
  }
}
