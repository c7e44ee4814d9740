/*
 * Checks who holds the keyboard once the toolbar's page has loaded. It asks for the address field
 * twice, with a click into the chat after the first request, and compares the focus and the
 * messages that the page has received.
 */
import { expect, test } from 'vitest'
import { createFakeShell, FakePage, type FakeView } from '../../../test/support/fake-shell.js'
import { createPageBridge } from '../../shell/page-bridge.js'
import type { ShellView } from '../../shell/shell.js'
import type { Services } from '../services.js'
import { createToolbarView } from './toolbar-view.js'

test('the address field leaves the keyboard to whoever has clicked into the chat while the toolbar loads', async () => {
  const { shell } = createFakeShell({ userDataDir: '' })
  const services = {
    shell,
    bridge: createPageBridge(shell.ipcMain),
    getTheme: () => ({ controlsResolved: 'light' }),
    preloadFile: String,
    pageFile: String,
  } as unknown as Services
  const views: ShellView[] = []
  const chat = new FakePage()
  const toolbar = createToolbarView(
    services,
    (view) => void views.push(view),
    chat.isFocused,
    () => {},
  )
  toolbar.place({ x: 0, y: 0, width: 800, height: 52 })
  const { webContents: page } = views[0] as unknown as FakeView
  const requests = () => page.received('browser.onFocusAddress').length

  toolbar.focusAddress()
  // `focusAddress` has noted that the chat had no focus. Taking it before the load resolves makes
  // the pending callback give up, so no message goes out.
  chat.focus()
  await new Promise(setImmediate)
  expect([chat.isFocused(), requests()]).toEqual([true, 0])
  // A shortcut in the chat asks for it.
  toolbar.focusAddress()
  await new Promise(setImmediate)
  expect([page.isFocused(), requests()]).toEqual([true, 1])
})
