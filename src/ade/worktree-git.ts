/*
 * Makes the git calls that create, verify and unregister a task's worktree. They all go through
 * the inner `git`, which picks the environment, bounds time and output, and turns a failed exit
 * into the caller's message. Creation needs `repository` first, then `baseCommit`, and
 * `addWorktree` with the record built from both; `verify` later compares that record with what git
 * and the disk say. Nothing is remembered between calls.
 */
import { existsSync, lstatSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { runProgram } from '../base/run-program.js'
import { fieldsOf } from '../shared/read-value.js'
import { buildGitEnvironment } from './git-environment.js'
import { directoryRealPath, realPath, requirePlainFolder, samePath } from './real-paths.js'
import { HASH_RE, ORIGIN_REFS, type TaskPaths, type WorktreeMetadata } from './worktree-storage.js'

const MAX_BYTES = 16 * 1024 * 1024
const CHECK_ACCESS = '네트워크와 Git 자격 증명 관리자 또는 SSH 설정을 확인해 주세요.'
/** In the output of `git ls-remote --symref origin HEAD`. */
export const DEFAULT_BRANCH_RE = /^ref: refs\/heads\/(\S+)\s+HEAD$/m
const BAD_BASE = '기준 브랜치가 올바르지 않아요.'
/** Arguments that print the top folder and the common git folder, one per line. */
const READ_FOLDERS_ARGS = ['rev-parse', '--path-format=absolute', '--show-toplevel', '--git-common-dir']

/** An environment file that may hold secrets; examples and templates don't. */
export function isSensitiveEnv(path: string) {
  // Only the last part of the path counts, in any case: `app/.ENV.local` is sensitive,
  // `.env.example` and `.environment` aren't, but `.env.example.local` is.
  const name = path.split(/[\\/]/).at(-1)!.toLowerCase()
  return /^\.env(\..+)?$/s.test(name) && !/^\.env\.(example|sample|template|defaults)$/.test(name)
}

/** Like `Promise.all`, but rejects with the first failure in the list, not the earliest one. */
async function allInOrder<Steps extends Promise<unknown>[]>(...steps: Steps) {
  // Waiting for all steps also means that none of them is still running git when the error reaches
  // the caller.
  for (const step of await Promise.allSettled(steps)) if (step.status === 'rejected') throw step.reason
  // All steps have succeeded by now, so this only collects their values.
  return Promise.all(steps)
}

/**
 * Git may spell a path differently, so real paths are compared. A link in place of the folder
 * doesn't count, nor does an entry whose folder is gone, for which `lstatSync` throws.
 */
function isPathOf(path: string, folder: string) {
  try {
    return lstatSync(path).isDirectory() && samePath(realPath(path), folder)
  } catch {
    return false
  }
}

/** The path of a file that git keeps for this worktree alone. */
function gitFile(worktreePath: string, name: string) {
  // In a linked worktree `.git` is a file such as `gitdir: /p/.git/worktrees/w`, which gives
  // `/p/.git/worktrees/w/rebase-merge/head-name`. A relative path in it starts from the worktree.
  // When `.git` can't be read as a file, the name is looked up inside it.
  const link = join(worktreePath, '.git')
  try {
    return resolve(worktreePath, readFileSync(link, 'utf8').replace(/^gitdir: |\r?\n$/g, ''), name)
  } catch {
    return join(link, name)
  }
}

/** A rebase leaves the branch, and returns to it at its end. */
const isRebasing = ({ worktreePath, branch }: TaskPaths) =>
  ['rebase-merge', 'rebase-apply']
    .map((kind) => gitFile(worktreePath, `${kind}/head-name`))
    .some((file) => existsSync(file) && readFileSync(file, 'utf8').trim() === `refs/heads/${branch}`)

/** The git calls behind task worktrees. What git prints never becomes part of an error's message. */
export function createWorktreeGit(gitPath: string, timeoutMs: number, parentEnv: NodeJS.ProcessEnv) {
  async function git(folder: string, values: string[], message: string) {
    // The flag is true for the two commands used here that contact the remote. It depends on the
    // subcommand being the first value.
    const env = buildGitEnvironment(parentEnv, values[0] === 'fetch' || values[0] === 'ls-remote')
    const result = await runProgram(gitPath, ['-C', folder, ...values], { env, timeoutMs, maxBytes: MAX_BYTES })
    // The result travels as the cause, from which `addWorktree` reads the exit code.
    if (result.code !== 0) throw new Error(message, { cause: result })
    // Not trimmed: a folder's name may end with a blank.
    return result.stdout.replace(/\r?\n$/, '')
  }
  const gitLines = async (folder: string, values: string[], message: string) =>
    (await git(folder, values, message)).split(/\r?\n/)

  async function repository(path: unknown) {
    const projectPath = directoryRealPath(path, '프로젝트 폴더를 찾지 못했어요.')
    const [top, commonDir] = await gitLines(projectPath, READ_FOLDERS_ARGS, 'Git 프로젝트 폴더가 아니에요.')
    // Git also answers from a subfolder: for `/p/sub` it prints `/p`. Accepting that would tie the
    // task to a folder other than the one chosen.
    if (!samePath(directoryRealPath(top, 'Git 프로젝트 경로를 확인하지 못했어요.'), projectPath)) {
      throw new Error('Git 저장소의 최상위 폴더를 프로젝트로 선택해 주세요.')
    }
    return { projectPath, commonDir: directoryRealPath(commonDir, 'Git 저장소 정보를 확인하지 못했어요.') }
  }

  async function defaultBranch(project: string) {
    const failure = '원격 기본 브랜치를 확인하지 못했어요.'
    const output = await git(project, ['ls-remote', '--symref', 'origin', 'HEAD'], `${failure} ${CHECK_ACCESS}`)
    // One call prints `ref: refs/heads/main HEAD` and then the hash with `HEAD`, so the name and
    // the commit belong to the same answer.
    const name = DEFAULT_BRANCH_RE.exec(output)?.[1]
    const commit = /^([0-9a-fA-F]{40,64})\s+HEAD$/m.exec(output)?.[1]
    if (!name || !commit) throw new Error(failure)
    await git(project, ['check-ref-format', `refs/heads/${name}`], BAD_BASE)
    return { name, commit }
  }

  async function namedBranch(project: string, baseRef: string) {
    if (!baseRef.startsWith(ORIGIN_REFS)) throw new Error('origin 기준 브랜치를 선택해 주세요.')
    const name = baseRef.slice(ORIGIN_REFS.length)
    // Behind `refs/heads/`, `check-ref-format` accepts a name that starts with a dash, so that is
    // ruled out here.
    if (!name || name.startsWith('-')) throw new Error(BAD_BASE)
    const head = `refs/heads/${name}`
    await git(project, ['check-ref-format', head], BAD_BASE)
    const failure = '원격 기준 브랜치를 확인하지 못했어요.'
    // With `--exit-code` a branch that the remote doesn't have is a failure, not an empty output.
    const output = await git(project, ['ls-remote', '--exit-code', 'origin', head], `${failure} ${CHECK_ACCESS}`)
    const lines = output.split('\n').map((line) => line.split(/\s+/))
    // `ls-remote` matches the end of ref names, so a longer ref that ends in `head` can be listed
    // too. Only the exact one counts.
    const commit = lines.find(([hash = '', ref]) => ref === head && HASH_RE.test(hash))?.[0]
    if (!commit) throw new Error(failure)
    return { name, commit }
  }

  /** Fetches the remote's branch, and verifies that it is the commit which the remote has reported. */
  async function baseCommit(project: string, wanted?: string | null) {
    await git(project, ['remote', 'get-url', 'origin'], 'origin 원격 저장소가 없어 격리 작업을 만들 수 없어요.')
    // The remote is asked before the fetch. If someone pushes in between, the fetched commit
    // differs from this one and the creation stops below with a request to try again.
    const expected = await (wanted ? namedBranch(project, wanted) : defaultBranch(project))
    await git(project, ['fetch', '--prune', 'origin'], `원격 저장소를 갱신하지 못했어요. ${CHECK_ACCESS}`)
    const baseRef = ORIGIN_REFS + expected.name
    const found = await git(
      project,
      ['rev-parse', '--verify', `${baseRef}^{commit}`],
      '기준 브랜치 커밋을 확인하지 못했어요.',
    )
    const commit = found.toLowerCase()
    if (commit !== expected.commit.toLowerCase()) throw new Error('원격 기준 브랜치가 변경됐어요. 다시 시도해 주세요.')
    // This reads the commit itself, before a checkout could copy its files. With `-z` git doesn't
    // quote unusual names; the empty piece after the last separator matches nothing.
    const files = await git(
      project,
      ['ls-tree', '-r', '--name-only', '-z', commit],
      '기준 커밋의 파일을 확인하지 못했어요.',
    )
    if (files.split('\0').some(isSensitiveEnv)) {
      throw new Error('기준 커밋에 환경변수 파일이 있어 자동으로 복사할 수 없어요. 파일을 확인해 주세요.')
    }
    return { baseRef, baseCommit: commit }
  }

  async function addWorktree({ projectPath, branch, worktreePath, baseCommit }: WorktreeMetadata) {
    const failure = '작업 워크트리를 만들지 못했어요. 기존 파일과 브랜치를 보존했어요.'
    try {
      // `-b` fails when the branch exists, so its commits are never moved. Starting from the hash,
      // not the ref, gives exactly the commit that was checked.
      await git(projectPath, ['worktree', 'add', '-b', branch, '--', worktreePath, baseCommit], failure)
    } catch (error) {
      // Git removes the folder unless only a hook has failed, after the checkout.
      const { code } = fieldsOf((error as Error).cause)
      // With an exit code and a `.git` present the worktree counts as made; the creation still
      // verifies it before it is recorded as ready. Without an exit code even an existing `.git`
      // isn't enough.
      if (code === null || !existsSync(join(worktreePath, '.git'))) throw error
    }
  }

  const recovery = ({ branch, worktreePath }: TaskPaths) =>
    `예상 브랜치: ${branch}, 워크트리 경로: ${worktreePath}. 변경 사항을 확인한 뒤 해당 브랜치를 복구해 주세요.`

  async function checkProject(path: unknown, record: WorktreeMetadata) {
    const { projectPath, commonDir } = await repository(path)
    if (!samePath(projectPath, record.projectPath) || !samePath(commonDir, record.commonDir)) {
      throw new Error('작업의 프로젝트가 일치하지 않아요. 기존 작업 공간을 확인해 주세요.')
    }
    return projectPath
  }

  async function checkCheckout(record: WorktreeMetadata, paths: TaskPaths, anyBranch: boolean) {
    const { worktreePath } = paths
    const unknown = '작업 워크트리를 확인하지 못했어요.'
    // The lines come in the order of the arguments. On a detached HEAD the third is just `HEAD`,
    // which equals no branch.
    const [top, commonDir, head] = await gitLines(
      worktreePath,
      [...READ_FOLDERS_ARGS, '--symbolic-full-name', 'HEAD'],
      unknown,
    )
    // When a folder has no `.git`, git searches its parents, so another top folder means that this
    // is no longer the task's worktree.
    const isSame =
      samePath(directoryRealPath(top, unknown), worktreePath) &&
      samePath(directoryRealPath(commonDir, '작업 저장소를 확인하지 못했어요.'), record.commonDir)
    if (!isSame) throw new Error(`작업 워크트리 또는 브랜치가 바뀌었어요. ${recovery(paths)}`)
    if (!anyBranch && head !== `refs/heads/${record.branch}`) {
      throw new Error(`이 작업의 브랜치가 바뀌었어요. 터미널에서 git switch ${record.branch} 로 돌아와 주세요.`)
    }
  }

  async function checkRegistration({ projectPath }: WorktreeMetadata, paths: TaskPaths, anyBranch: boolean) {
    const list = (...more: string[]) =>
      git(projectPath, ['worktree', 'list', '--porcelain', ...more], '작업 워크트리 등록을 확인하지 못했어요.')
    // Git supports `-z` here since 2.36.
    const output = await list('-z').catch(async () => (await list()).replaceAll('\n', '\0'))
    // An empty line ends each entry, so two NULs in a row separate them: `worktree /w`, `HEAD …`
    // and `branch refs/heads/x` form one entry.
    const isRegistered = output.split('\0\0').some((entry) => {
      const lines = entry.split('\0')
      const path = lines.find((line) => line.startsWith('worktree '))?.slice('worktree '.length)
      // An entry with a detached HEAD has no `branch` line, so during a rebase the path alone must
      // do.
      const hasBranch = anyBranch || lines.includes(`branch refs/heads/${paths.branch}`)
      return path && hasBranch && isPathOf(path, paths.worktreePath)
    })
    if (!isRegistered) throw new Error(`작업 워크트리 등록이 바뀌었어요. ${recovery(paths)}`)
  }

  async function checkHistory({ baseCommit }: WorktreeMetadata, { worktreePath }: TaskPaths) {
    // Git exits with 1 when the base isn't an ancestor, which becomes the message below. A commit
    // counts as its own ancestor, so a new worktree passes.
    const isBase = ['merge-base', '--is-ancestor', baseCommit, 'HEAD']
    await git(worktreePath, isBase, '기준 커밋이 작업 이력에서 사라졌어요. 기존 작업을 확인해 주세요.')
  }

  async function checkWorktree(record: WorktreeMetadata, paths: TaskPaths, anyBranch: boolean) {
    // These come before the git calls in the worktree, because git would follow a link and answer
    // for the folder behind it.
    requirePlainFolder(paths.folder, '작업 격리 폴더 경로가 변경되었어요.', '작업 격리 폴더를 찾지 못했어요.')
    requirePlainFolder(
      paths.worktreePath,
      '작업 워크트리 경로가 변경되었어요.',
      '작업 워크트리를 찾지 못했어요. 원본 폴더로 대신 실행하지 않아요.',
    )
    // The order decides which message the user sees when several checks fail. On another branch
    // the base commit needn't be in the history, so that check is left out.
    await allInOrder(
      checkCheckout(record, paths, anyBranch),
      checkRegistration(record, paths, anyBranch),
      ...(anyBranch ? [] : [checkHistory(record, paths)]),
    )
  }

  /** Returns the project's real path. Every prompt waits for this, so its git calls are few and run in parallel. */
  async function verify(projectPath: unknown, record: WorktreeMetadata, paths: TaskPaths, anyBranch = false) {
    // The project comes first in the list: when it has moved, the worktree's checks fail as well,
    // and the missing project is the useful message. A rebase in progress is treated like
    // `anyBranch`.
    const [realProject] = await allInOrder(
      checkProject(projectPath, record),
      checkWorktree(record, paths, anyBranch || isRebasing(paths)),
    )
    return realProject
  }

  /** For a worktree whose folder is gone. */
  const forgetWorktree = ({ projectPath, worktreePath }: WorktreeMetadata) =>
    git(projectPath, ['worktree', 'remove', '--', worktreePath], '작업 워크트리 등록을 지우지 못했어요.')

  return { repository, baseCommit, addWorktree, verify, forgetWorktree }
}
