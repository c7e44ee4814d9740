import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { createPageBench } from '../page-bench.js'
import { median, type Row, report } from './report.js'

const LENGTH = 200_000
const ITEMS = 5_000
const FRAMES = 300

vi.setConfig({ testTimeout: 300_000, hookTimeout: 60_000 })
const rows: Row[] = []
let bench: Awaited<ReturnType<typeof createPageBench>>
beforeAll(async () => {
  bench = await createPageBench()
})
afterAll(async () => {
  await bench.dispose()
  report('the conversation on the chat page', rows)
})

const chapter = (number: number) => `### ${number}번째 캠페인

광고비가 **12.${number}%** 늘었고 \`roas\`는 [보고서](https://shop.example/r)에서 볼 수 있어요. 9/8~14에 가장 많이 썼어요.

- 메타 **1,240만원**
- 구글 620만원

| 쿠폰 | 사용 |
|---|---:|
| 추석 감사 | ${number * 7} |

`
const answer = Array.from({ length: LENGTH / 150 }, (_, index) => chapter(index))
  .join('')
  .slice(0, LENGTH)
const conversation = Array.from({ length: ITEMS }, (_, index) =>
  index % 2
    ? { id: `i${index + 1}`, kind: 'agent', markdown: chapter(index) }
    : { id: `i${index + 1}`, kind: 'user', text: `${index}번째 질문이에요` },
)

/** Opens a stored conversation, then streams an answer into it, one piece a frame. */
async function measure(items: object[], text: string) {
  const saveConversation = ({ from = 0, items }: { from?: number; items: object[] }) => ({
    saved: true,
    count: from + items.length,
  })
  const { page } = await bench.open('chat', {
    viewport: { width: 420, height: 900 },
    answers: { 'agent.saveConversation': saveConversation as never },
  })
  const taken = await page.evaluate(
    async ([items, pieces]) => {
      const { sendNews } = globalThis as unknown as { sendNews(news: unknown[]): void }
      const frame = () => new Promise<number>((done) => requestAnimationFrame(done))
      await document.fonts.ready
      await frame()
      const before = performance.now()
      sendNews(['agent.onRestoreConversation', { id: 'c1', items }])
      await frame()
      // Comes after the frame is laid out and painted.
      await new Promise((done) => setTimeout(done))
      const open = performance.now() - before
      const times = [await frame()]
      for (const text of pieces) {
        const content = { type: 'text', text }
        sendNews(['agent.onUpdate', { update: { sessionUpdate: 'agent_message_chunk', content } }])
        times.push(await frame())
      }
      return { open, seconds: (times.at(-1)! - times[0]!) / 1_000 }
    },
    [items, text.match(new RegExp(`.{1,${Math.ceil(text.length / FRAMES)}}`, 'gs')) ?? []] as const,
  )
  await page.close()
  return { open: taken.open, rate: FRAMES / taken.seconds }
}

it.each([
  [`an answer of ${LENGTH} characters`, [{ id: 'i1', kind: 'agent', markdown: answer }], [], answer],
  [`a conversation of ${ITEMS} items`, conversation, conversation, answer.slice(0, 20_000)],
])('%s', async (what, stored, before, text) => {
  const opened: number[] = []
  const rates: number[] = []
  for (let round = 0; round < 5; round += 1) {
    opened.push((await measure(stored, '')).open)
    rates.push((await measure(before, text)).rate)
  }
  rows.push(
    { what: `${what}: opens`, ours: median(opened), unit: 'ms', aim: 'below 300', met: median(opened) < 300 },
    { what: `${what}: streams`, ours: median(rates), unit: 'frames/s', aim: 'at least 55', met: median(rates) >= 55 },
  )
  expect(rates.every((rate) => rate > 0)).toBe(true)
})
