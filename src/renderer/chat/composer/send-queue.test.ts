import { expect, test } from 'vitest'
import type { TurnAnswer } from '../../../shared/prompts.js'
import type { SteerResult } from '../../../shared/sessions.js'
import { createTranscript } from '../../../shared/transcript/transcript-model.js'
import { type MessageContent, NO_CONTENT } from './attachments.js'
import { createSendQueue } from './send-queue.js'

const tab = (tabId: string) => ({ tabId, title: '광고', url: 'https://ads.example/', scopeRevision: 1 })
const WITH_FILE: MessageContent = {
  ...NO_CONTENT,
  payload: [{ kind: 'path', path: '/a.pdf', name: 'a.pdf' }],
  shown: [{ name: 'a.pdf', source: '/a.pdf' }],
}

/** A page with a task whose agent answers when the test says so. */
function openPage() {
  const transcript = createTranscript()
  const calls: string[] = []
  const notices: string[] = []
  let busy = false
  let endTurn: (answer: TurnAnswer) => void = () => {}
  let endSteer: (answer: SteerResult) => void = () => {}
  const queue = createSendQueue(
    {
      transcript,
      get busy() {
        return busy
      },
      changed() {},
      moveToEnd: transcript.moveToEnd,
      startTurn() {
        busy = true
      },
      endTurn() {
        busy = false
      },
    },
    (text) => notices.push(text),
    {
      send(text) {
        calls.push(`send ${text}`)
        return new Promise((done) => {
          endTurn = done
        })
      },
      steer(text) {
        calls.push(`steer ${text}`)
        return new Promise((done) => {
          endSteer = done
        })
      },
      queueTaskCardEvent() {},
      async cancel() {
        calls.push('cancel')
      },
    },
  )
  queue.follow({ isReady: true, isRunning: false })
  return {
    write: (text: string, content = NO_CONTENT) => void queue.submit(text, content, { steers: true }),
    queue: (text: string) => void queue.submit(text),
    turnEnds: (answer: TurnAnswer = { stopReason: 'end_turn' }) => endTurn(answer),
    turnStops: () => endTurn({ stopReason: 'cancelled' }),
    steerEnds: (outcome: SteerResult['outcome'], error?: string) => endSteer({ outcome, ...(error && { error }) }),
    stop: () => void queue.cancelTurn(),
    setTaskState: (isReady: boolean, isRunning: boolean) => queue.follow({ isReady, isRunning }),
    reload() {
      transcript.addUser('가', null)
      transcript.addUser('파일도', '대기', WITH_FILE.shown)
      transcript.addUser('그림도', '대기', [{ name: '붙여넣은 그림.png', source: null }])
      queue.restoreQueue()
    },
    seen: () => ({
      items: transcript.items.map((item) =>
        item.kind === 'user' ? item.text + (item.tag ? ` [${item.tag}]` : '') : '',
      ),
      calls,
      notices,
    }),
  }
}
type Page = ReturnType<typeof openPage>

test.each<{ name: string; steps: ((page: Page) => void)[]; items: string[]; calls: string[]; notices?: string[] }>([
  {
    name: 'what is written during a turn goes into it, or waits for its end in order',
    steps: [
      (p) => p.write('가'),
      (p) => p.queue('나'),
      (p) => p.write('다'),
      (p) => p.steerEnds('steered'),
      (p) => p.turnEnds(),
    ],
    items: ['가', '다 [끼어들기]', '나'],
    calls: ['send 가', 'steer 다', 'send 나'],
  },
  {
    name: 'a message that carries more than text, or speaks of another page, waits',
    steps: [
      (p) => p.write('가', { ...NO_CONTENT, browser: tab('1') }),
      (p) => p.write('나', { ...WITH_FILE, browser: tab('1') }),
      (p) => p.write('다', { ...NO_CONTENT, browser: tab('2') }),
      (p) => p.write('라', { ...NO_CONTENT, browser: tab('1') }),
    ],
    items: ['가', '라 [끼어들기]', '나 [대기]', '다 [대기]'],
    calls: ['send 가', 'steer 라'],
  },
  {
    name: 'an agent that takes nothing into its turn is stopped quietly, and the message goes first',
    steps: [
      (p) => p.write('가'),
      (p) => p.queue('나'),
      (p) => p.write('다'),
      (p) => p.steerEnds('unsupported'),
      (p) => p.turnStops(),
    ],
    items: ['가', '나 [대기]', '다'],
    calls: ['send 가', 'steer 다', 'cancel', 'send 다'],
  },
  {
    name: 'a user who stops that turn too hears that it has stopped',
    steps: [
      (p) => p.write('가'),
      (p) => p.write('나'),
      (p) => p.steerEnds('unsupported'),
      (p) => p.stop(),
      (p) => p.turnStops(),
    ],
    items: ['가', '나 [취소]'],
    calls: ['send 가', 'steer 나', 'cancel', 'cancel'],
    notices: ['요청이 중지됐어요. 다시 보내 주세요.'],
  },
  {
    name: 'the turn was over already when the agent refused',
    steps: [(p) => p.write('가'), (p) => p.write('나'), (p) => p.turnEnds(), (p) => p.steerEnds('unsupported')],
    items: ['가', '나'],
    calls: ['send 가', 'steer 나', 'send 나'],
  },
  {
    name: 'a text that did not reach the turn follows it',
    steps: [
      (p) => p.write('가'),
      (p) => p.write('나'),
      (p) => p.steerEnds('failed', '잠시 안 돼요.'),
      (p) => p.turnEnds(),
    ],
    items: ['가', '나'],
    calls: ['send 가', 'steer 나', 'send 나'],
    notices: ['잠시 안 돼요.'],
  },
  {
    name: 'after a stop nothing goes out that was written before it',
    steps: [
      (p) => p.write('가'),
      (p) => p.queue('나'),
      (p) => p.write('다'),
      (p) => p.stop(),
      (p) => p.turnStops(),
      (p) => p.steerEnds('promptRequired'),
    ],
    items: ['가', '다 [취소]', '나 [취소]'],
    calls: ['send 가', 'steer 다', 'cancel'],
    notices: ['요청이 중지됐어요. 다시 보내 주세요.'],
  },
  {
    name: 'an agent that is gone gets none of the waiting messages',
    steps: [
      (p) => p.write('가'),
      (p) => p.queue('나'),
      (p) => p.setTaskState(false, true),
      (p) => p.turnEnds({ error: '끊겼어요.', closed: true }),
    ],
    items: ['가', '나 [취소]'],
    calls: ['send 가'],
  },
  {
    name: 'a page that loads again follows the running turn and keeps what can still be sent',
    steps: [
      (p) => p.setTaskState(true, true),
      (p) => p.reload(),
      (p) => p.queue('나'),
      (p) => p.setTaskState(true, false),
    ],
    items: ['가', '그림도 [취소]', '나 [대기]', '파일도'],
    calls: ['send 파일도'],
  },
])('$name', async ({ steps, items, calls, notices = [] }) => {
  const page = openPage()
  for (const step of steps) {
    step(page)
    // Answers arrive as promises; all of them have settled by then.
    await new Promise(setImmediate)
  }
  expect(page.seen()).toEqual({ items, calls, notices })
})
