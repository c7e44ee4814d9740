/*
 * Drives the connect card and the Figma card in a real page, with the agent's side played by the
 * test. send delivers an event to the page, and called waits for a request from the page and
 * returns its name followed by its arguments. The tests concentrate on order: late events of an
 * earlier login, states that arrive in the middle of a login, and notices that have to go once
 * their cause is gone.
 */
import { expect, test } from 'vitest'
import { usePageBench } from '../../../../test/support/page-bench.js'

const bench = usePageBench()
/**
 * A state in which the Claude login has run out. Other tests spread it and replace just the agent
 * or the vendor.
 */
const lapsed = {
  vendor: 'claude',
  vendorLabel: 'Claude',
  conversationId: 'a-1',
  agent: { status: 'login_required', mcpConnected: false, error: null },
  turn: { running: false, unseen: false },
}

test('the Claude login stays in the card whatever the state says, and follows only its own progress', async () => {
  const { page, send, called } = await bench.open('chat', {
    viewport: { width: 320, height: 600 },
    answers: {
      'agent.claudeLogin': () => ({ ok: true }),
      'agent.submitLoginCode': (code: string) => ({ ok: code !== '' }),
      'agent.restart': () => ({ ok: true }),
      'agent.send': () => ({ stopReason: 'end_turn' }),
    },
  })
  const title = () => page.locator('#connectTitle').innerText()
  async function start() {
    await page.getByRole('button', { name: 'Claude 로그인' }).click()
    // Element 0 is the name of the request, so element 1 is the login id that the page made up.
    return (await called('agent.claudeLogin'))[1]
  }
  // This status gives the card both its login button and the button for another try.
  await send('agent.onState', lapsed)
  // A single refused request doesn't mean that the login is gone.
  await page.getByRole('button', { name: '다시 시도' }).click()
  await called('agent.restart')
  const cancelled = await start()
  await page.getByRole('button', { name: '취소' }).click()
  await called('agent.cancelLogin')
  const loginId = await start()
  // Comes from the first login, which was cancelled, while the second one runs. If ids weren't
  // compared, it would close the second login.
  await send('agent.onLoginProgress', { loginId: cancelled, phase: 'cancelled' })
  // The state still says login_required; drawing it would replace the login's texts with the first
  // card.
  await send('agent.onState', lapsed)
  expect(await title()).toBe('브라우저에서 Claude에 로그인해 주세요')

  await send('agent.onLoginProgress', { loginId, phase: 'url', url: 'https://vendor.example' })
  await send('agent.onLoginProgress', { loginId, phase: 'waiting_code' })
  // At a width of 320 px the card with the link and the code field must not need sideways
  // scrolling.
  expect(await page.locator('#connectCard').evaluate((card) => card.scrollWidth - card.clientWidth)).toBe(0)
  // The code field got the focus with 'waiting_code', so this sends an empty code. The refusal
  // shows in the placeholder by which the next line finds the field.
  await page.keyboard.press('Enter')
  await page.getByPlaceholder('코드를 다시 확인해 주세요').fill('abc')
  await page.keyboard.press('Enter')
  // The accepted code leaves the button disabled until the agent reports how the login ended.
  await page.getByRole('button', { name: '확인 중…', disabled: true }).waitFor()
  await send('agent.onLoginProgress', { loginId, phase: 'done' })
  expect(await page.locator('#connectCard').isVisible()).toBe(false)

  await send('agent.onState', { ...lapsed, agent: { status: 'ready' } })
  // Returns the notices before and after a message is sent, to tell those that a message clears
  // from those that stay.
  const noticeAfterMessage = async () => {
    const before = await page.locator('#notices').innerText()
    await page.locator('#input').fill('다시')
    await page.locator('#input').press('Enter')
    await called('agent.send')
    return [before, await page.locator('#notices').innerText()]
  }
  // The request to send the question again has done its job once a message is sent.
  expect(await noticeAfterMessage()).toEqual([expect.stringContaining('방금 질문을 다시 보내 주세요.'), ''])
  const warning = '설정 파일에 오류가 있어요.'
  await send('agent.onNotice', warning)
  // A warning from the agent is not tied to the message, so it is still there afterwards.
  expect(await noticeAfterMessage()).toEqual([warning, warning])
})

test('the Figma card recovers from a refusal and a failure, and ignores a login that was closed', async () => {
  // Taken one by one: the first login is refused, and the next two are started.
  const answers = [{ ok: false, error: '준비된 뒤 눌러 주세요.' }, { ok: true }, { ok: true }]
  // Read at the time of each status request, so a later assignment changes what the page is told.
  let status = 'needs-auth'
  const { page, send, called } = await bench.open('chat', {
    answers: { 'agent.figmaLogin': () => answers.shift(), 'agent.figmaStatus': () => ({ status }) },
  })
  const card = page.locator('#figmaCard')
  async function start() {
    await card.getByRole('button', { name: '피그마 연결' }).click()
    return (await called('agent.figmaLogin'))[1]
  }
  await send('agent.onFigmaRequired', { vendorLabel: 'Codex' })
  // The vendor's label from the event is put into the card's text.
  expect(await card.innerText()).toContain('Codex가 피그마 파일을')
  await start()
  await card.getByText('준비된 뒤 눌러 주세요.').waitFor()
  // The argument is evaluated first: the button is pressed and the id is read before the failure
  // is sent for that id.
  await send('agent.onFigmaLoginProgress', { loginId: await start(), phase: 'failed' })
  await card.getByText('피그마 연결이 확인되지 않았어요').waitFor()

  const loginId = await start()
  await send('agent.onFigmaLoginProgress', { loginId, phase: 'url', url: 'https://figma.example/login' })
  // A second request during the login must leave the link alone; the press below proves that it is
  // still there.
  await send('agent.onFigmaRequired', { vendorLabel: 'Codex' })
  await card.getByRole('button', { name: /링크 열기/ }).click()
  expect((await called('agent.openExternal'))[1]).toBe('https://figma.example/login')
  await card.getByRole('button', { name: '닫기' }).click()
  await called('agent.cancelFigmaLogin')
  // Closing the card has dropped the id, so this late success must neither show the card nor leave
  // a notice.
  await send('agent.onFigmaLoginProgress', { loginId, phase: 'done' })
  expect([await card.isVisible(), await page.locator('#notices').innerText()]).toEqual([false, ''])

  await send('agent.onFigmaRequired', { vendorLabel: 'Codex' })
  await card.waitFor()
  // With no login running, a status that turns out connected is enough to hide the card.
  status = 'connected'
  await send('agent.onFigmaChanged', undefined)
  await card.waitFor({ state: 'hidden' })
})

test('a failed connection is no longer reported once the shop is connected another way', async () => {
  const { page, send } = await bench.open('chat', {
    answers: { 'agent.connect': () => ({ ok: false, error: '취소' }) },
  })
  const ready = { ...lapsed, onboardingCompleted: true, agent: { status: 'ready', mcpConnected: false, error: null } }
  await send('agent.onState', { ...ready, wrenfield: { status: 'disconnected' } })
  await page.locator('#connectBtn').click()
  await page.getByText('연결 실패: 취소').waitFor()
  // The page itself reported the failed attempt, and a connected shop takes that notice away.
  await send('agent.onState', { ...ready, wrenfield: { status: 'connected' } })
  expect(await page.locator('#notices').innerText()).toBe('')

  // The task itself has found no network.
  const error = 'fetch failed'
  // This failure reaches the page as a notice from the agent, so the page has not stored its text
  // the way it does for its own button.
  await send('agent.onNotice', `렌필드 연결 실패: ${error}`)
  await send('agent.onState', { ...ready, wrenfield: { status: 'disconnected', error } })
  expect(await page.locator('#notices').innerText()).toContain(error)
  await send('agent.onState', { ...ready, wrenfield: { status: 'connected', error: null } })
  expect(await page.locator('#notices').innerText()).toBe('')
})

test('an agent that cannot be used offers its settings and another attempt, and is no longer reported after that', async () => {
  const { page, send, called } = await bench.open('chat', {
    answers: { 'agent.openSettings': () => ({ ok: true }), 'agent.restart': () => ({ ok: true }) },
  })
  const press = (name: string) => page.locator('#connectCard').getByRole('button', { name }).click()
  const error = 'OpenCode를 찾지 못했어요.'
  await send('agent.onNotice', error)
  await send('agent.onState', { ...lapsed, vendor: 'opencode', agent: { status: 'not_installed', error } })
  await press('설치 방법 보기')
  expect(await called('agent.openSettings')).toEqual(['agent.openSettings', 'agents'])
  // Opening the settings solves nothing yet, so the error stays on screen until the agent starts
  // again.
  expect(await page.locator('#notices').innerText()).toBe(error)
  await press('다시 시도')
  await called('agent.restart')
  await send('agent.onState', { ...lapsed, agent: { status: 'starting', error: null } })
  expect(await page.locator('#notices').innerText()).toBe('')
})
