import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { buildPages } from '../../../../scripts/build.mjs'
import { findChromium } from '../../../../scripts/setup.mjs'
import type { DrawnView, DrawnWindow, LiveWindow, PageLine } from '../surface.js'
import { createLiveWindow } from './create-live-window.js'

vi.setConfig({ testTimeout: 30_000, hookTimeout: 60_000 })

const SHOP = `<!doctype html><meta charset="utf-8"><body style="margin:20px;font:16px sans-serif;background:#eef2ff">
  <button id="order" style="width:160px;height:40px" onclick="this.textContent = '주문함'">주문</button>
  <select id="state" style="position:absolute;left:20px;top:100px;width:160px;height:30px">
    <option>전체</option><option>배송 중</option><option>취소</option></select>
  <div id="drop" style="position:absolute;left:20px;top:160px;width:160px;height:60px;background:#cfc">파일을 놓으세요</div>`
const CHAT = `<!doctype html><meta charset="utf-8"><body style="margin:20px;font:16px sans-serif">
  <textarea id="message" style="width:240px;height:80px"></textarea><ol id="sent"></ol><script>
  message.onkeydown = (event) => {
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    sent.append(Object.assign(document.createElement('li'), { textContent: message.value }))
    message.value = ''
  }</script>`

let built = ''
let app: Browser
let screen: Browser
let live: LiveWindow
let shop: Page
let chat: Page
let drawn: DrawnView[]
/** The page that draws the window. */
let window: Page
const events = { resize: vi.fn(), focus: vi.fn(), focusView: vi.fn(), close: vi.fn(), surroundings: vi.fn(), role: vi.fn() }

async function lineTo(page: Page): Promise<PageLine> {
  const session = await page.context().newCDPSession(page)
  for (const domain of ['Page', 'Runtime', 'DOM']) await session.send(`${domain}.enable` as 'Page.enable')
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
  return {
    call: (method, parameters) => session.send(method as 'Page.enable', parameters as never) as never,
    on(method, listener) {
      session.on(method as 'Page.loadEventFired', listener as never)
      return () => session.off(method as 'Page.loadEventFired', listener as never)
    },
  }
}

async function view(id: number, html: string, bounds: DrawnView['bounds']) {
  const { width, height } = bounds
  const page = await app.newPage({ viewport: { width, height } })
  await page.setContent(html)
  return { page, drawn: { id, bounds, visible: true, background: '#ffffff', ...(await lineTo(page)) } }
}

const main = (views: DrawnView[]): DrawnWindow => ({
  id: 1,
  parentId: null,
  title: '시험 상점',
  background: '#ffffff',
  width: 800,
  height: 500,
  views,
})

beforeAll(async () => {
  built = await mkdtemp(join(tmpdir(), 'live-window-'))
  const options = { executablePath: findChromium() ?? undefined, args: ['--no-sandbox'] }
  ;[app, screen] = await Promise.all([chromium.launch(options), chromium.launch(options), buildPages(built)])
  const openHiddenPage = async (url: string) => {
    const page = await app.newPage()
    await page.goto(url)
    return lineTo(page)
  }
  live = await createLiveWindow({ width: 800, height: 500, events, openHiddenPage }, { built })
  const left = await view(11, SHOP, { x: 0, y: 0, width: 480, height: 500 })
  const right = await view(12, CHAT, { x: 480, y: 0, width: 320, height: 500 })
  ;[shop, chat] = [left.page, right.page]
  drawn = [left.drawn, right.drawn]
  live.draw([main(drawn)])
  const context = await screen.newContext({ viewport: { width: 800, height: 500 }, permissions: ['clipboard-read', 'clipboard-write'] })
  window = await context.newPage()
  window.on('console', (m) => console.log('window:', m.text()))
  window.on('pageerror', (m) => console.log('window error:', m.message))
  await window.goto(live.url)
  await window.waitForFunction(`document.title === '시험 상점'`)
})
afterAll(async () => {
  await live?.close()
  await Promise.all([app?.close(), screen?.close(), rm(built, { recursive: true, force: true })])
})

const shot = (name: string) => window.screenshot({ path: `/tmp/live/${name}.png` })

test('a click reaches the view under it, and its picture comes back', async () => {
  await window.mouse.click(80, 40)
  await expect.poll(() => shop.textContent('#order')).toBe('주문함')
  expect(events.focusView).toHaveBeenLastCalledWith(11)
})

test('composed Korean text arrives once, and Enter ends the word before it sends the message', async () => {
  const keyboard = await window.context().newCDPSession(window)
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  await window.mouse.click(600, 60)
  for (const text of ['ㅎ', '하', '한']) await compose(text)
  await keyboard.send('Input.insertText', { text: '한' })
  for (const text of ['ㄱ', '그', '글']) await compose(text)
  await expect.poll(() => chat.inputValue('#message')).toBe('한글')
  await new Promise((r) => setTimeout(r, 400))
  await shot('compose')
  const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 }
  await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...enter })
  await keyboard.send('Input.insertText', { text: '글' })
  await keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', ...enter })
  await window.keyboard.type(' ok 1')
  await expect.poll(() => chat.inputValue('#message')).toBe('한글 ok 1')
  await window.keyboard.press('Enter')
  await expect.poll(() => chat.locator('#sent li').allTextContents()).toEqual(['한글 ok 1'])
})

test('copies and pastes between the views and the system', async () => {
  await window.mouse.click(600, 60)
  await window.keyboard.type('copy me')
  await window.keyboard.press('Control+a')
  await window.keyboard.press('Control+c')
  await expect.poll(() => window.evaluate('navigator.clipboard.readText()')).toBe('copy me')
  await window.evaluate(`navigator.clipboard.writeText('밖에서 온 글')`)
  await window.keyboard.press('Control+v')
  await window.keyboard.type('!')
  await expect.poll(() => chat.inputValue('#message')).toBe('밖에서 온 글!')
  expect(await live.readClipboard()).toBe('밖에서 온 글')
})

test('a list opens in the window', async () => {
  await window.mouse.click(100, 115)
  const list = window.getByRole('combobox', { name: '값 선택' })
  await list.waitFor()
  await shot('list')
  await list.selectOption('취소')
  await expect.poll(() => shop.inputValue('#state')).toBe('취소')
})

test('drop, drags, sheet, scale', async () => {
  await window.mouse.move(100, 200)
  const data = await window.evaluateHandle(`(() => {
    const transfer = new DataTransfer()
    transfer.items.add(new File(['이름,수량\\n모자,3'], '주문.csv', { type: 'text/csv' }))
    return transfer
  })()`)
  await shop.evaluate(`(() => { const d = document.getElementById('drop'); d.ondragenter = d.ondragover = (e) => { e.preventDefault(); d.style.background = 'orange' }
   d.ondrop = async (e) => { e.preventDefault(); d.textContent = e.dataTransfer.files[0].name + ' ' + await e.dataTransfer.files[0].text() } })()`)
  const target = window.locator('.view').first()
  const at = { clientX: 60, clientY: 190, dataTransfer: data }
  await target.dispatchEvent('dragover', at)
  await target.dispatchEvent('dragover', at)
  await target.dispatchEvent('drop', at)
  await expect.poll(() => shop.textContent('#drop')).toBe('주문.csv 이름,수량\n모자,3')
  const setup = await view(13, '<body style="font:16px sans-serif">설정 <input id="i">', { x: 0, y: 0, width: 500, height: 300 })
  const card = await view(14, '<body style="margin:0;background:transparent;font:16px sans-serif"><div style="margin:20px;padding:16px;border-radius:20px;background:#fff;box-shadow:0 4px 20px #0006">사용량 카드</div>', { x: 300, y: 250, width: 240, height: 120 })
  const views = [drawn[0], drawn[1], { ...card.drawn, background: '#00000000' }] as DrawnView[]
  live.draw([main(views)])
  await new Promise((r) => setTimeout(r, 500))
  await shot('card')
  live.draw([main(views), { ...main([setup.drawn]), id: 2, parentId: 1, title: '렌필드 설정', width: 500, height: 300 }])
  await window.getByRole('heading', { name: '렌필드 설정' }).waitFor()
  await window.waitForTimeout(300)
  await setup.page.focus('#i')
  await window.keyboard.type('sheet')
  await expect.poll(() => setup.page.inputValue('#i')).toBe('sheet')
  await shot('sheet')
  await window.getByRole('button', { name: '창 닫기' }).click()
  expect(events.close).toHaveBeenCalledWith(2)
  live.draw([main(drawn)])
  await live.close()
  await window.getByText('앱을 끝냈어요').waitFor()
  await shot('ended')
})
