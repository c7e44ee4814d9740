import { expect, test } from 'vitest'
import { usePageBench } from '../../../../test/support/page-bench.js'

const bench = usePageBench()

const block = (card: object) => `\n\n\`\`\`video-card\n${JSON.stringify(card)}\n\`\`\`\n\n`
const timeline = (title: string) =>
  block({
    view: 'timeline',
    title,
    durationS: 5,
    quoteWon: 100,
    scenes: [{ startS: 0, endS: 5, title: '<img src=x>' }],
  })
const state = (running: boolean) => ({ conversationId: 'c1', agent: { status: 'ready' }, turn: { running } })

const job = (status: string, more = {}) => block({ view: 'job', jobId: 12, title: '수분 크림', status, ...more })

test('only the last approval of a new answer can be pressed, and only once', async () => {
  const chat = await bench.open('chat', { answers: { 'agent.send': () => ({ stopReason: 'end_turn' }) } })
  const { page, send } = chat
  const say = (text: string) =>
    send('agent.onUpdate', {
      sessionId: 's',
      update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } },
    })
  const approvals = page.getByRole('button', { name: '이대로 영상 만들기' })
  const enabled = async () => Promise.all((await approvals.all()).map((button) => button.isEnabled()))

  await send('agent.onState', state(false))
  await send('agent.onRestoreConversation', {
    id: 'c1',
    items: [{ id: 'old', kind: 'agent', markdown: timeline('예전') }],
  })
  await expect.poll(enabled).toEqual([false])
  await page.getByRole('textbox', { name: '메시지' }).fill('다시')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: '보내기' }).waitFor()

  await send('agent.onState', state(true))
  await say(timeline('첫째') + timeline('둘째').slice(0, 60))
  await page.getByText('영상 카드 데이터').waitFor()
  await say(timeline('둘째').slice(60))
  await expect.poll(enabled).toEqual([false, false, false])
  await send('agent.onState', state(false))
  await expect.poll(enabled).toEqual([false, false, true])
  expect(await page.locator('.vc img').count()).toBe(0)

  await approvals.last().dblclick()
  await page.getByText('이대로 영상 만들어 줘.').waitFor()
  expect(chat.calls.filter(([name]) => name === 'agent.send').map(([, text]) => text)).toEqual([
    '다시',
    '이대로 영상 만들어 줘.',
  ])
  await expect.poll(() => page.locator('.vc button:enabled').count()).toBe(0)
})

test('a job shows its video once, in its last card, and keeps the scoring of earlier ones', async () => {
  const { page, send } = await bench.open('chat', {})
  await send('agent.onState', state(false))
  await send('agent.onRestoreConversation', {
    id: 'c1',
    items: [
      job('RUNNING'),
      job('DONE', { criteria: [{ state: 'off', label: '여백', note: '실제 13%' }] }),
      job('DONE'),
    ].map((markdown, at) => ({ id: `i${at}`, kind: 'agent', markdown })),
  })
  const titles = page.locator('.vc-title')
  await expect.poll(() => titles.count()).toBe(3)
  expect([await titles.first().isVisible(), await page.locator('.vc-money:visible').count()]).toEqual([true, 1])
  expect(await page.getByText('여백 · 실제 13%').isVisible()).toBe(true)
})
