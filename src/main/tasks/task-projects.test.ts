/*
 * Runs the scripted app on real git repositories in a temporary home, and checks which task may
 * work in which folder and what becomes of it when its project changes or goes. `setUp` opens the
 * app with a first task outside the project, and `newTask` adds further ones through that task's
 * page. Each task is an object that sends as its chat page and holds the session its agent had at
 * the start. Expected results are read from three places: the answers to the page, the task list
 * and the stored record. Quitting at the end is part of each test, since the tests share one
 * process.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createFakeShell } from '../../../test/support/fake-shell.js'
import { commitFiles, git, makeProject, temporaryFolder, writeFiles } from '../../../test/support/git-fixture.js'
import { startScriptedApp, stateOf } from '../../../test/support/scripted-app.js'
import { childProcesses } from '../../base/child-processes.js'
import type { TaskView } from '../../shared/tasks.js'
import { makeConversationStore } from '../../tasks/conversation-store.js'
import { makeProjectRegistry } from '../../tasks/projects.js'

vi.setConfig({ testTimeout: 60_000 })
/** Only those who wait for it get the complete search path. */
const searchPath = vi.hoisted(() => ({ complete() {} }))
// Vitest moves `vi.mock` above the imports, so its factory can rely only on what `vi.hoisted` made
// before. It looks `complete` up at each call, which lets a test put in its own.
vi.mock('../../sessions/search-path.js', () => ({ searchPathComplete: async () => searchPath.complete() }))
const onUnix = test.skipIf(process.platform === 'win32')
/**
 * Shorter than the test's own limit, so a wait that fails is reported as such and not as a test
 * that took too long.
 */
const until = <Value>(check: () => Value) => vi.waitUntil(check, 30_000)
const refused = (words: string) => ({ ok: false, error: expect.stringContaining(words) })

/** The app with one registered repository; the test plays the chat pages. */
async function setUp() {
  const home = temporaryFolder()
  // Git and the app must find the temporary home, or the settings of whoever runs the tests would
  // play a part.
  vi.stubEnv('HOME', home)
  vi.stubEnv('SHELL', '/bin/sh')
  const userDataDir = join(home, 'data')
  mkdirSync(userDataDir)
  const projects = makeProjectRegistry(userDataDir, { home })
  const added = projects.add(makeProject(join(home, 'shop')))
  if (!added.ok) throw new Error(added.error)
  const desktop = createFakeShell({ userDataDir })
  const { agents, newestChat } = await startScriptedApp(desktop)
  // Quitting ends every child of this process, so it must be over before the next test runs git.
  onTestFinished(async () => {
    // The test plays the chat pages, so it also has to report them as saved when the app quits.
    // Only then does it wait for the end.
    desktop.app.quit()
    for (const { webContents } of desktop.windows[0]!.views) desktop.notify(webContents, 'agent.saved')
    await until(() => desktop.app.quits)
  })

  async function newestTask() {
    const chat = newestChat()
    const state = () => stateOf(chat)
    // Once the newest task is ready, the last session in the list is its own. Opening another task
    // before that would mix the two up.
    await until(() => state().agent.status === 'ready')
    const ask = (name: string, ...values: unknown[]) => desktop.ask(chat, `agent.${name}`, ...values)
    const id = state().conversationId
    const session = agents.sessions.at(-1)!
    const save = () => ask('saveConversation', { id, items: [{ id: '1', kind: 'user', text: '질문' }] })
    // The turn has to be finished before the answer is awaited, or both would wait for each other.
    // The save at the end gives the task its stored record.
    async function talk() {
      const answer = ask('send', '질문')
      await until(() => session.turn)
      session.say('네.')
      session.finishTurn()
      await answer
      await save()
    }
    // The row as the page gets it, or undefined if the task isn't listed.
    const row = async () =>
      ((await ask('listTasks')) as TaskView).groups.flatMap(({ tasks }) => tasks).find((task) => task.id === id)
    return { id, chat, state, ask, session, save, talk, row }
  }
  const first = await newestTask()
  async function newTask(options?: object, path = join(home, 'shop')) {
    // The default folder is registered already; adding it again is expected to return its project,
    // whose id the page needs.
    const chosen = projects.add(path)
    expect(await first.ask('newTask', chosen.ok && chosen.project.id, options)).toEqual({
      ok: true,
      id: expect.any(String),
    })
    return newestTask()
  }
  return { project: added.project, agents, first, newTask, store: makeConversationStore(userDataDir), userDataDir }
}

test('an isolated task keeps its worktree, project and record, and stops while the worktree is away', async () => {
  const { project, first, newTask } = await setUp()
  const { id, ask, state, session, row } = await newTask({ isolated: true })
  const path = state().project!.worktreePath!
  expect(session.opts.cwd).toBe(path)
  expect(await ask('adeBranch', 'other')).toEqual(refused('브랜치를 바꿀 수 없어요'))
  expect(await ask('selectProject', null)).toEqual(refused('프로젝트는 바꿀 수 없어요'))
  expect(await ask('removeProject', project.id)).toEqual(refused('연결된 격리 작업이 있어'))
  // Deleting is tried from the first task, which is brought to the front beforehand. While the
  // worktree exists the refusal names its path.
  await first.ask('openTask', first.id)
  expect(await first.ask('deleteConversation', id)).toEqual(refused(path))

  // Renaming stands for a folder that is temporarily gone. Request and terminal are both refused
  // with the same words, the agent gets no prompt, and the task list shows the error until the
  // folder is back.
  renameSync(path, `${path}-away`)
  const error = '작업 워크트리를 찾지 못했어요. 원본 폴더로 대신 실행하지 않아요.'
  expect(await ask('send', '질문')).toEqual({ error })
  expect(await ask('termOpen', {})).toEqual({ ok: false, error })
  expect([session.prompts, await row()]).toMatchObject([[], { isolated: true, worktreeError: error }])
  renameSync(`${path}-away`, path)
  expect(await ask('adeStatus')).toMatchObject({ branch: `feature/wrenfield-task-${id}` })
  expect(await row()).toMatchObject({ worktreeError: null })

  // A different branch stops the agent only: the terminal still opens in the worktree, so the user
  // can switch back there.
  git(path, 'switch', '-c', 'feature/coupon')
  expect(await ask('send', '질문')).toMatchObject({ error: expect.stringContaining('브랜치가 바뀌었어요') })
  expect(await ask('termOpen', {})).toMatchObject({ ok: true, cwd: path })

  // The order matters: the task can be deleted once its worktree is gone, and the project can be
  // removed once no isolated task belongs to it.
  rmSync(path, { recursive: true })
  expect(await first.ask('deleteConversation', id)).toEqual({ ok: true })
  expect(await first.ask('removeProject', project.id)).toEqual({ ok: true })
})

onUnix("a worktree is made once git finds the user's own programs, which its filters may need", async () => {
  const { project, newTask } = await setUp()
  const path = project.path!
  commitFiles(path, { '.gitattributes': '*.psd filter=large', 'banner.psd': 'pointer' })
  git(path, 'push')
  // Configured after the commit, because only `smudge` is given and a required filter without
  // `clean` would refuse to add the file.
  git(path, 'config', 'filter.large.smudge', 'fetch-large-file')
  // With `required`, a program that can't be found makes the checkout fail. Without it git would
  // quietly leave the text `pointer` in the file.
  git(path, 'config', 'filter.large.required', 'true')
  const programs = temporaryFolder()
  writeFiles(programs, { 'fetch-large-file': '#!/bin/sh\necho picture' }, 0o755)
  const { PATH } = process.env
  // The program gets onto the path only when somebody waits for the complete search path, so a
  // worktree made without that wait couldn't be checked out.
  searchPath.complete = () => void vi.stubEnv('PATH', `${programs}:${PATH}`)
  const { state } = await newTask({ isolated: true })
  expect(readFileSync(join(state().project!.worktreePath!, 'banner.psd'), 'utf8')).toBe('picture\n')
})

onUnix('turns and changes of the panel never overlap in one folder', async () => {
  const { project, newTask } = await setUp()
  const one = await newTask()
  const other = await newTask()
  const apart = await newTask({ isolated: true })
  writeFiles(project.path!, { 'web/a.txt': '' })
  const inside = await newTask({}, join(project.path!, 'web'))
  // A commit that lasts until the test ends it.
  const hook = join(project.path!, '.git/hooks/pre-commit')
  writeFiles(project.path!, { 'a.txt': 'two\n' })
  // The hook reports its start with a `.begun` file and then loops for as long as its own file
  // exists. Removing that file lets the commit finish.
  writeFiles(
    dirname(hook),
    { 'pre-commit': '#!/bin/sh\ntouch "$0.begun"; while [ -e "$0" ]; do sleep 0.05; done' },
    0o755,
  )
  const committed = one.ask('adeCommit', '변경')
  await until(() => existsSync(`${hook}.begun`))
  const busy = { error: '진행 중인 개발 작업이 끝난 뒤 요청해 주세요.' }
  // The commit belongs to `one`, but `other` works in the same folder and its request is turned
  // away too.
  expect([await one.ask('send', '질문'), await other.ask('send', '질문')]).toEqual([busy, busy])
  expect(await other.ask('adeBranch', 'x')).toEqual(refused('같은 폴더에서 다른 작업이'))
  rmSync(hook)
  expect(await committed).toMatchObject({ ok: true })

  const answer = one.ask('send', '질문')
  await until(() => one.session.turn)
  // Now the other way round: a turn of `one` holds up its own commit, and the commits of the tasks
  // that share its repository.
  expect(await one.ask('adeCommit', '변경')).toEqual(refused('진행 중인 에이전트 작업'))
  for (const { ask } of [other, inside]) {
    expect(await ask('adeCommit', '변경')).toEqual(refused('같은 폴더에서 다른 작업이'))
  }
  expect(await other.ask('adeRun', 'true')).toEqual(refused('같은 폴더에서 다른 작업이'))
  // A command in `web` may run although a commit from there may not: a commit concerns the whole
  // repository, a command is counted for its own folder.
  expect(await inside.ask('adeRun', 'true')).toMatchObject({ ok: true })
  // A repository inside the project's folder has branches of its own, so switching there doesn't
  // disturb the turn outside.
  const nested = await newTask({}, makeProject(join(project.path!, 'theme')))
  expect(await nested.ask('adeBranch', 'x')).toMatchObject({ ok: true })
  expect(await apart.ask('adeRun', 'true')).toMatchObject({ ok: true })
  expect(await other.ask('adeStatus')).toMatchObject({ ok: true })
  const reports = () => [one, other, apart].map(({ chat }) => chat.received('agent.onFolderFiles').length)
  const before = reports()
  one.session.say('네.')
  one.session.finishTurn()
  await answer
  // Differences are compared, as earlier steps have sent reports too. The end of the turn is
  // reported once to each of the two tasks in the folder and not to the one in its own worktree.
  expect(reports().map((count, index) => count - before[index]!)).toEqual([1, 1, 0])
  expect(await other.ask('adeBranch', 'x')).toMatchObject({ ok: true })
})

onUnix('a command in the panel holds up a commit, but not the agent', async () => {
  const { project, newTask } = await setUp()
  const { ask, chat, talk } = await newTask()
  expect(await ask('adeRun', 'sleep 600')).toEqual({ ok: true, id: '1' })
  // The refusal carries the id of the command that is still running, so the page can tell which
  // one it is.
  expect(await ask('adeRun', 'ls')).toEqual({ ...refused('아직 실행 중'), runningId: '1' })
  await talk()
  writeFiles(project.path!, { 'a.txt': 'two\n' })
  expect(await ask('adeCommit', '변경')).toEqual(refused('중지를 눌러'))
  expect(await ask('adeCancel')).toEqual({ ok: true, cancelled: true })
  // The cancel only says that it was accepted. The commit has to wait for the event that the
  // command is over.
  await until(() => chat.received('agent.onAdeDone').length)
  expect(await ask('adeCommit', '변경')).toMatchObject({ ok: true })

  // Nobody cancels this command, and it would sleep for ten minutes. A second `onAdeDone` within
  // the wait means that the app ended it after the change of agent.
  expect(await ask('adeRun', 'sleep 600')).toMatchObject({ ok: true })
  await ask('setVendor', 'codex')
  await ask('adeStatus')
  await until(() => chat.received('agent.onAdeDone').length === 2)
})

test('a stop while the worktree is checked keeps the request from the agent', async () => {
  const { newTask } = await setUp()
  const { ask, session } = await newTask({ isolated: true })
  const { start } = childProcesses
  const stopped = new Promise((resolve) => {
    // The first child process after the request is the check of the worktree. The stop is sent
    // from within its start, and the real process then runs, so the check still succeeds with the
    // request already cancelled.
    vi.spyOn(childProcesses, 'start').mockImplementationOnce((...values) => {
      resolve(ask('cancel'))
      return start(...values)
    })
  })
  const sent = ask('send', '질문')
  await stopped
  // Should the request reach the agent after all, its turn would wait for the test. The race ends
  // the wait either way, and the next line shows the prompt.
  await Promise.race([sent, until(() => session.turn)])
  expect(session.prompts).toEqual([])
  expect(await sent).toEqual({ stopReason: 'cancelled' })
})

test('a pinned task without a message stays pinned when it gets a child', async () => {
  const { first, store } = await setUp()
  // The pin comes before there is any message. Making the child stores a record for the parent,
  // which must take the pin along.
  await first.ask('pinTask', first.id, true)
  expect(await first.ask('newChildTask', first.id)).toMatchObject({ ok: true })
  expect(store.load(first.id)).toMatchObject({ relationshipRoot: true, pinned: true })
})

test('a dragged task keeps its session, which is stored with the folder that it runs in', async () => {
  const { project, agents, first, newTask, store } = await setUp()
  await first.talk()
  expect(store.load(first.id)?.sessionId).toBe(first.session.sessionId)
  await first.ask('moveTask', first.id, project.id)
  await first.talk()
  // Moving the task changes only where it is listed: the agent goes on in its session.
  expect(agents.sessions).toHaveLength(1)
  expect(await first.row()).toMatchObject({ projectId: project.id })
  const { sessionId } = first.session
  // `sessionPath` is the project folder in which the session runs. It is null here, though the
  // task is now listed under the project, because the agent began outside of one.
  expect(store.load(first.id)).toMatchObject({ projectId: project.id, sessionId, sessionPath: null })
  // The chat's menu sends it back to where its agent still works.
  expect(await first.ask('selectProject', null)).toEqual({ ok: true })
  expect([(await first.row())?.projectId, store.load(first.id)?.projectId]).toEqual([null, null])

  const second = await newTask()
  await second.talk()
  await second.ask('selectProject', null)
  await second.save()
  // The opposite case: the task has left the project, but its session still runs in the project's
  // folder.
  expect(store.load(second.id)).toMatchObject({ projectId: null, sessionPath: project.path })
})

test('the open tasks of a removed project leave its folder, and stay listed under its name', async () => {
  const { project, agents, first, newTask } = await setUp()
  const other = await newTask()
  await other.talk()
  expect(await first.ask('removeProject', project.id)).toEqual({ ok: true })
  // Both are needed: the old session has ended, and the one that replaces it is ready. Its folder
  // must be the one that a task without a project gets.
  await until(() => other.session.disposed && other.state().agent.status === 'ready')
  expect(agents.sessions.at(-1)?.opts.cwd).toBe(first.session.opts.cwd)
  await other.save()
  expect(await other.row()).toMatchObject({ projectName: 'shop', projectPath: project.path })
})

test('a task that was dragged elsewhere stays there when it removes the project that it works in', async () => {
  const { project, newTask, store } = await setUp()
  const task = await newTask()
  await task.talk()
  const { project: other } = (await task.ask('addFolder', '보관')) as { project: { id: string } }
  // The task is now listed in a category while its agent still works in the project's folder, so
  // removing the project has to end the session without touching the task's place.
  await task.ask('moveTask', task.id, other.id)
  expect(await task.ask('removeProject', project.id)).toEqual({ ok: true })
  await until(() => task.session.disposed)
  expect([(await task.row())?.projectId, store.load(task.id)?.projectId]).toEqual([other.id, other.id])
})

test('a category is only a name: no agent restarts for it, and without it its tasks return', async () => {
  const { agents, first, store } = await setUp()
  // Without a message there is no stored conversation to move.
  expect(await first.ask('moveTask', first.id, null)).toEqual(refused('첫 메시지를 보낸 뒤에'))
  await first.talk()
  const { project: category } = (await first.ask('addFolder', '새봄결')) as { project: { id: string } }
  const chosen = () => first.state().project!.current?.id
  await first.ask('selectProject', category.id)
  // Each move is checked twice, in the state that the page gets and in the stored record, since
  // the two could drift apart.
  expect([chosen(), store.load(first.id)?.projectId]).toEqual([category.id, category.id])
  await first.ask('moveTask', first.id, null)
  expect(chosen()).toBeUndefined()
  await first.ask('moveTask', first.id, category.id)
  expect(chosen()).toBe(category.id)

  expect(await first.ask('removeProject', category.id)).toEqual({ ok: true })
  expect([chosen(), await first.row(), store.load(first.id)]).toMatchObject([
    undefined,
    { projectId: null },
    { projectId: null },
  ])
  // Still the session of the beginning, after a choice, two moves and a removal.
  expect(agents.sessions).toHaveLength(1)
})

test('a deleted task is let go, with the copies of its attachments', async () => {
  const { first, newTask, agents, userDataDir } = await setUp()
  // A function of its own, so that no variable of the test keeps the page alive. Only the weak
  // reference leaves it.
  async function makeAndDelete() {
    const { id, chat, talk } = await newTask()
    await talk()
    const copies = join(userDataDir, 'attachments', id)
    mkdirSync(copies, { recursive: true })
    // The task to be deleted must not be the one in front.
    await first.ask('openTask', first.id)
    expect(await first.ask('deleteConversation', id)).toEqual({ ok: true })
    await until(() => !existsSync(copies))
    // The scripted agents keep a list of their sessions, which could hold on to the deleted task.
    agents.sessions.pop()
    return new WeakRef(chat)
  }
  const chat = await makeAndDelete()
  setFlagsFromString('--expose-gc')
  // The flag is set while the process is running, so `gc` appears only in a context that is
  // created afterwards.
  const collectGarbage: () => void = runInNewContext('gc')
  await vi.waitFor(() => {
    collectGarbage()
    // Compares to a boolean, so that a failing check doesn't hand the page itself to `expect`,
    // which might keep or print it.
    expect(chat.deref() === undefined).toBe(true)
  }, 5_000)
})
