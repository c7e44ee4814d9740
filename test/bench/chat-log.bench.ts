import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { createPageBench } from '../support/page-bench.js'
import { median, type Row, report } from './report.js'

const LENGTH = 200_000
const ITEMS = 5_000
const FRAMES = 300
/** About 4,000 characters a second: faster than any model writes. */
const PIECE = 70
const ROUNDS = 5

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

interface PageScope {
  sendEvent(event: unknown[]): void
  requestAnimationFrame(callback: (time: number) => void): void
  document: { fonts: { ready: Promise<unknown> } }
}

/** Opens a stored conversation, extends its last answer in each frame, and then idles for as long. */
async function measure(items: object[]) {
  const saveConversation = ({ from = 0, items }: { from?: number; items: object[] }) => ({
    saved: true,
    count: from + items.length,
  })
  const { page } = await bench.open('chat', {
    viewport: { width: 420, height: 900 },
    answers: { 'agent.saveConversation': saveConversation as never },
  })
  const pieces = Array.from({ length: FRAMES }, (_, index) => answer.slice(index * PIECE, (index + 1) * PIECE))
  const taken = await page.evaluate(
    async ([items, pieces]) => {
      const { sendEvent, requestAnimationFrame, document } = globalThis as unknown as PageScope
      const frame = () => new Promise<number>((done) => requestAnimationFrame(done))
      await document.fonts.ready
      await frame()
      const before = performance.now()
      sendEvent(['agent.onRestoreConversation', { id: 'c1', items }])
      await frame()
      // Comes after the frame is laid out and painted.
      await new Promise((done) => setTimeout(done))
      const open = performance.now() - before
      const rateOf = async (texts: string[]) => {
        const start = await frame()
        let end = start
        for (const text of texts) {
          const content = { type: 'text', text }
          sendEvent(['agent.onUpdate', { update: { sessionUpdate: 'agent_message_chunk', content } }])
          end = await frame()
        }
        return (texts.length / (end - start)) * 1_000
      }
      const rate = await rateOf(pieces)
      return { open, rate, idle: await rateOf(pieces.map(() => '')) }
    },
    [items, pieces] as const,
  )
  await page.close()
  return taken
}

it.each([
  [`an answer of ${LENGTH} characters`, [{ id: 'i1', kind: 'agent', markdown: answer }]],
  [`a conversation of ${ITEMS} items`, conversation],
])('%s', async (what, items) => {
  const taken: Awaited<ReturnType<typeof measure>>[] = []
  for (let round = 0; round < ROUNDS; round += 1) taken.push(await measure(items))
  const open = median(taken.map((one) => one.open))
  const rate = median(taken.map((one) => one.rate))
  const idle = median(taken.map((one) => one.idle))
  rows.push(
    { what: `${what}: opens`, ours: open, unit: 'ms', aim: 'below 300', met: open < 300 },
    { what: `${what}: streams`, ours: rate, beside: idle, unit: 'frames/s', aim: 'at least 55', met: rate >= 55 },
  )
  expect(rate).toBeGreaterThan(0)
})
