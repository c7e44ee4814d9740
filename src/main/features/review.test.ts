/*
 * Tests the review that a second agent session makes of a finished turn. `reviewOneTurn` plays the
 * first turn on session 0 and returns while session 1, the reviewer, is at work, so each test
 * decides how the review ends. The tests then check the reviewer's vendor and folder, the news in
 * the task list, and the cleanup.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createFakeShell } from '../../../test/support/fake-shell.js'
import { startScriptedApp, stateOf } from '../../../test/support/scripted-app.js'
import { makeConversationStore } from '../../tasks/conversation-store.js'
import { makeProjectRegistry } from '../../tasks/projects.js'

/** A task on Claude, with a Codex login beside it, whose first turn has changed something and is under review. */
async function reviewOneTurn({ isPrivate }: { isPrivate: boolean }) {
  const userDataDir = mkdtempSync(join(tmpdir(), 'reviews-'))
  onTestFinished(() => rmSync(userDataDir, { recursive: true, maxRetries: 3 }))
  mkdirSync(join(userDataDir, 'codex'))
  // An existing login file makes Codex available as a reviewer, so it is written before the app
  // starts.
  writeFileSync(join(userDataDir, 'codex', 'auth.json'), '{}')
  const app = await startScriptedApp(createFakeShell({ userDataDir }))
  const { agents, ask } = app
  const chat = app.newestChat()
  await vi.waitUntil(() => stateOf(chat).agent.status === 'ready')

  const main = agents.sessions[0]!
  // Set before the turn, so that the review finds the conversation already private.
  main.privateDiagnostics = isPrivate
  const answer = ask(chat, 'agent.send', '지워 줘')
  await vi.waitUntil(() => main.turn)
  const call = { toolCallId: '1', title: 'rm a', kind: 'execute', rawInput: {}, locations: [] }
  // The completed command is the change that gives the review something to check.
  main.emitUpdate({ sessionUpdate: 'tool_call', status: 'completed', ...call })
  main.finishTurn()
  await answer
  await vi.waitUntil(() => agents.sessions[1]?.turn)
  const rail = app.pages('tasks')[0]!
  return { ask, rail, chat, userDataDir, agents, reviewer: agents.sessions[1]!, id: stateOf(chat).conversationId }
}

test('a private conversation is reviewed by its own vendor, or not at all', async () => {
  const { reviewer, chat, agents } = await reviewOneTurn({ isPrivate: true })
  expect(reviewer.opts).toMatchObject({ vendor: 'claude', strictMcp: true, privateDiagnostics: true })
  reviewer.finishTurn(new Error('Claude 사용량 한도에 닿았어요.'))
  await vi.waitUntil(() => chat.received('agent.onReview').length === 3)
  expect(chat.received('agent.onReview')).toMatchObject([{}, { vendor: 'claude' }, { reason: 'error' }])
  // The reviewer hit a usage limit, yet no third session was opened to try the other vendor.
  expect(agents.sessions).toHaveLength(2)
})

test('a review works in the folder of its turns, and a fault that it finds is news in a hidden task', async () => {
  const { reviewer, ask, rail, chat, userDataDir, agents } = await reviewOneTurn({ isPrivate: false })
  const path = mkdtempSync(join(tmpdir(), 'reviews-project-'))
  onTestFinished(() => rmSync(path, { recursive: true }))
  const added = makeProjectRegistry(userDataDir, { home: tmpdir() }).add(path)
  // Ends the first review, so that the one requested below is a new session.
  reviewer.finishTurn(new Error('고장'))
  expect(await ask(chat, 'agent.selectProject', added.ok && added.project.id)).toEqual({ ok: true })
  await vi.waitUntil(() => agents.sessions.length === 3)
  await ask(chat, 'agent.requestReview', 't1')
  await vi.waitUntil(() => agents.sessions[3]?.turn)
  // The sessions in order are the first one, its reviewer, the one in the new project, and the
  // second reviewer. The last works where the first did, because turn `t1` ran there and not in
  // the new project.
  const [first, , moved, second] = agents.sessions.map(({ opts }) => opts.cwd)
  expect([moved, second]).toEqual([added.ok && added.project.path, first])

  // A new task hides the chat, so a fault found now counts as unseen.
  await ask(rail, 'agent.newTask', null)
  const isUnseen = async () => JSON.stringify(await ask(rail, 'agent.listTasks')).includes('"unseen":true')
  expect(await isUnseen()).toBe(false)
  const claim = { claim: '캠페인 멈추기', verdict: 'not_done', evidence: '아직 켜져 있어요.' }
  agents.sessions[3]!.say(JSON.stringify({ summary: '안 됐어요', claims: [claim] }))
  agents.sessions[3]!.finishTurn()
  // The verdict reaches the task list some time after the reviewer's turn ends.
  await expect.poll(isUnseen).toBe(true)
})

test('another vendor reviews, and deleting the task leaves nothing of the review', async () => {
  const { reviewer, ask, rail, userDataDir, id } = await reviewOneTurn({ isPrivate: false })
  expect(reviewer.opts).toMatchObject({ vendor: 'codex', sandbox: 'read-only' })
  // The reviewer's own Codex folder and the ledger of the turns are the two things a review leaves
  // on disk here.
  const traces = [reviewer.opts.env!.WRENFIELD_CODEX_HOME!, join(userDataDir, 'turn-ledger', `${id}.json`)]
  expect(traces.map(existsSync)).toEqual([true, true])
  makeConversationStore(userDataDir).save({ id, vendor: 'claude', items: [{ id: '1', kind: 'user', text: '지워 줘' }] })
  await ask(rail, 'agent.newTask', null)
  expect(await ask(rail, 'agent.deleteConversation', id)).toMatchObject({ ok: true })
  // Polled, because the files may go only after the deletion has been answered.
  await expect.poll(() => traces.map(existsSync)).toEqual([false, false])
  expect(reviewer.disposed).toBe(true)
})
