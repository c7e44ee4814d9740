/*
 * Drives the chat page in a browser and compares what the user sees with the bridge calls that the
 * page makes. Most tests open the page through the bench, pass it events of the main process with
 * send, and wait with called for a call by its name. openChat is used where a conversation should
 * be ready; tests about loading, signing in or the page's edges open the plain page and send the
 * states themselves. Answers that stay pending let a test decide when a turn ends.
 */
import { expect, test, vi } from 'vitest'
import { openChatPage, READY_CHAT } from '../../../test/support/chat-bench.js'
import { type PageOptions, usePageBench } from '../../../test/support/page-bench.js'
import { hasUnsavedWork } from '../../runtime/views/unsaved-work.js'
import type { AppState } from '../../shared/app-state.js'
import { agentStatusText } from '../shared/agent-status.js'

const bench = usePageBench()

test('the agent is described in one line', () => {
  // Builds just the part of the state that the text needs; the cast covers the rest, and more
  // replaces whole top-level fields.
  const words = (status: string, more = {}) =>
    agentStatusText({
      vendor: 'claude',
      vendorLabel: 'Claude',
      agent: { status, account: { email: 'jimin@shop.example' } },
      ...more,
    } as AppState)
  // The account is the same in all five cases, yet the address is expected only for Claude when it
  // is ready.
  expect([
    words('ready'),
    words('ready', { vendor: 'codex', vendorLabel: 'Codex' }),
    words('failed', { vendor: 'quorlix', vendorLabel: 'Quorlix' }),
    words('consent_required'),
    words('idle', { onboardingCompleted: false }),
  ]).toEqual(['Claude 준비됨 · jimin@shop.example', 'Codex 준비됨', 'Quorlix 설정 필요', 'Claude 대기', '설정 진행 중'])
})

test('the panel is dragged with the main button, until release or lost focus, and moved by the arrow keys', async () => {
  const { page, calls, called } = await bench.open('chat', { viewport: { width: 400, height: 600 } })
  const drags = () => calls.filter(([name]) => name === 'agent.resizeDrawer').map(([, phase]) => phase)
  // Two pixels from the left edge, where the panel's handle is expected.
  await page.mouse.move(2, 300)
  // A right click must leave no trace: the list of phases at the end begins with the start of the
  // first left drag.
  await page.mouse.down({ button: 'right' })
  await page.mouse.up({ button: 'right' })
  await page.mouse.down()
  await called('agent.resizeDrawer')
  await page.mouse.move(200, 300)
  await page.mouse.up()
  await called('agent.resizeDrawer')
  await page.mouse.move(2, 300)
  await page.mouse.down()
  await called('agent.resizeDrawer')
  // Stands for the window losing the focus while the button is down. It ends the drag, so the
  // release further below must not report a second end.
  await page.evaluate(() => window.dispatchEvent(new Event('blur')))
  await called('agent.resizeDrawer')
  await page.mouse.up()
  await page.getByRole('separator', { name: '끌어서 패널 폭 조절' }).press('ArrowLeft')
  await called('agent.resizeDrawer')
  expect(drags()).toEqual(['start', 'end', 'start', 'end', 'left'])
})

const openChat = (options?: PageOptions) => openChatPage(bench, options)

test('Enter while composing Korean ends the syllable and sends nothing', async () => {
  const { page, calls, called, input, messages } = await openChat()
  // Composition events are sent through the browser's debugging protocol, since ordinary key
  // presses do not start a composition.
  const keyboard = await page.context().newCDPSession(page)
  // The text is still being composed when Enter arrives; insertText then commits it, as an input
  // method does. The field must hold it once, and nothing may have been sent.
  await keyboard.send('Input.imeSetComposition', { text: '안녕', selectionStart: 2, selectionEnd: 2 })
  await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 13 })
  await keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', key: 'Enter', windowsVirtualKeyCode: 13 })
  await keyboard.send('Input.insertText', { text: '안녕' })
  expect([await input.inputValue(), calls.filter(([name]) => name === 'agent.send')]).toEqual(['안녕', []])

  // Breaks the line without sending. The plain Enter after it sends both lines as one message.
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.type('하세요')
  await page.keyboard.press('Enter')
  expect(await called('agent.send')).toEqual(['agent.send', '안녕\n하세요', [], { screen: false, browser: null }])
  expect([await input.inputValue(), await messages()]).toEqual(['', ['안녕 하세요']])
})

test('a running turn is steered, followed by what waits, and stopped', async () => {
  let endTurn: (answer: object) => void = () => {}
  // The answer to agent.send stays open until endTurn is called, so a turn runs as long as the
  // test needs. A later send replaces endTurn, which then ends the newer turn.
  const { page, send, calls, called, messages } = await openChat({
    answers: { 'agent.send': () => new Promise((done) => (endTurn = done)) },
  })
  const write = async (text: string, key: string) => {
    await page.keyboard.type(text)
    await page.keyboard.press(key)
  }
  await page.keyboard.type('쿠폰 현황')
  // The second click must not stop what the first one has sent.
  await page.dblclick('#sendBtn')
  // During a turn Enter steers it, while Ctrl or Cmd with Enter puts the message in the queue. The
  // labels in the list tell the two apart.
  await write('표로 정리해 줘', 'Enter')
  expect(await called('agent.steer')).toEqual(['agent.steer', '표로 정리해 줘'])
  expect(calls.map(([name]) => name)).not.toContain('agent.cancel')
  await write('지난주도', 'ControlOrMeta+Enter')
  expect(await messages()).toEqual(['쿠폰 현황', '표로 정리해 줘 끼어들기', '지난주도 대기'])
  // Takes the call of the first message, so that the next one read is that of the queued message,
  // sent when the turn ends.
  await called('agent.send')
  endTurn({ stopReason: 'end_turn' })
  expect((await called('agent.send'))[1]).toBe('지난주도')

  // One message waits in the queue while other words stay unsent in the field. Stopping the turn
  // must cancel the first and leave the second alone.
  await write('그리고', 'ControlOrMeta+Enter')
  await page.keyboard.type('다음 말')
  // The first Esc closes the menu, the second one stops the turn.
  await page.click('#historyBtn')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await called('agent.cancel')
  // A click that was meant for the stop button arrives as the turn ends.
  await page.evaluate(() => {
    const button = document.getElementById('sendBtn')!
    // Clicks from inside the page as soon as the button's label changes, sooner than a test could
    // from outside. The click must not send the unsent words, which the plan's answer below still
    // finds in the field.
    new MutationObserver(() => button.click()).observe(button, { attributeFilter: ['aria-label'] })
  })
  endTurn({ stopReason: 'cancelled' })
  await page.locator('#sendBtn[aria-label="보내기"]').waitFor()
  // A queued message is not sent after a stop; it stays in the list, marked as cancelled.
  expect((await messages()).at(-1)).toBe('그리고 취소')
  expect(await page.locator('#notices').innerText()).toBe('요청이 중지됐어요. 다시 보내 주세요.')

  await send('agent.onAsk', { askId: 'q', request: { kind: 'plan', plan: '먼저 쿠폰을 봐요.' } })
  // The selector also requires that the field has kept the focus. Enter then answers the plan with
  // the words in the field, as feedback and not as approval.
  await page.locator('#input:focus').press('Enter')
  expect(await called('agent.answer')).toEqual(['agent.answer', 'q', { approved: false, feedback: '다음 말' }])
})

test('what is written while the agent starts is sent once it is ready, or returns when it fails', async () => {
  const { page, send, called, input, messages } = await openChat()
  // Replaces the whole agent part of the state, so nothing but the status remains in it.
  const setStatus = (status: string) => send('agent.onState', { ...READY_CHAT, agent: { status } })
  await setStatus('starting')
  await page.keyboard.type('쿠폰 현황')
  await page.keyboard.press('Enter')
  expect(await messages()).toEqual(['쿠폰 현황 대기'])
  await setStatus('login_required')
  // The words are in the field again for another try, and the list keeps the message as cancelled.
  expect([await input.inputValue(), await messages()]).toEqual(['쿠폰 현황', ['쿠폰 현황 취소']])
  // Enter is pressed while a login is needed and again while the agent starts. The text must
  // survive both and be sent once the status is ready.
  await page.keyboard.press('Enter')
  await setStatus('starting')
  await page.keyboard.press('Enter')
  await setStatus('ready')
  expect((await called('agent.send'))[1]).toBe('쿠폰 현황')
})

test('unsent text is kept, also where attachments of earlier versions have filled the storage', async () => {
  const { page, send, input } = await openChat()
  await page.evaluate(() => {
    // Sizes halve from 4,194,304 characters to 1 and add up to 8,388,607, so large entries take
    // most of the room and small ones the remainder. A size that does not fit throws and is
    // skipped.
    for (let size = 2 ** 22; size >= 1; size /= 2) {
      try {
        localStorage.setItem(`draft old-${size} files`, 'x'.repeat(size))
      } catch {
        // The next size may fit.
      }
    }
  })
  // The page has to start with the storage already full.
  await page.reload()
  await send('agent.onState', READY_CHAT)
  await input.fill('쓰던 글')
  // Polls, because the text need not be stored at the moment it is typed.
  await expect.poll(() => page.evaluate('JSON.stringify(localStorage)')).toContain('쓰던 글')
})

test('what is typed before the unsent text of a conversation is there stands below it, and neither is sent', async () => {
  // The plain page has no state yet, so the words below are typed before the conversation is
  // known.
  const { page, send, calls } = await bench.open('chat')
  // The key contains the id of the conversation that is restored below, which is how the page
  // finds this text.
  await page.evaluate(`localStorage.setItem('draft a-1', '쓰던 글')`)
  await page.locator('#input').focus()
  await page.keyboard.type('새 글')
  await page.keyboard.press('Enter')
  await send('agent.onState', READY_CHAT)
  await send('agent.onRestoreConversation', { id: 'a-1', items: [] })
  await send('agent.onState', READY_CHAT)
  // The stored text comes first and the typed one on the next line. The earlier Enter must not
  // send the mixture, which the user has not seen.
  expect(await page.locator('#input').inputValue()).toBe('쓰던 글\n새 글')
  expect(calls.filter(([name]) => name === 'agent.send')).toEqual([])
})

test("each member finds only the own unsent message; what was written before anybody signed in is the first one's", async () => {
  const { page, send } = await bench.open('chat')
  const input = page.locator('#input')
  // Loads the page again for one member, or for nobody with null, and returns what the field then
  // holds.
  const open = async (memberId: string | null) => {
    await page.reload()
    await send('agent.onState', { ...READY_CHAT, memberId })
    return input.inputValue()
  }
  await open(null)
  await input.fill('쓰던 글')
  // Signing in without a reload keeps the words in the field and makes them those of m1, as the
  // later reloads show.
  await send('agent.onState', { ...READY_CHAT, memberId: 'm1' })
  expect(await input.inputValue()).toBe('쓰던 글')
  expect(await open('m2')).toBe('')
  await input.fill('다른 글')
  // The array's entries are awaited one after the other, which matters because both load the same
  // page again.
  expect([await open('m1'), await open('m2')]).toEqual(['쓰던 글', '다른 글'])
  // She signs out, and the next one writes before the page begins anew.
  await send('agent.onState', { ...READY_CHAT, memberId: null })
  expect(await input.inputValue()).toBe('')
  await input.fill('첫마디')
  // m3 is the first to sign in after these words were written and gets them; the own text of m2
  // must not be replaced by them.
  expect([await open('m3'), await open('m2')]).toEqual(['첫마디', '다른 글'])
})

test('Enter sends a message also when the page has no conversation yet', async () => {
  const { page, send, called } = await bench.open('chat')
  await page.locator('#input').focus()
  // Unlike in the test on stored text above, nothing is stored for this conversation. So the
  // message is exactly what the user saw, and the early Enter counts once the page is ready.
  await page.keyboard.type('쿠폰 현황')
  await page.keyboard.press('Enter')
  await send('agent.onState', READY_CHAT)
  await send('agent.onRestoreConversation', { id: 'a-1', items: [] })
  await send('agent.onState', READY_CHAT)
  expect((await called('agent.send'))[1]).toBe('쿠폰 현황')
})

test('a suggestion is added to what was written, shows what to fill in, and can be undone', async () => {
  const { page, send, input } = await openChat()
  await send('agent.onPrefill', '{기간} 매출을 알려줘')
  // The typed words take the place of '{기간}', which shows that the page has selected the blank to
  // be filled in.
  await page.keyboard.type('지난주')
  expect(await input.inputValue()).toBe('지난주 매출을 알려줘')
  // A second suggestion goes below the existing text after an empty line. One undo must remove it
  // whole and leave the first text as it was.
  await send('agent.onPrefill', '{목표} 캠페인을 짜줘')
  expect(await input.inputValue()).toBe('지난주 매출을 알려줘\n\n{목표} 캠페인을 짜줘')
  await page.keyboard.press('ControlOrMeta+z')
  expect(await input.inputValue()).toBe('지난주 매출을 알려줘')
  await page.keyboard.press('Enter')
  // Sending empties the field, and undo must bring the sent text back into it.
  await page.keyboard.press('ControlOrMeta+z')
  expect(await input.inputValue()).toBe('지난주 매출을 알려줘')
})

test('a permission is given only by one of its own words; others stay in the message box until its card has gone', async () => {
  const { page, send, called, input, messages } = await openChat({
    answers: { 'agent.answer': () => ({ ok: true }) },
  })
  await page.keyboard.type('배포해 줘')
  await page.keyboard.press('Enter')
  const options = ['허용', '거부'].map((label) => ({ label, description: '' }))
  // The command is part of the question, and the announcement has to contain both. With allowOther
  // false, only the words of the options count as answers.
  const question = { id: 'p', header: '권한 확인', question: '실행할까요?', command: 'git push', options }
  const request = { kind: 'question', questions: [{ ...question, multiSelect: false, allowOther: false }] }
  await send('agent.onAsk', { askId: 'q', request })
  expect(await page.locator('#announcement').textContent()).toBe('실행할까요?\ngit push')
  expect(await input.getAttribute('placeholder')).toBe('카드에서 먼저 골라 주세요')
  expect(await page.locator('.ask button').allTextContents()).toEqual(['허용', '거부', '건너뛰기'])
  // Not the word of an option, though it means yes. It must stay in the field, and a notice points
  // to the card.
  await page.keyboard.type('네')
  await page.keyboard.press('Enter')
  const notice = page.locator('#notices')
  expect([await notice.innerText(), await input.inputValue()]).toEqual(['카드에서 먼저 골라 주세요', '네'])
  await page.getByRole('button', { name: '허용' }).click()
  await called('agent.answer')
  // Answering by click removes the notice but neither sends nor deletes the words in the field.
  expect([await notice.innerText(), await input.inputValue(), await messages()]).toEqual(['', '네', ['배포해 줘']])

  await send('agent.onAsk', { askId: 'next', request })
  // Queuing is still possible while a card is open, because it cannot be mistaken for an answer.
  // The words wait behind the running turn.
  await input.press('ControlOrMeta+Enter')
  expect(await messages()).toEqual(['배포해 줘', '네 대기'])
  // Typed exactly like the option, so Enter answers the card. The answer is filed under the
  // question's id, 'p'.
  await page.keyboard.type('허용')
  await page.keyboard.press('Enter')
  expect(await called('agent.answer')).toEqual(['agent.answer', 'next', { answers: { p: ['허용'] } }])
})

// before is composed ahead of the question and after follows it. The case with 'ㅇ' has no empty
// text, so its composition is still open when the question arrives. A value of presses above 1
// leads through Enter presses that must not answer, and 3 also has the text written anew.
test.each<{ name: string; before: string[]; after: string[]; presses: number }>([
  { name: 'begun before it came', before: ['응 아까 표 고마', ''], after: ['워', ''], presses: 2 },
  { name: 'whose first syllable was being composed', before: ['ㅇ'], after: ['응', ''], presses: 2 },
  { name: 'that replace those begun before', before: ['고마워', ''], after: [], presses: 3 },
  { name: 'begun after it came', before: [], after: ['ㄴ', '네', ''], presses: 1 },
  { name: 'that replace others', before: ['고마워', ''], after: ['Control+a', 'Delete', 'ㄴ', '네', ''], presses: 1 },
])('words $name answer a question by Enter number $presses', async ({ before, after, presses }) => {
  const { page, send, calls, called, input } = await openChat({ answers: { 'agent.answer': () => ({ ok: true }) } })
  await page.keyboard.type('쿠폰 문자 준비해 줘')
  await page.keyboard.press('Enter')
  const keyboard = await page.context().newCDPSession(page)
  /** Composes each text in place of the one before; an empty one ends the composition. */
  async function compose(texts: string[]) {
    for (const [index, text] of texts.entries()) {
      // Entries that begin with a capital letter, such as 'Control+a', are key names and not text.
      if (/^[A-Z]/.test(text)) await page.keyboard.press(text)
      else if (!text) await keyboard.send('Input.insertText', { text: texts[index - 1]! })
      else {
        const end = text.length
        // Keeps the caret behind the composed text, as it is while typing.
        await keyboard.send('Input.imeSetComposition', { text, selectionStart: end, selectionEnd: end })
      }
    }
  }
  await compose(before)
  const question = { id: 'p', question: '지금 보낼까요?', options: [], multiSelect: false, allowOther: true }
  await send('agent.onAsk', { askId: 'q', request: { kind: 'question', questions: [question] } })
  await compose(after)
  if (presses > 1) {
    // The second one comes too soon to be meant, and the third one is that of a text which goes on.
    for (const key of ['Enter', 'Enter']) await page.keyboard.press(key)
    await page.getByText('질문이 왔어요').waitFor()
    // Waits long enough that the next Enter is not refused merely for coming too soon after the
    // others.
    await page.waitForTimeout(1_000)
    for (const key of ['!', 'Enter']) await page.keyboard.press(key)
    // Nothing may have been answered so far. In the first case the field now holds '응 아까 표 고마워!',
    // begun before the question was there to be read.
    expect(calls.some(([name]) => name === 'agent.answer')).toBe(false)
    // Written anew at once, a text is meant for the question.
    if (presses === 3) for (const key of ['Control+a', 'Delete', '1']) await page.keyboard.press(key)
    await page.waitForTimeout(1_000)
  }
  // Read just before the last Enter, since the answer must be the complete text of the field,
  // whichever case has produced it.
  const text = await input.inputValue()
  await page.keyboard.press('Enter')
  expect(await called('agent.answer')).toEqual(['agent.answer', 'q', { answers: { p: [text] } }])
  expect([await input.inputValue(), await page.locator('#notices').innerText()]).toEqual(['', ''])
})

test('a double click on a permission does not allow the next one, which takes its place', async () => {
  const { page, send, calls, called } = await openChat({ answers: { 'agent.answer': () => ({ ok: true }) } })
  const question = { id: 'p', question: '실행할까요?', command: 'git push', multiSelect: false, allowOther: false }
  const request = { kind: 'question', questions: [{ ...question, options: [{ label: '허용', description: '' }] }] }
  // Both cards offer the same button, so after the first answer an equal one stands in its place.
  for (const askId of ['one', 'two']) await send('agent.onAsk', { askId, request })
  await page.locator('.ask button').first().click()
  await called('agent.answer')
  const next = page.getByRole('button', { name: '허용' })
  await next.hover()
  // Click counts 2 and 3 make the browser report these presses as the continuation of a multiple
  // click. The page must ignore them, while the separate click below answers the second card.
  for (const clickCount of [2, 3]) {
    await page.mouse.down({ clickCount })
    await page.mouse.up({ clickCount })
  }
  expect(calls.filter(([name]) => name === 'agent.answer').map(([, askId]) => askId)).toEqual(['one'])
  await next.click()
  expect((await called('agent.answer'))[1]).toBe('two')
})

test('files come by paste and by drop, and leave by keyboard', async () => {
  // Names a place on the disk for one file. That file is sent by its path, and the pasted picture,
  // which has none, as data.
  const { page, called, input, messages } = await openChat({ disk: { '재고.xlsx': '/shop/재고.xlsx' } })
  /** Passes files to the page as the browser does. */
  const give = (type: 'paste' | 'drop', names: string[], key = '') =>
    input.evaluate(
      (element, [event, list, pressed]) => {
        const data = new DataTransfer()
        // The three letters appear as 'YWJj' in the expected call, which is their Base64 form.
        for (const name of list) data.items.add(new File(['abc'], name, { type: 'image/png' }))
        const about = { bubbles: true, cancelable: true }
        element.dispatchEvent(
          event === 'paste'
            ? new ClipboardEvent(event, { ...about, clipboardData: data })
            : new DragEvent(event, { ...about, dataTransfer: data }),
        )
        // Dispatched in the same step as the paste or drop, so that an Enter arrives before the
        // page can have read the file.
        element.dispatchEvent(new KeyboardEvent('keydown', { ...about, key: pressed }))
      },
      [type, names, key] as const,
    )
  const marks = await page.evaluate(() => {
    const { body } = document
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([''], '재고.xlsx'))
    const drag = (type: string, target: Element, relatedTarget: Element | null) => {
      target.dispatchEvent(new DragEvent(type, { bubbles: true, dataTransfer, relatedTarget }))
      return body.className
    }
    const redrawn = body.appendChild(document.createElement('p'))
    drag('dragenter', redrawn, null)
    // An element that is removed under the pointer sends no dragleave. Here two enters meet one
    // leave, so a plain counter would stop at 1 and the page would look like a drop target for
    // ever.
    redrawn.remove()
    return [drag('dragenter', body, redrawn), drag('dragleave', body, null)]
  })
  expect(marks).toEqual(['dropping', ''])

  await give('paste', ['화면.png'])
  await give('drop', ['재고.xlsx', '필요 없음.png'])
  // Waits for the third chip, since files are read asynchronously.
  await page.locator('.chip').nth(2).waitFor()
  await page.getByRole('button', { name: '첨부 빼기: 필요 없음.png' }).press('Enter')
  // The removed button had the focus, which must move to a remaining one so that the keyboard user
  // keeps her place.
  expect(await page.locator(':focus').getAttribute('aria-label')).toBe('첨부 빼기: 재고.xlsx')
  await input.press('Enter')
  // Attachments are enough for a message; the text is empty.
  expect(await called('agent.send')).toEqual([
    'agent.send',
    '',
    [
      { kind: 'data', data: 'YWJj', name: '화면.png', mime: 'image/png' },
      { kind: 'path', path: '/shop/재고.xlsx', name: '재고.xlsx' },
    ],
    { screen: false, browser: null },
  ])
  expect(await page.locator('#attachments').isHidden()).toBe(true)

  // Enter comes before the page has read the picture.
  await page.keyboard.type('이거 봐 줘')
  await give('paste', ['배너.png'], 'Enter')
  // The message waits for the turn begun above and must still get the picture that was unread when
  // Enter was pressed.
  await expect.poll(messages).toEqual(['화면.png 재고.xlsx', '이거 봐 줘 대기 배너.png'])
})

test('files that were not sent and an open shell keep an unused conversation open, but never its page from a reload', async () => {
  const { page } = await openChatPage(bench, {
    answers: {
      'agent.pickFiles': () => [{ kind: 'path', path: '/a.pdf', name: 'a.pdf' }],
      'agent.termOpen': () => ({ ok: true, cwd: '/shop' }),
    },
  })
  // Stands in for the view that hasUnsavedWork expects: code that it runs in its main frame is
  // evaluated in the test page instead.
  const frame = { executeJavaScript: (code: string) => page.evaluate(code) }
  const isKept = () => hasUnsavedWork({ ...frame, mainFrame: frame, isDestroyed: () => false } as never)
  expect(await isKept()).toBe(false)
  await page.getByRole('button', { name: '파일 추가' }).click()
  await expect.poll(isKept).toBe(true)
  // The reload has to go through although a file is attached. Afterwards the file is gone, and
  // nothing needs to be kept.
  await page.reload()
  expect(await isKept()).toBe(false)
  await page.getByRole('button', { name: '터미널' }).click()
  await expect.poll(isKept).toBe(true)
})

test('a double click asks once for files, removes one of them, and opens a link once', async () => {
  const files = ['크림.png', '세럼.png'].map((name) => ({ kind: 'path', name, path: `/files/${name}` }))
  const { page, send, calls } = await openChat({ answers: { 'agent.pickFiles': () => files } })
  await page.getByRole('button', { name: '파일 추가' }).dblclick()
  // After the first click the other chip may move under the pointer, and the second click must not
  // remove it too.
  await page.getByRole('button', { name: '첨부 빼기: 크림.png' }).dblclick()
  expect(await page.locator('.chip').allInnerTexts()).toEqual(['세럼.png'])
  const content = { type: 'text', text: '[주문](https://shop.example/orders)' }
  await send('agent.onUpdate', { update: { sessionUpdate: 'agent_message_chunk', content } })
  await page.getByRole('link', { name: '주문' }).dblclick()
  // Keeps the calls of both kinds in their order, so one comparison shows that each was made once.
  const opened = calls.map(([name]) => name).filter((name) => /pickFiles|openExternal/.test(String(name)))
  expect(opened).toEqual(['agent.pickFiles', 'agent.openExternal'])
})

test('a screen reader hears each answer once, and no unchanged state', async () => {
  let endTurn: (answer: object) => void = () => {}
  const { page, send } = await openChat({ answers: { 'agent.send': () => new Promise((done) => (endTurn = done)) } })
  await page.evaluate(() => {
    const heard: string[] = []
    // Placed on the global object, where the later evaluate calls can reach it.
    Object.assign(globalThis, { heard })
    new MutationObserver((changes) => {
      for (const node of changes.flatMap(({ addedNodes, target, type }) =>
        type === 'characterData' ? target : [...addedNodes],
      )) {
        // Finds the nearest live region around the changed text. Text outside such a region, in
        // one that is switched off, or without content is not counted as heard.
        const region = (node instanceof Element ? node : node.parentElement)?.closest(
          '[aria-live], [role=log], [role=status]',
        )
        if (region && region.ariaLive !== 'off' && node.textContent) heard.push(node.textContent)
      }
    }).observe(document, { subtree: true, childList: true, characterData: true })
  })
  // Takes out what was heard so far, so the next reading starts empty.
  const heard = () => page.evaluate(() => (globalThis as unknown as { heard: string[] }).heard.splice(0))
  const answer = async (text: string) => {
    await page.keyboard.type('쿠폰')
    await page.keyboard.press('Enter')
    // The label shows that the turn runs, so the chunk below arrives within it. The label awaited
    // further down shows that the turn is over.
    await page.locator('#sendBtn[aria-label="중지"]').waitFor()
    const content = { type: 'text', text }
    await send('agent.onUpdate', { update: { sessionUpdate: 'agent_message_chunk', content } })
    endTurn({ stopReason: 'end_turn' })
    await page.locator('#sendBtn[aria-label="보내기"]').waitFor()
    // Leaves out progress lines, which end in an ellipsis, so that only what is said about the
    // answer remains.
    return (await heard()).filter((one) => !one.endsWith('…'))
  }
  expect(await answer('쿠폰은 **3장**이에요.')).toEqual(['쿠폰은 3장이에요.'])
  // A table makes little sense when read out in one piece, so a short sentence is expected in its
  // place.
  expect(await answer('| 쿠폰 |\n|--|\n| 추석 |')).toEqual(['답변이 왔어요. 대화에서 읽어 주세요.'])
  // Both states come twice. The start must be heard once, and becoming ready not at all.
  for (const status of ['starting', 'starting', 'ready', 'ready']) {
    await send('agent.onState', { ...READY_CHAT, agent: { ...READY_CHAT.agent, status } })
  }
  expect(await heard()).toEqual(['Claude 시작 중'])
})

test.each([false, true])(
  'the terminal keeps all keys but one, and its output is text if it is read aloud: %s',
  async (isReadAloud) => {
    const { page, called, send } = await bench.open('chat', {
      answers: { 'agent.termOpen': () => ({ ok: true, cwd: '/shop', isReadAloud }) },
    })
    await page.getByRole('button', { name: '터미널' }).click()
    await page.getByTitle('터미널 폴더 /shop').waitFor()
    await send('agent.onTermData', '주문 3건\r\n')
    // List items inside the region are the form in which the output can be read aloud; they are
    // awaited only in that case.
    const output = page.getByRole('region', { name: '터미널' }).getByRole('listitem').filter({ hasText: '주문 3건' })
    if (isReadAloud) await output.waitFor()
    // On an ordinary page Tab would move the focus. Here both keys have to reach the shell as
    // input.
    for (const key of ['Tab', 'Escape']) {
      await page.keyboard.press(key)
      await called('agent.termInput')
    }
    // The way out for keyboard users, since Tab and Escape belong to the shell.
    await page.keyboard.press('Shift+Escape')
    await expect.poll(() => page.evaluate('document.activeElement.id')).toBe('input')
  },
)

test('while the agent waits for its model, the page says why, and no unfinished text stays', async () => {
  const { page, send } = await openChat()
  const update = (sessionUpdate: string, more: object) => send('agent.onUpdate', { update: { sessionUpdate, ...more } })
  const content = { type: 'text', text: '이번 주에는' }
  await send('agent.onState', { ...READY_CHAT, turn: { running: true } })
  await update('agent_message_chunk', { content })
  // Takes back the chunk sent just before. The message must vanish with its text, and the delay's
  // text takes over the status line.
  await update('agent_message_retract', { content })
  await update('turn_delay', { text: '다시 시도하고 있어요' })
  const line = page.locator('#typing')
  expect([await line.innerText(), await page.locator('.msg.agent').count()]).toEqual(['다시 시도하고 있어요', 0])
  // New text ends the delay: the usual line returns, and the message holds this chunk once,
  // without the one taken back.
  await update('agent_message_chunk', { content })
  expect([await line.innerText(), await page.locator('.msg.agent').innerText()]).toEqual(['답하는 중…', '이번 주에는'])
})

test('a page that loads again keeps the running turn, and what was being written', async () => {
  const { page, send, calls, called, input, messages } = await openChat({
    answers: { 'agent.pickFiles': () => [{ kind: 'path', name: '재고.xlsx', path: '/files/재고.xlsx' }] },
  })
  await page.keyboard.type('쿠폰 현황')
  await page.getByRole('button', { name: '파일 추가' }).click()
  await page.locator('.chip').waitFor()
  await page.keyboard.press('Enter')
  // Typed after the message was sent, so it is unsent text and must return to the field, not to
  // the list.
  await page.keyboard.type('이어서 쓸 말')
  const text = '이번 주에는'
  await send('agent.onUpdate', { update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } } })
  await page.reload({ waitUntil: 'domcontentloaded' })
  // On a slow machine the page has also saved before the answer began.
  const isLastSave = (call: unknown[]) => call[0] === 'agent.saveConversation' && JSON.stringify(call).includes(text)
  // Repeats until a save contains the streamed text, and takes the newest one. Its first argument
  // is what the main process would store, and it is handed back below as the restored
  // conversation.
  const [, saved] = await vi.waitUntil(() => calls.findLast(isLastSave))
  await send('agent.onState', { ...READY_CHAT, turn: { running: true } })
  await send('agent.onRestoreConversation', saved)
  expect([await input.inputValue(), await messages()]).toEqual(['이어서 쓸 말', ['쿠폰 현황 재고.xlsx']])
  expect(await page.locator('.msg.agent').innerText()).toBe(text)
  // The reloaded page did not start this turn itself. That it offers the stop button, and that the
  // button works, shows it has taken the turn over from the state.
  await page.click('#sendBtn[aria-label="중지"]')
  await called('agent.cancel')
})
