/*
 * Plays both ends of one scripted app: the test sends and saves as the chat page, and speaks and
 * finishes turns as the agent. `place.account` holds the next answer of the account lookup, either
 * a member with a shop or a status such as 401 or 503. A test changes that answer, usually
 * announces it with a cookie event, and then compares the prompts, session options and stored
 * records that follow. Nothing saves or reloads by itself here, so the order of `save`,
 * `agent.saved` and `pageReloads` is part of what is tested.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { prepareTasks, prompted, promptOf, said } from '../../../test/support/scripted-task.js'
import type { AppState } from '../../shared/app-state.js'
import { makeConversationStore } from '../../tasks/conversation-store.js'

const { place, store, open } = prepareTasks()

/** A task whose web app shows shop 7. `changeShop` is what the app sees when the user picks another one there. */
async function openInShop() {
  // Must be set before `open`, because the first session already takes its shop from this answer.
  place.account = { memberId: 1, tenant: { tenantId: 7 } }
  const app = await open()
  await app.until('ready')
  const id = app.state().conversationId
  return {
    ...app,
    // The new answer is in place before the event goes out, so whoever asks on hearing it can't
    // get the old one. `signsOut` is the last argument of Electron's cookie event, `removed`: true
    // means that the cookie is gone, false that it was set.
    changeShop(next: object | number, { signsOut = false } = {}) {
      place.account = next
      const login = { name: 'authjs.session-token', domain: '127.0.0.1' }
      for (const { webContents } of app.windows[0]!.views) {
        webContents.session.cookies.emit('changed', {}, login, '', signsOut)
      }
    },
    /** Saves as the chat page does; returns the stored shop. */
    async save() {
      // Looks the record up with a store of its own, so the result comes from the data folder and
      // not from the app's memory. The id is text there: shop 8 comes back as '8', and an unsaved
      // conversation as undefined.
      await app.ask('agent.saveConversation', { id, items: said })
      return makeConversationStore(place.userDataDir).load(id)?.tenantId
    },
  }
}

/** Another member has signed in: the chat page saves, and begins anew. */
async function pageReloads({ chat, notify }: Pick<Awaited<ReturnType<typeof open>>, 'chat' | 'notify'>) {
  const { reloads } = chat
  // The notice is repeated with each check, so the test needn't know when the app begins to wait
  // for it.
  await vi.waitUntil(() => {
    notify(chat, 'agent.saved')
    return chat.reloads > reloads
  }, 3_000)
  // The scripted page loads nothing, so the end of its loading has to be announced by hand.
  chat.emit('did-finish-load')
}

test('a session that is replaced at the end of a turn hands over the answer that was not saved yet', async () => {
  const { ask, notify, notices, until, session, chat, state, changeShop } = await openInShop()
  const id = state().conversationId
  const first = ask('agent.send', '쿠폰을 정리해 줘')
  await prompted(session)
  // Only the first item is stored during the turn. The answer can reach the next session just
  // through the save that the app asks for once the turn is over.
  await ask('agent.saveConversation', { id, items: said.slice(0, 1) })
  changeShop({ memberId: 1, tenant: { tenantId: 8 } })
  await vi.waitUntil(() => notices().some((text) => text.includes('쇼핑몰 8')))
  session().say('세 개로 줄였어요.')
  session().finishTurn()
  await first
  // The shop changed in the middle of the turn, yet the page is asked to save exactly once. The
  // test then answers in the page's order: items first, notice second.
  expect(chat.received('agent.onSaveRequest')).toHaveLength(1)
  await ask('agent.saveConversation', { id, items: said })
  notify(chat, 'agent.saved')
  await until('ready')
  void ask('agent.send', '다음은?')
  await prompted(session)
  expect(promptOf(session())).toContain('에이전트: 세 개로 줄였어요.')
})

test('a first request right after a change of the shop works for the new one, though it is saved before that is known', async () => {
  const { ask, session, changeShop, save } = await openInShop()
  changeShop({ memberId: 1, tenant: { tenantId: 8 } })
  // Not awaited: the test doesn't finish this turn, so the answer wouldn't come.
  void ask('agent.send', '쿠폰을 정리해 줘')
  // This save may still run before the lookup has answered, so its shop isn't checked. The one
  // after the turn has begun must say '8'.
  await save()
  await vi.waitUntil(() => session().turn, 3_000)
  expect(await save()).toBe('8')
})

test("a first request doesn't go to the shop before while the server can't say which one is open now", async () => {
  const { ask, session, agents, changeShop, save } = await openInShop()
  changeShop(503)
  expect(await ask('agent.send', '쿠폰을 정리해 줘')).toEqual({
    error: '지금 열려 있는 쇼핑몰을 확인하지 못했어요. 잠시 뒤 다시 보내 주세요.',
  })
  await save()
  // Looks through every session, because a prompt that went to an earlier one would be just as
  // wrong.
  expect(agents.sessions.flatMap(({ prompts }) => prompts)).toEqual([])

  // No cookie event this time: the request itself has to ask the server again.
  place.account = { memberId: 1, tenant: { tenantId: 8 } }
  const answer = ask('agent.send', '쿠폰을 정리해 줘')
  await prompted(session)
  session().say('정리했어요.')
  session().finishTurn()
  await answer
  expect(await save()).toBe('8')

  // A conversation that has its shop needs no answer, unless somebody has signed out: then another may sign in.
  changeShop(503)
  const second = ask('agent.send', '하나 더')
  // Waits for the words themselves, since the prompt of the first request could still be the
  // latest one.
  await vi.waitUntil(() => String(promptOf(session())).includes('하나 더'), 10_000)
  session().say('더 했어요.')
  session().finishTurn()
  await second
  // A removed cookie and then a new one, as at a fresh login, while the server answers 503 to
  // both. The conversation has shop 8, but its member is no longer certain, so the request fails.
  changeShop(503, { signsOut: true })
  changeShop(503)
  expect(await ask('agent.send', '또 하나')).toHaveProperty('error')
  place.account = { memberId: 1, tenant: { tenantId: 9 } }
  void ask('agent.send', '또 하나')
  await prompted(session)
  // The web app now shows shop 9, but the same member is back, and the conversation stays with
  // shop 8 in the prompt and in the record.
  expect([promptOf(session()), await save()]).toEqual([expect.stringContaining('"쇼핑몰 8"'), '8'])
})

test("the next member's agent gets nothing of what the one before has said", async () => {
  const { ask, notify, chat, session, agents, changeShop, save, until, state } = await openInShop()
  await save()
  // She signs out. When the session that follows asks who is there, the next member has signed in.
  changeShop(401)
  // The next member may appear only after the agent has left `ready`. Set sooner, the second
  // account could hide the 401 altogether.
  await vi.waitUntil(() => state().agent.status !== 'ready')
  place.account = { memberId: 2, tenant: { tenantId: 8 } }
  await until('ready')
  // What her page still sends isn't his.
  expect(await ask('agent.send', '쿠폰도')).toHaveProperty('error')
  await pageReloads({ chat, notify })
  const answer = ask('agent.send', '안녕')
  await prompted(session)
  expect(promptOf(session())).not.toContain('쿠폰')

  // The same when her conversation is opened again, or handed to another agent.
  const id = state().conversationId
  await ask('agent.saveConversation', { id, items: [...said, { id: '3', kind: 'user', text: '안녕' }] })
  // `memberFrom` is the index where this member's own items begin: `said` fills 0 and 1, so her
  // greeting is at 2.
  expect(makeConversationStore(place.userDataDir).load(id)).toMatchObject({ memberId: '2', memberFrom: 2 })
  session().say('네.')
  session().finishTurn()
  await answer
  // Another vendor can't resume this session, so it has to be told the conversation. That is where
  // words of the member before could slip in.
  expect(await ask('agent.setVendor', 'codex')).toMatchObject({ ok: true })
  void ask('agent.send', '계속')
  await prompted(session)
  expect(promptOf(session())).toContain('사용자: 안녕')
  expect(JSON.stringify(agents.sessions.map(({ prompts }) => prompts))).not.toContain('쿠폰')
})

test("what a failed request should have told the agent isn't told to the next member's", async () => {
  const { ask, notify, chat, session, state, changeShop, save } = await openInShop()
  await save()
  // Changing the vendor first makes the next prompt retell the saved conversation, which puts the
  // coupons into the request that is going to fail.
  expect(await ask('agent.setVendor', 'codex')).toMatchObject({ ok: true })
  const first = ask('agent.send', '계속')
  await prompted(session)
  // Kept because `session()` moves on to the newest session, while the old turn still has to be
  // finished.
  const own = session()
  expect(promptOf(own)).toContain('쿠폰')
  // The shop stays 7, so only the member can be the reason for a new session.
  changeShop({ memberId: 2, tenant: { tenantId: 7 } })
  await vi.waitUntil(() => state().memberId === '2')
  own.finishTurn(new Error('overloaded'))
  await first
  await vi.waitUntil(() => session() !== own)
  await pageReloads({ chat, notify })
  void ask('agent.send', '안녕')
  await prompted(session)
  expect(promptOf(session())).not.toContain('쿠폰')
})

test("a review of the next member's request leaves out what the one before has asked", async () => {
  const { ask, notify, session, state, agents, chat, changeShop, until } = await openInShop()
  const run = async (text: string) => {
    const answer = ask('agent.send', text)
    await prompted(session)
    session().say('네.')
    session().finishTurn()
    await answer
  }
  await run('쿠폰을 정리해 줘')
  const own = session()
  changeShop({ memberId: 2, tenant: { tenantId: 7 } })
  await vi.waitUntil(() => session() !== own)
  await until('ready')
  await pageReloads({ chat, notify })
  await run('매출 어때?')
  const { turnId } = chat.received('agent.onTurnRecorded').at(-1) as { turnId: string }
  // The review gets a session of its own, which will have this index. It doesn't exist yet when
  // the wait begins.
  const count = agents.sessions.length
  await ask('agent.requestReview', turnId)
  await vi.waitUntil(() => agents.sessions[count]?.turn)
  // The lookahead rejects the earlier request anywhere in the prompt; the `s` flag lets both dots
  // run across line breaks.
  expect(promptOf(session())).toMatch(/^(?!.*쿠폰을 정리해 줘).*매출 어때/s)

  // It ends with this member's page, and can be requested again.
  changeShop({ memberId: 1, tenant: { tenantId: 7 } })
  await vi.waitUntil(() => state().memberId === '1')
  await pageReloads({ chat, notify })
  expect(chat.received('agent.onReview').at(-1)).toMatchObject({ reason: 'cancelled' })
})

test('a member who only looks in costs the one before neither the conversation nor its session', async () => {
  const { ask, notify, session, chat, notices, changeShop, save, until, state } = await openInShop()
  const first = ask('agent.send', '쿠폰을 정리해 줘')
  await prompted(session)
  const own = session()
  await save()

  // The next member signs in during that turn, which goes on without an open card. His words don't go into it.
  const card = own.askUser({ kind: 'plan', plan: '1. 쿠폰 발급' })
  await vi.waitUntil(() => chat.received('agent.onAsk').length === 1)
  changeShop({ memberId: 2, tenant: { tenantId: 7 } })
  await vi.waitUntil(() => state().memberId === '2')
  await pageReloads({ chat, notify })
  // The open card is answered with null, and the text isn't put into her running turn: the page is
  // told to send it as a request of its own.
  expect([await card, await ask('agent.steer', '매출 어때?')]).toEqual([null, { outcome: 'promptRequired' }])
  expect(notices().at(-1)).toContain('앞의 대화를 모르니')
  own.say('세 개로 줄였어요.')
  own.finishTurn()
  await first
  // Nor does he review what she has asked.
  expect(chat.received('agent.onRestoreConversation')).toMatchObject([{ memberFrom: said.length }])
  expect(chat.received('agent.onTurnRecorded')).toEqual([])
  await vi.waitUntil(() => session() !== own)
  await until('ready')
  // Her session could be resumed by its id, but the visitor's agent starts without it.
  expect(session().opts.resume).toBeNull()

  const visited = session()
  changeShop({ memberId: 1, tenant: { tenantId: 7 } })
  await vi.waitUntil(() => session() !== visited)
  await until('ready')
  // On her return the agent resumes the session of her own turn, not the visitor's.
  expect(session().opts.resume).toEqual({ sessionId: own.sessionId })
  const { length } = notices()
  await pageReloads({ chat, notify })
  // The resumed agent knows the conversation, so this reload brings no further notice that it
  // doesn't.
  expect(notices()).toHaveLength(length)
})

test('nobody else answers the cards of a member who has signed out, while her turn goes on', async () => {
  const { ask, session, chat, changeShop } = await openInShop()
  void ask('agent.send', '쿠폰을 정리해 줘')
  await prompted(session)
  const own = session()
  const card = own.askUser({ kind: 'plan', plan: '1. 쿠폰 발급' })
  await vi.waitUntil(() => chat.received('agent.onAsk').length === 1)
  changeShop(401, { signsOut: true })
  // The second card is opened after the sign-out and is answered with null as well, so the turn
  // isn't left waiting for somebody.
  expect([await card, await own.askUser({ kind: 'plan', plan: '2. 알림 발송' })]).toEqual([null, null])
  expect(own.turn).not.toBeNull()
})

// The scripted agent could find `saved-7` again, so a null `resume` comes from the change of
// member and not from a lost session.
test("a stored conversation of another member begins without that one's session", async () => {
  place.account = { memberId: 2, tenant: { tenantId: 8 } }
  const { ask, notify, chat, until, session } = await open({
    stored: store({ sessionId: 'saved-7', memberId: '1' }),
    resumes: true,
  })
  await until('ready')
  await pageReloads({ chat, notify })
  void ask('agent.send', '다음은?')
  await prompted(session)
  expect([session().opts.resume, promptOf(session())]).toEqual([null, expect.not.stringContaining('쿠폰')])
})

test("what a member has left unsent in a new task doesn't pass for the next member's own", async () => {
  const first = await openInShop()
  first.notify(first.chat, 'agent.draftChanged', true)
  place.account = { memberId: 2, tenant: { tenantId: 7 } }
  const next = await open()
  await next.ask('agent.openTask', first.state().conversationId)
  const chat = next.newestChat()
  const members = () => chat.received('agent.onState').map((state) => (state as AppState).memberId)
  // The page first hears of the member who left the draft. The lookup then corrects that to '2',
  // and the page reloads after it has saved.
  expect(members()[0]).toBe('1')
  await vi.waitUntil(() => members().at(-1) === '2', 3_000)
  next.notify(chat, 'agent.saved')
  await vi.waitUntil(() => chat.reloads === 1)
})

test("an agent works in the folder of its conversation's shop; a conversation from before goes on in the common one", async () => {
  const first = await openInShop()
  expect(first.session().opts.cwd).toBe(join(place.userDataDir, 'shop-workspaces', 'shop-7'))
  await first.save()
  // The record notes that its session ran in a shop's folder. The older conversation below is
  // stored without that, and so stays in `agent-workspace`, where its session can be resumed.
  expect(makeConversationStore(place.userDataDir).load(first.state().conversationId)?.shopWorkspace).toBe(true)

  const old = await open({ stored: store({ sessionId: 'saved-7' }), resumes: true })
  await old.until('ready')
  expect(old.session()).toMatchObject({ resumed: true, opts: { cwd: join(place.userDataDir, 'agent-workspace') } })
})

test('a session that began before the server could say which shop is open moves to the folder of that shop', async () => {
  place.account = 503
  const { ask, until, session } = await open()
  await until('ready')
  expect(session().opts.cwd).toBe(join(place.userDataDir, 'shop-workspaces', 'no-shop'))
  place.account = { memberId: 1, tenant: { tenantId: 7 } }
  // The account has changed without a cookie event, so it is this request that finds out the shop
  // and moves the session before the prompt goes out.
  void ask('agent.send', '안녕')
  await prompted(session)
  expect(session().opts.cwd).toBe(join(place.userDataDir, 'shop-workspaces', 'shop-7'))
})
