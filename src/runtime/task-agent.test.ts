/*
 * Runs the started app from end to end with a fake shell and a scripted agent, to check what the
 * chat page and the agent hear from each other. A test calls `open`, waits for a status, sends a
 * request as the page would, waits until the prompt has reached the agent, and then lets the
 * session speak, fail or crash. The order matters because a send is answered only when its turn
 * ends. The tests share one shop server, but each has its own data folder, so stored conversations
 * don't carry over.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createFakeShell, type FakePage } from '../../test/fake-shell.js'
import { type AgentScript, createScriptedAgent, type ScriptedSession } from '../../test/scripted-agent.js'
import { loadConfig } from '../main/config.js'
import { startApp } from '../main/start-app.js'
import type { AppState } from '../shared/app-state.js'
import type { ConversationRecord } from '../shared/tasks.js'
import type { TranscriptItem } from '../shared/transcript.js'
import { makeConversationStore } from '../tasks/conversation-store.js'

let userDataDir: string
/** A shop where nobody is signed in. */
let shop: Server
beforeAll(async () => {
  shop = createServer((_request, response) => response.writeHead(401).end())
  // Port 0 lets the system pick a free port. It is known only once the server listens, and `open`
  // reads it from there.
  await new Promise<void>((resolve) => shop.listen(0, '127.0.0.1', resolve))
})
afterAll(() => shop.close())
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'task-agent-'))
})
afterEach(() => {
  vi.useRealTimers()
  // The retries help where a file in the folder is still in use for a moment when the test ends.
  rmSync(userDataDir, { recursive: true, maxRetries: 3 })
})

/** The app with one task, whose chat page the test plays. */
async function open({ stored, ...script }: AgentScript & { stored?: ConversationRecord } = {}) {
  const desktop = createFakeShell({ userDataDir })
  const agents = createScriptedAgent(script)
  const WRENFIELD_URL = `http://127.0.0.1:${(shop.address() as AddressInfo).port}`
  await startApp(desktop.shell, { config: loadConfig('/', { WRENFIELD_URL }), builtFolder: '/built' }, agents)
  // Looked up anew on each call, because opening a stored task adds a page.
  const chatPages = () =>
    desktop.windows[0]!.views.map(({ webContents }) => webContents).filter((page) => page.getURL().includes('/chat/'))
  // Must come before the page is picked below: the first page asks for the stored task, and the
  // last page is then the one under test.
  if (stored) await desktop.ask(chatPages()[0]!, 'agent.openTask', stored.id)
  const chat = chatPages().at(-1)!
  chat.emit('did-finish-load')
  const ask = <Answer>(name: string, ...values: unknown[]) => desktop.ask(chat, name, ...values) as Promise<Answer>
  const state = () => chat.heard('agent.onState').at(-1) as AppState
  // Looks at the newest state at intervals, so a status that lasts only a moment can be missed.
  const until = (status: AppState['agent']['status']) => vi.waitUntil(() => state().agent.status === status)
  // A function, so that after a crash or a change of agent it gives the replacement and not the
  // session that is gone.
  const session = () => agents.sessions.at(-1)!
  return { ...desktop, agents, chat, ask, state, until, session, notices: () => heard(chat, 'agent.onNotice') }
}
const heard = (page: FakePage, name: string) => page.heard(name) as string[]
const promptOf = (session: ScriptedSession) => session.prompts.at(-1)
const prompted = (session: () => ScriptedSession) => vi.waitUntil(() => session().turn !== null)

const said: TranscriptItem[] = [
  { id: '1', kind: 'user', text: '쿠폰을 정리해 줘' },
  { id: '2', kind: 'agent', markdown: '세 개로 줄였어요.' },
]
/**
 * Call it before `open` starts the app, and inside a test, since the folder is made for each one.
 * A failed save gives undefined, and `open` then starts without a stored conversation.
 */
function store(change: Partial<ConversationRecord> = {}) {
  const saved = makeConversationStore(userDataDir).save({ id: 'past-1', vendor: 'codex', items: said, ...change })
  return saved.saved ? saved.record : undefined
}

test('a turn runs from the page to the agent and back, and shows everywhere that it does', async () => {
  const { ask, until, session, chat, state } = await open()
  await until('ready')
  // Not awaited here: the answer comes only after `finishTurn`, so waiting now would hang the
  // test.
  const answer = ask('agent.send', '안녕')
  await prompted(session)
  expect(promptOf(session())).toBe('안녕')
  expect(state().turn).toEqual({ running: true, unseen: false })
  session().say('반가워요.')
  expect(chat.heard('agent.onUpdate')).toMatchObject([{ update: { content: { text: '반가워요.' } } }])
  session().finishTurn()
  expect(await answer).toEqual({ stopReason: 'end_turn' })
  // The page may send the next one as soon as it hears the answer.
  expect(state().turn.running).toBe(false)
})

test.each([
  ['Claude 사용량 한도에 닿았어요.', 'Claude 사용량 한도에 닿았어요.', 'ready'],
  ['Please run /login', 'Claude 로그인이 풀렸어요. 아래 카드에서 다시 로그인해 주세요.', 'login_required'],
])('a turn that fails with "%s" tells the user, and the next one goes on', async (message, error, status) => {
  const { ask, until, session, state } = await open()
  await until('ready')
  const first = ask('agent.send', '하나')
  await prompted(session)
  // The failure reaches the page as an answer with `error`, not as a rejection. A usage limit
  // keeps its text and leaves the agent ready; a message with `/login` is replaced and changes the
  // status.
  session().finishTurn(new Error(message))
  expect(await first).toEqual({ error })
  expect(state().agent.status).toBe(status)
  // Sent even while the status is `login_required`. A turn that succeeds brings back `ready` and
  // clears the error.
  const second = ask('agent.send', '둘')
  await prompted(session)
  session().say('네.')
  session().finishTurn()
  await second
  expect(state().agent).toMatchObject({ status: 'ready', error: null })
})

test('an agent that is lost is replaced, and the next prompt tells the new one what was said', async () => {
  const { ask, until, session, agents, state } = await open()
  await until('ready')
  // The summary for the next session is made from saved items, so they must be stored before the
  // crash.
  await ask('agent.saveConversation', { id: state().conversationId, items: said })
  const lost = ask('agent.send', '계속해 줘')
  await prompted(session)
  session().crash()
  expect(await lost).toEqual({
    error: '세션이 끊겨 새 세션을 준비했어요. 방금 요청을 다시 보내 주세요.',
    closed: false,
  })
  expect(agents.sessions).toHaveLength(2)
  ask('agent.send', '계속해 줘')
  await prompted(session)
  // The summary comes first, with each speaker labelled, and the request stands last after an
  // empty line.
  expect(promptOf(session())).toMatch(
    /사용자: 쿠폰을 정리해 줘[\s\S]*에이전트: 세 개로 줄였어요\.[\s\S]*\n\n계속해 줘$/,
  )
})

test.each([
  [true, '다음은?'],
  [false, expect.stringMatching(/세 개로 줄였어요[\s\S]*다음은\?$/)],
])('a stored conversation goes on; the agent finds its own session: %s', async (resumes, prompt) => {
  const { ask, until, session, chat, state } = await open({ stored: store({ sessionId: 'saved-7' }), resumes })
  await until('ready')
  expect(state().vendor).toBe('codex')
  // The session is asked to resume in both cases. Only the prompt differs: bare if the agent found
  // its session, after a summary if not.
  expect(session().opts.resume).toEqual({ sessionId: 'saved-7' })
  expect(chat.heard('agent.onRestoreConversation')).toMatchObject([{ id: 'past-1', items: said }])
  ask('agent.send', '다음은?')
  await prompted(session)
  expect(promptOf(session())).toEqual(prompt)
})

test('of two quick changes of the agent only the last one counts', async () => {
  const { ask, until, agents, state } = await open()
  await until('ready')
  let letStart = () => {}
  // Holds the start of the second session open until `letStart` is called, so that the next change
  // arrives in the middle of it.
  agents.script.start = () => new Promise<void>((resolve) => (letStart = resolve))
  const first = ask('agent.setVendor', 'codex')
  // The held start must be in use before the script is reset below, or codex would start at once
  // and nothing would overlap.
  await vi.waitUntil(() => agents.sessions.length === 2)
  agents.script.start = undefined
  const second = ask('agent.setVendor', 'opencode')
  letStart()
  await Promise.all([first, second])
  // Codex is disposed although its start was allowed to finish: the later choice wins whatever the
  // order in which starts end.
  expect(agents.sessions.map(({ opts, disposed }) => [opts.vendor, disposed])).toEqual([
    ['claude', true],
    ['codex', true],
    ['opencode', false],
  ])
  expect(state()).toMatchObject({ vendor: 'opencode', agent: { status: 'ready' } })
})

test('a chat page that loads again misses nothing', async () => {
  const { ask, until, session, chat, state } = await open()
  await until('ready')
  void ask('agent.send', '안녕')
  await prompted(session)
  void session().askUser({ kind: 'plan', plan: '하나씩' })
  await vi.waitUntil(() => chat.heard('agent.onAsk').length === 1)
  await ask('agent.saveConversation', { id: state().conversationId, items: said })

  // Another document in the main frame means that the old page is gone. From here until the load
  // ends, updates are held back.
  chat.emit('did-start-navigation', { isMainFrame: true, isSameDocument: false })
  const before = chat.sent.length
  session().say('그동안 쓴 말')
  expect(chat.sent).toHaveLength(before)
  chat.emit('did-finish-load')
  const names = chat.sent.slice(before).map(([, name]) => name)
  // The order counts: the text written in the meantime comes last, after the conversation that it
  // continues and the question still open.
  expect(names).toEqual(['agent.onState', 'agent.onRestoreConversation', 'agent.onAsk', 'agent.onUpdate'])
})
