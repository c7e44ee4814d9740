/*
 * Drives the chat page's menus in a browser page, with canned answers in place of the main process
 * and the hub. Each test opens its own page, acts by mouse or keyboard, and then checks the
 * recorded calls, the focus or the visible text. Several tests are about timing: an answer that
 * arrives after the user has moved on, or a redraw that happens under the focus.
 */
import { expect, test, vi } from 'vitest'
import { openChatPage } from '../../../../test/support/chat-bench.js'
import { type PageOptions, usePageBench } from '../../../../test/support/page-bench.js'

const bench = usePageBench()
const openChat = (options?: PageOptions) => openChatPage(bench, options)

// Walks through the picker without a mouse. The sequence is one continuous session, so each step
// relies on the focus that the step before it left behind.
test('agent, model and settings are chosen by keyboard', async () => {
  const { page, called } = await openChat({
    answers: Object.fromEntries(
      ['setModel', 'setVendor', 'setOption'].map((name) => [`agent.${name}`, () => ({ ok: true })]),
    ),
  })
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  const focused = () => page.locator(':focus')
  await page.locator('#modelBtn').press('Enter')
  // Typed straight after opening, which works only if the search field has the focus. The capitals
  // also show that the search ignores case.
  await page.keyboard.type('SONN')
  await press('ArrowDown', 'Enter')
  expect(await called('agent.setModel')).toEqual(['agent.setModel', 'claude', 'sonnet'])

  await page.locator('#modelBtn').press('Enter')
  await page.getByRole('button', { name: '추론 강도: 높음' }).press('Enter')
  await press('ArrowUp', 'Enter')
  expect(await called('agent.setOption')).toEqual(['agent.setOption', 'claude', 'effort', 'low'])
  // The button's accessible name carries the current value, so finding it under '낮음' shows that
  // the list was redrawn after the choice.
  await page.getByRole('button', { name: '추론 강도: 낮음' }).press('Enter')
  // One Esc closes the values, one the picker, and the focus returns to where it was.
  await press('Escape')
  expect(await focused().getAttribute('aria-label')).toBe('추론 강도: 낮음')
  await press('Escape')
  expect(await focused().getAttribute('id')).toBe('modelBtn')

  // Enter reopens the picker in the search field. Shift+Tab goes back to the selected tab, the
  // only one in the tab order, and ArrowDown shows the next agent, Codex. Tab returns to the
  // search field, ArrowDown enters the list and Enter presses its row, which switches the agent.
  await press('Enter', 'Shift+Tab', 'ArrowDown', 'Tab', 'ArrowDown', 'Enter')
  expect(await called('agent.setVendor')).toEqual(['agent.setVendor', 'codex'])
})

test('the question before a deletion waits while the user looks elsewhere', async () => {
  // Two different shops, so the rows name them; the check of the small texts below depends on
  // that.
  const stored = [
    { id: 'b-2', title: '지난 쿠폰', tenantName: '새봄결', updatedAt: 1, count: 3 },
    { id: 'b-3', title: '지난 쿠폰 2', tenantName: '담솔리빙', updatedAt: 1, count: 3 },
  ]
  const { page, called } = await openChat({
    answers: {
      'agent.listConversations': () => stored,
      'agent.deleteConversation': () => ({ ok: true }),
    },
  })
  // A draft kept under the conversation's id, to show at the end that the deletion removes it as
  // well.
  await page.evaluate(`localStorage.setItem('draft b-2', '쓰던 글')`)
  await page.click('#historyBtn')
  await page.locator('#historyList .remove').last().focus()
  // Tab from the last button leaves the menu, which has to close it.
  await page.keyboard.press('Tab')
  expect(await page.locator('#historyMenu').isVisible()).toBe(false)
  await page.click('#historyBtn')
  expect(await page.locator('#historyList small').allInnerTexts()).toEqual([
    expect.stringContaining('새봄결'),
    expect.stringContaining('담솔리빙'),
  ])
  // Matches one button only: the other one is called '지난 쿠폰 2 삭제', which doesn't contain this
  // name.
  await page.getByRole('button', { name: '지난 쿠폰 삭제' }).click()
  await page.getByRole('dialog', { name: '지난 쿠폰 이 대화를 지울까요?' }).waitFor()
  // Imitates switching to another window and back. The dialog must survive it, or the click on
  // '지우기' finds nothing.
  for (const type of ['blur', 'focus']) await page.evaluate((name) => window.dispatchEvent(new Event(name)), type)
  await page.getByRole('button', { name: '지우기' }).click()
  expect(await called('agent.deleteConversation')).toEqual(['agent.deleteConversation', 'b-2'])
  // Polled, since the draft may go only after the recorded call has been answered.
  await expect.poll(() => page.evaluate(`localStorage.getItem('draft b-2')`)).toBe(null)
})

test('Enter after the login to the hub deletes no conversation', async () => {
  const stored = [1, 2].map((count) => ({ id: `b-${count}`, title: `지난 쿠폰 ${count}`, updatedAt: 1, count }))
  const { page, calls, send } = await openChat({
    answers: {
      'agent.listConversations': () => stored,
      'hub.status': () => ({ state: 'password_needed' }),
      'hub.login': async () => {
        // The new status arrives before the login is answered, while the login button is still
        // disabled. The hub rows then skip their own redraw and leave it to the end of the submit
        // handler.
        await send('hub.onStatus', { state: 'ready' })
        return { ok: true }
      },
    },
  })
  await page.click('#historyBtn')
  await page.getByLabel('이메일').fill('jimin@shop.example')
  await page.getByLabel('비밀번호').fill('secret')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: '벡슬리로 이어 하기' }).waitFor()
  // The form that had the focus is gone by now. This Enter has to land on a conversation's row,
  // which opens it, and not on the delete button beside it.
  await page.keyboard.press('Enter')
  await vi.waitUntil(() => calls.some(([name]) => name === 'agent.openTask'))
  expect(await page.getByRole('dialog').isVisible()).toBe(false)
})

test('a conversation that arrives from the phone after the menu was left opens nothing', async () => {
  // Takes over the promise's `resolve`, so that the test decides when the phone's conversation
  // arrives.
  let arrive = (_answer: object) => {}
  const { page, calls, called } = await openChat({
    answers: {
      'hub.status': () => ({ state: 'ready' }),
      'hub.vexlyList': () => ({ ok: true, conversations: [{ id: 'v-1', title: '주말 쿠폰' }] }),
      'hub.fromVexly': () => new Promise((resolve) => (arrive = resolve)),
    },
  })
  await page.click('#historyBtn')
  await page.getByRole('button', { name: '벡슬리 대화 이어 받기' }).click()
  await page.getByRole('button', { name: '주말 쿠폰' }).click()
  await called('hub.fromVexly')
  // Clicking the input closes the menu while the request is still running.
  await page.click('#input')
  await page.keyboard.type('이번 주')
  arrive({ ok: true, id: 'b-1' })
  await page.getByText('벡슬리 대화를 가져왔어요. 작업 목록에서 열 수 있어요.').waitFor()
  // Typing goes on after the notice; the full text in the input proves that the focus wasn't taken
  // away.
  await page.keyboard.type(' 매출')
  expect(await page.inputValue('#input')).toBe('이번 주 매출')
  expect(calls.filter(([name]) => name === 'agent.openTask')).toEqual([])
})

// Tries a refused name first and an accepted one second in the same field. Only the accepted one
// selects the new project and closes the menu.
test('the task moves to a category as soon as it is named; a refused name stays', async () => {
  const { page, called } = await openChat({
    answers: {
      'agent.addFolder': (name: string) =>
        name === '단골' ? { ok: true, project: { id: 'p-1' } } : { ok: false, error: '50개까지예요.' },
      'agent.selectProject': () => ({ ok: true }),
    },
  })
  await page.click('#projectBtn')
  const name = page.getByLabel('새 분류 폴더 이름')
  await name.fill('행사')
  await name.press('Enter')
  await page.getByText('분류 폴더를 만들지 못했어요: 50개까지예요.').waitFor()
  expect(await name.inputValue()).toBe('행사')
  await name.fill('단골')
  await name.press('Enter')
  expect(await called('agent.selectProject')).toEqual(['agent.selectProject', 'p-1'])
  expect(await page.locator('#projectMenu').isVisible()).toBe(false)
})

test('an open menu leaves its notice in view', async () => {
  const { page } = await openChat({
    answers: {
      'hub.status': () => ({ state: 'password_needed' }),
      'hub.login': () => ({ ok: false, error: '비밀번호가 달라요.' }),
    },
  })
  await page.click('#historyBtn')
  await page.getByLabel('이메일').fill('jimin@shop.example')
  await page.getByLabel('비밀번호').fill('secret')
  await page.getByLabel('비밀번호').press('Enter')
  // A trial click does all the checks of a real one without clicking, so it fails if the open menu
  // covers the notice.
  await page.getByText('비밀번호가 달라요.').click({ trial: true })
})

test('the login to the hub names the member who is signed in now', async () => {
  // Read anew at each status request, so changing it later acts as another member's sign-in.
  let email = 'jimin@shop.example'
  const { page } = await openChat({ answers: { 'hub.status': () => ({ state: 'password_needed', email }) } })
  await page.click('#historyBtn')
  await page.getByLabel('비밀번호').fill('secret')
  await page.keyboard.press('Escape')
  email = 'sua@shop.example'
  await page.click('#historyBtn')
  // Polled because the menu fills the form only once the status has been read. The password typed
  // for the first member must be gone by then.
  await expect.poll(() => page.getByLabel('이메일').inputValue()).toBe(email)
  expect(await page.getByLabel('비밀번호').inputValue()).toBe('')
})
