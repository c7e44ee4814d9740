/*
 * Tests the title bar's wording directly and the rest in a real page. There, `send` plays the main
 * process by pushing states, `called` gives a recorded call with its arguments, and `answers`
 * decides what a request returns. A click therefore changes nothing in the state by itself: each
 * test sends the state that would follow. The cases cover the activity badge, the room for window
 * buttons, the tabs and the update button.
 */
import { expect, test } from 'vitest'
import { type PageOptions, usePageBench } from '../../../test/support/page-bench.js'
import { describeUpdate } from './titlebar-words.js'

const bench = usePageBench()

const ready = { agent: { status: 'ready' }, turn: { running: false, unseen: false }, update: null }
const open = (options: PageOptions = {}) => bench.open('titlebar', { hash: 'darwin', ...options })
const tab = (tabId: string, title: string, more = {}) => ({ tabId, title, url: `https://${tabId}.example/`, ...more })

test('the update button says what a press does', () => {
  // Each case names only what differs from an available update without a phase.
  const words = (update: object) => describeUpdate({ available: true, version: '0.2.4', ...update })
  expect(describeUpdate({ available: false })).toBeNull()
  expect(
    [{}, { phase: 'downloading' }, { phase: 'ready' }, { store: true }, { error: '연결이 끊겼어요' }].map(words),
  ).toEqual([
    { text: '업데이트 · 새 버전 0.2.4', title: '새 버전을 내려받아요', failed: false, busy: false },
    { text: '내려받는 중 0%', title: '새 버전을 내려받아요', failed: false, busy: true },
    { text: '설치 · 새 버전 0.2.4', title: '설치하면 앱이 다시 시작돼요', failed: false, busy: false },
    { text: 'Store에서 업데이트 · 0.2.4', title: 'Microsoft Store를 열어 업데이트해요', failed: false, busy: false },
    { text: '업데이트 실패 · 다시 시도', title: '연결이 끊겼어요', failed: true, busy: false },
  ])
})

test('the agent button tells what goes on in all tasks', async () => {
  const { page, send } = await open()
  const agent = page.locator('#agent')
  const look = async () => ({
    label: await agent.getAttribute('aria-label'),
    shown: await agent
      .locator('.name, [data-badge]:visible')
      .evaluateAll((parts) => parts.map((part) => part.dataset.badge ?? part.textContent).join(' ')),
    dot: await page.locator('#agentDot').isVisible(),
    ring: await page.locator('#ring').isVisible(),
    bell: await page.locator('#bell').isVisible(),
  })

  // No task view has arrived yet, so the words and the badge come from the current turn.
  await send('agent.onState', { ...ready, turn: { running: false, unseen: true } })
  expect(await look()).toEqual({
    label: '작업이 끝났어요 · 에이전트 패널 열기 (⌘J)',
    shown: '1 에이전트 ⌘J',
    ...{ dot: false, ring: false, bell: true },
  })
  // From here on the counts of the task view decide: the state sent next has nothing unseen, yet
  // the bell stays.
  await send('agent.onTaskState', { runningCount: 2, attentionCount: 1 })
  await send('agent.onState', ready)
  await send('agent.onDrawer', { open: true })
  expect(await look()).toEqual({
    label: '2개 실행 중 · 1개 확인 필요 · 에이전트 패널 닫기 (⌘J)',
    shown: '2개 실행 중 1 에이전트 ⌘J',
    ...{ dot: false, ring: true, bell: true },
  })
  await send('agent.onTaskState', { runningCount: 0, attentionCount: 0 })
  expect(await look()).toMatchObject({ shown: '에이전트 ⌘J', dot: true, ring: false, bell: false })
})

test("the bar makes room for a Mac's window buttons, unless the window is in full screen", async () => {
  const { page, send } = await open()
  const left = async () => (await page.getByRole('button').first().boundingBox())?.x
  // The distance is measured as a difference, so it doesn't depend on the bar's own padding.
  const beside = Number(await left())
  await send('agent.onFullScreen', { on: true })
  expect(beside - Number(await left())).toBe(76)
})

test('tabs keep focus and place when they are drawn again, and move by keyboard', async () => {
  const { page, send, called } = await open({
    answers: { 'agent.browserAction': ({ type }: { type: string }) => ({ ok: type !== 'close' }) },
  })
  const tabs = Array.from({ length: 12 }, (_, index) => tab(`t${index}`, `주문 ${index}`))
  // Without a title, a sleeping tab takes its accessible name from the fallback words, and its
  // tooltip has two lines instead of three.
  tabs[11] = tab('t11', '', { sleeping: true })
  const show = (activeTabId: string) =>
    send('agent.onBrowserState', { opened: activeTabId !== 'wrenfield', activeTabId, tabs })
  await show('wrenfield')
  const last = page.getByRole('tab', { name: '업무 탭 (잠든 탭)' })
  expect(await last.getAttribute('title')).toBe('잠든 탭이에요. 누르면 다시 열어요.\nhttps://t11.example/')

  await page.getByRole('tab', { name: '렌필드' }).focus()
  await page.keyboard.press('End')
  // The key only asks for the selection; the tab becomes the active one when the next state says
  // so.
  expect(await called('agent.browserAction')).toEqual(['agent.browserAction', { type: 'select', tabId: 't11' }])
  await show('t11')
  const scrolled = () => page.locator('#tabs').evaluate((strip) => strip.scrollLeft)
  const place = await scrolled()
  expect(place).toBeGreaterThan(0)
  // Drawing the same selected tab again must not scroll.
  await show('t11')
  expect(await scrolled()).toBe(place)
  // The pointer is not over the strip, so the narrower strip scrolls until the selected tab is
  // visible again.
  await page.setViewportSize({ width: 700, height: 40 })
  await expect.poll(scrolled).toBeGreaterThan(place)
  expect((await page.locator('.space').boundingBox())?.width).toBe(40)
  await page.locator('#tabs').hover()
  // The strip turns a vertical wheel into a horizontal scroll, so -2000 takes it back to its left
  // end.
  await page.mouse.wheel(0, -2_000)
  await expect.poll(scrolled).toBe(0)
  // The selected tab is now out of sight, but it hasn't changed, so a redraw leaves the user's
  // scroll position alone.
  await show('t11')
  expect(await scrolled()).toBe(0)
  expect(await last.evaluate((button) => [button === document.activeElement, button.tabIndex])).toEqual([true, 0])
  // t11 is the last tab, so the arrow wraps round to the first.
  await page.keyboard.press('ArrowRight')
  expect(await called('agent.browserAction')).toEqual(['agent.browserAction', { type: 'select', tabId: 'wrenfield' }])

  // Titles change in the middle of a click.
  await page.setViewportSize({ width: 1200, height: 40 })
  // Shortens the array that `show` reads, so the next state has only t0 to t2.
  tabs.length = 3
  await show('t1')
  await page.getByRole('tab', { name: '주문 2' }).hover()
  // A click needs its press and release on the same element. If the redraw in between replaced the
  // button, no selection would be sent.
  await page.mouse.down()
  tabs[0] = tab('t0', '카페24 관리자 - 주문 관리')
  tabs[2] = tab('t2', '주문 둘')
  await show('t1')
  await page.mouse.up()
  expect(await called('agent.browserAction')).toEqual(['agent.browserAction', { type: 'select', tabId: 't2' }])

  await page.getByRole('button', { name: '주문 1 닫기' }).click()
  // The refusal appears as a tooltip, and the next browser state puts the usual one back.
  await page.getByTitle('탭을 열지 못했어요. 다시 시도해 주세요.').waitFor()
  await show('t1')
  expect(await page.locator('#browser').getAttribute('title')).toBe('브라우저 탭 접기')
})

test('an install request can be repeated, and a late answer changes nothing', async () => {
  // Holds one rejecter for each request, so the test decides when and in which order they fail.
  const answers: { fail(error: Error): void }[] = []
  const { page, send, called } = await open({
    answers: { 'agent.installUpdate': () => new Promise((_done, fail) => answers.push({ fail })) },
  })
  const update = page.locator('#update')
  const phase = (name: string) =>
    send('agent.onState', { ...ready, update: { available: true, phase: name, version: '0.2.4' } })

  await phase('ready')
  await update.click()
  await called('agent.installUpdate')
  expect([await update.innerText(), await update.isDisabled()]).toEqual(['설치 확인 중…', true])
  await phase('confirming')
  // Back in 'ready', the button can be pressed again although the first request is still
  // unanswered.
  await phase('ready')
  expect(await update.isEnabled()).toBe(true)

  await update.click()
  await called('agent.installUpdate')
  // The first request fails while the second is pending. The frame awaited next gives the page
  // time to react, and the button must stay disabled.
  answers[0]?.fail(new Error('old'))
  await page.evaluate(() => new Promise(requestAnimationFrame))
  expect(await update.isDisabled()).toBe(true)
  // Only the failure of the latest request shows the error and enables the button for another try.
  answers[1]?.fail(new Error('new'))
  await page.getByText('업데이트 실패 · 다시 시도').waitFor()
  expect(await update.isEnabled()).toBe(true)
})
