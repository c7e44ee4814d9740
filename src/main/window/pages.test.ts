/*
 * Checks zoom, context menus and keyboard focus of pages. The first two tests send events to fake
 * pages that `followPages` learns of through the fake shell; the last one runs the script of
 * `focusControl` in a title bar opened by the bench.
 */
import { expect, test } from 'vitest'
import { createFakeShell, type FakePage } from '../../../test/support/fake-shell.js'
import { usePageBench } from '../../../test/support/page-bench.js'
import type { MenuItem } from '../../shell/shell.js'
import { focusControl, followPages } from './pages.js'

const bench = usePageBench()

function open() {
  const { shell, popped } = createFakeShell({ userDataDir: '' })
  const pageFile = (page: string) => `/~me/[built]/renderer/${page}/index.html`
  const { zoom } = followPages({ shell, pageFile })
  function openPage(url: string) {
    const page = new shell.WebContentsView().webContents as unknown as FakePage
    page.mainFrame.url = url.startsWith('https') ? url : `file://${pageFile(url)}`
    // The address has to be set by now: the handler derives the page's name from it, and with that
    // its zoom level.
    page.emit('dom-ready')
    return page
  }
  return { zoom, openPage, popped }
}

test("the app's own pages grow together, bars only a little, and a shop's page alone", () => {
  const { zoom, openPage } = open()
  const [titleBar, rail, chat, shop] = ['titlebar', 'tasks', 'chat', 'https://shop.test/'].map(openPage) as [
    FakePage,
    FakePage,
    FakePage,
    FakePage,
  ]
  const levels = () => [titleBar, rail, chat, shop].map(({ zoomLevel }) => zoomLevel)
  titleBar.isFocused = () => true
  for (let count = 0; count < 3; count++) zoom(1)
  // Three steps of 0.5 make 1.5, but the title bar stops at its own limit of 1. The level is read
  // from the rail, not from a bar, so that limit doesn't hold back the others.
  expect(levels()).toEqual([1, 1.5, 1.5, 0])
  expect(openPage('setup').zoomLevel).toBe(1.5)

  // `zoom` takes the first page that reports the focus, so the former one has to give it up.
  titleBar.isFocused = () => false
  shop.isFocused = () => true
  zoom(-1)
  expect(levels()).toEqual([1, 1.5, 1.5, -0.5])
  shop.isFocused = () => false
  chat.isFocused = () => true
  zoom(0)
  expect(levels()).toEqual([0, 0, 0, -0.5])
})

test('every page has a context menu, which acts on that page', () => {
  const { openPage, popped } = open()
  const [chat, page] = [openPage('chat'), openPage('https://shop.test/')]
  chat.focus()
  const editFlags = { canUndo: false, canRedo: false, canCut: true, canCopy: true, canPaste: true, canSelectAll: true }
  for (const isEditable of [true, false])
    page.emit('context-menu', {}, { isEditable, selectionText: '쿠폰', editFlags })
  expect(page.isFocused()).toBe(true)
  const enabled = (items: MenuItem[]) => items.flatMap((item) => (item.enabled ? item.label : []))
  // Without an editable field only copy and select all remain, though the flags allow cut and
  // paste. Separators have no `enabled` and drop out.
  expect(popped.map(enabled)).toEqual([
    ['잘라내기', '복사', '붙여넣기', '모두 선택'],
    ['복사', '모두 선택'],
  ])
})

test('the keyboard comes back to the selected tab, not to one that it was on before', async () => {
  const { page, send } = await bench.open('titlebar')
  const select = (activeTabId: string) =>
    send('agent.onBrowserState', { opened: true, activeTabId, tabs: [{ tabId: 'a', title: '주문', url: '' }] })
  await select('wrenfield')
  await page.getByRole('tab', { name: '렌필드' }).focus()
  // The tab with the focus is no longer the selected one and so leaves the tab order, which makes
  // `focusControl` look for another control.
  await select('a')
  const focused = () => page.evaluate('document.activeElement.textContent')
  focusControl({ focus() {}, mainFrame: { executeJavaScript: (code: string) => page.evaluate(code) } } as never)
  // Polled, because `focusControl` returns before its script has run.
  await expect.poll(focused).toBe('주문')
  // Elsewhere it stays where it was.
  await page.getByRole('button', { name: '새 탭' }).focus()
  focusControl({ focus() {}, mainFrame: { executeJavaScript: (code: string) => page.evaluate(code) } } as never)
  expect(await focused()).toBe('')
})
