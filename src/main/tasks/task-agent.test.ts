/*
 * Drives a task's agent from end to end: requests go in as the chat page would send them, a
 * scripted session plays the agent, and the assertions read what reached the page, the session and
 * the conversation store. The usual path is `open`, `until('ready')`, an `agent.send` that is not
 * awaited, `prompted(session)`, then scripted output and an end of the turn. That order matters,
 * because a send settles only when the script ends the turn, and output needs a prompt to belong
 * to. `session` is a function: after an agent has been replaced, it returns the new session.
 */
import { copyFileSync, existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { prepareTasks, prompted, promptOf, said } from '../../../test/support/scripted-task.js'
import type { ConversationRecord } from '../../shared/tasks.js'
import type { TranscriptItem } from '../../shared/transcript.js'
import { makeConversationStore } from '../../tasks/conversation-store.js'
import { makeProjectRegistry } from '../../tasks/projects.js'

/**
 * `place` holds the folders on disk. Tests that check what was stored make a second store over
 * `place.userDataDir` instead of asking the running desktop.
 */
const { place, store, open } = prepareTasks()

test('a turn runs from the page to the agent and back, and shows everywhere that it does', async () => {
  const { ask, until, session, chat, state } = await open()
  await until('ready')
  // Kept as a promise: awaiting it here would hang, since only `finishTurn` below lets it settle.
  const answer = ask('agent.send', '안녕')
  await prompted(session)
  expect(promptOf(session())).toBe('안녕')
  expect(state().turn).toEqual({ running: true, unseen: false })
  session().say('반가워요.')
  // Read without any waiting, so an update has to reach the page in the same step in which the
  // agent reports it.
  expect(chat.received('agent.onUpdate')).toMatchObject([{ update: { content: { text: '반가워요.' } } }])
  session().finishTurn()
  expect(await answer).toEqual({ stopReason: 'end_turn' })
  // The page may send the next prompt as soon as it receives the response.
  expect(state().turn.running).toBe(false)
})

test('an answer full of jargon is replaced by plainer words after the turn', async () => {
  const plain = '쿠폰 문구를 고쳐서 손님에게 보이게 했어요.'
  const { ask, until, session, chat } = await open({ rewrite: () => plain })
  await until('ready')
  const answer = ask('agent.send', '문구 고쳐 줘')
  await prompted(session)
  session().update({ sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text: '어디 보자' } })
  const text = '쿠폰 문구를 고친 브랜치를 PR #12로 머지했고 리비전 00042-x7f가 떴으니 확인해 주세요.'
  session().say(text)
  session().finishTurn()
  await answer
  const replacement = { sessionUpdate: 'agent_message_replace', content: { text: plain }, original: text }
  // The three updates are the thought, the answer as it was written and the replacement. The page
  // gets the jargon first, and the plain text follows with the replaced text in `original`. Since
  // the answer to the request may come before the replacement, the test waits for the count.
  await vi.waitUntil(() => chat.received('agent.onUpdate').length === 3)
  expect(chat.received('agent.onUpdate').at(-1)).toMatchObject({ update: replacement })
})

// Each row gives the agent's message, the text that the user gets and the status afterwards. A
// usage limit passes unchanged and leaves the agent ready; a request to log in is put into the
// user's language and changes the status.
test.each([
  ['Claude 사용량 한도에 닿았어요.', 'Claude 사용량 한도에 닿았어요.', 'ready'],
  ['Please run /login', 'Claude 로그인이 필요해요. 아래 카드에서 로그인해 주세요.', 'login_required'],
])('a turn that fails with "%s" tells the user, and the next one goes on', async (message, error, status) => {
  const { ask, until, session, state } = await open()
  await until('ready')
  const first = ask('agent.send', '하나')
  await prompted(session)
  session().finishTurn(new Error(message))
  expect(await first).toEqual({ error })
  expect(state().agent.status).toBe(status)
  // Sent without any login step in between, so `login_required` after a failed turn must not block
  // the next request. A turn that succeeds clears both the status and the error.
  const second = ask('agent.send', '둘')
  await prompted(session)
  session().say('네.')
  session().finishTurn()
  await second
  expect(state().agent).toMatchObject({ status: 'ready', error: null })
})

test('a request of which nothing is left is refused with the name of the file', async () => {
  const { ask, until, session } = await open()
  await until('ready')
  // This file is never created and the text of the request is empty, so nothing remains to be sent
  // once the attachment has been dropped.
  const gone = { kind: 'path', path: join(place.root, 'login.pdf'), name: 'login.pdf' }
  const error = "첨부한 'login.pdf' 파일을 찾지 못했어요. 다시 첨부해 주세요."
  expect(await ask('agent.send', '', [gone], {})).toEqual({ error })
  expect(session().prompts).toEqual([])
})

test('a line about something under way goes when that is over', async () => {
  const { ask, until, session, chat, notices } = await open()
  await until('ready')
  const answer = ask('agent.send', '안녕')
  await prompted(session)
  // Not awaited, because the change is put off until the running turn is over; the notice is the
  // sign that it is waiting.
  const change = ask('agent.setModel', 'claude', 'opus')
  await vi.waitUntil(() => notices().includes('답변이 끝나면 바꿀게요.'))
  expect(chat.received('agent.onNoticeEnd')).toEqual([])
  session().say('네.')
  session().finishTurn()
  await answer
  await change
  await ask('agent.setVendor', 'codex')
  // Two lines end here: the one about the postponed model, and the one about the switch to Codex.
  // Each end carries the text of its notice, which is how the page can tell which line has to go.
  await vi.waitUntil(() => chat.received('agent.onNoticeEnd').length === 2)
  expect(chat.received('agent.onNoticeEnd')).toEqual(['답변이 끝나면 바꿀게요.', 'Codex(으)로 전환하는 중…'])
})

// The last column decides how the agent is lost: without an error the session crashes, with one
// the turn fails. Both must lead to a new session, and only the explanation differs.
test.each([
  ['that is lost', '세션이 끊겨 새 세션을 준비했어요.', undefined],
  [
    'whose conversation is too large for its service',
    '글이나 그림이 너무 많아 대화를 요약해 새 세션을 준비했어요. 긴 글은 파일로 첨부해 주세요.',
    new Error('Request too large (max 32MB).'),
  ],
])('an agent %s is replaced, and the next prompt tells the new one what was said', async (_, text, failure) => {
  const { ask, until, session, agents, state } = await open()
  await until('ready')
  // The new agent knows nothing of its own about the conversation. What it is told further down
  // comes from these saved items, so they have to be stored before the old session ends.
  await ask('agent.saveConversation', { id: state().conversationId, items: said })
  const lost = ask('agent.send', '계속해 줘')
  await prompted(session)
  if (failure) session().finishTurn(failure)
  else session().crash()
  expect(await lost).toEqual({ error: `${text} 방금 요청을 다시 보내 주세요.`, closed: false })
  // The old session is disposed and exactly one new one is alive. The failed request is not
  // repeated by itself, which is why the error asks the user to send it again.
  expect(agents.sessions.map(({ disposed }) => disposed)).toEqual([true, false])
  ask('agent.send', '계속해 줘')
  await prompted(session)
  // What was said comes first, with the speakers named, and the new request stands last after an
  // empty line.
  expect(promptOf(session())).toMatch(
    /사용자: 쿠폰을 정리해 줘[\s\S]*에이전트: 세 개로 줄였어요\.[\s\S]*\n\n계속해 줘$/,
  )
})

// If the agent finds its session, it already knows the conversation and gets the bare request. If
// not, the stored conversation is put in front of the request.
test.each([
  [true, '다음은?'],
  [false, expect.stringMatching(/세 개로 줄였어요[\s\S]*다음은\?$/)],
])('a stored conversation goes on; the agent finds its own session: %s', async (resumes, prompt) => {
  const { ask, until, session, chat, state } = await open({ stored: store({ sessionId: 'saved-7' }), resumes })
  await until('ready')
  expect(state().vendor).toBe('codex')
  // The stored session is asked for in both rows; whether the agent really has it turns out only
  // at the start.
  expect(session().opts.resume).toEqual({ sessionId: 'saved-7' })
  expect(chat.received('agent.onRestoreConversation')).toMatchObject([{ id: 'past-1', items: said }])
  ask('agent.send', '다음은?')
  await prompted(session)
  expect(promptOf(session())).toEqual(prompt)
})

test('a stored conversation goes on with its own session when a downloaded program has to be set aside', async () => {
  const folder = join(place.userDataDir, 'codex-runtime', '9.0.0')
  mkdirSync(folder, { recursive: true })
  const { until, session, agents } = await open({
    stored: store({ sessionId: 'saved-7' }),
    resumes: true,
    start(starting) {
      // The start fails only while the folder exists. A second attempt therefore succeeds only if
      // the folder has been moved out of the way in between.
      if (starting.opts.vendor !== 'codex' || !existsSync(folder)) return
      const found = { command: folder, args: [], label: '', checkedPaths: [], skipped: [] }
      // Marks the failed program as a managed one in this folder, so that the failure can be
      // traced to the download and not to a program that the user has installed.
      starting.executable = { ...found, ok: true, source: 'managed', version: '9.0.0' }
      throw new Error('boom')
    },
  })
  await until('ready')
  // One failed attempt and one retry. The retry has to ask for the stored session again, or the
  // conversation would lose `saved-7`.
  expect(agents.sessions.filter(({ opts }) => opts.vendor === 'codex')).toHaveLength(2)
  expect(session()).toMatchObject({ resumed: true, sessionId: 'saved-7' })
})

test('a changed agent is still there after a restart before the next request', async () => {
  const { ask, until } = await open({ stored: store({ sessionId: 'saved-7' }) })
  await until('ready')
  await ask('agent.setVendor', 'claude')
  // No request has been sent since the change, so the change itself must have been stored.
  // `sessionId` becomes null because the old one belongs to Codex and means nothing to Claude; the
  // items stay.
  expect(makeConversationStore(place.userDataDir).load('past-1')).toMatchObject({
    vendor: 'claude',
    sessionId: null,
    items: said,
  })
})

test('of two quick changes of the agent only the last one counts', async () => {
  const { ask, until, agents, state } = await open()
  await until('ready')
  let letStart = () => {}
  // Holds the start of Codex until `letStart` is called, so that the second change arrives in the
  // middle of the first.
  agents.script.start = () => new Promise<void>((resolve) => (letStart = resolve))
  const first = ask('agent.setVendor', 'codex')
  await vi.waitUntil(() => agents.sessions.length === 2)
  // Lets OpenCode start at once. The Codex start that is already under way keeps waiting on its
  // own promise.
  agents.script.start = undefined
  const second = ask('agent.setVendor', 'opencode')
  letStart()
  await Promise.all([first, second])
  // Codex does finish its start, but a later choice exists by then, so its session is disposed and
  // never becomes the active one.
  expect(agents.sessions.map(({ opts, disposed }) => [opts.vendor, disposed])).toEqual([
    ['claude', true],
    ['codex', true],
    ['opencode', false],
  ])
  expect(state()).toMatchObject({ vendor: 'opencode', agent: { status: 'ready' } })
})

test('a request that waits for an agent goes to the one that takes its place, with what was said', async () => {
  const items: TranscriptItem[] = [...said, { id: '3', kind: 'plan', entries: [] }]
  let letStart = () => {}
  const { ask, agents, session } = await open({
    stored: store({ sessionId: 'saved-7', items }),
    // Only a start that resumes a stored session is held up. The Claude session that replaces it
    // has nothing to resume and starts freely.
    start: ({ opts }) => opts.resume && new Promise<void>((resolve) => (letStart = resolve)),
  })
  await vi.waitUntil(() => session()?.opts.resume)
  // Sent while the agent is still starting. Such a request is kept and goes to whichever agent
  // becomes ready, unlike one sent after a failed start, which is refused.
  void ask('agent.send', '계속해 줘')
  agents.script.start = undefined
  void ask('agent.setVendor', 'claude')
  letStart()
  await prompted(session)
  expect(promptOf(session())).toMatch(/진행 계획[\s\S]*\n\n계속해 줘$/)
})

test('an agent that gives up can be opened anew, and one that may not be used says why', async () => {
  const { ask, until, session, state } = await open()
  await until('ready')
  const answer = ask('agent.send', '안녕')
  await prompted(session)
  // Has to be set before the turn fails. An error from a session that is already disposed closes
  // the agent, whereas a failed turn of a living session leaves it usable.
  session().disposed = true
  session().finishTurn(new Error('더는 답하지 못해요.'))
  expect(await answer).toEqual({ error: '더는 답하지 못해요.' })
  expect(state().agent).toMatchObject({ status: 'closed', error: '더는 답하지 못해요.' })

  // A second desktop whose stored vendor needs consent first. A request is then answered with the
  // same error that the state shows, so the user learns the reason in both places.
  const free = await open({ stored: store({ vendor: 'quorlix' }) })
  await free.until('consent_required')
  expect(await free.ask('agent.send', '안녕')).toEqual({ error: free.state().agent.error })
})

test('a chat page that loads again misses nothing', async () => {
  const { ask, until, session, chat, state } = await open()
  await until('ready')
  void ask('agent.send', '안녕')
  await prompted(session)
  // Left unanswered on purpose: the card must still be open when the page loads again.
  void session().askUser({ kind: 'plan', plan: '하나씩' })
  await vi.waitUntil(() => chat.received('agent.onAsk').length === 1)
  await ask('agent.saveConversation', { id: state().conversationId, items: said })

  // A navigation of the main frame to another document counts as a reload. From here until
  // `did-finish-load` nobody listens on the page, so messages have to be held back.
  chat.emit('did-start-navigation', { isMainFrame: true, isSameDocument: false })
  const before = chat.sent.length
  session().say('그동안 쓴 말')
  expect(chat.sent).toHaveLength(before)
  chat.emit('did-finish-load')
  const names = chat.sent.slice(before).map(([, name]) => name)
  // The order is part of the rule: the state and the stored conversation come first, then the open
  // card, and last what the agent said meanwhile, which continues that conversation.
  expect(names).toEqual(['agent.onState', 'agent.onRestoreConversation', 'agent.onAsk', 'agent.onUpdate'])
})

test('a usage limit that lifts soon is waited for, unless a tool has run', async () => {
  const { ask, until, session, chat } = await open()
  await until('ready')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] })
  const limit = Object.assign(new Error('Claude 사용량 한도에 닿았어요.'), { code: 'rate_limit' })
  // `resetsAt` is in seconds, hence the division: the limit lifts 600 seconds from now. This
  // report has to precede the failure, which carries no time itself.
  session().opts.onDiagnostic?.({ type: 'claude.rate_limit', data: { resetsAt: Date.now() / 1_000 + 600 } })
  const answer = ask('agent.send', '요약해 줘')
  await prompted(session)
  session().finishTurn(limit)
  const line = expect.stringMatching(/사용량 한도가 오[전후] \d+:\d\d에 풀려요/)
  // With fake timers, Vitest moves the clock on by the interval at each check. One millisecond
  // keeps these checks from using up the wait that is being tested.
  await vi.waitFor(
    () =>
      expect(chat.received('agent.onUpdate')).toContainEqual({
        sessionId: session().sessionId,
        update: { sessionUpdate: 'turn_delay', text: line },
      }),
    { interval: 1 },
  )
  // 603 seconds pass the reset at 600 and leave a little room after it. The same request then goes
  // out a second time without the user.
  await vi.advanceTimersByTimeAsync(603_000)
  expect(session().prompts).toEqual(['요약해 줘', '요약해 줘'])
  // Once a tool has completed, sending the request again could repeat its effects. The same limit
  // now ends the turn with an error.
  session().update({ sessionUpdate: 'tool_call_update', toolCallId: '1', status: 'completed' })
  session().finishTurn(limit)
  // That limit is over by now.
  expect(await answer).toEqual({ error: limit.message })

  // The wait for the rate limit ends when the agent has exited.
  session().opts.onDiagnostic?.({ type: 'claude.rate_limit', data: { resetsAt: Date.now() / 1_000 + 600 } })
  // Collected in a list, because awaiting the answer directly would hang: the clock stands still
  // unless the test moves it.
  const answers: unknown[] = []
  void ask('agent.send', '다시 요약해 줘').then((late) => answers.push(late))
  await prompted(session)
  session().finishTurn(limit)
  await vi.advanceTimersByTimeAsync(1_000)
  session().crash()
  await vi.advanceTimersByTimeAsync(2_000)
  await vi.waitUntil(() => answers.length, { interval: 1 })
  // About three seconds have passed of the 600, so the limit still holds and the error names the
  // time at which it lifts.
  const withReset = { error: expect.stringMatching(/한도에 닿았어요\. 한도는 .*오[전후] \d+:\d\d에 풀려요\.$/) }
  expect(answers).toEqual([withReset])
})

test('the conversation is saved whole or in parts, and never under another one', async () => {
  const { ask, until, state } = await open()
  await until('ready')
  const id = state().conversationId
  const save = (payload: object) => ask('agent.saveConversation', payload)
  const stored = () => makeConversationStore(place.userDataDir).load(id)?.items
  expect(await save({ id, items: said.slice(0, 1) })).toEqual({ saved: true, count: 1 })
  // `from` is the position at which the part begins. One item is stored, so a part from 1
  // continues it without a gap and the count becomes 2.
  expect(await save({ id, items: said.slice(1), from: 1 })).toEqual({ saved: true, count: 2 })
  expect(stored()).toEqual(said)
  // Refused are another conversation's id, a payload without items, and a part that begins at 3
  // while only two items are stored, which would leave a hole. None of them may change what is
  // stored.
  for (const payload of [{ id: 'other-1', items: said }, { id }, { id, items: [], from: 3 }]) {
    expect(await save(payload)).toEqual({ saved: false })
  }
  // One more than is kept. The answer still counts all 5,001, but the stored conversation drops
  // the oldest item and begins with id 1.
  const many = Array.from({ length: 5_001 }, (_, index): TranscriptItem => ({ id: `${index}`, kind: 'user', text: '' }))
  expect(await save({ id, items: many })).toEqual({ saved: true, count: 5_001 })
  expect(stored()?.map((item) => item.id)).toEqual(many.slice(1).map((item) => item.id))
})

test('an agent that does not start tells why, and another one can take its place', async () => {
  const { ask, until, state, agents } = await open({
    start: () => Promise.reject(new Error('Please run /login')),
  })
  await until('login_required')
  expect(state().agent.error).toBe('Claude 로그인이 필요해요. 설정에서 다시 로그인해 주세요.')
  expect(await ask('agent.send', '안녕')).toEqual({ error: '에이전트가 아직 준비되지 않았어요.' })
  agents.script.start = undefined
  expect(await ask('agent.setVendor', 'codex')).toEqual({ ok: true, vendor: 'codex' })
  expect(state().agent.status).toBe('ready')
})

test('a text that follows a request at once waits until that has reached the agent', async () => {
  const { ask, until, session } = await open()
  await until('ready')
  session().steeringSupported = false
  void ask('agent.send', '하나')
  // Sent without waiting for `prompted`. The request must nevertheless be with the agent when this
  // is answered, or the text could overtake the request that it belongs to.
  expect(await ask('agent.steer', '둘')).toEqual({ outcome: 'unsupported' })
  expect(session().prompts).toEqual(['하나'])
})

test('a text for the running turn tells which page is on screen when that is another', async () => {
  const { ask, notify, until, session, chat, windows } = await open()
  await until('ready')
  const webApp = windows[0]!.views.find(({ webContents }) => webContents.getURL().startsWith('http'))!.webContents
  notify(webApp, 'wrenfieldDesktop.reportPath', { path: '/' })
  void ask('agent.send', '쿠폰 만들어 줘')
  await prompted(session)
  await ask('agent.steer', '하나')
  notify(chat, 'agent.toggleBrowser')
  await vi.waitUntil(() => chat.received('agent.onBrowserContext').at(-1))
  const { tabId } = chat.received('agent.onBrowserContext').at(-1) as { tabId: string }
  await ask('agent.steer', '둘')
  await ask('agent.steer', '셋')
  notify(chat, 'agent.toggleBrowser')
  await vi.waitUntil(() => chat.received('agent.onBrowserContext').at(-1) === null)
  await ask('agent.steer', '넷')
  // A page is mentioned only when it differs from the one last told. So 하나 goes out bare, 둘 names
  // the tab, 셋 is bare because the tab is still open, and 넷 names the path of the web app.
  const withTab = expect.stringMatching(new RegExp(`"${tabId}".*\n둘$`, 's'))
  expect(session().steered).toEqual(['하나', withTab, '셋', expect.stringMatching(/"path":"\/".*\n넷$/s)])

  // One that the turn doesn't take keeps its page.
  session().steeringSupported = false
  notify(chat, 'agent.toggleBrowser')
  await vi.waitUntil(() => chat.received('agent.onBrowserContext').at(-1))
  await ask('agent.steer', '둘')
  notify(chat, 'agent.toggleBrowser')
  await vi.waitUntil(() => chat.received('agent.onBrowserContext').at(-1) === null)
  session().say('만들었어요.')
  session().finishTurn()
  // The browser is closed again by now, yet the prompt names the tab: the page that was on screen
  // when the text was written counts, not the one at the time of sending.
  void ask('agent.send', '둘')
  await vi.waitUntil(() => session().prompts.length === 2)
  expect(session().prompts[1]).toEqual(withTab)
})

test('no page comes to the front while the user writes, which her message would seem to be about', async () => {
  const { ask, notify, until, session, chat, windows } = await open()
  await until('ready')
  const { views } = windows[0]!
  void ask('agent.send', '배너를 고쳐 줘')
  await prompted(session)
  const openFigma = (toolCallId: string, fileKey: string) => {
    const call = { title: 'figma', kind: 'other', rawInput: { fileKey }, locations: [] }
    session().update({ sessionUpdate: 'tool_call', toolCallId, status: 'pending', ...call })
    return vi.waitUntil(() => views.find(({ webContents }) => webContents.getURL().includes(fileKey)))
  }
  const press = (key: string) => chat.emit('before-input-event', {}, { type: 'keyDown', key })
  const empty = () => notify(chat, 'agent.draftChanged', false)
  // Each row says whether a page may come to the front, and how the writing ended. An emptied
  // field alone proves nothing, as she may go on writing; Enter, a click or an answered card
  // before it shows that she is done.
  const ends: [isShown: boolean, () => unknown][] = [
    [false, () => {}],
    // She deletes what she has written, and begins anew.
    [false, empty],
    [false, () => press('Backspace') && empty()],
    [true, () => press('Enter') && empty()],
    [true, () => press(' ') && empty()],
    [true, () => chat.emit('before-mouse-event', {}, { type: 'mouseDown' }) && empty()],
    [true, () => ask('agent.answer', 'a card', null)],
  ]
  for (const [index, [isShown, end]] of ends.entries()) {
    // `Process` is the key that a browser reports while an input method composes a character, as
    // with Korean, so it has to count as writing.
    press('Process')
    await end()
    const opened = await openFigma(`after ${index}`, `kLmNoPqRsT${index}`)
    // A page that must stay back always uses up its timeout, so that one is short. The `catch`
    // below turns the timeout into false.
    const comes = vi.waitUntil(() => opened.visible, { timeout: isShown ? 1_000 : 200 })
    expect(await comes.catch(() => false)).toBe(isShown)
  }
})

test('texts that stop the turn let the running call end, and keep their order', async () => {
  const { ask, until, session } = await open()
  await until('ready')
  session().steeringSupported = false
  async function runCall(status: 'pending' | 'in_progress') {
    void ask('agent.send', '쿠폰 만들어 줘')
    await prompted(session)
    const call = { title: 'create_coupon', kind: 'other', rawInput: {}, locations: [] }
    session().update({ sessionUpdate: 'tool_call', toolCallId: '1', status, ...call })
  }
  await runCall('pending')
  expect(await ask('agent.steer', '5%로')).toEqual({ outcome: 'unsupported' })
  // Otherwise the next call would begin.
  expect(session().userCancelled).toBe(true)

  // A subagent would make more changes meanwhile.
  const rawInput = { subagent_type: 'general' }
  session().update({ sessionUpdate: 'tool_call_update', toolCallId: '2', status: 'in_progress', rawInput })
  const asked = performance.now()
  await ask('agent.steer', '그만해 줘')
  expect(performance.now() - asked).toBeLessThan(1_000)

  // At many moments, since a wait of its own for each text would keep the order most of the time.
  for (let round = 0; round < 10; round++) {
    await runCall('in_progress')
    const answered: string[] = []
    const steer = (text: string) => ask('agent.steer', text).then(() => answered.push(text))
    const first = steer('10%로')
    await pause(10)
    const second = steer('15%로')
    // Grows from 0 to 27 milliseconds over the ten rounds, so that the call ends at a different
    // moment of the wait each time.
    await pause(3 * round)
    expect(answered).toEqual([])
    session().update({ sessionUpdate: 'tool_call_update', toolCallId: '1', status: 'completed' })
    await Promise.all([first, second])
    expect(answered).toEqual(['10%로', '15%로'])
  }
})

test('a command that the agent leaves running keeps nobody waiting after a message into the turn', async () => {
  const { ask, until, session } = await open()
  await until('ready')
  session().answersBeforeTurnEnd = true
  const answer = ask('agent.send', '서버 켜 줘')
  await prompted(session)
  const call = { title: 'npm start', kind: 'execute', rawInput: {}, locations: [] }
  session().update({ sessionUpdate: 'tool_call', toolCallId: '1', status: 'in_progress', ...call })
  expect(await ask('agent.steer', '됐어?')).toEqual({ outcome: 'steered' })
  session().say('켜졌어요.')
  // The command never gets a final status. A running command must not hold the turn open, or the
  // answer would never come.
  session().finishTurn()
  expect(await answer).toEqual({ stopReason: 'end_turn' })
})

test('a turn with a message in it lasts while the agent still writes a call', async () => {
  const { ask, until, session } = await open()
  await until('ready')
  let isOver = false
  void ask('agent.send', '목록 만들어 줘').then(() => (isOver = true))
  await prompted(session)
  await ask('agent.steer', '파일로 줘')
  const call = { title: 'write', kind: 'edit', rawInput: {}, locations: [] }
  session().update({ sessionUpdate: 'tool_call', toolCallId: '1', status: 'pending', ...call })
  // The agent reports the end while its call is still pending. More than two seconds later the
  // turn must still be open; only the completed call ends it.
  session().finishTurn()
  await pause(2_500)
  expect(isOver).toBe(false)
  session().update({ sessionUpdate: 'tool_call_update', toolCallId: '1', status: 'completed' })
  await vi.waitUntil(() => isOver)
})

test('a copied conversation is saved under its own name, and a save undoes neither model, pin nor project', async () => {
  const record = store({ model: 'old-model', modelName: 'Old' })!
  copyFileSync(join(place.userDataDir, 'conversations/past-1.json'), join(place.userDataDir, 'conversations/copy.json'))
  // The agent never finishes its start, so no list of models arrives. The stored model must
  // survive the save even though the running task can't confirm it.
  const { ask, chat, state } = await open({ stored: { ...record, id: 'copy' }, start: () => new Promise(() => {}) })
  expect(state().models.codex).toEqual({ current: null, options: [] })
  // Changes the stored conversation behind the back of the running task. A save that wrote back
  // its own older copy would undo the pin and the project.
  const otherCopy = makeConversationStore(place.userDataDir)
  otherCopy.setPinned('copy', true)
  otherCopy.setProject('copy', 'p1', '/shop')

  const [{ id }] = chat.received('agent.onRestoreConversation') as [ConversationRecord]
  await ask('agent.saveConversation', { id, items: [...said, { id: '3', kind: 'user', text: '더' }] })
  const kept = { model: 'old-model', modelName: 'Old', pinned: true, projectId: 'p1', items: { length: 3 } }
  expect(otherCopy.load('copy')).toMatchObject(kept)
})

test('an agent that goes round in circles is told so, and stopped in the end', async () => {
  const { ask, until, session, notices } = await open()
  await until('ready')
  const answer = ask('agent.send', '고쳐 줘')
  await prompted(session)
  const call = { title: 'Bash', kind: 'execute', rawInput: { command: 'make' }, locations: [] }
  const fail = (toolCallId: string) => {
    session().update({ sessionUpdate: 'tool_call', toolCallId, status: 'pending', ...call })
    session().update({ sessionUpdate: 'tool_call_update', toolCallId, status: 'failed' })
  }
  // The calls differ only in their ids, so they count as the same action. The third failure sends
  // one hint into the turn; the sixth stops it.
  for (const id of ['1', '2', '3']) fail(id)
  expect(session().steered).toEqual([expect.stringContaining('다른 방법으로 진행')])
  // The stop aborts this call; the turn must not wait for its end.
  session().update({ sessionUpdate: 'tool_call', toolCallId: 'open', status: 'in_progress', ...call })
  for (const id of ['4', '5', '6']) fail(id)
  const reason = '같은 작업이 6번 실패해 턴을 멈췄어요. 다른 방법으로 다시 시도해 주세요.'
  expect(notices().slice(-2)).toEqual(['같은 동작이 반복되어 다른 방법으로 진행하도록 안내했어요.', reason])
  // Otherwise the page would say that the user has stopped it.
  expect(await answer).toEqual({ error: reason })
  expect(await ask('agent.listTasks')).toMatchObject({ active: { status: 'error' } })
})

test('in a project the agent gets the folder, its guide and what was said, and asks before it pushes', async () => {
  const path = join(place.root, 'shop')
  mkdirSync(path)
  const added = makeProjectRegistry(place.userDataDir, { home: place.root }).add(path)
  const project = added.ok ? added.project : null
  const { ask, until, session, state, chat, windows } = await open()
  await until('ready')
  await ask('agent.saveConversation', { id: state().conversationId, items: said })

  expect(await ask('agent.selectProject', project?.id)).toEqual({ ok: true })
  expect(state().project.current?.name).toBe('shop')
  expect(makeConversationStore(place.userDataDir).load(state().conversationId)?.projectId).toBe(project?.id)
  expect(session().opts.cwd).toBe(project?.path)
  void ask('agent.send', '올려 줘')
  await prompted(session)
  expect(promptOf(session())).toMatch(/^\[렌필드 ADE 개발 모드\][\s\S]*세 개로 줄였어요[\s\S]*\n\n올려 줘$/)

  const toolCall = { toolCallId: '1', title: 'git push', kind: 'execute', status: 'pending' as const }
  // Not awaited, since it settles only after the card has been answered with the id that the page
  // received.
  const isAllowed = session().requestPermission({ ...toolCall, rawInput: { command: 'git push' } })
  await vi.waitUntil(() => chat.received('agent.onAsk').length === 1)
  const { askId } = chat.received('agent.onAsk')[0] as { askId: string }
  expect(await ask('agent.answer', askId, { answers: { permission: ['허용'] } })).toEqual({ ok: true })
  expect(await isAllowed).toBe(true)

  // The running turn stays in its project: the other one gets a task of its own.
  const views = windows[0]!.views.length
  expect(await ask('agent.selectProject', null)).toMatchObject({ ok: true, id: expect.any(String) })
  expect(windows[0]!.views.length).toBe(views + 2)
})

// Codex would end its commands, and the servers that it has started in a project.
test.each([
  ['codex', true, false, false],
  ['codex', false, true, false],
  ['codex', false, false, true],
  ['claude', true, false, true],
] as const)(
  'an agent stays while its subagent runs; %s in a project (%s), with a running command (%s), ends afterwards: %s',
  async (vendor, isInProject, leftCommands, ends) => {
    const path = join(place.root, 'shop')
    mkdirSync(path)
    const added = makeProjectRegistry(place.userDataDir, { home: place.root }).add(path)
    const project = isInProject && added.ok ? { projectId: added.project.id, projectPath: added.project.path } : {}
    const { until, ask, session } = await open({ stored: store({ vendor, ...project }) })
    await until('ready')
    const answer = ask('agent.send', '다음은?')
    await prompted(session)
    // Held on to, because `session()` may return another task's session after `agent.newTask`.
    const asked = session()
    const reportSubagent = (status: 'running' | 'completed') =>
      asked.update({ sessionUpdate: 'subagent_activity', subagent: { id: '1', name: '조사', status } })
    reportSubagent('running')
    asked.say('네.')
    asked.finishTurn()
    await answer
    asked.leftCommands = leftCommands
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
    await ask('agent.newTask', null)
    // Half an hour away from the task is not enough to end an agent whose subagent still runs.
    // Once that is done, ten minutes suffice, unless it is Codex in a project or with commands
    // left running.
    await vi.advanceTimersByTimeAsync(30 * 60_000)
    expect(asked.disposed).toBe(false)
    reportSubagent('completed')
    await vi.advanceTimersByTimeAsync(10 * 60_000)
    expect(asked.disposed).toBe(ends)
  },
)

test('a stop comes before a card whose text is still being put together', async () => {
  const { ask, until, session, chat } = await open({ stored: store({ readOutside: true }) })
  await until('ready')
  void ask('agent.send', '정리해 줘')
  await prompted(session)
  const toolCall = { toolCallId: '1', title: 'touch x', kind: 'execute', status: 'pending' as const }
  const isAllowed = session().requestPermission({ ...toolCall, rawInput: { command: 'touch /x' } })
  // Follows in the same step as the permission request, before its card has been sent. The request
  // must be denied, and no card may appear for a turn that has been stopped.
  void ask('agent.cancel')
  expect([await isAllowed, chat.received('agent.onAsk')]).toEqual([false, []])
})

test('a task that was stored for its unsent text is gone with that text, but not without word of it', async () => {
  const { ids, head } = makeConversationStore(place.userDataDir)
  // Plays one run of the desktop, from the start to the quit, over the same folders, so that each
  // call finds what the previous one left behind.
  async function quitAfter(drafts: boolean[], id?: string) {
    const desktop = await open()
    if (id) await desktop.ask('agent.openTask', id)
    const chat = desktop.newestChat()
    for (const isDraft of drafts) desktop.notify(chat, 'agent.draftChanged', isDraft)
    // Also for a start after a sudden end.
    expect(ids()).toHaveLength(1)
    desktop.app.quit()
    for (const { webContents } of desktop.windows[0]!.views) desktop.notify(webContents, 'agent.saved')
    await vi.waitUntil(() => desktop.app.quits > 0)
  }
  await quitAfter([true])
  const [id] = ids()
  expect(head(id!)?.count).toBe(0)
  // The page reports nothing about its text in this run. Silence doesn't mean that the text is
  // gone, so the task stays; only the explicit false in the next run removes it.
  await quitAfter([], id)
  expect(ids()).toEqual([id])
  await quitAfter([true, false], id)
  expect(ids()).toEqual([])
})
