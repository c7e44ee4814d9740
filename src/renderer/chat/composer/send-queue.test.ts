/*
 * Plays scripted situations against the real send queue and transcript, with a fake agent that
 * answers only when a step tells it to. `openPage` builds a new page for each table row and
 * returns the steps to choose from: some call the queue, others settle the promises that `send`
 * and `steer` left open. The loop at the end lets promises settle after each step, so a row fixes
 * which answer comes before which message. Then the transcript, the agent's calls, the notices and
 * the returned messages are compared.
 */
import { expect, test } from 'vitest'
import type { AgentStatus } from '../../../shared/app-state.js'
import type { PromptRunResult } from '../../../shared/prompts.js'
import type { SteerResult } from '../../../shared/sessions.js'
import { createTranscript } from '../../../shared/transcript/transcript-model.js'
import { type MessageContent, NO_CONTENT } from './attachments.js'
import { createSendQueue } from './send-queue.js'

const tab = (tabId: string) => ({ tabId, title: '광고', url: 'https://ads.example/', scopeRevision: 1 })
/**
 * A page that `send` logs as 'refuse'. No row expects that word: a message that was steered in
 * vain must go out without the tab it named.
 */
const CLOSED = tab('closed')
/**
 * A payload makes a message more than plain text: during a turn it waits even when written with
 * `steers`, and while the agent starts it doesn't join its neighbours.
 */
const WITH_FILE: MessageContent = {
  ...NO_CONTENT,
  payload: [{ kind: 'path', path: '/a.pdf', name: 'a.pdf' }],
  shown: [{ name: 'a.pdf', source: '/a.pdf' }],
}

/** A page with a task whose agent answers when the test says so. */
function openPage() {
  const transcript = createTranscript()
  const calls: string[] = []
  // Holds what is on display, not all that was shown, since `end` empties it. After 가, a stop and
  // 나, it is empty: submitting 나 has ended the notice about the stop.
  const notices: string[] = []
  const givenBack: string[] = []
  let busy = false
  // One variable is enough, as the queue sends one turn at a time. Before the first `send` it does
  // nothing; a turn that the page only follows ends through `setTaskState` instead.
  let endTurn: (answer: PromptRunResult) => void = () => {}
  // Several texts can be on their way into a turn at once, and `steerEnds` answers the oldest
  // first. With 나 and 다 open, the first 'unsupported' queues 나; after `turnStops` has let it go
  // out, the next one meets a newer turn, so 다 is steered again and joins the end of this list.
  const steers: ((answer: SteerResult) => void)[] = []
  const queue = createSendQueue(
    {
      transcript,
      // A getter, because the queue reads `busy` afresh at each decision. A plain property would
      // keep the initial false, and what is written during a turn would start another one.
      get busy() {
        return busy
      },
      markDirty() {},
      wait: transcript.wait,
      moveToEnd: transcript.moveToEnd,
      startTurn() {
        busy = true
      },
      // The queue calls this before it looks for the next message, and it starts none while `busy`
      // is true.
      endTurn() {
        busy = false
      },
    },
    { show: (text) => notices.push(text), end: () => notices.splice(0) },
    {
      send(text, _attachments, options) {
        calls.push(`${options?.browser?.tabId === CLOSED.tabId ? 'refuse' : 'send'} ${text}`)
        return new Promise((done) => {
          endTurn = done
        })
      },
      steer(text) {
        calls.push(`steer ${text}`)
        return new Promise((done) => steers.push(done))
      },
      queueTaskCardEvent() {},
      // Only records the stop. The turn goes on until the row settles `send`, so `stop` is
      // followed by `turnStops`, or by `turnEnds` with 'cancelled'.
      async cancel() {
        calls.push('cancel')
      },
    },
    (messages) => givenBack.push(...messages.map(({ text }) => text)),
  )
  // Without this the queue takes the agent for not ready, and the first message would wait instead
  // of starting a turn.
  queue.follow({ status: 'ready', isRunning: false })
  return {
    // May go into the running turn, while `queue` below waits for its end. The promise is dropped,
    // since for a message that starts a turn it resolves only when that turn is over.
    write: (text: string, content = NO_CONTENT) => void queue.submit(text, content, { steers: true }),
    queue: (text: string) => void queue.submit(text),
    turnEnds: (answer: PromptRunResult = { stopReason: 'end_turn' }) => endTurn(answer),
    turnStops: () => endTurn({ stopReason: 'cancelled' }),
    steerEnds: (outcome: SteerResult['outcome'], error?: string) =>
      steers.shift()?.({ outcome, ...(error && { error }) }),
    stop: () => void queue.cancelTurn(),
    // The two values change independently: 'closed' with a running turn is an agent lost in
    // mid-turn. The queue gives 나 back at that moment; if it held on to it until `turnEnds`, a
    // 'ready' in between would let 나 go out.
    setTaskState: (status: AgentStatus, isRunning: boolean) => queue.follow({ status, isRunning }),
    reload() {
      // Both items bypass the queue, like those of a stored conversation. `restoreQueue` then
      // turns the tag 대기 into 취소 and leaves 가, which has none, as it is.
      transcript.addUser('가', null)
      transcript.addUser('나', '대기')
      queue.restoreQueue()
    },
    seen: () => ({
      items: transcript.items.map((item) =>
        item.kind === 'user' ? item.text + (item.tag ? ` [${item.tag}]` : '') : '',
      ),
      calls,
      notices,
      givenBack,
    }),
  }
}
type Page = ReturnType<typeof openPage>

test.each<{
  name: string
  steps: ((page: Page) => void)[]
  /**
   * Order counts. A waiting message moves to the end as its turn begins, so in the first row 나,
   * though written before 다, comes after it and has lost its tag.
   */
  items: string[]
  calls: string[]
  /**
   * Left out, this and `givenBack` mean that nothing may be there, not that it goes unchecked.
   */
  notices?: string[]
  givenBack?: string[]
}>([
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
    name: 'words go into the turn whatever page is on screen; a message that carries more waits',
    steps: [
      (p) => p.write('가', { ...NO_CONTENT, browser: tab('1') }),
      (p) => p.write('나', { ...WITH_FILE, browser: tab('1') }),
      (p) => p.write('다', { ...NO_CONTENT, browser: tab('2') }),
      (p) => p.write('라', { ...NO_CONTENT, browser: tab('1') }),
    ],
    items: ['가', '다 [끼어들기]', '라 [끼어들기]', '나 [대기]'],
    calls: ['send 가', 'steer 다', 'steer 라'],
  },
  {
    name: 'the task stops an agent that takes nothing into its turn: without a notice, and the message goes first',
    steps: [
      (p) => p.write('가'),
      (p) => p.queue('나'),
      (p) => p.write('다'),
      (p) => p.steerEnds('unsupported'),
      (p) => p.turnStops(),
    ],
    items: ['가', '다', '나 [대기]'],
    calls: ['send 가', 'steer 다', 'send 다'],
  },
  {
    name: 'messages for which a turn is stopped go out as one request: the last may take back the first',
    steps: [
      (p) => p.write('가'),
      (p) => p.queue('나'),
      (p) => p.write('다'),
      (p) => p.write('라', { ...NO_CONTENT, browser: CLOSED }),
      (p) => p.steerEnds('unsupported'),
      (p) => p.steerEnds('unsupported'),
      (p) => p.turnStops(),
    ],
    items: ['가', '다', '라', '나 [대기]'],
    calls: ['send 가', 'steer 다', 'steer 라', 'send 다\n\n라'],
  },
  {
    name: 'a message that comes as the next turn begins stops that one, too',
    steps: [
      (p) => p.write('가'),
      (p) => p.write('나'),
      (p) => p.write('다'),
      (p) => p.steerEnds('unsupported'),
      (p) => p.turnStops(),
      (p) => p.steerEnds('unsupported'),
      (p) => p.steerEnds('unsupported'),
      (p) => p.turnStops(),
    ],
    items: ['가', '나', '다'],
    calls: ['send 가', 'steer 나', 'steer 다', 'send 나', 'steer 다', 'send 다'],
  },
  {
    name: 'the user stops the turn that is being stopped for a message',
    steps: [
      (p) => p.write('가'),
      (p) => p.write('나'),
      (p) => p.steerEnds('unsupported'),
      (p) => p.stop(),
      (p) => p.turnStops(),
    ],
    items: ['가', '나 [취소]'],
    calls: ['send 가', 'steer 나', 'cancel'],
    notices: ['요청이 중지됐어요. 다시 보내 주세요.'],
  },
  {
    name: 'a turn is stopped whose work may be done',
    steps: [
      (p) => p.write('가'),
      (p) => p.stop(),
      (p) => p.turnEnds({ stopReason: 'cancelled', notice: '결과를 먼저 확인해 주세요.' }),
    ],
    items: ['가'],
    calls: ['send 가', 'cancel'],
    notices: ['결과를 먼저 확인해 주세요.'],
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
    name: 'an agent that is gone gets none of the waiting messages; they return to the user',
    steps: [
      (p) => p.write('가'),
      (p) => p.queue('나'),
      (p) => p.setTaskState('closed', true),
      (p) => p.turnEnds({ error: '끊겼어요.', closed: true }),
    ],
    items: ['가', '나 [취소]'],
    calls: ['send 가'],
    givenBack: ['나'],
  },
  {
    name: 'what waits for an agent that is lost does not go to the one that replaces it in the running turn',
    steps: [
      (p) => p.write('가'),
      (p) => p.queue('나'),
      (p) => p.setTaskState('closed', true),
      (p) => p.setTaskState('ready', true),
      (p) => p.turnEnds({ error: '다시 보내 주세요.', closed: false }),
    ],
    items: ['가', '나 [취소]'],
    calls: ['send 가'],
    notices: ['다시 보내 주세요.'],
    givenBack: ['나'],
  },
  {
    name: 'why a turn has failed is told until the next message, not only until the next turn',
    steps: [
      (p) => p.write('가'),
      (p) => p.queue('나'),
      (p) => p.turnEnds({ error: '사용량을 다 썼어요.', closed: false }),
    ],
    items: ['가', '나'],
    calls: ['send 가', 'send 나'],
    notices: ['사용량을 다 썼어요.'],
  },
  {
    name: 'the next message ends that notice',
    steps: [(p) => p.write('가'), (p) => p.turnStops(), (p) => p.write('나')],
    items: ['가', '나'],
    calls: ['send 가', 'send 나'],
  },
  {
    name: 'what is written while the agent starts, or waits while it is replaced, is sent once it is ready',
    steps: [
      (p) => p.setTaskState('starting', false),
      (p) => p.write('가'),
      (p) => p.setTaskState('ready', false),
      (p) => p.queue('나'),
      (p) => p.setTaskState('refreshing', false),
      (p) => p.turnEnds(),
      (p) => p.setTaskState('ready', false),
    ],
    items: ['가', '나'],
    calls: ['send 가', 'send 나'],
  },
  {
    name: 'what waits for the start goes out as one request, as far as it is about one page and carries nothing else',
    steps: [
      (p) => p.setTaskState('starting', false),
      (p) => p.write('보내 줘'),
      (p) => p.write('아니, 보내지 마'),
      (p) => p.write('이 주문은?', { ...NO_CONTENT, browser: tab('1') }),
      (p) => p.setTaskState('ready', false),
      (p) => p.turnEnds(),
    ],
    items: ['보내 줘', '아니, 보내지 마', '이 주문은?'],
    calls: ['send 보내 줘\n\n아니, 보내지 마', 'send 이 주문은?'],
  },
  {
    name: 'a file that waits for the start goes with its own message',
    steps: [
      (p) => p.setTaskState('starting', false),
      (p) => p.write('가', WITH_FILE),
      (p) => p.write('나'),
      (p) => p.setTaskState('ready', false),
    ],
    items: ['가', '나 [대기]'],
    calls: ['send 가'],
  },
  {
    name: 'a page that loads again follows the running turn, and sends nothing from before',
    steps: [
      (p) => p.setTaskState('ready', true),
      (p) => p.reload(),
      (p) => p.setTaskState('ready', false),
      (p) => p.write('다'),
    ],
    items: ['가', '나 [취소]', '다'],
    calls: ['send 다'],
  },
])('$name', async ({ steps, items, calls, notices = [], givenBack = [] }) => {
  // Each row gets its own page, so a turn that one row leaves running doesn't reach the next.
  const page = openPage()
  for (const step of steps) {
    step(page)
    // Answers arrive as promises; all of them have settled by then.
    await new Promise(setImmediate)
  }
  expect(page.seen()).toEqual({ items, calls, notices, givenBack })
})
