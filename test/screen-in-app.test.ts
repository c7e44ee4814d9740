import { expect, it } from 'vitest'
import { ask, callTools } from './chat-page.js'
import { startSampleApp } from './sample-app.js'
import { refIn } from './screen-rig.js'

it.each(['claude', 'codex', 'opencode'] as const)(
  '%s points at a button and fills the campaign form',
  async (vendor) => {
    const { chat, product } = await startSampleApp({ vendor })
    expect(await ask(chat, '이 화면에서 쿠폰은 어디서 만들어?')).toContain('쿠폰 만들기를 누르면 돼요.')
    expect(await product.locator('#wfd-agent-callout').innerText()).toContain('쿠폰')

    // Reached inside the page, as a user would.
    await product.getByRole('link', { name: '주문', exact: true }).click()
    await product.getByRole('region', { name: '주문 목록' }).waitFor()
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
