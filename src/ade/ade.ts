import { relative, resolve, sep } from 'node:path'
import { isInsideReal } from '../base/path-containment.js'
import { type ProgramResult, runProgram } from '../base/run-program.js'
import type { AdeDiff, AdeFile, AdePullRequest, AdeStatus } from '../shared/ade.js'
import { textOr } from '../shared/read-value.js'
import { createCommandRunner } from './command-runner.js'
import { parseStatus } from './git-status.js'
import { isAbsolutePath } from './real-paths.js'
import { DEFAULT_BRANCH_RE, isSensitiveEnv } from './worktree-git.js'

export const MAX_DIFF = 200 * 1024
const MAX_MESSAGE = 4_000
const MAX_BYTES = 8 * 1024 * 1024
const ADDRESS_RE = /https?:\/\/\S+/
const GIT_TIMEOUT = 30_000
/** For the network, and for hooks that run tests. */
const LONG_TIMEOUT = 120_000
const OUTSIDE = '프로젝트 폴더 안의 파일만 볼 수 있어요.'

/**
 * For calls that only read: messages that can be recognised whatever the user's language, file names that are no
 * patterns, and no index lock that the agent's own git could run into.
 */
const READING = { LC_ALL: 'C', GIT_LITERAL_PATHSPECS: '1', GIT_OPTIONAL_LOCKS: '0' }
const WHOLE_PATHS = ['-c', 'core.quotePath=false', '-c', 'diff.relative=false']
/** Not the output of another program that the user's settings name. */
const DIFF = ['diff', '--no-ext-diff', '--no-color']

const atTop = (path: string) => `:(top,literal)${path}`
const trimmed = (value: unknown) => textOr(value, '').trim()

/** Returns the output of a successful call; throws the program's own error message otherwise, after what is `done`. */
function outputOf(program: string, { code, stdout, stderr, failure }: ProgramResult, done = '') {
  if (code === 0) return stdout
  // A Mac without Apple's tools has a `git` that only offers to install them.
  if (failure?.reason === 'missing' || stderr.startsWith('xcode-select:')) {
    throw new Error(`${done}${program} 을(를) 찾지 못했어요. 설치돼 있고 PATH 에 있는지 확인해 주세요.`)
  }
  // "nothing to commit" and what a hook before a push prints go to standard output.
  const output = [stdout.trim(), stderr.trim()].filter(Boolean).join('\n')
  throw new Error(done + (failure?.message || output || `${program} 실행이 코드 ${code} 로 끝났어요.`))
}

/** The change panel's back end for one folder: status, diff, commit, branch, pull request and one command. */
export function createAde({
  projectPath,
  env = process.env,
  platform = process.platform,
  git = 'git',
  gh = 'gh',
}: {
  projectPath: string
  env?: NodeJS.ProcessEnv
  platform?: string
  git?: string
  gh?: string
}) {
  if (!isAbsolutePath(projectPath)) throw new Error('프로젝트 폴더가 없어요.')
  const options = { cwd: projectPath, env, timeoutMs: GIT_TIMEOUT, maxBytes: MAX_BYTES }
  const read = (...values: string[]) =>
    runProgram(git, [...WHOLE_PATHS, ...values], { ...options, env: { ...env, ...READING } })
  const run = async (program: string, values: string[], timeoutMs = GIT_TIMEOUT) =>
    outputOf(program, await runProgram(program, values, { ...options, timeoutMs })).trim()

  async function status(): Promise<AdeStatus> {
    const result = await read('status', '--porcelain=v1', '-b', '-z', '--untracked-files=all')
    if (result.code !== 0 && /not a git repository/i.test(result.stderr)) {
      return { isRepo: false, branch: null, upstream: null, ahead: 0, behind: 0, files: [] }
    }
    return parseStatus(outputOf(git, result))
  }

  function insidePath(file: string) {
    const path = resolve(projectPath, file)
    if (!isInsideReal(projectPath, path, false)) throw new Error(OUTSIDE)
    return relative(projectPath, path).split(sep).join('/')
  }

  /** The status names files from the repository's top folder, of which the project may be a sub-folder. */
  async function projectFile(file: unknown) {
    if (typeof file !== 'string' || !file.trim() || file.includes('\0')) throw new Error('파일 경로가 비어 있어요.')
    const prefix = (await read('rev-parse', '--show-prefix')).stdout.replace(/\r?\n$/, '')
    if (file.startsWith(prefix)) return insidePath(file.slice(prefix.length))
    const path = insidePath(file)
    // A changed file above the project must not show the diff of its namesake inside.
    const fromTop = prefix.replace(/[^/]+/g, '..') + path
    if ((await read('status', '--porcelain=v1', '--untracked-files=all', '--', fromTop)).stdout)
      throw new Error(OUTSIDE)
    return path
  }

  /** The page shows less than fits the buffer, so output that was cut off there is enough. */
  const diffText = (result: ProgramResult) =>
    result.failure?.reason === 'output' ? result.stdout : outputOf(git, result)

  async function trackedDiff(path: string) {
    const result = await read(...DIFF, 'HEAD', '--', path)
    const hasNoCommit = /bad revision|ambiguous argument 'HEAD'|unknown revision/i.test(result.stderr)
    return hasNoCommit ? (await read(...DIFF, '--cached', '--', path)).stdout : diffText(result)
  }

  async function untrackedDiff(path: string) {
    const result = await read(...DIFF, '--no-index', '--', platform === 'win32' ? 'NUL' : '/dev/null', path)
    // Exit code 1 means that there are differences.
    return result.code === 1 ? result.stdout : diffText(result)
  }

  /** Whether a commit would publish a file's secrets. Merges and rebases also add files, which others have committed. */
  async function isNewSecret({ path, from, status, untracked }: AdeFile) {
    if (!isSensitiveEnv(path)) return false
    if (untracked) return true
    if (from ? isSensitiveEnv(from) : status !== 'A') return false
    if ((await read('cat-file', '-e', `MERGE_HEAD:${path}`)).code === 0) return false
    const search = ['log', '-1', '--format=%h', `--find-object=:${path}`]
    const everywhere = ['--exclude=refs/stash', '--all', '--', atTop(path)]
    return !(await runProgram(git, [...search, ...everywhere], options)).stdout
  }

  async function requireNoSecret(files: AdeFile[]) {
    const isNew = await Promise.all(files.map(isNewSecret))
    const secrets = files.filter((_file, at) => isNew[at])
    if (!secrets[0]) return
    // What is staged would be committed in spite of .gitignore.
    const staged = secrets.filter(({ untracked }) => !untracked)
    if (staged.length > 0) await run(git, ['reset', '-q', '--', ...staged.map(({ path }) => atTop(path))])
    throw new Error(`${secrets[0].path} 에 비밀 값이 있을 수 있어요. .gitignore 에 넣거나 터미널에서 커밋해 주세요.`)
  }

  /** `git add` marks a conflict as solved, even with its markers still in the file. */
  async function requireSolved(files: AdeFile[]) {
    const unmerged = files.filter(({ status }) => status === 'U').map(({ path }) => path)
    if (unmerged.length === 0) return
    const { stdout } = await read(...DIFF, '--check')
    const marked = [...stdout.matchAll(/^(.+):\d+: leftover conflict marker$/gm)].map(([, path]) => path)
    const open = unmerged.find((path) => marked.includes(path))
    if (open) throw new Error(`${open} 에 충돌 표시가 남아 있어요. 고친 뒤 커밋해 주세요.`)
    // A picture has no markers: git leaves one side's in the folder. Older versions don't record what they have left.
    const touched = await read(...DIFF, '--name-only', '-z', 'AUTO_MERGE')
    if (touched.code !== 0) return
    const bothSides = await read('status', '--porcelain=v1', '-z', '--untracked-files=no')
    const untouched = [...bothSides.stdout.matchAll(/(?<=^|\0)(?:UU|AA) ([^\0]+)/g)]
      .map(([, path]) => path)
      .find((path) => !touched.stdout.split('\0').includes(path!))
    if (untouched) {
      throw new Error(`${untouched} 는 양쪽에서 바뀌었어요. 쓸 파일을 골라 git add 한 뒤 커밋해 주세요.`)
    }
  }

  /** A push of the base branch would publish the commits without a review. */
  async function requireOwnBranch(branch: string, base: string) {
    const head = await run(git, ['ls-remote', '--symref', 'origin', 'HEAD'], LONG_TIMEOUT)
    const shared = DEFAULT_BRANCH_RE.exec(head)?.[1]
    if (!shared && !base) throw new Error('원격 저장소의 기본 브랜치를 찾지 못했어요. 기준 브랜치를 적어 주세요.')
    if (branch === shared || branch === base) {
      throw new Error('기준 브랜치에서는 PR 을 만들 수 없어요. 먼저 브랜치를 만들어 주세요.')
    }
  }

  return {
    projectPath,
    status,

    async diff(file: unknown): Promise<AdeDiff> {
      const path = await projectFile(file)
      const text = (await trackedDiff(path)) || (await untrackedDiff(path))
      return { path, diff: text.slice(0, MAX_DIFF), truncated: text.length > MAX_DIFF }
    },

    async commit(text: unknown) {
      const message = trimmed(text)
      if (!message) throw new Error('커밋 메시지를 적어 주세요.')
      if (message.length > MAX_MESSAGE) throw new Error('커밋 메시지가 너무 길어요.')
      const { files } = await status()
      await requireNoSecret(files)
      const repository = files.find(({ path, untracked }) => untracked && path.endsWith('/'))
      if (repository) {
        throw new Error(
          `${repository.path} 는 따로 된 git 저장소라 파일이 커밋에 담기지 않아요. 그 안의 .git 을 옮기거나 .gitignore 에 넣어 주세요.`,
        )
      }
      await requireSolved(files)
      await run(git, ['add', '-A'])
      const output = await run(git, ['commit', '-m', message], LONG_TIMEOUT)
      return { hash: await run(git, ['rev-parse', '--short', 'HEAD']), output }
    },

    async createBranch(name: unknown) {
      const branch = trimmed(name)
      if (!branch) throw new Error('브랜치 이름을 적어 주세요.')
      if (branch.startsWith('-')) throw new Error('브랜치 이름은 - 로 시작할 수 없어요.')
      // Git expands a name such as "@{-1}".
      if ((await read('check-ref-format', '--branch', branch)).stdout.trim() !== branch) {
        throw new Error('브랜치 이름으로 쓸 수 없는 글자가 있어요.')
      }
      const { branch: before } = await status()
      const result = await runProgram(git, ['switch', '-c', branch], options)
      // A hook may fail after the switch.
      if (branch === before || (await status()).branch !== branch) outputOf(git, result)
      return { branch }
    },

    async createPr(request: { title?: unknown; body?: unknown; base?: unknown }): Promise<AdePullRequest> {
      const [title, base] = [trimmed(request.title), trimmed(request.base)]
      const body = textOr(request.body, '')
      if (!title) throw new Error('PR 제목을 적어 주세요.')
      const { branch, files } = await status()
      if (!branch || branch === 'HEAD') throw new Error('브랜치 위에서만 PR 을 만들 수 있어요.')
      await requireOwnBranch(branch, base)
      await run(git, ['push', '-u', 'origin', 'HEAD'], LONG_TIMEOUT)
      // A clone of one branch doesn't record that another was pushed, and `gh` would refuse to go on.
      await run(git, ['update-ref', `refs/remotes/origin/${branch}`, 'HEAD'])
      const values = ['pr', 'create', '--title', title, '--body', body, ...(base ? ['--base', base] : [])]
      const result = await runProgram(gh, values, { ...options, timeoutMs: LONG_TIMEOUT })
      // The push has updated the pull request that the branch already has.
      const existing = /already exists/i.test(result.stderr) ? ADDRESS_RE.exec(result.stderr)?.[0] : undefined
      const output = existing ?? outputOf(gh, result, '브랜치는 올렸어요. ').trim()
      return {
        url: existing ?? ADDRESS_RE.exec(output)?.[0] ?? null,
        output,
        existed: existing !== undefined,
        uncommitted: files.length,
      }
    },

    ...createCommandRunner(projectPath, env, platform),
  }
}

export type Ade = ReturnType<typeof createAde>
