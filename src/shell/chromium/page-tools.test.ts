/*
 * Drives views of a shell from openShell as an app would, and checks debugging, custom schemes,
 * permissions, dialogs, downloads and visibility. A test loads a page from its own small server or
 * from a temporary file, acts on it through executeJavaScript or simulated input, and compares
 * what the page reports with what the user was shown. The arrays `shown` and `boxes` fill up while
 * a test runs, so two tests empty them in place between steps. No variable is shared between
 * tests.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { openServer, openShell, temporaryFolder } from '../../../test/support/open-shell.js'
import { guardDownloads } from '../../base/guard-downloads.js'
import type { ShellView } from '../shell.js'

test('a debugger works beside the view, reaches frames of other sites and ends at once', async () => {
  const site = await openServer(({ url, headers }, response) => {
    const other = `http://localhost:${headers.host?.split(':')[1]}/inner`
    response.writeHead(200, { 'content-type': 'text/html' })
    response.end(url === '/inner' ? '<title>inner</title>' : `<iframe src="${other}"></iframe>`)
  })
  const { shell } = await openShell()
  const page = new shell.WebContentsView().webContents
  await page.loadURL(site)
  const tool = page.debugger
  tool.attach('1.3')
  expect(() => tool.attach('1.3')).toThrow('Debugger is already attached to the target')
  // The listener is in place before auto-attach is turned on, as the event may come before the
  // answer to that command. Two session ids meet here: the fourth argument tells which session the
  // event came through, while the one in the parameters belongs to the new frame.
  const frame = new Promise<string>((resolve) => {
    tool.on('message', (_event, method, parameters, sessionId) => {
      if (method !== 'Target.attachedToTarget') return
      expect(sessionId).toBe('')
      resolve((parameters as { sessionId: string }).sessionId)
    })
  })
  // With `flatten`, the frame's session shares this connection and is addressed by its id alone.
  // The frame isn't paused at its start, so nobody has to resume it.
  await tool.sendCommand('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true })
  const title = { expression: 'document.title', returnByValue: true }
  // Only the frame's document has the title "inner", so this value proves that the third argument
  // led the command to the frame.
  expect(await tool.sendCommand('Runtime.evaluate', title, await frame)).toMatchObject({ result: { value: 'inner' } })

  const reasons: string[] = []
  tool.on('detach', (_event, reason) => reasons.push(reason))
  // This promise never settles, so the command is surely still open when the debugger detaches.
  const hanging = tool.sendCommand('Runtime.evaluate', { expression: 'new Promise(() => {})', awaitPromise: true })
  // The expectation is attached before the detach, or the rejection would have no handler when it
  // comes.
  const failed = expect(hanging).rejects.toThrow('target closed while handling command')
  await tool.sendCommand('Runtime.evaluate', title)
  tool.detach()
  await failed
  // One reason in the list also proves that the detach event came exactly once.
  expect([tool.isAttached(), reasons]).toEqual([false, ['target closed']])
  // Ending the debugger must leave the view's own control of the page intact.
  expect(await page.executeJavaScript('1 + 1')).toBe(2)
}, 60_000)

test("the app's own scheme answers pictures and sound under a strict policy", async () => {
  const folder = temporaryFolder()
  const policy = "default-src 'none'; img-src wfmedia:; media-src wfmedia: http://wfmedia.invalid"
  const file = join(folder, 'page.html')
  writeFileSync(
    file,
    `<meta http-equiv="Content-Security-Policy" content="${policy}"><img src="wfmedia://media/a.svg"><audio src="wfmedia://media/a.wav" preload="auto">`,
  )
  const { shell } = await openShell()
  const { session, protocol } = shell
  // Schemes can be registered only until the app is ready, so this comes before whenReady. The
  // second attempt below has to throw, even with an empty list.
  protocol.registerSchemesAsPrivileged([{ scheme: 'wfmedia', privileges: { stream: true } }])
  await shell.app.whenReady()
  expect(() => protocol.registerSchemesAsPrivileged([])).toThrow('before app is ready')
  // One second of silence: 8,000 samples of one byte.
  const wave = Buffer.alloc(8_044, 128)
  // The header takes the first 44 of the 8,044 bytes and leaves 8,000 samples at 128, the middle
  // of the range of unsigned bytes and thus silence. With latin1 each character becomes one byte,
  // so the fields keep their places.
  wave.write(
    'RIFF\x64\x1f\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0\x40\x1f\0\0\x40\x1f\0\0\x01\0\x08\0data\x40\x1f\0\0',
    'latin1',
  )
  session.defaultSession.protocol.handle('wfmedia', ({ url }) => {
    const [type, body] = url.endsWith('.svg')
      ? ['image/svg+xml', '<svg xmlns="http://www.w3.org/2000/svg" width="12" height="5"/>']
      : ['audio/wav', wave]
    return new Response(body, { headers: { 'content-type': type as string } })
  })
  const page = new shell.WebContentsView().webContents
  await page.loadFile(file)
  // The sound's metadata may have arrived before this script runs, and then its event won't come
  // again. So readyState is looked at first. The picture needs no wait, because the load of the
  // page includes it.
  const seen = `new Promise((resolve) => {
    const sound = document.querySelector('audio')
    const done = () => resolve([document.images[0].naturalWidth, sound.duration])
    if (sound.readyState > 0) done()
    else sound.onloadedmetadata = done
  })`
  // 12 is the width in the SVG, and 8,000 samples at 8,000 a second last 1 second. If the policy
  // blocked the picture, its width would be 0.
  expect(await page.executeJavaScript(seen)).toEqual([12, 1])
}, 60_000)

test('questions, permissions and downloads of a page end at the app and its user', async () => {
  const site = await openServer(({ url }, response) => {
    if (url === '/report')
      response
        .writeHead(200, { 'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent('매출.csv')}` })
        .end('a,b')
    else if (url === '/cut') {
      // Nine bytes are promised but one is sent before the connection is destroyed, so the browser
      // sees a download that broke off. The delay lets it begin first.
      response.writeHead(200, { 'content-length': 9, 'content-disposition': 'attachment; filename=cut.csv' }).write('a')
      setTimeout(() => response.destroy(), 200)
    } else
      response.writeHead(200, { 'content-type': 'text/html' }).end('<a href="/report">report</a><a href="/cut">cut</a>')
  })
  const saved = join(temporaryFolder(), 'report.csv')
  const { shell, shown, saveTo } = await openShell()
  const page = new shell.WebContentsView().webContents
  // Camera and microphone come as one permission and differ only in mediaTypes, so the handler has
  // to look there to grant one and deny the other.
  page.session.setPermissionRequestHandler((_page, permission, answer, { mediaTypes }) =>
    answer(permission === 'geolocation' || mediaTypes?.[0] === 'video'),
  )
  await page.loadURL(site)
  const state = (name: string) => `navigator.permissions.query({ name: '${name}' }).then(({ state }) => state)`
  expect(await page.executeJavaScript(state('geolocation'))).toBe('granted')
  expect(await page.executeJavaScript(state('camera'))).toBe('granted')
  expect(await page.executeJavaScript(state('microphone'))).toBe('denied')
  expect(await page.executeJavaScript('document.fullscreenEnabled')).toBe(false)
  expect(await page.executeJavaScript('confirm("지울까요?")')).toBe(true)
  // The message is headed by the host with its port, so the user can tell which page is asking.
  expect(shown).toEqual([`${new URL(site).host}의 메시지\n지울까요?`])

  // The answer to the save dialog is prepared before the click that opens it.
  const written = saveTo(saved)
  await page.executeJavaScript('document.links[0].click()')
  // The header carries the name percent-encoded as UTF-8, and the dialog has to offer it decoded.
  expect(await written).toMatch(/매출\.csv$/)
  // The file reaches its place some time after the dialog is answered, hence the poll.
  await expect.poll(() => readFileSync(saved, 'utf8')).toBe('a,b')

  guardDownloads(page.session, new shell.BaseWindow(), shell.dialog)
  await page.executeJavaScript('document.links[1].click()')
  // The message names report.csv although the server suggested cut.csv, since the dialog still
  // answers with the path given to saveTo above.
  await expect.poll(() => shown.at(-1)).toContain('report.csv 파일을 내려받지 못했어요')
}, 60_000)

test('Enter says yes only to what the page asks that the user works in, or a window that she has opened there', async () => {
  const site = await openServer(({ url }, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end(url === '/slip' ? '<script>confirm()</script>' : ''),
  )
  const { shell, person, input, clickAt, typeText, boxes } = await openShell()
  const window = new shell.BaseWindow()
  async function open() {
    const view = new shell.WebContentsView()
    window.contentView.addChildView(view)
    view.webContents.setWindowOpenHandler(() => ({
      action: 'allow',
      outlivesOpener: true,
      // The opened page takes the focus once it has navigated, as it would in an app that brings
      // new windows to the front.
      createWindow({ webContents }) {
        const { webContents: opened } = new shell.WebContentsView({ webContents })
        opened.on('did-navigate', () => opened.focus())
        return opened
      },
    }))
    await view.webContents.loadURL(site)
    return view.webContents
  }
  // Clicks and keys go to the page that was opened last.
  const [other, page] = [await open(), await open()]
  const click = () => clickAt(9, 9)
  const write = () => typeText('2')
  const press = (key: string) => input({ method: 'Input.dispatchKeyEvent', type: 'keyDown', key })
  const enter = () => press('Enter')
  const drop = () =>
    input({
      method: 'Input.dispatchDragEvent',
      ...{ type: 'drop', x: 9, y: 9, data: { items: [], dragOperationsMask: 1 } },
    })
  // The timer lets executeJavaScript return before confirm blocks the page. Without it, the step
  // would wait for the very dialog that is checked after it.
  const ask = () => page.executeJavaScript('void setTimeout(() => confirm())')
  const print = () => page.executeJavaScript('void window.open("/slip")')
  // Each row gives whether the first button should be the default, then the steps that lead to the
  // question. Typing last makes it false, because the next Enter may be meant for the text, while
  // a later drop or Delete makes it true again. Input in one page doesn't count for the other. The
  // rows run in order on the same two pages, and the debugger attached in one row stays attached
  // for the rows after it.
  for (const [saysYes, ...steps] of [
    [true, click, ask],
    [true, click, () => person.focus(null), ask],
    [true, write, drop, ask],
    [true, click, print],
    [true, write, () => press('Delete'), ask],
    [false, click, write, ask],
    [false, click, write, print],
    [false, click, () => other.focus(), ask],
    [false, click, () => other.executeJavaScript('void window.open("/slip")')],
    // An agent works there, and opens the window some time after the user's click.
    [false, click, () => page.debugger.attach(), () => pause(2_100), print],
    [true, enter, print],
    [true, click, print],
  ] as const) {
    // A row may leave the focus in the other page or in an opened window, so each one starts by
    // giving it back.
    window.focus()
    page.focus()
    boxes.length = 0
    for (const step of steps) await step()
    // The question appears only after a timer or after a new window has loaded. Comparing with a
    // list of one value also fails on a second box, and the message tells which row it was.
    await expect
      .poll(() => boxes.map(({ defaultId }) => defaultId === 0), { message: String(steps) })
      .toEqual([saysYes])
  }
}, 60_000)

test('a page can flood the window neither with messages nor with save dialogs, and is silent while it is hidden', async () => {
  let downloads = 0
  const site = await openServer(({ url }, response) => {
    if (url !== '/file') return void response.writeHead(200, { 'content-type': 'text/html' }).end('<a href="/file">')
    downloads++
    response.writeHead(200, { 'content-disposition': 'attachment; filename=a.csv' }).end('a')
  })
  const { shell, shown, answer, clickAt } = await openShell()
  const window = new shell.BaseWindow()
  const view = new shell.WebContentsView({ webPreferences: { safeDialogs: true, safeDialogsMessage: '그만 보기' } })
  window.contentView.addChildView(view)
  view.setBounds({ x: 0, y: 0, width: 400, height: 300 })
  view.setVisible(false)
  const page = view.webContents
  guardDownloads(page.session, window, shell.dialog)
  await page.loadURL(site)

  // The second button is there from the second message on.
  answer.response = 1
  // The page stops in its first alert, so this promise can't be awaited before the view is shown.
  const asked = page.executeJavaScript('for (let count = 0; count < 9; count++) alert(count); true')
  // Nothing signals that a message was held back, so the test gives it half a second to appear
  // wrongly.
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(shown).toEqual([])
  view.setVisible(true)
  await asked
  // The first line of a message is its heading, so the text is in the second. Answering message 1
  // with the second button silences the remaining seven of the nine.
  expect(shown.map((text) => text.split('\n')[1])).toEqual(['0', '1'])

  shown.length = 0
  await page.executeJavaScript('void setInterval(() => document.links[0].click(), 100)')
  // More than five requests prove that the page did go on downloading, so the single dialog isn't
  // due to a lack of attempts.
  await expect.poll(() => downloads).toBeGreaterThan(5)
  expect(shown).toEqual(['저장 a.csv'])
  // The point lies within the view of 400 by 300. A real click there earns the page one further
  // dialog, though its timer keeps on clicking.
  await clickAt(200, 200)
  await expect.poll(() => shown).toEqual(['저장 a.csv', '저장 a.csv'])
}, 60_000)

test('the page of a hidden view is hidden and throttled unless it opts out, and gives a picture only while a tool makes it paint', async () => {
  const site = await openServer((_request, response) => response.writeHead(200, { 'content-type': 'text/html' }).end())
  const { shell } = await openShell()
  // A hidden page gets its third timer a second or more after the first, and no frame meanwhile.
  const probe = `new Promise(async (resolve) => {
    requestAnimationFrame(() => resolve([document.visibilityState, 'paints']))
    if (!document.hidden) return
    const start = Date.now()
    for (let count = 0; count < 3; count++) await new Promise((next) => setTimeout(next, 50))
    resolve([document.visibilityState, Date.now() - start > 900 ? 'throttled' : 'at full speed'])
  })`
  // Gives what the page notices of itself, then how a picture is obtained. If the plain capture
  // fails, focus emulation makes the page paint for a second try. Detaching ends that, so a later
  // look finds the page in its normal state. Three timers of 50 ms take about 150 ms at full
  // speed, far from the limit of 900.
  const look = async ({ webContents: page }: ShellView) => [
    await page.executeJavaScript(probe),
    await page.capturePage().then(
      () => 'at once',
      async () => {
        page.debugger.attach()
        await page.debugger.sendCommand('Emulation.setFocusEmulationEnabled', { enabled: true })
        const { width } = (await page.capturePage()).getSize()
        const hasFocus = await page.executeJavaScript('document.hasFocus()')
        page.debugger.detach()
        return { width, hasFocus }
      },
    ),
  ]
  const [tab, shop] = [true, false].map((backgroundThrottling) => {
    const view = new shell.WebContentsView({ webPreferences: { backgroundThrottling } })
    view.setBounds({ x: 0, y: 0, width: 400, height: 300 })
    view.setVisible(false)
    return view
  }) as [ShellView, ShellView]
  await Promise.all([tab.webContents.loadURL(site), shop.webContents.loadURL(site)])
  const picture = { width: 400, hasFocus: true }
  const [hidden, shown] = [
    [['hidden', 'throttled'], picture],
    [['visible', 'paints'], 'at once'],
  ]
  expect(await look(tab)).toEqual(hidden)
  // Opting out keeps timers and frames going, yet the first capture still fails while the view is
  // hidden.
  expect(await look(shop)).toEqual([['visible', 'paints'], picture])
  tab.setVisible(true)
  expect(await look(tab)).toEqual(shown)

  const popup = await new Promise<ShellView>((resolve) => {
    tab.webContents.setWindowOpenHandler(() => ({
      action: 'allow',
      outlivesOpener: true,
      createWindow({ webContents }) {
        const view = new shell.WebContentsView({ webContents })
        // The popup gets the tab's size because the expected picture is 400 wide for both.
        view.setBounds(tab.getBounds())
        view.webContents.on('did-finish-load', () => resolve(view))
        return view.webContents
      },
    }))
    void tab.webContents.executeJavaScript('void open("/popup")')
  })
  // Both directions are tried, as the opener and its popup must each follow their own view's
  // visibility.
  for (const [front, back] of [
    [popup, tab],
    [tab, popup],
  ] as const) {
    front.setVisible(true)
    back.setVisible(false)
    expect([await look(back), await look(front)]).toEqual([hidden, shown])
  }
}, 60_000)
