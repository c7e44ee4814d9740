/*
 * Runs the scripted app through one long scenario and checks which background tasks the registry
 * closes by itself. It opens tasks that have a reason to stay or none, adds twenty plain ones to
 * pass the limit, and then moves the clock, because closing is considered when a task is
 * activated. The order of opening matters: the five tasks that are kept are chosen by used tabs
 * first and by the time they were left second.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createFakeShell, type FakePage } from '../../../test/support/fake-shell.js'
import { startScriptedApp, stateOf } from '../../../test/support/scripted-app.js'
import { prepareTasks, said } from '../../../test/support/scripted-task.js'
import { makeProjectRegistry } from '../../tasks/projects.js'

const { place, shopUrl } = prepareTasks()
const HOUR = 60 * 60_000

test('of more than twenty open tasks, those close that nobody has used for twelve hours, unless they hold something', async () => {
  const path = join(place.root, 'shop')
  mkdirSync(path)
  const projects = makeProjectRegistry(place.userDataDir, { home: place.root })
  // The first entry has a path on disk, the second is just a folder in the list. A project with a
  // path keeps its tasks open, so `inProject` stays while `sorted` closes.
  const folders = [projects.add(path), projects.addFolder('쿠폰')].map((added) => (added.ok ? added.project.id : null))
  const { ask, notify, pages, newestChat, agents, windows } = await startScriptedApp(createFakeShell(place), {
    shopUrl: shopUrl(),
  })
  const first = newestChat()
  const { conversationId: firstId } = stateOf(first)
  // What the user has typed here is deleted again.
  for (const isDraft of [true, false]) notify(first, 'agent.draftChanged', isDraft)
  const [rail] = pages('tasks')
  async function newTask(projectId: string | null = null) {
    expect(await ask(rail!, 'agent.newTask', projectId)).toMatchObject({ ok: true })
    const chat = newestChat()
    await vi.waitUntil(() => stateOf(chat).agent.status === 'ready')
    return { chat, id: stateOf(chat).conversationId, session: agents.sessions.at(-1)! }
  }
  const talk = async ({ chat, session }: Awaited<ReturnType<typeof newTask>>) => {
    // Not awaited, since the answer comes when the turn ends, and the turn of `running` never
    // does.
    void ask(chat, 'agent.send', '정리해 줘')
    await vi.waitUntil(() => session.turn)
    session.say('네.')
  }
  function answersWith(page: FakePage, answer: Promise<unknown>) {
    for (const asked of [page, page.mainFrame]) Object.assign(asked, { executeJavaScript: () => answer })
  }

  const talked = await newTask()
  await ask(talked.chat, 'agent.saveConversation', { id: talked.id, items: said })
  const sorted = await newTask(folders[1])
  const inProject = await newTask(folders[0])
  place.account = { memberId: 1, tenant: { tenantId: 7, koreanName: '담솔리빙' } }
  const onlyOfShop = await newTask()
  await vi.waitUntil(() => stateOf(onlyOfShop.chat).memberId)
  // Changed before the next task opens, so that `onlyOfShop` remains the last task of its shop.
  place.account = 401
  const asking = await newTask()
  answersWith(asking.chat, Promise.resolve(true))
  const silent = await newTask()
  const shop = windows[0]!.views.findLast(({ webContents }) => webContents.getURL().startsWith('http'))!
  answersWith(shop.webContents, new Promise(() => {}))
  async function useTab(event = 'before-mouse-event', input: object = { type: 'mouseDown' }) {
    const task = await newTask()
    await ask(pages('titlebar')[0]!, 'agent.browserAction', { type: 'new-tab' })
    const tab = windows[0]!.views.findLast(({ webContents }) => webContents.getURL() === 'about:blank')!
    tab.webContents.emit(event, {}, input)
    return task
  }
  const typed = await useTab('before-input-event', { type: 'keyDown', key: 'ㅈ' })
  const sixth = await useTab()
  const fifth = await useTab()
  // These four and `fifth` fill the five kept places. `typed` and `sixth` fall outside them, so
  // the key press alone saves `typed`.
  for (let count = 4; count > 0; count--) await useTab()
  const running = await newTask()
  await talk(running)
  const unread = await newTask()
  await talk(unread)
  const reread = await newTask()
  for (let count = 0; count < 20; count++) await ask(rail!, 'agent.newTask', null)
  unread.session.finishTurn()
  await vi.waitUntil(() => !stateOf(unread.chat).turn.running)

  // Only Date is faked, so waits still take real time. `reread` is left at 11 hours and has been
  // unused for 2 at the final check, the earlier tasks for about 13.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * HOUR })
  await ask(rail!, 'agent.openTask', reread.id)
  await newTask()
  vi.setSystemTime(Date.now() + 2 * HOUR)
  await newTask()
  // Tasks close one after another: `sorted` comes before `silent`, `sixth` after it.
  await vi.waitUntil(() => sorted.chat.destroyed)
  // The silent page has a second.
  await new Promise((resolve) => setTimeout(resolve, 1_500))
  const tasks = {
    first: { chat: first },
    talked,
    sorted,
    inProject,
    onlyOfShop,
    asking,
    silent,
    typed,
    sixth,
    fifth,
    running,
    unread,
    reread,
  }
  const closed = Object.entries(tasks).flatMap(([name, { chat }]) => (chat.destroyed ? name : []))
  expect(closed).toEqual(['first', 'talked', 'sorted', 'sixth'])
  // `first` had no saved conversation and leaves the list with its runtime. `talked` has one, so
  // it stays listed and can be opened again.
  const listed = JSON.stringify(rail!.received('agent.onTaskState').at(-1))
  expect([firstId, talked.id].map((id) => listed.includes(id))).toEqual([false, true])

  expect(await ask(rail!, 'agent.openTask', talked.id)).toMatchObject({ ok: true })
  expect(newestChat().received('agent.onRestoreConversation')).toMatchObject([{ items: said }])
})
