/*
 * Tests the conversation log in a real page: how answers are drawn while they stream in, what
 * markup in them may do, how scrolling follows the end, how long logs are cut down, and how
 * questions, tools and saving behave. openChat restores a conversation, and events are then sent
 * as the agent would send them. Because drawing is put off for a moment, most checks first wait
 * for the last words of the text, or poll until the layout has settled.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { stateWith } from '../../../test/support/blank-state.js'
import { type PageOptions, usePageBench } from '../../../test/support/page-bench.js'
import type { AskQuestion } from '../../shared/sessions.js'

const bench = usePageBench()

/**
 * One piece of an answer, in the form in which the agent streams it.
 */
const say = (text: string) => ({
  sessionId: 's',
  update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } },
})
/**
 * The blank line at the end makes repeated copies separate paragraphs, which gives the log height
 * to scroll.
 */
const PARAGRAPH = '이번 주에는 쿠폰을 쓴 손님이 조금 늘었어요. 자세한 수는 아래 표에 있어요.\n\n'
/** Drawing waits for at most one window of 60 ms. */
const drawn = (page: Page, text: string) =>
  page.waitForFunction((words) => document.querySelector('#log')?.textContent?.includes(words), text)

/**
 * Restores the given items as conversation 'c1' before anything else. The log is empty by default,
 * and stream adds text to the answer under way.
 */
async function openChat(items: object[] = [], options: PageOptions = {}) {
  const chat = await bench.open('chat', { viewport: { width: 420, height: 700 }, ...options })
  await chat.send('agent.onRestoreConversation', { id: 'c1', items })
  const log = chat.page.locator('#log')
  return { ...chat, log, stream: (text: string) => chat.send('agent.onUpdate', say(text)) }
}

/**
 * Puts together constructs whose meaning can change with later text: a heading underlined by the
 * next line, a list item with a second paragraph, a table row without its closing bar, link names
 * without a target, single tildes in two date ranges beside a real ~~ pair, and code longer than
 * 100 lines.
 */
const EVERYTHING = `- 하나
- <b>둘째</b>이에요
#쿠폰 #할인
---
제목
===
1. 먼저

   이어서
2. 다음
   \`\`\`js
   code
   \`\`\`

| 쿠폰 | 사용 |
|--|--:|
| 추석 | 1,104
| 신규 | 312 |

[보고서][one]와 [two], 9/8~14와 9/22~26, **1.5%**예요
<details><summary>더 보기</summary>

- 안쪽 **굵게**

</details>

\`\`\`chart
{"type":"bar","labels":["가"],"series":[{"data":[1]}]}
\`\`\`
\`\`\`sh
${'ls\n'.repeat(110)}\`\`\`
끝 ~~취소~~
- [x] 했어요
- [ ] 할게요
`
/** A new link target redraws all text above it. */
const ANSWERS = [EVERYTHING, `${EVERYTHING}\n[one]: https://a.example/b\n[two]: https://c.example/d\n`]

// Restores two equal turns and moves memberFrom, the index where this member's own items begin.
// With six items, 0 leaves both turns to the member, 3 just the second, and 6 none; the buttons
// must follow as 2, 1 and 0.
test('what another member has asked is reviewed and mended by nobody else', async () => {
  const claims = [{ claim: '쿠폰 발급', verdict: 'not_done', evidence: '' }]
  // Three items per turn, so the second turn starts at index 3.
  const turn = (id: string) => [
    { id: `${id}1`, kind: 'user', text: '쿠폰을 만들어 줘' },
    { id: `${id}2`, kind: 'agent', markdown: '만들었어요.', turnId: id },
    { id: `${id}3`, kind: 'review', reviewId: id, turnIds: [], status: 'done', result: { claims } },
  ]
  const { page, send } = await openChat()
  const names = ['여기까지 검수', '고쳐줘']
  // Counts the review button and the mend button, in this order.
  const counts = () => Promise.all(names.map((name) => page.getByRole('button', { name }).count()))
  const found = []
  for (const memberFrom of [0, 3, 6]) {
    await send('agent.onRestoreConversation', { id: 'c1', memberFrom, items: [...turn('a'), ...turn('b')] })
    found.push(await counts())
  }
  expect(found).toEqual([
    [2, 2],
    [1, 1],
    [0, 0],
  ])
})

// Draws the answer once as a whole and then in small pieces, and compares the markup. A difference
// means that text already drawn was not redrawn when later text changed its meaning.
test.each(ANSWERS)('an answer looks the same in whatever pieces it comes', async (answer) => {
  const { page } = await openChat()
  const [whole, ...streamed] = await page.evaluate(async (text) => {
    const { sendEvent } = globalThis as unknown as { sendEvent(event: unknown[]): void }
    const restore = (items: object[]) => sendEvent(['agent.onRestoreConversation', { id: 'c1', items }])
    // Besides the paragraph tags it drops white space and empty class attributes, which is why the
    // expected figure tag further down has no space in it.
    const look = () =>
      [...document.querySelectorAll('.part')]
        .map((part) => part.innerHTML)
        .join('')
        // Rows of a list look alike with a paragraph inside and without.
        .replaceAll(/ class=""|<\/?p>|\s/g, '')
    restore([{ id: 'i1', kind: 'agent', markdown: text }])
    const looks = [look()]
    // Pieces of 3 characters split markers such as ``` from what follows them, while 61 lets one
    // piece hold several lines at once.
    for (const size of [3, 61]) {
      // The finished call has to exist beforehand, because the updates in the loop name it by its
      // id 'a'.
      restore([{ id: 'i1', kind: 'tools', calls: [{ id: 'a', title: 'ls', status: 'completed' }] }])
      for (let at = 0; at < text.length; at += size) {
        const content = { type: 'text', text: text.slice(at, at + size) }
        sendEvent(['agent.onUpdate', { update: { sessionUpdate: 'agent_message_chunk', content } }])
        // The event of a finished call draws everything at once.
        sendEvent([
          'agent.onUpdate',
          { update: { sessionUpdate: 'tool_call_update', toolCallId: 'a', status: 'completed' } },
        ])
      }
      // Longer than the drawing window of 60 ms, so that a delayed drawing is done before the
      // markup is read.
      await new Promise((done) => setTimeout(done, 100))
      looks.push(look())
    }
    return looks
  }, answer)
  // Without this the comparison could pass although the chart was missing from each version.
  expect(whole).toContain('<figureclass="chart">')
  for (const look of streamed) expect(look).toBe(whole)
})

// The chart's text grows to 80,000 characters and never becomes valid. What stays on screen must
// be under 66,000, and the closing fence must still be noticed after the cut.
test('a chart whose text is far too long is shown as text, cut, and the answer goes on below it', async () => {
  const { page, log, stream } = await openChat()
  for (const text of ['```chart\n', 'x'.repeat(70_000), 'y'.repeat(10_000), '\n```\n다음 글']) {
    await stream(text)
    // Waits for the cut to show, so that the next 10,000 characters meet a block that is already
    // shortened.
    if (text.startsWith('x')) await drawn(page, 'xxx…')
  }
  await drawn(page, '다음 글')
  expect((await log.locator('pre').textContent())?.length).toBeLessThan(66_000)
})

// Both sections name their source [1] but give different addresses. Two links with the text '보고서'
// must come out; a second name that wasn't resolved would stay plain text and leave just one.
test('two sections of a long answer may name their sources alike', async () => {
  const section = (site: string) =>
    `${PARAGRAPH.repeat(40)}출처는 [보고서][1]예요.\n\n[1]: https://${site}/${'a'.repeat(300)}\n\n`
  const { log, send, stream } = await openChat([{ id: 'i1', kind: 'tools', calls: [{ id: 'a', title: 'ls' }] }])
  // The s flag lets the dot match line breaks, so the pieces of up to 200 characters join up to
  // the whole text.
  for (const piece of `${section('a.example')}${section('b.example')}끝`.match(/.{1,200}/gs) ?? []) {
    await stream(piece)
    // Draws everything at once.
    await send('agent.onUpdate', {
      update: { sessionUpdate: 'tool_call_update', toolCallId: 'a', status: 'completed' },
    })
  }
  expect(await log.locator('a').allTextContents()).toEqual(['보고서', '보고서'])
})

// The answer holds markup that would run scripts, restyle the page, press its buttons or load
// addresses if it was kept. Each check below looks at one of these effects, in the answer and in
// the page around it.
test('an answer reaches nothing outside of itself', async () => {
  const { page, log, stream, calls, called } = await openChat()
  const asked: string[] = []
  // Listens before the text is sent, so that a request made during the first drawing is counted as
  // well.
  page.on('request', (request) => asked.push(request.url()))
  await stream(`<script>document.title='x'</script><img src=x onerror="document.title='x'">
<style>header{display:none}</style><div style="position:fixed;inset:0" class="msg user" id="log" data-id="i9">덮개</div>
<label for="sendBtn">여기</label> <button popovertarget="historyMenu">메뉴</button> <input value="a"><form action="http://127.0.0.1/">
<iframe src="http://127.0.0.1/"></iframe><object data="http://127.0.0.1/"></object><svg><a xlink:href="http://127.0.0.1/">그림</a></svg>
<video src="http://192.168.0.1/a.mp4"></video>

![](javascript:alert(1)) ![사진](http://192.168.0.1/router?key=1#x) [열기](javascript:alert(1)) [주소](http://192.168.0.1/admin)

끝`)
  await drawn(page, '끝')
  // If the label had kept its for attribute, this press would reach the send button; the check for
  // calls below would see it.
  await page.getByText('여기').click()
  // A middle click normally opens a tab. The address has to go to the agent instead, and the page
  // must stay where it is.
  await page.getByRole('link', { name: '주소' }).click({ button: 'middle' })
  expect(await called('agent.openExternal')).toEqual(['agent.openExternal', 'http://192.168.0.1/admin'])

  const answer = log.locator('.msg.agent')
  expect(
    await answer
      .locator('script, style, iframe, object, form, input, label, svg, [style], [id], [class*=user]')
      .count(),
  ).toBe(0)
  // Buttons of the picture cards belong to the page, so they are left out of the count.
  expect(await answer.locator('button:not(.media *)').count()).toBe(0)
  expect(await page.title()).toBe('에이전트')
  expect(await page.locator('header').isVisible()).toBe(true)
  expect(calls.some(([name]) => name === 'agent.cancel' || name === 'agent.send')).toBe(false)
  expect(page.url()).toMatch(/chat\/index\.html$/)
  // The page loads its own files by file: and its pictures by wfmedia:, so another scheme here
  // would mean that the answer caused a request.
  expect(asked.filter((url) => !url.startsWith('file:') && !url.startsWith('wfmedia:'))).toEqual([])
})

// The three accepted forms become picture cards, and the backslashes of the Windows path turn into
// slashes. A script address, inline data and a relative path get no card.
test('a picture may be named by a file address or a Windows path, and by no other scheme', async () => {
  const { page, log, stream } = await openChat()
  const sources = ['file:///tmp/a.png', 'C:/shop/a.png', 'C:\\shop\\.made\\a.png']
  const refused = ['javascript:alert(1)', 'data:image/png;base64,AAAA', './a.png']
  await stream(`${[...sources, ...refused].map((source) => `![](${source})\n\n`).join('')}끝`)
  await drawn(page, '끝')
  expect(await log.locator('.media').evaluateAll((cards) => cards.map((card) => card.dataset.source))).toEqual([
    'file:///tmp/a.png',
    'C:/shop/a.png',
    'C:/shop/.made/a.png',
  ])
  // A picture must load through the page's own wfmedia: scheme, not straight from the address in
  // the answer.
  expect(await log.locator('.msg.agent [src]:not([src^="wfmedia:"])').count()).toBe(0)
})

test('a picture from an unknown address asks first, and shows what the address tells', async () => {
  const answers = {
    'agent.allowMedia': (url: string) =>
      url.includes('v') ? { ok: true, mime: 'video/mp4' } : { ok: false, error: '없어요' },
  }
  const { page, log, stream, calls } = await openChat([], { answers: answers as never })
  // The second picture sits inside a link, so pressing its button could also open that link; the
  // last check rules this out.
  await stream('- ![시안](https://a.example/v?key=1)\n- [![둘](https://a.example/x)](https://a.example/)\n')
  const [first, second] = [log.locator('.media').first(), log.locator('.media').nth(1)]
  await second.getByRole('button', { name: '불러오기' }).click()
  await second.getByText('없어요').waitFor()
  // The pressed button is redrawn with the refusal, and a keyboard user must still have the focus
  // on a button in the card.
  await second.locator('button:focus').waitFor()
  // The full address, query included, is shown before anything is loaded, so that the reader can
  // judge it.
  expect(await first.textContent()).toBe('확인되지 않은 주소예요 · https://a.example/v?key=1불러오기')
  // The card that the reader has dealt with stays while the answer grows, also when its row turns into a paragraph.
  await stream('\n- 다음 글이에요')
  await drawn(page, '다음 글이에요')
  expect(await second.textContent()).toContain('없어요')
  expect(calls.some(([name]) => name === 'agent.openExternal')).toBe(false)
})

// Goes through the cases one after another: following at the end, a selection during a redraw,
// reading further up, coming back with the End key, and a list that shrinks and grows at once.
test('the end is followed only while the reader is there, and a selection stays', async () => {
  const { page, log, stream } = await openChat([{ id: 'i1', kind: 'user', text: '질문' }])
  // The distance below the visible part, 0 at the very end. It is rounded because scrollTop may be
  // a fraction.
  const fromEnd = () => log.evaluate((list) => Math.round(list.scrollHeight - list.scrollTop - list.clientHeight))
  const atEnd = () => expect.poll(fromEnd).toBe(0)
  // Twelve rounds of three paragraphs are far more than the window of 700 px can show.
  for (let round = 0; round < 12; round += 1) await stream(PARAGRAPH.repeat(3))
  await stream('고른 글')
  await drawn(page, '고른 글')
  await atEnd()

  // Three clicks select the whole paragraph, which the next piece of text then makes longer.
  await log.locator('p').last().click({ clickCount: 3 })
  await stream('은 그대로예요. **그리고** 이어져요.')
  await drawn(page, '이어져요')
  expect(await page.evaluate(() => String(getSelection()))).toContain('고른 글')

  await log.hover()
  await page.mouse.wheel(0, -300)
  // Wheel scrolling takes effect a little later, so the position is measured only after it has
  // moved.
  await expect.poll(fromEnd).toBeGreaterThan(200)
  const place = () => log.evaluate((list) => list.scrollTop)
  const held = await place()
  await stream(`\n\n${PARAGRAPH.repeat(20)}`)
  await stream('마지막 글')
  await drawn(page, '마지막 글')
  // The text arrives below the reader, so the position may shift by a rounding difference at most.
  expect(Math.abs((await place()) - held)).toBeLessThan(2)

  await log.focus()
  await page.keyboard.press('End')
  await atEnd()
  await stream(`\n\n${PARAGRAPH.repeat(5)}새 끝`)
  await drawn(page, '새 끝')
  await atEnd()

  // The list gets shorter and then longer before the browser has reported the scroll that the first change caused.
  await page.evaluate(`(async () => {
    const frame = () => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn, 200)))
    const last = document.querySelector('#log > [data-id]:has(.part)')
    last.style.height = last.offsetHeight + 30 + 'px'
    await frame()
    last.style.height = ''
    last.offsetHeight
    sendEvent(${JSON.stringify(['agent.onUpdate', say(`\n\n${PARAGRAPH.repeat(5)}줄었다 늘어난 끝`)])})
  })()`)
  // Reading offsetHeight forces a layout, so the list has already become 30 px shorter when the
  // new text makes it grow. The end must be followed although the scroll position moved without
  // the reader.
  await drawn(page, '줄었다 늘어난 끝')
  await atEnd()
})

const CHART = '```chart\n{"type":"line","labels":["가","나"],"series":[{"data":[1,2]}]}\n```\n\n'
/**
 * A pair of event name and state, which is the form that sendEvent takes; the first test below
 * splits it for send.
 */
const turn = (running: boolean) => ['agent.onState', stateWith({ agent: { status: 'ready' }, turn: { running } })]

// The page is opened in the middle of a turn: the user's item is marked as running, and the answer
// starts only after that. The note must appear in the log, in the announcement for screen readers
// and in what is saved.
test('a turn that was running before the page began says how it was cut off', async () => {
  const { page, send, stream, called, log } = await openChat([
    { id: 'i1', kind: 'user', text: '매출은?', running: true },
  ])
  const [event, running] = turn(true)
  await send(event as string, running)
  await stream('이번 주 매출은')
  // Sent while the turn still runs, so the note is there when the turn ends and the announcement
  // is made.
  await send('agent.onTurnNote', '여기서 잘렸어요.')
  await send(event as string, turn(false)[1])
  expect(await log.locator('.note').innerText()).toBe('여기서 잘렸어요.')
  expect(await page.locator('#announcement').textContent()).toBe('이번 주 매출은\n여기서 잘렸어요.')
  // An earlier save may not hold the note yet, so this is asked again until one does.
  const isSaved = async () => JSON.stringify(await called('agent.saveConversation')).includes('"kind":"note"')
  await expect.poll(isSaved).toBe(true)
})
const rewritten = { type: 'text', text: `네. ${PARAGRAPH}${CHART}` }

// In both cases the log loses height before it gains more: the activity line goes away, or the
// answer with its chart is drawn again. A log that took the shorter moment for scrolling by the
// reader would stop following.
test.each([
  ['the activity line goes, and a chart comes', [turn(false), ['agent.onUpdate', say(CHART)]]],
  [
    'an answer with a chart is rewritten',
    [
      [
        'agent.onUpdate',
        { update: { sessionUpdate: 'agent_message_replace', original: PARAGRAPH + CHART, content: rewritten } },
      ],
    ],
  ],
])('the end is still followed after the log has shrunk for a moment: %s', async (_name, events) => {
  const { page, log } = await openChat([
    { id: 'i1', kind: 'user', text: PARAGRAPH.repeat(20) },
    { id: 'i2', kind: 'agent', markdown: PARAGRAPH + CHART },
  ])
  // Lets a frame pass after each event, so that the page really lays out the state in between;
  // sent together, the events could be drawn as one change.
  const inFrames = (list: unknown[]) =>
    page.evaluate(async (all) => {
      const { sendEvent } = globalThis as unknown as { sendEvent(event: unknown): void }
      // An animation frame callback runs before painting, and the timer inside it resumes after
      // that frame's work.
      const frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
      for (const event of all) {
        sendEvent(event)
        await frame()
      }
      await frame()
    }, list)
  await inFrames([turn(true)])
  await inFrames(events)
  await expect
    .poll(() => log.evaluate((list) => list.scrollHeight - list.scrollTop - list.clientHeight))
    .toBeLessThan(1)
})

test('a long conversation opens at its end and shows earlier items on the way up', async () => {
  // The ids run from i1 to i300 while the text counts from 0, so the item with '0번째' is i1.
  const items = Array.from({ length: 300 }, (_, index) => ({
    id: `i${index + 1}`,
    kind: 'agent',
    markdown: `${index}번째 ${PARAGRAPH}`,
  }))
  const { page, log } = await openChat(items)
  // Only a part at the end is drawn at first, which is why reaching the top takes more than one
  // press.
  expect(await log.locator('[data-id]').count()).toBeLessThan(150)
  // The text also matches '10번째' or '200번째', so this is the topmost match; it means item i1 once
  // that one is drawn.
  const first = log.getByText('0번째', { exact: false }).first()
  await log.focus()
  await expect
    .poll(
      async () => {
        await page.keyboard.press('Home')
        return (await log.locator('[data-id]').first().getAttribute('data-id')) === 'i1' && first.isVisible()
      },
      { timeout: 10_000 },
    )
    .toBe(true)
  // Compares the whole list of ids, so a gap, a double or a wrong order from adding items in
  // portions would show.
  const shown = await log.locator('[data-id]').evaluateAll((all) => all.map((one) => (one as HTMLElement).dataset.id))
  expect(shown).toEqual(items.map(({ id }) => id))
})

// Draws all 26 answers by scrolling up, then starts a turn. A selection in an early answer keeps
// them all, and without it fewer than five remain. The same is tried while the log is hidden, and
// a card is finally placed among answers that aren't drawn.
test('what has been read above is left out when a turn begins, unless it is in use', async () => {
  // Sixty rows make each answer tall, so a few of them are enough to fill the window.
  const table = `|1|2|3|4|5|6|7|8|\n|-|-|-|-|-|-|-|-|\n${'|1|2|3|4|5|6|7|8|\n'.repeat(60)}`
  const items = Array.from({ length: 26 }, (_, index) => ({
    id: `i${index + 1}`,
    kind: 'agent',
    markdown: `답\n\n${table}`,
    turnId: `t${index + 1}`,
  }))
  const { page, log, send } = await openChat(items)
  const readAll = () =>
    log.evaluate(async (list) => {
      // Each jump to the top makes the page add earlier items, which moves the top again; the loop
      // ends when i1 is drawn.
      while (list.querySelector('[data-id]')?.getAttribute('data-id') !== 'i1') {
        list.scrollTop = 0
        await new Promise(requestAnimationFrame)
      }
      return [...list.querySelectorAll('[data-id]')].map((item) => item.getAttribute('data-id'))
    })
  const drawnAfterStart = async () => {
    // False comes first so that true is a real start: a repeated true would not be a change.
    for (const running of [false, true]) {
      await send('agent.onState', { conversationId: 'c1', agent: { status: 'ready' }, turn: { running } })
    }
    return log.locator('[data-id]').count()
  }
  await readAll()
  // Selects text in i2, near the top. Dropping that item would destroy the selection.
  await page.evaluate("getSelection().selectAllChildren(document.querySelector('[data-id=i2] p'))")
  expect(await drawnAfterStart()).toBe(26)
  await page.evaluate('getSelection().empty()')
  expect(await drawnAfterStart()).toBeLessThan(5)
  // Taking away items above must not move the reader from the end.
  expect(await log.evaluate((list) => list.scrollHeight - list.scrollTop - list.clientHeight)).toBeLessThan(1)

  // Behind the terminal, the log has no size.
  await log.evaluate((list) => list.scrollTo(0, 0))
  // Scrolling up draws the items again, so the next start has something to leave out.
  await expect.poll(() => log.locator('[data-id]').count()).toBeGreaterThan(20)
  const showTerminal = (isShown: boolean) =>
    page.evaluate((shown) => document.body.classList.toggle('terminal-mode', shown), isShown)
  await showTerminal(true)
  // Without a size the log can't measure what is in view, and items must be left out all the same.
  expect(await drawnAfterStart()).toBeLessThan(26)
  await showTerminal(false)

  // The place of this card is between answers that are not drawn.
  const review = { conversationId: 'c1', reviewId: 'r1', turnIds: ['t2'] }
  await send('agent.onReview', { type: 'start', ...review })
  // The card gets the next id, i27, but stands right after i2, whose turn t2 it is about. The
  // other items follow in their old order.
  expect(await readAll()).toEqual(['i1', 'i2', 'i27', ...items.slice(2).map(({ id }) => id)])
})

/**
 * Fills in a question with everything switched off. The id appears in the question's text, so '채널'
 * is shown as '채널?' and the card can be found by that name.
 */
const question = (id: string, more: Partial<AskQuestion>): AskQuestion => ({
  id,
  header: '',
  question: `${id}?`,
  options: [],
  multiSelect: false,
  allowOther: false,
  secret: false,
  ...more,
})

// Answers two questions in a row without the mouse. The first allows several choices and a text of
// one's own, and the second is secret, so its answer reaches the agent but not the summary in the
// log.
test('questions are answered by keyboard, and never by the Enter that ends a syllable', async () => {
  const { page, log, send, called } = await openChat([], { answers: { 'agent.answer': () => ({ ok: true }) } })
  const options = [
    { label: '알림톡', description: '8원' },
    { label: '문자', description: '' },
  ]
  const questions = [
    question('채널', { options, multiSelect: true, allowOther: true }),
    question('암호', { secret: true, allowOther: true }),
  ]
  await send('agent.onAsk', { askId: 'q1', request: { kind: 'question', questions } })
  const card = log.getByRole('group', { name: '채널?' })
  const option = card.getByRole('button', { name: '문자' })
  await option.focus()
  // A choice is pressed, not sent: with multiSelect more can be added before Enter moves on.
  await page.keyboard.press('Space')
  expect(await option.getAttribute('aria-pressed')).toBe('true')

  const field = card.getByRole('textbox')
  await field.focus()
  await page.keyboard.type('이메일')
  // While an input method puts a syllable together, browsers report Enter with key code 229 or
  // with isComposing set. Each form is tried alone, and the card must still be at question 1 of 2.
  await field.dispatchEvent('keydown', { key: 'Enter', keyCode: 229 })
  await field.dispatchEvent('keydown', { key: 'Enter', isComposing: true })
  expect(await card.getByText('1/2').isVisible()).toBe(true)
  await page.keyboard.press('Enter')
  // The next question has the focus already.
  await log.getByText('2/2').waitFor()
  // Typed without choosing a field first, so the characters arrive only if the focus has moved
  // along.
  await page.keyboard.type('s3cret')
  await page.keyboard.press('Enter')
  // Answers are keyed by question id, with the pressed choice before the written text.
  expect(await called('agent.answer')).toEqual([
    'agent.answer',
    'q1',
    { answers: { 채널: ['문자', '이메일'], 암호: ['s3cret'] } },
  ])
  await log.getByText('채널? · 문자, 이메일 / 암호? · 비공개 답변').waitFor()
})

// The first answer is written in the message box though the question offers a fixed choice. The
// second question is secret, and it is skipped while its answer still stands in the box, where
// drafts are normally stored.
test('what is written in the message box answers a question, also one with choices, and no secret is stored', async () => {
  const { page, log, send } = await openChat()
  const options = [{ label: '스마트스토어', description: '' }]
  const questions = [question('어디', { options }), question('암호', { secret: true, allowOther: true })]
  await send('agent.onState', stateWith({ conversationId: 'c1' }))
  await send('agent.onAsk', { askId: 'q1', request: { kind: 'question', questions } })
  const input = page.locator('#input')
  expect(await input.getAttribute('placeholder')).toBe('질문에 답을 적어 보내도 돼요')
  await input.fill('자사몰')
  await input.press('Enter')
  await log.getByRole('group', { name: '암호?' }).waitFor()
  await input.fill('s3cret')
  await log.getByRole('button', { name: '건너뛰기' }).click()
  await log.getByText('답하지 않고 넘어갔어요 · 어디? / 암호?').waitFor()
  // Adds to the text after the question is gone. The box still holds the secret, so this change
  // must not store it as a draft either.
  await input.press('End')
  await page.keyboard.type('!')
  // Leaving the page is a last occasion to store a draft, so the event is raised by hand before
  // the check.
  await page.evaluate(`dispatchEvent(new Event('pagehide'))`)
  expect(await page.evaluate('JSON.stringify(localStorage)')).not.toContain('s3cret')
  // Emptying the box ends the secret text, and what is written next is stored as a draft again.
  await input.fill('')
  await input.fill('쿠폰')
  await expect.poll(() => page.evaluate('JSON.stringify(localStorage)')).toContain('쿠폰')
})

// The agent's side refuses the answer, so one test covers both the form in which remarks are sent
// and the message that the answer wasn't received.
test('a plan is sent back with remarks; an answer that reached nobody is taken back', async () => {
  const { log, send, called } = await openChat([], { answers: { 'agent.answer': () => ({ ok: false }) } })
  await send('agent.onAsk', { askId: 'p1', request: { kind: 'plan', plan: '## 순서\n1. 조회' } })
  const card = log.getByRole('group', { name: '계획을 확인해 주세요' })
  await card.getByRole('heading', { name: '순서' }).waitFor()
  // The first press opens the field for remarks, and the second press of the same button sends
  // them.
  await card.getByRole('button', { name: '수정 요청' }).click()
  await card.getByRole('textbox').fill('영어로')
  await card.getByRole('button', { name: '수정 요청' }).click()
  expect(await called('agent.answer')).toEqual(['agent.answer', 'p1', { approved: false, feedback: '영어로' }])
  await log.getByText('답을 받지 못했어요 · 계획').waitFor()
})

test('a message shows the page that it refers to, also a new tab', async () => {
  const browser = { tabId: 't', title: '새 탭', hostname: '' }
  const { log, called } = await openChat([{ id: 'i1', kind: 'user', text: '여기서 찾아 줘', browser }])
  await log.getByRole('button', { name: '참조 페이지: 새 탭 · 주소 입력 대기' }).click()
  // The whole reference goes back to the agent, so it can find the tab by its id.
  expect(await called('agent.selectBrowser')).toEqual(['agent.selectBrowser', browser])
})

test('tools are shown by their Korean names, and stay open once the reader has opened them', async () => {
  const { page, log, send } = await openChat()
  // Updates a call by its id. Fields that are left out keep their value, as the title of 'a' does
  // when only its failure is reported.
  const call = (toolCallId: string, more: object) =>
    send('agent.onUpdate', { update: { sessionUpdate: 'tool_call_update', toolCallId, ...more } })
  await call('a', { title: 'mcp__wrenfield__get_cac', status: 'in_progress' })
  // Opens the list while the first call runs. The failure and the second call redraw it, and it
  // must still be open afterwards.
  await log.getByText('작업 중…').click()
  await call('a', { status: 'failed' })
  await call('b', { title: 'ls -la\ncat notes', status: 'completed' })
  await log.getByText('ls -la', { exact: true }).waitFor()
  // The prefix of the tool server becomes a Korean name, and of a command with several lines only
  // the first is shown.
  expect(await log.locator('.trow').allTextContents()).toEqual(['렌필드 · get_cac', 'ls -la'])
  expect(await log.getByRole('img').evaluateAll((marks) => marks.map((mark) => mark.ariaLabel))).toEqual([
    '실패',
    '완료',
  ])
  expect(await page.locator('.tools details').getAttribute('open')).not.toBeNull()
  expect(await log.getByTitle('실행한 도구 보기').innerText()).toBe('')
})

// The restored conversation is known to the other side already, so the first save starts at the
// item that has changed. Of three items the last has index 2, hence from is 2 and a single item is
// sent.
test('of a conversation that the task holds, only what has changed is saved', async () => {
  const saved: { from?: number; items: unknown[] }[] = []
  const answers = {
    'agent.saveConversation': (payload: { from?: number; items: unknown[] }) => {
      saved.push(payload)
      // The count covers what was kept before from plus what was sent, for example 2 + 1 = 3.
      return { saved: true, count: (payload.from ?? 0) + payload.items.length }
    },
  }
  const items = [1, 2, 3].map((id) => ({ id: `i${id}`, kind: 'agent', markdown: `${id}` }))
  const { stream, called } = await openChat(items, { answers: answers as never })
  await stream('가')
  await called('agent.saveConversation')
  // Sent after the first save was requested, so the second save must carry the text of both
  // pieces.
  await stream('나')
  await called('agent.saveConversation')
  const changed = (markdown: string) => ({ id: 'c1', from: 2, items: [{ id: 'i3', kind: 'agent', markdown }] })
  expect(saved).toEqual([changed('3가'), changed('3가나')])
})

// With 1,200 items the second piece of text must not be saved within 1.5 seconds. The tool call
// that follows is saved without such a delay and takes the waiting text along.
test('in a long conversation the text of an answer is saved less often, and a call still at once', async () => {
  const saved: { items: unknown[] }[] = []
  const answers = {
    'agent.saveConversation': (payload: { from?: number; items: unknown[] }) => {
      saved.push(payload)
      return { saved: true, count: (payload.from ?? 0) + payload.items.length }
    },
  }
  const items = Array.from({ length: 1_200 }, (_, index) => ({ id: `i${index}`, kind: 'agent', markdown: '답' }))
  const { page, send, stream, called } = await openChat(items, { answers: answers as never })
  await stream('가')
  await called('agent.saveConversation')
  await stream('나')
  await page.waitForTimeout(1_500)
  expect(saved).toHaveLength(1)
  await send('agent.onUpdate', { update: { sessionUpdate: 'tool_call', toolCallId: 'a', title: 'ls' } })
  await called('agent.saveConversation')
  // The waiting '나' arrives together with the new call, so putting off the save has lost nothing.
  expect(saved[1]?.items).toMatchObject([{ markdown: '답가나' }, { kind: 'tools' }])
})
