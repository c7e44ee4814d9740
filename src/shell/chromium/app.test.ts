/*
 * Opens the shell with a running browser and checks how an app ends and what it lets go of. The
 * first two tests record the events of a window and of the app in one list, so the order between
 * the two is checked as well as the exit code. The last one watches through a weak reference
 * whether a closed page's view can be collected.
 */
import { readdirSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test, vi } from 'vitest'
import { openShell } from '../../../test/support/open-shell.js'

type Opened = Awaited<ReturnType<typeof openShell>>

/** Opens a window and writes down how the app ends. */
function openWindow({ shell }: Opened) {
  const order: string[] = []
  const window = new shell.BaseWindow()
  window.on('close', () => order.push('close'))
  window.on('closed', () => order.push('closed'))
  shell.app.on('before-quit', () => order.push('before-quit'))
  shell.app.on('window-all-closed', () => {
    order.push('window-all-closed')
    shell.app.quit()
  })
  return { window, order }
}

test('the app ends in the order that fits who asks for it', async () => {
  const byWindow = await openShell()
  const first = openWindow(byWindow)
  // A child window fits into its parent, and keeps the app alive when that closes.
  const child = new byWindow.shell.BaseWindow({ parent: first.window, width: 760, height: 640 })
  byWindow.person.resize({ width: 980, height: 600 })
  expect(child.getContentBounds()).toMatchObject({ width: 760, height: 538 })
  byWindow.person.close(first.window.id)
  // The parent is gone but the child still counts as an open window, so 'window-all-closed' has to
  // wait for the child's own close.
  expect([first.order, child.isDestroyed()]).toEqual([['close', 'closed'], false])
  child.close()
  expect(await byWindow.exited).toBe(0)
  expect(first.order).toEqual(['close', 'closed', 'window-all-closed', 'before-quit'])

  const byMenu = await openShell()
  const second = openWindow(byMenu)
  const stay = (event: { preventDefault(): void }) => event.preventDefault()
  second.window.on('close', stay)
  byMenu.shell.app.quit()
  expect(second.window.isDestroyed()).toBe(false)
  second.window.removeListener('close', stay)
  byMenu.shell.app.quit()
  expect(await byMenu.exited).toBe(0)
  // The refused close stops the first quit, and the second begins again with 'before-quit'.
  // 'window-all-closed' is missing because the app doesn't announce it during a quit.
  expect(second.order).toEqual(['before-quit', 'close', 'before-quit', 'close', 'closed'])
  expect(readdirSync(byMenu.userDataPath).filter((name) => name.startsWith('browser-'))).toEqual([])
}, 60_000)

test('a killed browser ends the app with one sentence and its windows closed', async () => {
  const opened = await openShell()
  const { order } = openWindow(opened)
  const gone: unknown[] = []
  opened.shell.app.on('child-process-gone', (_event, details) => gone.push(details))
  const { webContents } = new opened.shell.WebContentsView()
  await webContents.loadURL('data:text/html,page')
  const profile = readdirSync(opened.userDataPath).find((name) => name.startsWith('browser-')) ?? ''
  // "host-number"
  const lock = readlinkSync(join(opened.userDataPath, profile, 'SingletonLock'))
  // The host name may contain hyphens itself, so the process number is what follows the last one.
  process.kill(Number(lock.slice(lock.lastIndexOf('-') + 1)), 'SIGKILL')
  expect(await opened.exited).toBe(1)
  // There is no 'close', since a dead page can't be asked. The listener for 'window-all-closed'
  // calls `quit`, which exits with 1 and not 0 because the failure was noted before the windows
  // were destroyed.
  expect(order).toEqual(['closed', 'window-all-closed', 'before-quit'])
  expect(opened.logged).toEqual(['화면을 그리는 Chromium이 갑자기 끝나서 앱을 닫아요.'])
  expect(gone).toMatchObject([{ reason: 'killed' }])
  expect(webContents.isDestroyed()).toBe(true)
}, 60_000)

test('a view is let go with its page, also when that leads back to it', async () => {
  const { shell } = await openShell(undefined, { keepsViews: false })
  async function openAndClose() {
    const view = new shell.WebContentsView()
    const { webContents } = view
    // The handler refers to the view, so the page leads back to it. Such a circle can be collected
    // only if nothing outside holds on to it.
    webContents.setWindowOpenHandler(() => {
      view.setVisible(true)
      return { action: 'deny' }
    })
    await webContents.loadURL('data:text/html,page')
    // Listens before closing, so the event can't be missed.
    const closed = new Promise((resolve) => webContents.on('destroyed', () => resolve(null)))
    webContents.close()
    await closed
    return new WeakRef(view)
  }
  const view = await openAndClose()
  setFlagsFromString('--expose-gc')
  // The flag adds `gc` only to contexts created after it was set, hence a new one.
  const collectGarbage: () => void = runInNewContext('gc')
  await vi.waitFor(() => {
    collectGarbage()
    // Compares to a boolean first, so that a failed expectation doesn't hold the view itself and
    // keep it alive for the next try.
    expect(view.deref() === undefined).toBe(true)
  }, 10_000)
}, 60_000)
