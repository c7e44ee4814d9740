/*
 * Runs a live window end to end with two real browsers: `app` holds the views and the hidden
 * clipboard page, and `desktop` opens the served address as a user would. Input goes in at
 * `window`, and its effect is looked up in `shop`, `chat` or the mocks in `events`; calls on
 * `live` play the app's part and show their effect in `window`. Browsers, pages and the live
 * window are made once and shared, so the order of the tests matters. A test that draws other
 * views draws `views` again at its end, and the last test closes the live window.
 */
import { existsSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { type IncomingMessage, request } from 'node:http'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Browser, CDPSession, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { buildPages } from '../../../../scripts/build.mjs'
import { launchBrowser } from '../../../../test/support/launch-browser.js'
import type { DrawnView, DrawnWindow, LiveWindow, PageConnection } from '../surface.js'
import { createLiveWindow } from './create-live-window.js'

// Hooks get more time than tests because the setup builds the pages and starts both browsers.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 120_000 })

/**
 * The tests click by coordinates, so the positions in this page matter. Its view starts at 0,0 in
 * the window, which makes page and window coordinates equal: the button covers y 20 to 60, the
 * list 100 to 140, the drop area 160 to 200, the file field 240 to 280 and the draggable box 320
 * to 360. The tests read `dragging` to learn whether a drag has reached the page.
 */
const SHOP = `<!doctype html><meta charset="utf-8"><body style="margin:0;font:16px sans-serif;background:rgb(200 220 255)">
  <style>* { position: absolute; left: 20px; width: 160px; height: 40px }</style>
  <button id="order" style="top:20px" onclick="this.textContent = '주문함'">주문</button>
  <select id="state" style="top:100px"><option>전체</option><option>배송 중</option><option>취소</option></select>
  <div id="drop" style="top:160px;background:white">파일을 놓으세요</div>
  <input id="file" type="file" style="top:240px">
  <div id="parcel" draggable="true" style="top:320px;background:white"
    ondragstart="event.dataTransfer.setData('text/plain', '소포')">끌어 보세요</div>
  <script>
    addEventListener('dragenter', () => { dragging = true })
    let dragging = false
    drop.ondragleave = () => { dragging = false }
    drop.ondragenter = drop.ondragover = (event) => event.preventDefault()
    drop.ondrop = async (event) => {
      event.preventDefault()
      dragging = false
      const [file] = event.dataTransfer.files
      drop.textContent = file ? file.name + ': ' + await file.text() : event.dataTransfer.getData('text/plain')
    }
  </script>`
/**
 * Enter sends the message unless a word is still being composed. A paste lists its files but
 * doesn't prevent the default, so pasted text still lands in the field.
 */
const CHAT = `<!doctype html><meta charset="utf-8"><body style="margin:20px;font:16px sans-serif">
  <textarea id="message" style="width:240px;height:80px"></textarea><ol id="sent"></ol><script>
    message.onkeydown = (event) => {
      if (event.key !== 'Enter' || event.isComposing) return
      event.preventDefault()
      sent.append(Object.assign(document.createElement('li'), { textContent: message.value }))
      message.value = ''
    }
    message.onpaste = ({ clipboardData }) => {
      for (const { name, type } of clipboardData.files) sent.append(name + ' ' + type)
    }
  </script>`

/**
 * These mocks are never reset, so their calls add up over the whole file. An exact list of calls,
 * as for `close`, covers the earlier tests too.
 */
const events = {
  resize: vi.fn(),
  focus: vi.fn(),
  focusView: vi.fn(),
  close: vi.fn(),
  displaySettings: vi.fn(),
  contextMenu: vi.fn(),
}
let folder = ''
/** One browser runs the views, another draws the window: each has a clipboard of its own, as app and desktop have. */
let app: Browser
let desktop: Browser
let live: LiveWindow
let shop: Page
let chat: Page
let views: DrawnView[]
let window: Page
let blank: Page
let keyboard: CDPSession

/**
 * Makes a DevTools session look like the connection that the live window expects. `on` returns the
 * function that removes the listener again.
 */
async function connectTo(page: Page): Promise<PageConnection> {
  const session = await page.context().newCDPSession(page)
  // The protocol sends a domain's events only after the domain is enabled, so this comes before
  // the connection is handed out.
  for (const domain of ['Page', 'Runtime', 'DOM']) await session.send(`${domain}.enable` as 'Page.enable')
  return {
    call: (method, parameters) => session.send(method as 'Page.enable', parameters as never) as never,
    on(method, listener) {
      session.on(method as 'Page.loadEventFired', listener as never)
      return () => session.off(method as 'Page.loadEventFired', listener as never)
    },
  }
}

async function openView(id: number, html: string, bounds: DrawnView['bounds'], background = '#ffffff') {
  // The viewport has the size of the bounds, so a point in the drawn view is the same point in the
  // page, without scaling.
  const page = await app.newPage({ viewport: { width: bounds.width, height: bounds.height } })
  await page.setContent(html)
  return { page, view: { id, bounds, visible: true, background, ...(await connectTo(page)) } }
}

const mainWindow = (shown: DrawnView[]): DrawnWindow => ({
  id: 1,
  parentId: null,
  title: '시험 상점',
  background: '#ffffff',
  width: 800,
  height: 500,
  views: shown,
})

/** Polls until the value in the window or page matches. */
const seen = <Value>(look: () => Value) => expect.poll(look, { timeout: 20_000 })

/** Red, green and blue of one pixel in the window. */
async function colorAt(x: number, y: number) {
  // A screenshot is compressed, so the pixel has to be decoded. That happens in `blank`, which
  // keeps the helper's work out of the window under test. The slice drops the fourth value, the
  // opacity.
  const picture = await window.screenshot({ clip: { x, y, width: 1, height: 1 } })
  return blank.evaluate(`(async () => {
    const response = await fetch('data:image/png;base64,${picture.toString('base64')}')
    const pen = new OffscreenCanvas(1, 1).getContext('2d')
    pen.drawImage(await createImageBitmap(await response.blob()), 0, 0)
    return [...pen.getImageData(0, 0, 1, 1).data].slice(0, 3)
  })()`)
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'live-window-'))
  ;[app, desktop] = await Promise.all([launchBrowser(), launchBrowser(), buildPages(folder)])
  // Opened in the browser of the views, because this page has to reach their clipboard. The
  // connection is made only once the page has loaded.
  const openHiddenPage = async (url: string) => {
    const page = await app.newPage()
    await page.goto(url)
    return connectTo(page)
  }
  // The view script is read from the folder that `buildPages` has filled, so this has to wait for
  // the build.
  live = await createLiveWindow({ width: 800, height: 500, events, openHiddenPage }, { built: folder })
  const left = await openView(11, SHOP, { x: 0, y: 0, width: 480, height: 500 })
  const right = await openView(12, CHAT, { x: 480, y: 0, width: 320, height: 500 })
  ;[shop, chat, views] = [left.page, right.page, [left.view, right.view]]
  // Drawn before any client exists. The window gets this layout after it first reports its state,
  // and the wait for the title below proves that it arrived.
  live.draw([mainWindow(views)])
  // The clipboard test reads and writes the desktop's clipboard by script, which needs these
  // permissions.
  const permissions = ['clipboard-read', 'clipboard-write']
  window = await (await desktop.newContext({ viewport: { width: 800, height: 500 }, permissions })).newPage()
  await window.goto(live.url)
  await window.waitForFunction(`document.title === '시험 상점'`)
  blank = await desktop.newPage()
  // Opening `blank` came last, so the window is put in front again before the tests type into it.
  await window.bringToFront()
  // Playwright's keyboard has no calls for the steps of a composition, so these are sent through
  // the protocol.
  keyboard = await window.context().newCDPSession(window)
})
afterAll(async () => {
  // The last test has already closed the live window. A second close skips the teardown and only
  // calls the server's close again. The optional calls cover a setup that failed before these
  // variables were set.
  await live?.close()
  await Promise.all([app?.close(), desktop?.close(), rm(folder, { recursive: true, force: true })])
})

test('a click reaches the view under it, and its picture comes back', async () => {
  // The point 80,40 is inside the order button.
  await window.mouse.click(80, 40)
  await seen(() => shop.textContent('#order')).toBe('주문함')
  expect(events.focusView).toHaveBeenLastCalledWith(11)
  // No element of the shop covers 400,400, so the page's background shows there. The second colour
  // is set by script, which proves that a new picture comes without any input from the user.
  await seen(() => colorAt(400, 400)).toEqual([200, 220, 255])
  await shop.evaluate(`document.body.style.background = 'rgb(10 120 60)'`)
  await seen(() => colorAt(400, 400)).toEqual([10, 120, 60])
})

test('composed Korean text arrives once; Enter ends the word first and sends the message only after that', async () => {
  // The caret is put at the end of the unfinished text, as an input method does while a syllable
  // grows.
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  // 229 is the key code that browsers report for a key that an input method is handling.
  const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 }

  await window.mouse.click(600, 60)
  // Each step replaces the one before it, so three calls make a single syllable. `insertText` then
  // ends it, and the next syllable begins right behind it.
  for (const text of ['ㅎ', '하', '한']) await compose(text)
  await keyboard.send('Input.insertText', { text: '한' })
  for (const text of ['ㄱ', '그', '글']) await compose(text)
  // The second syllable isn't committed yet, but the page has to show it already.
  await seen(() => chat.inputValue('#message')).toBe('한글')
  // This Enter only ends the composition. If it reached the page as a plain Enter, "한글" would be
  // sent by itself, and the list checked below would have two entries.
  await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...enter })
  await keyboard.send('Input.insertText', { text: '글' })
  await keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', ...enter })
  await window.keyboard.type(' ok 1')
  await window.keyboard.press('Enter')
  await seen(() => chat.locator('#sent li').allTextContents()).toEqual(['한글 ok 1'])
  expect(await chat.inputValue('#message')).toBe('')
})

test("a view can take the keys of the menu's shortcuts", async () => {
  // Holding the modifier is a key press of its own, named "Meta" on macOS and "Control" elsewhere.
  // It matches no shortcut, so the page sees it both times.
  const command = process.platform === 'darwin' ? 'Meta' : 'Control'
  const click = vi.fn()
  live.setMenu([{ label: '주소 입력', accelerator: 'CmdOrCtrl+L', click }])
  await chat.evaluate(`keys = []; addEventListener('keydown', ({ key }) => keys.push(key))`)
  await window.mouse.click(600, 60)
  await window.keyboard.press('ControlOrMeta+l')
  await seen(() => click.mock.calls.length).toBe(1)
  // The menu stays as it is and only the view's flag changes, so the same keys now go to the page.
  // The recorded list is the modifier from the first press, then the modifier and "l" from the
  // second; the click count stays at 1.
  live.draw([mainWindow([views[0]!, { ...views[1]!, ignoresMenuShortcuts: true }])])
  await window.keyboard.press('ControlOrMeta+l')
  await seen(() => chat.evaluate('keys')).toEqual([command, command, 'l'])
  expect(click).toHaveBeenCalledTimes(1)
  live.draw([mainWindow(views)])
})

test('text and pictures pass between the clipboards of the desktop and of the views', async () => {
  await window.mouse.click(600, 60)
  await window.keyboard.type('copy me')
  await window.keyboard.press('ControlOrMeta+a')
  await window.keyboard.press('ControlOrMeta+c')
  // The copy is made in the views' browser and has to travel to the other one, so the result is
  // polled.
  await seen(() => window.evaluate('navigator.clipboard.readText()')).toBe('copy me')

  await window.evaluate(`navigator.clipboard.writeText('밖에서 온 글')`)
  await window.keyboard.press('ControlOrMeta+v')
  // Typed without waiting for the paste, so the check below also proves the order: the "!" has to
  // end up behind the pasted text.
  await window.keyboard.type('!')
  await seen(() => chat.inputValue('#message')).toBe('밖에서 온 글!')

  // An empty canvas of 4 by 4 pixels is enough here. `convertToBlob` makes a PNG unless told
  // otherwise.
  await window.evaluate(`new OffscreenCanvas(4, 4).getContext('2d').canvas.convertToBlob()
    .then((blob) => navigator.clipboard.write([new ClipboardItem({ 'image/png': blob })]))`)
  await window.keyboard.press('ControlOrMeta+v')
  await window.keyboard.press('Enter')
  // The page first adds the name and type of the pasted picture. Enter then adds the text that the
  // previous paste left in the field, so both stand in one string.
  await seen(() => chat.textContent('#sent')).toMatch(/image.png image\/png밖에서 온 글!$/)
})

test('lists, drags, dropped files and file fields, which a picture of a page lacks, work in the window', async () => {
  // Opens the shop's list. The browser draws its choices outside the page, so the window has to
  // offer a list of its own.
  await window.mouse.click(100, 120)
  await window.getByRole('combobox', { name: '값 선택' }).selectOption('취소')
  await seen(() => shop.inputValue('#state')).toBe('취소')

  // Built inside the window, because `dispatchEvent` needs a DataTransfer that belongs to that
  // page.
  const dataTransfer = await window.evaluateHandle(`(() => {
    const transfer = new DataTransfer()
    transfer.items.add(new File(['모자 3개'], '주문.txt'))
    return transfer
  })()`)
  // Simulated events take the place of a file dragged in from outside the browser, which the mouse
  // calls can't do. The point 60,180 is in the shop's drop area.
  const drag = (type: string) =>
    window.locator('.view').first().dispatchEvent(type, { clientX: 60, clientY: 180, dataTransfer })
  await drag('dragover')
  // The page sets this flag on `dragenter`, although the window was only sent `dragover`.
  await seen(() => shop.evaluate('dragging')).toBe(true)
  await drag('dragleave')
  await seen(() => shop.evaluate('dragging')).toBe(false)
  for (const type of ['dragover', 'drop']) await drag(type)
  await seen(() => shop.textContent('#drop')).toBe('주문.txt: 모자 3개')

  // Now a drag that starts inside the view. The press is on the draggable box, and the mouse has
  // to move some way before Chromium treats it as a drag.
  await window.mouse.move(60, 340)
  await window.mouse.down()
  await window.mouse.move(70, 320, { steps: 5 })
  // Chromium reports the start of a drag; only after that are moves sent as drag events.
  await seen(() => shop.evaluate('dragging')).toBe(true)
  await window.mouse.move(70, 180, { steps: 5 })
  await window.mouse.up()
  // This drag carries no file, so the page shows the text that `ondragstart` has set.
  await seen(() => shop.textContent('#drop')).toBe('소포')

  await window.mouse.click(60, 260)
  await window.getByRole('dialog', { name: '파일 열기' }).waitFor()
  await window.keyboard.press('Escape')
  // Waits until the dialog is gone, so that it can't take the keys of the next test.
  await window.getByRole('dialog').waitFor({ state: 'detached' })
})

test('dialogs answer by keyboard and find files, and a file is only replaced after a question', async () => {
  // Enter should give the index in `defaultId`, 0, and Escape the one in `cancelId`, 1.
  const question = { message: '새로고침할까요?', buttons: ['새로고침', '머무르기'], defaultId: 0, cancelId: 1 }
  for (const [key, response] of [
    ['Enter', 0],
    ['Escape', 1],
  ] as const) {
    // Not awaited here, because the promise settles only after the key press below.
    const answer = live.showMessageBox(1, question)
    await window.getByRole('alertdialog', { name: '새로고침할까요?' }).waitFor()
    await window.keyboard.press(key)
    expect(await answer).toEqual({ response })
    await window.getByRole('alertdialog').waitFor({ state: 'detached' })
  }

  /** Otherwise the next keys could reach the dialog that is about to close. */
  const untilClosed = () => window.getByRole('dialog').waitFor({ state: 'detached' })

  const path = join(folder, '보고서.csv')
  await writeFile(path, 'old')
  const opened = live.showOpenDialog(1, { defaultPath: folder })
  // A double click on a folder enters it, while one on a file, further down, chooses it and closes
  // the dialog. "renderer" and "theme" come from the build.
  await window.getByRole('option', { name: 'renderer' }).dblclick()
  await window.getByRole('option', { name: 'theme' }).waitFor()
  await window.getByRole('button', { name: '위로' }).click()
  await window.getByRole('option', { name: '보고서.csv' }).dblclick()
  expect(await opened).toEqual({ canceled: false, filePaths: [path] })
  await untilClosed()

  // The next one begins in the same folder. With Shift a range is chosen, with Ctrl+A everything.
  for (const name of ['1.jpg', '2.jpg', '3.jpg', '4.jpg']) await writeFile(join(folder, name), '')
  const types = [{ name: '사진', extensions: ['jpg'] }]
  // Reduces the result to file names, since the folder is a temporary one with a different path in
  // each run.
  const photos = (properties: ('openFile' | 'multiSelections')[]) =>
    live
      .showOpenDialog(1, { properties, filters: types })
      .then(({ filePaths }) => filePaths.map((each) => basename(each)))
  const several = photos(['openFile', 'multiSelections'])
  await window.getByRole('option', { name: '2.jpg' }).click()
  // The click on 2.jpg sets the start of the range and this one its end, so 3.jpg is chosen
  // without being clicked.
  await window.getByRole('option', { name: '4.jpg' }).click({ modifiers: ['Shift'] })
  await window.getByRole('button', { name: '열기' }).click()
  expect(await several).toEqual(['2.jpg', '3.jpg', '4.jpg'])
  await untilClosed()
  const all = photos(['openFile', 'multiSelections'])
  // The same folder also holds the report and the built folders. They must not be in the result,
  // because the filter admits only jpg.
  await window.getByRole('listbox').press('ControlOrMeta+a')
  await window.getByRole('button', { name: '열기' }).click()
  expect(await all).toEqual(['1.jpg', '2.jpg', '3.jpg', '4.jpg'])
  await untilClosed()

  const saved = live.showSaveDialog(1, { defaultPath: path })
  // The suggested file exists, so Enter brings up the question about replacing it. Cancelling that
  // leads back to the name field, not out of the dialog.
  await window.getByRole('textbox', { name: '파일 이름' }).press('Enter')
  await window.getByRole('alertdialog').getByRole('button', { name: '취소' }).click()
  // A slash can't be part of a file name. The dialog shows an alert and stays open, so another
  // name can be filled in.
  await window.getByRole('textbox', { name: '파일 이름' }).fill('7/15 보고서.csv')
  await window.getByRole('textbox', { name: '파일 이름' }).press('Enter')
  await window.getByRole('alert').filter({ hasText: '파일 이름을 확인해 주세요.' }).waitFor()
  await window.getByRole('textbox', { name: '파일 이름' }).fill('새 보고서.csv')
  await window.getByRole('button', { name: '저장' }).click()
  expect(await saved).toEqual({ canceled: false, filePath: join(folder, '새 보고서.csv') })
  expect(existsSync(path)).toBe(true)
  await untilClosed()

  // The ending stays, unless another one is typed. A date or a weight is none.
  for (const [typed, name] of [
    ['매출 7.15', '매출 7.15.csv'],
    ['쌀 1.5kg', '쌀 1.5kg.csv'],
    ['매출.txt', '매출.txt'],
  ] as const) {
    // None of the three names exists in the folder, so saving leads to no question about
    // replacing.
    const renamed = live.showSaveDialog(1, { defaultPath: path })
    await window.getByRole('textbox', { name: '파일 이름' }).fill(typed)
    await window.getByRole('button', { name: '저장' }).click()
    expect(await renamed).toEqual({ canceled: false, filePath: join(folder, name) })
    await untilClosed()
  }
})

test('a see-through view shows what lies below, and a child window has the keyboard', async () => {
  const card = await openView(
    13,
    '<body style="margin:0;background:transparent"><p style="margin:20px;height:40px;background:red">',
    { x: 200, y: 300, width: 200, height: 80 },
    '#00000000',
  )
  // Read before the card is drawn, to compare with the same point when the card lies over it.
  const below = await colorAt(210, 310)
  // The card starts at 200,300. The point 300,340 is at 100,40 inside it, on the red paragraph,
  // and 210,310 is at 10,10, in the transparent margin.
  live.draw([mainWindow([...views, card.view])])
  await seen(() => colorAt(300, 340)).toEqual([255, 0, 0])
  // Its first picture may still have the browser's white background.
  await seen(() => colorAt(210, 310)).toEqual(below)

  const setup = await openView(14, '<input id="name" autofocus>', { x: 0, y: 0, width: 300, height: 200 })
  const sheet = { ...mainWindow([setup.view]), id: 2, parentId: 1, title: '설정', width: 300, height: 200 }
  live.draw([mainWindow(views), sheet])
  await window.getByRole('heading', { name: '설정' }).waitFor()
  await setup.page.focus('#name')
  // Nobody has clicked into the child window. The keys have to reach it because it is the window
  // in front.
  await window.keyboard.type('shop')
  await seen(() => setup.page.inputValue('#name')).toBe('shop')
  await window.getByRole('button', { name: '창 닫기' }).click()
  // The button only tells the app that the user wants to close window 2. The sheet goes away when
  // the app draws its windows without it.
  await seen(() => events.close.mock.calls).toEqual([[2]])
  live.draw([mainWindow(views)])
  await window.locator('.sheet').waitFor({ state: 'detached' })
  // Closed with a double click, whose second half isn't for the page below. Further clicks are.
  await chat.evaluate('presses = []; onmousedown = ({ detail }) => { presses.push(detail) }')
  // The mouse still stands where the close button was. The press with count 2 belongs to the click
  // that closed the sheet and must be swallowed; the one with count 3 has to arrive.
  for (const clickCount of [2, 3]) {
    await window.mouse.down({ clickCount })
    await window.mouse.up({ clickCount })
  }
  await seen(() => chat.evaluate('presses')).toEqual([3])
})

test("a page of the app that loads beside the user's view has no focus until its view does", async () => {
  const file = join(folder, 'note.html')
  await writeFile(file, '<input id="note"><script>note.focus()</script>')
  const beside = await openView(15, '', { x: 480, y: 0, width: 320, height: 500 })
  live.draw([mainWindow([views[0]!, beside.view])])
  // Gives the focus to the shop, at a point where it has no element.
  await window.mouse.click(440, 460)
  const focused = () => beside.page.evaluate('document.activeElement.id')
  await beside.page.goto(pathToFileURL(file).href)
  // The page's script has focused the field while loading, yet no element may count as focused
  // while another view has the focus.
  await seen(focused).toBe('')
  live.focusView(15)
  await seen(focused).toBe('note')
  live.focusView(11)
  await seen(focused).toBe('')
  // The field that had the focus gets it back before the app's next call, and not after it.
  live.focusView(15)
  // Reads the id and then takes the focus away. `blur()` returns undefined, so the joined text is
  // "noteundefined" if the field had the focus and "undefined" if not. A single call without
  // polling shows that the focus was back in time.
  const blur = { expression: `document.activeElement.id + document.activeElement.blur()` }
  expect(await beside.view.call('Runtime.evaluate', blur)).toMatchObject({ result: { value: 'noteundefined' } })
  live.draw([mainWindow(views)])
})

test('nobody gets in without the key, or from a page of another site', async () => {
  const { origin, pathname, host } = new URL(live.url)
  // Node's own request is used because it lets the test set Host and Origin, which a page's
  // `fetch` doesn't allow.
  const ask = (path: string, headers = {}) =>
    new Promise<number | undefined>((done, fail) => {
      // Only the status counts, so the answer is dropped at once. An accepted WebSocket arrives as
      // an `upgrade` event and not as a response, hence the same handler for both.
      const onAnswer = (response: IncomingMessage) => {
        response.destroy()
        done(response.statusCode)
      }
      request(origin + path, { headers }, onAnswer)
        .once('upgrade', onAnswer)
        .once('error', fail)
        .end()
    })
  const socket = {
    connection: 'Upgrade',
    upgrade: 'websocket',
    'sec-websocket-version': '13',
    'sec-websocket-key': 'AAAAAAAAAAAAAAAAAAAAAA==',
  }
  // As long as the real path, with its two slashes, so only the characters of the key differ.
  const wrong = `/${'x'.repeat(pathname.length - 2)}/`
  // Without an Origin header a request passes if key and host are right. The path with encoded
  // slashes has the right key and so isn't refused with 403, but it must not lead out of the
  // served files.
  const cases: [string, object, number][] = [
    [pathname, {}, 200],
    [`${pathname}page.js`, {}, 200],
    ['/', {}, 403],
    ['//', {}, 403],
    [wrong, {}, 403],
    [pathname, { host: host.replace('127.0.0.1', 'evil.example') }, 403],
    [pathname, { origin: 'https://evil.example' }, 403],
    [`${pathname}..%2f..%2f..%2frenderer/theme/theme.css`, {}, 404],
    [`${pathname}line`, { ...socket, origin }, 101],
    [`${pathname}line`, { ...socket, origin: 'https://evil.example' }, 403],
    [`${wrong}line`, socket, 403],
  ]
  // The requests run at the same time. `Promise.all` keeps the order of the cases, so the statuses
  // line up with the third column.
  expect(await Promise.all(cases.map(([path, headers]) => ask(path, headers)))).toEqual(cases.map((one) => one[2]))
})

test('a client that connects later gets the open dialogs, and all of them show that the app has ended', async () => {
  const answer = live.showMessageBox(1, { message: '아직 열려 있어요', buttons: ['확인'] })
  // A new context makes this a client of its own. It connects after the question was asked and has
  // to be told about it.
  const second = await (await desktop.newContext()).newPage()
  await second.goto(live.url)
  await second.getByRole('alertdialog', { name: '아직 열려 있어요' }).waitFor()
  await second.keyboard.press('Enter')
  expect(await answer).toEqual({ response: 0 })
  // The answer came from the second client, and the dialog has to close in the first one too.
  await window.getByRole('alertdialog').waitFor({ state: 'detached' })

  // Has to stay in the last test, since nothing can be drawn or asked afterwards.
  await live.close()
  for (const page of [window, second]) await page.getByText('앱을 끝냈어요').waitFor()
})
