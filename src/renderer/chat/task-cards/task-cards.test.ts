/*
 * Opens the chat page with prepared agent answers and checks the suggested cards from outside: by
 * text, focus and the calls that reach the agent. `send` delivers the agent's events, and `called`
 * is awaited for a call by its name. The first test reloads the cards while a button is held down;
 * the second follows one card from its display to the message that is sent.
 */
import { expect, test } from 'vitest'
import { usePageBench } from '../../../../test/support/page-bench.js'

const bench = usePageBench()
const READY = { conversationId: 'a', vendor: 'claude', agent: { status: 'ready' } }
/**
 * Only the first card is in 매출 and the other 29 are in 광고, so the 매출 tab leaves a single row.
 */
const cards = Array.from({ length: 30 }, (_, index) => ({
  id: `c${index}`,
  category: index ? '광고' : '매출',
  title: `카드 ${index}`,
  reason: '지금이에요',
  promptTemplate: '{쇼핑몰} 매출을 정리해줘',
}))

test('the reasons are read again when the chat comes to the screen, and no click is lost if they are the same', async () => {
  // The answer reads this variable at each call, so a new value appears with the next load.
  let reason = '어제예요'
  const { page, called, send } = await bench.open('chat', {
    answers: {
      'agent.getTaskCards': () => ({ version: 'v', cards: [{ ...cards[0], reason }] }),
      'agent.getTaskCardVisibility': () => true,
    },
  })
  await send('agent.onState', READY)
  await called('agent.getTaskCards')
  // Both events are needed: only a change from hidden to visible loads the cards again.
  async function comeBack() {
    await send('agent.onTaskCardVisibilityChanged', false)
    await send('agent.onTaskCardVisibilityChanged', true)
    await called('agent.getTaskCards')
  }
  await page.getByText(reason).waitFor()
  reason = '오늘이에요'
  await comeBack()
  await page.getByText(reason).waitFor()

  // The press begins before the reload and ends after it. If the button were replaced in between,
  // the browser would send it no click.
  await page.getByRole('button', { name: '부탁하기' }).hover()
  await page.mouse.down()
  await comeBack()
  await page.evaluate(() => new Promise(requestAnimationFrame))
  await page.mouse.up()
  expect(await page.locator('#input').inputValue()).toContain('매출을 정리해줘')
})

test('a card is reported when it can be seen; a shop change drops its reason and its draft', async () => {
  // Only the first load has cards. The later ones give null, so the old cards stay and the loss of
  // their reason can be seen.
  let loads = 0
  const { page, calls, called, send } = await bench.open('chat', {
    answers: {
      'agent.getTaskCards': () => (loads++ ? null : { version: 'v', shop: 's', shopName: '가게', cards }),
      'agent.getTaskCardVisibility': () => false,
      'agent.figmaStatus': () => ({ status: 'needs-auth' }),
      'agent.send': () => ({ stopReason: 'end_turn' }),
    },
  })
  const reported = () =>
    calls.flatMap(([name, event]) => (name === 'agent.queueTaskCardEvent' ? [event as Record<string, string>] : []))
  await send('agent.onState', READY)
  await page.getByRole('button', { name: '연결하기' }).click()
  await called('agent.figmaLogin')
  await page.getByRole('button', { name: '닫기' }).click()
  await page.getByRole('button', { name: '추천', exact: true }).focus()
  // The steps wrap around from the first tab: 광고, then 매출.
  for (const key of ['ArrowLeft', 'ArrowLeft']) await page.keyboard.press(key)
  const chosen = page.getByRole('toolbar', { name: '일 카테고리' }).locator('[tabindex="0"]')
  expect(await chosen.evaluate((button) => [button.textContent, button === document.activeElement])).toEqual([
    '매출',
    true,
  ])
  // The view is still hidden, and the Figma card is local, so nothing may be reported yet.
  expect(reported()).toEqual([])

  await send('agent.onTaskCardVisibilityChanged', true)
  await called('agent.queueTaskCardEvent')
  await page.getByRole('button', { name: '부탁하기' }).click()
  await called('agent.queueTaskCardEvent')
  await send('agent.onTaskCardShopChanged', { shop: 't', shopName: '다른 가게' })
  expect(await page.locator('.task-card p').allInnerTexts()).toEqual(['카드 0'])
  await page.keyboard.press('Enter')
  // The text keeps the shop name that was filled in at the click, but the call names no card any
  // more.
  expect(await called('agent.send')).toEqual([
    'agent.send',
    '가게 매출을 정리해줘',
    [],
    { screen: false, browser: null },
  ])
  expect(reported().map(({ type, cardId, shop }) => [type, cardId, shop])).toEqual([
    ['shown', 'c0', 's'],
    ['clicked', 'c0', 's'],
  ])
})
