import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFakeShell, FakePage, type FakeView, type FakeWindow } from '../../test/support/fake-shell.js'
import { createScriptedAgent } from '../../test/support/scripted-agent.js'
import type { AppState } from '../shared/app-state.js'
import type { TaskView } from '../shared/tasks.js'
import { loadConfig } from './config.js'
import { startApp } from './start-app.js'

const options = {
  config: loadConfig('/', { WRENFIELD_URL: 'http://shop.test' }),
  builtFolder: '/built',
  isSignalled: () => true,
}
const agents = createScriptedAgent()

let userDataDir: string
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'start-app-'))
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(userDataDir, { recursive: true, maxRetries: 3 })
})

const start = async () => {
  const desktop = createFakeShell({ userDataDir })
  await startApp(desktop.shell, options, agents)
  return { ...desktop, window: desktop.windows[0]!, ...viewsOf(desktop.windows[0]!) }
}
const pageOf = (view: FakeView) => view.webContents.getURL().replace(/^file:.*renderer\/([^/]+)\/.*/, '$1')
function viewsOf(window: FakeWindow) {
  const find = (name: string) => window.views.findLast((view) => pageOf(view) === name)!
  return { titleBar: find('titlebar'), rail: find('tasks'), chat: find('chat'), shop: find('http://shop.test') }
}
const left = ({ bounds, visible }: FakeView) => (visible ? bounds.x : null)

test('the window is laid out, and pages reach the task that they belong to', async () => {
  const { ask, notify, window, titleBar, rail, chat, shop } = await start()
  expect([titleBar, rail, shop, chat].map(left)).toEqual([0, 0, 256, 1040])
  const conversation = async (page: FakePage) => ((await ask(page, 'agent.getState')) as AppState).conversationId
  const first = await conversation(chat.webContents)

  await ask(rail.webContents, 'agent.newTask', null)
  const second = viewsOf(window)
  second.chat.webContents.emit('did-finish-load')
  const shown = await conversation(second.chat.webContents)
  expect([chat, shop, second.chat, second.shop].map(left)).toEqual([null, null, 1040, 256])
  expect(await conversation(titleBar.webContents)).toBe(shown)
  expect(await conversation(chat.webContents)).toBe(first)
  expect(second.shop.webContents.partition).not.toBe(shop.webContents.partition)

  notify(titleBar.webContents, 'agent.toggleDrawer')
  expect([second.chat, second.shop].map(left)).toEqual([null, 256])
  expect(second.chat.webContents.received('agent.onDrawer').at(-1)).toEqual({ open: false })
  await ask(rail.webContents, 'agent.openTask', first)
  expect([chat, second.chat].map(left)).toEqual([1040, null])
  const active = () => (titleBar.webContents.received('agent.onTaskState').at(-1) as TaskView).activeId
  expect(active()).toBe(first)
  // The last of several quick clicks wins, also while the task still opens.
  await Promise.all([shown, first, shown].map((id) => ask(rail.webContents, 'agent.openTask', id)))
  expect(active()).toBe(shown)
  expect([chat, second.chat].map(left)).toEqual([null, 1040])
})

test('the usage card loads with its first use, and stays away when the pointer has gone meanwhile', async () => {
  const { notify, window, rail } = await start()
  const card = window.views.find(({ webContents }) => webContents.getURL() === '')!
  const show = () =>
    notify(rail.webContents, 'agent.showUsagePopover', { anchor: { x: 0, y: 0, width: 9, height: 9 }, item: {} })
  const shown = async () => {
    await new Promise(setImmediate)
    return [pageOf(card), card.webContents.received('usagePopover.onShow').length]
  }
  show()
  notify(rail.webContents, 'agent.hideUsagePopover')
  expect(await shown()).toEqual(['usage-popover', 0])
  show()
  expect(await shown()).toEqual(['usage-popover', 1])
})

test('F6 goes through all areas of the window, with a work tab and its toolbar', async () => {
  const { ask, press, titleBar, window } = await start()
  await ask(titleBar.webContents, 'agent.browserAction', { type: 'new-tab' })
  const tab = window.views.find(({ webContents }) => webContents.getURL() === 'about:blank')!.webContents
  tab.mainFrame.url = 'https://site.test/'
  titleBar.webContents.focus()
  const seen = ['F6', 'F6', 'F6', 'F6', 'F6', 'Shift+F6'].map((key) => {
    press(key)
    return FakePage.focused?.getURL().replace(/^file:.*renderer\/([^/]+)\/.*/, '$1')
  })
  expect(seen).toEqual(['tasks', 'browser', 'https://site.test/', 'chat', 'titlebar', 'chat'])
})

test('a failed first task leaves a window and another try; a later one gives way to the task before it', async () => {
  const desktop = createFakeShell({ userDataDir })
  const { WebContentsView } = desktop.shell
  let failures = 1
  const shell = Object.assign(desktop.shell, {
    WebContentsView: class extends (WebContentsView as unknown as typeof FakeView) {
      constructor(options: { webPreferences: { partition?: string } }) {
        if (options.webPreferences.partition && failures-- > 0) throw new Error('브라우저가 응답하지 않아요.')
        super(options)
      }
    },
  })
  const started = startApp(shell, options, agents)
  await vi.waitUntil(() => desktop.questions.length > 0)
  expect(desktop.questions[0]!.detail).toBe('브라우저가 응답하지 않아요.')
  const { titleBar, rail } = viewsOf(desktop.windows[0]!)
  expect([titleBar, rail].map(({ bounds }) => bounds.width)).toEqual([1440, 256])
  await vi.waitUntil(
    () => (rail.webContents.received('agent.onTaskState').at(-1) as TaskView).active?.status === 'error',
  )
  desktop.questions[0]!.answer(0)
  await started
  const { chat } = viewsOf(desktop.windows[0]!)
  expect(left(chat)).toBe(1040)

  const activeId = () => (rail.webContents.received('agent.onTaskState').at(-1) as TaskView).activeId
  const before = activeId()
  failures = 1
  expect(await desktop.ask(rail.webContents, 'agent.newTask', null)).toMatchObject({ ok: false })
  expect([activeId(), chat.getVisible()]).toEqual([before, true])
})

test('a title bar that crashes comes back, unless it crashes again at once, and knows of the full screen', async () => {
  const { titleBar, window } = await start()
  const reloads = () => {
    titleBar.webContents.emit('render-process-gone', {}, {})
    return titleBar.webContents.reloads
  }
  window.emit('enter-full-screen')
  expect([reloads(), reloads()]).toEqual([1, 1])
  titleBar.webContents.emit('did-finish-load')
  window.emit('leave-full-screen')
  expect(titleBar.webContents.received('agent.onFullScreen')).toEqual([{ on: true }, { on: true }, { on: false }])
})

test('closing waits for the chat pages to save, but not for ever', async () => {
  const { app, notify, press, window, chat, rail, ask } = await start()
  await ask(rail.webContents, 'agent.newTask', null)
  const other = viewsOf(window).chat
  for (const { webContents } of [chat, other]) webContents.emit('did-finish-load')
  const save = (view: FakeView) => view.webContents.received('agent.onSaveRequest').length

  const closed = new Promise((resolve) => window.once('closed', resolve))
  vi.useFakeTimers()
  app.quit()
  expect([save(chat), save(other), window.destroyed]).toEqual([1, 1, false])
  notify(chat.webContents, 'agent.saved')
  await vi.advanceTimersByTimeAsync(900)
  expect(window.destroyed).toBe(false)
  await vi.advanceTimersByTimeAsync(100)
  await closed
  // The app has not ended yet, and a Mac still shows its menu.
  press('CmdOrCtrl+Q')
  await vi.waitUntil(() => app.quits === 1)
  expect([chat, other].every(({ webContents }) => webContents.destroyed)).toBe(true)
})

test('closing the window asks once about unsaved work in the shop; the end of the system does not', async () => {
  const { questions, window, shop } = await start()
  const executeJavaScript = async () => true
  Object.assign(shop.webContents.mainFrame, { executeJavaScript })
  const answerNext = async (response: number) => {
    await vi.waitUntil(() => questions.length > 0)
    expect(questions).toHaveLength(1)
    questions.shift()!.answer(response)
    await new Promise(setImmediate)
  }
  window.close()
  window.close()
  await answerNext(1)
  expect(window.destroyed).toBe(false)
  window.close()
  await answerNext(0)
  await vi.waitUntil(() => window.destroyed)

  const next = await start()
  Object.assign(next.shop.webContents.mainFrame, { executeJavaScript })
  next.app.quit()
  await vi.waitUntil(() => next.window.destroyed)
  expect(next.questions).toEqual([])
})

test('a second start shows the window, or starts the app again once it has ended', async () => {
  const { app, window } = await start()
  window.minimized = true
  app.emit('second-instance')
  expect([window.minimized, app.relaunches]).toEqual([false, 0])
  app.quit()
  app.emit('second-instance')
  expect(app.relaunches).toBe(1)
})

test("the end of the computer's session saves without waiting for the window to close", async () => {
  const { ask, window, chat, titleBar } = await start()
  chat.webContents.emit('did-finish-load')
  await ask(titleBar.webContents, 'agent.browserAction', { type: 'new-tab' })
  const tab = window.views.find(({ webContents }) => webContents.getURL() === 'about:blank')!
  const flush = vi.spyOn(tab.webContents.session.cookies, 'flushStore')
  window.emit('session-end')
  expect([chat.webContents.received('agent.onSaveRequest').length, flush.mock.calls.length]).toEqual([1, 1])
})

test('the rail and the panel follow the cursor while their handles are held, and keep their widths', async () => {
  const { notify, cursor, chat, rail } = await start()
  vi.useFakeTimers()
  const drag = async (view: FakeView, name: string, x: number) => {
    notify(view.webContents, name, 'start')
    cursor.x = x
    await vi.advanceTimersByTimeAsync(20)
    notify(view.webContents, name, 'end')
    cursor.x = 0
    await vi.advanceTimersByTimeAsync(100)
  }
  await drag(rail, 'agent.resizeTaskRail', 100 + 300)
  await drag(chat, 'agent.resizeDrawer', 100 + 900)
  expect([rail.bounds.width, chat.bounds.width]).toEqual([300, 540])
  for (const key of ['right', 'right', 'left']) {
    notify(rail.webContents, 'agent.resizeTaskRail', key)
    notify(chat.webContents, 'agent.resizeDrawer', key)
  }
  expect([rail.bounds.width, chat.bounds.width]).toEqual([324, 516])
  vi.useRealTimers()
  const next = await start()
  expect([next.rail.bounds.width, next.chat.bounds.width]).toEqual([324, 516])
})
