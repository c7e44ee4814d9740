import { expect, it, vi } from 'vitest'
import { ask, callTools, untilReady } from './support/chat-page.js'
import { startSampleApp } from './support/sample-app.js'
import { refIn } from './support/screen-rig.js'

vi.setConfig({ testTimeout: 300_000 })

it.each(['claude', 'codex', 'opencode'] as const)(
  '%s points at a button, fills the campaign form and reaches every screen tool',
  async (vendor) => {
    const { chat, product } = await startSampleApp({ vendor })
    expect(await ask(chat, '이 화면에서 쿠폰은 어디서 만들어?')).toContain('쿠폰 만들기를 누르면 돼요.')
    expect(await product.locator('#wfd-agent-callout').innerText()).toContain('쿠폰')

    // Reached inside the page, as a user would.
    await product.getByRole('link', { name: '주문', exact: true }).click()
    await product.getByRole('region', { name: '주문 목록' }).waitFor()
    await product.locator('#wfd-agent-callout').waitFor({ state: 'detached' })
    const note = { type: 'type', ref: '@textbox 담당자 메모', text: '' }
    const steps: [tool: string, input: object, answer: RegExp][] = [
      [
        'screen_data_read',
        { item: '/api/orders', max_bytes: 1024 },
        /"accessToken":"\*\*\*".*"phone":"010-\*{4}-\d{4}","email":"c\*\*\*@/,
      ],
      ['screen_navigate', { path: '/orders/alerts' }, /화면: \/orders\/alerts/],
      ['screen_type', { ref: note.ref, text: '금요일 휴무' }, /"담당자 메모" value="금요일 휴무"/],
      ['screen_click', { ref: '@button 메모 비우기' }, /heading "메모를 비울까요\?"/],
      ['screen_click', { ref: '@button 삭제' }, /사람이 직접 눌러야 해요: "삭제"/],
      ['screen_press', { key: 'Escape' }, /"담당자 메모" value="금요일 휴무"/],
      ['screen_batch', { actions: [note] }, /배치를 끝냈어요.*textbox "담당자 메모" (?!value="금)/s],
      ['screen_scroll', { ref: '@button 저장' }, /스크롤했어요/],
      ['screen_screenshot', {}, /스크린샷 \d+×\d+px/],
      ['screen_click_at', { x: 2, y: 2 }, /\(2, 2\)를 눌렀어요/],
      ['screen_navigate', { path: '/crm/campaigns/new' }, /화면: \/crm\/campaigns\/new/],
      ['screen_select', { ref: '@combobox 보낼 시각', value: '15:00' }, /"15:00"을 골랐어요/],
    ]
    const answers = await callTools(chat, ...steps.map(([tool, input]): [string, object] => [tool, input]))
    expect(answers).toEqual(steps.map(([, , answer]) => expect.stringMatching(answer)))

    expect(await ask(chat, '이 캠페인 폼 채워줘')).toContain('직접 눌러 주세요.')
    expect(await product.getByLabel('캠페인 이름').inputValue()).toBe('주말 감사 캠페인')
    await product.getByText('에이전트가 폼 작업을 마쳤어요').waitFor()

    const [audience, , name, , pressed, left] = await callTools(
      chat,
      ['form_invoke', { id: 'previewAudience' }],
      ['form_set_field', { field_id: 'name', value: '[봄] 신상' }],
      ['form_read', { field_id: 'name' }],
      'screen_snapshot',
      ['screen_click', { ref: '@button 예약 등록' }],
      ['screen_navigate', { path: '/dashboard' }],
    )
    expect([audience, name]).toEqual([expect.stringMatching(/"size": \d+/), expect.stringContaining('[봄] 신상')])
    expect(pressed).toContain('사람이 직접 눌러야 해요')
    expect(left).toContain('저장하지 않은 내용이 있어')
    const unpressed = chat.getByText('에이전트가 "예약 등록" 버튼은 누르지 않았어요. 직접 눌러 주세요.')
    await unpressed.waitFor()

    // The count of the audience waits until the user has pressed the stop button.
    await product.route('**/api/crm/segments', async (route) => {
      await product.getByRole('button', { name: '중단' }).click()
      await route.continue()
    })
    const [, refused] = await callTools(
      chat,
      ['form_invoke', { id: 'previewAudience' }],
      ['form_set_field', { field_id: 'name', value: '늦은 글' }],
    )
    expect(refused).toContain('이번 요청에서는 폼을 더 만지지 않아요.')
    expect(await unpressed.isVisible()).toBe(false)
    expect(await product.getByLabel('캠페인 이름').inputValue()).toBe('[봄] 신상')
  },
)

it('works in a task that is not shown, and leaves the focus and the text of the shown one alone', async () => {
  const { app, chat, product } = await startSampleApp()
  const [snapshot = ''] = await callTools(chat, ['screen_navigate', { path: '/orders/alerts' }])
  await chat.getByRole('button', { name: '새 대화' }).click()
  const shown = await app.view('chat', [chat])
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
