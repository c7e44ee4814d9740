import { expect, it, vi } from 'vitest'
import { ask, callTools, untilReady } from './chat-page.js'
import { startSampleApp } from './sample-app.js'
import { refIn } from './screen-rig.js'

vi.setConfig({ testTimeout: 180_000 })

it.each(['claude', 'codex', 'opencode'] as const)(
  '%s points at a button and fills the campaign form',
  async (vendor) => {
    const { chat, product } = await startSampleApp({ vendor })
    expect(await ask(chat, '이 화면에서 쿠폰은 어디서 만들어?')).toContain('쿠폰 만들기를 누르면 돼요.')
    expect(await product.locator('#wfd-agent-callout').innerText()).toContain('쿠폰')

    // Reached inside the page, as a user would.
    await product.getByRole('link', { name: '주문', exact: true }).click()
    await product.getByRole('region', { name: '주문 목록' }).waitFor()
    await product.locator('#wfd-agent-callout').waitFor({ state: 'detached' })
    const [orders, , picture] = await callTools(
      chat,
      ['screen_data_read', { item: '/api/orders', max_bytes: 1024 }],
      ['screen_navigate', { path: '/crm/campaigns/new' }],
      'screen_screenshot',
    )
    expect(orders).toMatch(/"accessToken":"\*\*\*".*"phone":"010-\*{4}-\d{4}","email":"c\*\*\*@/)
    expect(picture).toContain('스크린샷')

    expect(await ask(chat, '이 캠페인 폼 채워줘')).toContain('직접 눌러 주세요.')
    expect(await product.getByLabel('캠페인 이름').inputValue()).toBe('주말 감사 캠페인')
    await product.getByText('에이전트가 폼 작업을 마쳤어요').waitFor()

    const [audience, , name, snapshot = ''] = await callTools(
      chat,
      ['form_invoke', { id: 'previewAudience' }],
      ['form_set_field', { field_id: 'name', value: '[봄] 신상' }],
      ['form_read', { field_id: 'name' }],
      'screen_snapshot',
    )
    expect([audience, name]).toEqual([expect.stringMatching(/"size": \d+/), expect.stringContaining('[봄] 신상')])
    const [pressed, left] = await callTools(
      chat,
      ['screen_click', { ref: refIn(snapshot, '예약 등록') }],
      ['screen_navigate', { path: '/dashboard' }],
    )
    expect(pressed).toContain('사람이 직접 눌러야 해요')
    expect(left).toContain('저장하지 않은 내용이 있어')
    await chat.getByText('에이전트가 "예약 등록" 버튼은 누르지 않았어요. 직접 눌러 주세요.').waitFor()
  },
)

it('works in a task that is not shown, and leaves the focus and the text of the shown one alone', async () => {
  const { app, chat, product } = await startSampleApp()
  const [snapshot = ''] = await callTools(chat, ['screen_navigate', { path: '/orders/alerts' }])
  await chat.getByRole('button', { name: '새 대화' }).click()
  await expect.poll(() => app.views('chat').length, { timeout: 30_000 }).toBe(2)
  const shown = app.views('chat').find((page) => page !== chat)!
  await untilReady(shown, 'connected')
  const window = await app.openWindow()
  const box = shown.getByRole('textbox', { name: '메시지' })
  await expect.poll(() => shown.evaluate('document.hasFocus()'), { timeout: 30_000 }).toBe(true)
  await box.fill('쓰던 글 ')

  const actions = [
    { type: 'type', ref: refIn(snapshot, '담당자 메모'), text: '숨은 작업의 메모' },
    { type: 'type', ref: refIn(snapshot, '시작일'), text: '2026-09-04' },
  ]
  const lines = [`screen_batch ${JSON.stringify({ actions })}`, 'screen_press {"key":"Tab"}', 'screen_screenshot']
  await chat.evaluate(`agent.send(${JSON.stringify(lines.map((line) => `도구 ${line}`).join('\n'))})`)
  const results = () => chat.getByRole('log').textContent()
  await expect.poll(results, { timeout: 30_000 }).toMatch(/배치를 끝냈어요.*Tab 키를 눌렀어요.*스크린샷 \d+×/s)
  expect(await product.evaluate(`document.querySelector('.editable').textContent`)).toBe('숨은 작업의 메모')
  await window.keyboard.type('ok')
  await expect.poll(() => box.inputValue(), { timeout: 10_000 }).toBe('쓰던 글 ok')
})
