/*
 * Runs the worktree manager against real git repositories in temporary folders. Each test takes a
 * fresh project and data folder from `setUp`, creates worktrees, then changes git or the disk
 * behind the manager's back and checks what it does next. Refusals are told apart by a part of
 * their message, so those words also show which check has stopped the call.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { commitFiles, GIT_ENV, git, makeProject, temporaryFolder, writeFiles } from '../../test/support/git-fixture.js'
import { resolveTaskIsolation } from './task-isolation.js'
import { createTaskWorktrees, type TaskWorktree } from './task-worktree.js'

// Creating one worktree starts many git processes, which can take longer than the default limit of
// a test.
vi.setConfig({ testTimeout: 60_000 })

function setUp(env: NodeJS.ProcessEnv = {}) {
  const folder = temporaryFolder()
  const projectPath = makeProject(join(folder, '내 가게'), { 'a.txt': 'one\n', '.env.example': '' })
  const userDataDir = join(folder, 'data')
  // Another manager on the same data folder knows only what is on disk, as after a restart. The
  // test's own variables come last and win over `GIT_ENV`.
  const open = () => createTaskWorktrees({ userDataDir, env: { ...GIT_ENV, ...env } })
  const manager = open()
  const task = { taskId: 't1', projectPath }
  return { folder, projectPath, root: join(userDataDir, 'task-worktrees'), manager, open, task }
}

test("a worktree starts at the remote's head, without the checkout's own files or the app's secrets", async () => {
  // If `GIT_DIR` reached git, it would look for the repository there and not in the project.
  const { projectPath, manager, open, task } = setUp({ OPENAI_API_KEY: 'made-up', GIT_DIR: '/elsewhere' })
  commitFiles(projectPath, { 'a.txt': 'two\n' })
  git(projectPath, 'push')
  const baseCommit = git(projectPath, 'rev-parse', 'HEAD')
  // The branch and the remote-tracking ref both go back one commit, so `baseCommit` can only be
  // found by asking the remote.
  git(projectPath, 'reset', '--hard', 'HEAD~1')
  git(projectPath, 'update-ref', 'refs/remotes/origin/main', 'HEAD')
  writeFiles(projectPath, { 'a.txt': 'unsaved\n', '.env': 'KEY=1' })
  // The hook writes down the key that it sees, then fails. `git worktree add` then fails too,
  // although the checkout is complete, and the creation must still succeed.
  writeFiles(projectPath, { '.git/hooks/post-checkout': '#!/bin/sh\necho "[$OPENAI_API_KEY]" > seen; exit 1' }, 0o755)
  expect(await manager.resolve(task)).toBeNull()

  const made = await manager.create(task)
  expect(made).toMatchObject({ branch: 'feature/wrenfield-task-t1', baseRef: 'refs/remotes/origin/main', baseCommit })
  const read = (folder: string, name: string) => readFileSync(join(folder, name), 'utf8')
  // `.env` is missing because it was never committed, while `.env.example` comes with the commit.
  // The `[]` in `seen` shows that the hook got no key.
  expect(readdirSync(made.worktreePath).sort()).toEqual(['.env.example', '.git', 'a.txt', 'seen'])
  expect([read(made.worktreePath, 'a.txt'), read(made.worktreePath, 'seen')]).toEqual(['two\n', '[]\n'])
  expect(read(projectPath, 'a.txt')).toBe('unsaved\n')

  // A commit on top of the base is normal work. The tag makes the short branch name ambiguous, so
  // this passes only while full ref names are compared.
  commitFiles(made.worktreePath, { 'b.txt': '' })
  git(projectPath, 'tag', made.branch)
  expect(await open().resolve(task)).toEqual(made)
  await expect(manager.create(task)).rejects.toThrow('이미 이 작업의 격리 공간이 있어요.')
  expect(await manager.create({ ...task, taskId: 't2', baseRef: made.baseRef })).toMatchObject({ baseCommit })
})

test('a refused creation leaves nothing, and can be tried again', async () => {
  const { folder, projectPath, root, manager, task } = setUp()
  const refuses = (change: object, words: string) =>
    expect(manager.create({ ...task, ...change })).rejects.toThrow(words)
  mkdirSync(join(projectPath, 'sub'))
  await refuses({ taskId: '../escape' }, '작업 식별자가')
  await refuses({ projectPath: folder }, 'Git 프로젝트 폴더가 아니에요.')
  await refuses({ projectPath: join(projectPath, 'sub') }, '최상위 폴더')
  await refuses({ baseRef: 'HEAD' }, 'origin 기준 브랜치를')
  await refuses({ baseRef: 'refs/remotes/origin/../other' }, '기준 브랜치가 올바르지')
  // The name is in capitals and in a subfolder, so the check must ignore case and look at the last
  // part of the path.
  await refuses({ projectPath: makeProject(join(folder, 'leaky'), { 'app/.ENV.local': '' }) }, '환경변수 파일')
  git(projectPath, 'remote', 'remove', 'origin')
  await refuses({}, 'origin 원격 저장소가 없어')
  git(projectPath, 'remote', 'add', 'origin', join(folder, 'gone'))
  await refuses({}, '자격 증명 관리자 또는 SSH 설정을 확인해 주세요.')
  // The task's folder is made only after the base commit has been fetched and checked, so these
  // refusals leave neither a folder nor a lock behind.
  expect(readdirSync(root)).toEqual([])
  git(projectPath, 'remote', 'set-url', 'origin', `${projectPath}.git`)
  expect(await manager.create(task)).toMatchObject({ status: 'ready' })
})

test('the folder of a task on another branch is verified, for the repair', async () => {
  const { manager, task } = setUp()
  const made = await manager.create(task)
  // A detached HEAD has no branch name at all, the second case has a wrong one. Both stay on the
  // base commit, so it is the branch check that refuses them.
  for (const leave of [['--detach'], ['-c', 'other']]) {
    git(made.worktreePath, 'switch', ...leave)
    await expect(manager.resolve(task)).rejects.toThrow(`터미널에서 git switch ${made.branch} 로`)
    expect(await manager.resolve({ ...task, anyBranch: true })).toEqual(made)
  }
  // `anyBranch` loosens the branch check, not the check of the path.
  replaceByLink(made.worktreePath)
  await expect(manager.resolve({ ...task, anyBranch: true })).rejects.toThrow('경로가 변경')
})

test("a rebase of the task's own branch is no other branch", async () => {
  const { manager, task, projectPath } = setUp()
  const made = await manager.create(task)
  // Both sides change the same line, so each rebase stops at a conflict with HEAD detached. Git
  // keeps the state of the two ways in different folders, and both must be recognized.
  commitFiles(projectPath, { 'a.txt': 'theirs\n' })
  commitFiles(made.worktreePath, { 'a.txt': 'ours\n' })
  for (const way of ['--merge', '--apply']) {
    expect(() => git(made.worktreePath, 'rebase', way, 'main')).toThrow()
    expect(await manager.resolve(task)).toEqual(made)
    git(made.worktreePath, 'rebase', '--abort')
  }
})

test('a task keeps its worktree until the user has deleted the folder, which frees branch and project', async () => {
  const { projectPath, root, manager, task } = setUp()
  const { worktreePath, branch } = await manager.create(task)
  expect(() => manager.checkRemoval('t1')).toThrow(worktreePath)
  // While the folder exists this does nothing, so the files are still there.
  await manager.forget('t1')
  expect(readdirSync(worktreePath)).toContain('a.txt')
  rmSync(worktreePath, { recursive: true })
  // Git still counts the branch as checked out in the deleted folder, until `forget` removes the
  // registration.
  expect(() => git(projectPath, 'switch', branch)).toThrow()
  manager.checkRemoval('t1')
  await manager.forget('t1')
  expect(readdirSync(root)).toEqual([])
  git(projectPath, 'switch', branch)
  expect(await manager.withProjectRemoval(projectPath, () => 'removed')).toBe('removed')
})

test('a worktree is forgotten also when its project is gone', async () => {
  const { projectPath, root, manager, task } = setUp()
  const { worktreePath } = await manager.create(task)
  // Without the project git can't remove the registration. That failure is only logged, and the
  // record goes all the same.
  for (const path of [worktreePath, projectPath]) rmSync(path, { recursive: true })
  await manager.forget('t1')
  expect(readdirSync(root)).toEqual([])
})

/**
 * The files stay reachable under the old path, but it now leads through a link. A junction needs
 * no special rights on Windows; elsewhere the type is ignored.
 */
function replaceByLink(path: string) {
  renameSync(path, `${path}-moved`)
  symlinkSync(`${path}-moved`, path, 'junction')
}
function editRecord({ worktreePath }: TaskWorktree, change: object) {
  const file = join(dirname(worktreePath), 'metadata.json')
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ...change }))
}

// Each row damages one thing and names the check that must notice it. The three links sit at the
// worktree, its task folder and the root above. Amending replaces the base commit by one with
// another hash, so the base is no longer an ancestor of HEAD.
test.each<[string, (made: TaskWorktree) => unknown]>([
  ['원본 폴더로 대신 실행하지 않아요', (made) => rmSync(made.worktreePath, { recursive: true })],
  ['작업 워크트리 경로가 변경', (made) => replaceByLink(made.worktreePath)],
  ['작업 격리 폴더 경로가 올바르지', (made) => replaceByLink(dirname(made.worktreePath))],
  ['작업 격리 저장소 경로가 변경', (made) => replaceByLink(dirname(dirname(made.worktreePath)))],
  ['등록이 바뀌었어요', (made) => writeFiles(made.projectPath, { '.git/worktrees/worktree/gitdir': '/x/.git' })],
  ['기준 커밋이 작업 이력에서', (made) => git(made.worktreePath, 'commit', '--amend', '-m', 'other')],
  ['작업 격리 정보가 손상', (made) => editRecord(made, { worktreePath: made.projectPath })],
  ['프로젝트가 일치하지', (made) => editRecord(made, { commonDir: made.projectPath })],
  ['프로젝트 폴더를 찾지 못했어요', (made) => renameSync(made.projectPath, `${made.projectPath}-moved`)],
])('a damaged worktree is refused with "%s"', async (words, damage) => {
  const { manager, task } = setUp()
  damage(await manager.create(task))
  await expect(manager.resolve(task)).rejects.toThrow(words)
})

test('an interrupted creation is explained, keeps the branch, and blocks removals', async () => {
  const { folder, projectPath, manager, open, task } = setUp()
  // With the branch already there, `git worktree add -b` fails after the record was written as
  // `creating`, which leaves the same state as an interruption.
  git(projectPath, 'branch', 'feature/wrenfield-task-t1')
  await expect(manager.create(task)).rejects.toThrow('기존 파일과 브랜치를 보존했어요.')
  await expect(open().resolve(task)).rejects.toThrow(/중단된 .*worktree, 예상 브랜치: feature\/wrenfield-task-t1/)
  // The folder asked about isn't the project. An unfinished record blocks it anyway, because it
  // can't be relied on to tell whose it is.
  await expect(manager.withProjectRemoval(folder, () => {})).rejects.toThrow(/준비 중이어서 .*task-worktrees.t1$/)
  expect(git(projectPath, 'branch', '--list', 'feature/*')).toContain('task-t1')
})

test('creations and removals exclude each other, and a project with a worktree stays', async () => {
  const { folder, projectPath, root, manager, open, task } = setUp()
  // The second manager shares no memory with the first, so it is the lock on disk that refuses it.
  await manager.withProjectRemoval(projectPath, () => expect(open().create(task)).rejects.toThrow('잠금 경로'))
  const { worktreePath } = await manager.create(task)
  // A file that the system leaves in the root must not be taken for a damaged task.
  writeFiles(root, { '.DS_Store': '' })
  const remove = (path: string) => manager.withProjectRemoval(path, () => 'removed')
  // Only the project's own path counts: a folder that contains the project has no worktree of its
  // own.
  expect(await remove(folder)).toBe('removed')
  await expect(remove(projectPath)).rejects.toThrow(`기존 작업을 보존해 주세요. 작업 공간: ${worktreePath}`)
  await expect(remove(join(folder, 'gone'))).rejects.toThrow('연결을 확인할 수 없어요')
  // Nobody here holds this lock. It must be reported with its path and left in place, not cleared
  // away.
  const lock = join(root, '.registry-lock')
  mkdirSync(lock)
  await expect(remove(folder)).rejects.toThrow(lock)
  expect(existsSync(lock)).toBe(true)
})

test('a stored task opens only when its record and the registry agree', async () => {
  const { projectPath, manager, task } = setUp()
  const made = await manager.create(task)
  const record = { projectId: 'p', projectPath, worktreePath: made.worktreePath, worktreeBranch: made.branch }
  const check = (change: object, id = 't1') =>
    resolveTaskIsolation({
      manager,
      id,
      record: { ...record, isolated: true, ...change },
      project: { id: 'p', path: projectPath },
    })
  expect(await check({})).toEqual(made)
  expect(await check({ isolated: undefined }, 't2')).toBeNull()
  // The task has a folder, but the check for a task that isn't isolated passes no project path, so
  // the refusal comes from the manager.
  await expect(check({ isolated: undefined })).rejects.toThrow('프로젝트 폴더를 찾지 못했어요.')
  await expect(check({ isolated: 'true' })).rejects.toThrow('올바르지 않아요')
  await expect(check({ projectId: 'other' })).rejects.toThrow('없거나 달라졌어요')
  // The manager accepts this worktree; only the comparison with the stored record fails. In the
  // next case the manager finds no folder and returns null.
  await expect(check({ worktreeBranch: 'main' })).rejects.toThrow('공간 정보가 일치하지')
  await expect(check({}, 't2')).rejects.toThrow('공간 정보가 일치하지')
})
