/*
 * Tests the theme script within real pages: the colours it sets, and its filter for the second
 * click of a double click. The page bench supplies the theme and user agent, sends events and
 * records the calls that a page makes.
 */
import { expect, test } from 'vitest'
import { usePageBench } from '../../../test/support/page-bench.js'

const bench = usePageBench()

test('a page starts in its theme and follows a change at once', async () => {
  const { page, send } = await bench.open('chat', { theme: 'dark' })
  const colours = () => page.evaluate('[getComputedStyle(document.body).backgroundColor]')
  expect(await colours()).toEqual(['rgb(24, 24, 29)'])
  // The two values differ on purpose: a page that followed the wrong one would stay dark.
  await send('appearance.onChanged', { controlsResolved: 'light', wrenfieldResolved: 'dark' })
  expect(await colours()).toEqual(['rgb(255, 255, 255)'])
})

// The third column lists what a lone second click adds to the recorded actions.
test.each([
  // The click before it has only brought the window to the front.
  ['macOS', 'Macintosh', ['reload']],
  // The click before it has opened this page.
  ['Windows', 'Windows', []],
])(
  'a double click presses a button once, but goes back twice; a second click alone, on %s',
  async (_, userAgent, alone) => {
    const { page, calls, send } = await bench.open('browser', { userAgent })
    await send('browser.onState', { activeTabId: 't', tabs: [{ tabId: 't', title: '', url: 'https://a.example/' }] })
    const reload = page.getByRole('button', { name: '새로고침' })
    const pressed = () =>
      calls.flatMap(([name, action]) => (name === 'browser.act' ? (action as { type: string }).type : []))
    await reload.dblclick()
    await page.getByRole('button', { name: '뒤로' }).dblclick()
    await expect.poll(pressed).toEqual(['reload', 'back', 'back'])

    const { x, y } = (await reload.boundingBox())!
    const mouse = await page.context().newCDPSession(page)
    // clickCount 2 makes this a second click, and a timestamp 10 s ahead puts it beyond the 3 s
    // within which the filter looks for a first one.
    const press = { x: x + 5, y: y + 5, button: 'left', clickCount: 2, timestamp: Date.now() / 1000 + 10 } as const
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      await mouse.send('Input.dispatchMouseEvent', { type, ...press })
    }
    // This click marks the end: a reload that wrongly got through on Windows would stand before
    // 'forward' in the list.
    await page.getByRole('button', { name: '앞으로' }).click()
    await expect.poll(pressed).toEqual(['reload', 'back', 'back', ...alone, 'forward'])
  },
)

test('a double click leaves the focus where its first click has put it', async () => {
  const { page } = await bench.open('chat')
  await page.evaluate(() => {
    document.body.innerHTML = '<input><button>쓰기</button>'
    // The second press would move the focus back to the button if its mousedown kept the default
    // action.
    document.querySelector('button')!.onclick = () => document.querySelector('input')!.focus()
  })
  await page.locator('button').dblclick()
  await page.locator('input:focus').waitFor()
})

test('a double click on a video fills the screen', async () => {
  const { page } = await bench.open('chat')
  await page.evaluate(async () => {
    const video = Object.assign(document.createElement('video'), { controls: true })
    const canvas = document.createElement('canvas')
    const context = canvas.getContext('2d')!
    // A canvas stream gives the video something to play without a media file.
    video.srcObject = canvas.captureStream()
    context.fillRect(0, 0, 9, 9)
    document.body.replaceChildren(video)
    await video.play()
  })
  await page.locator('video').dblclick()
  await page.locator('video:fullscreen').waitFor()
})
