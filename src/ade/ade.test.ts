import { readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import {
  commitFiles,
  GIT_ENV,
  git,
  initRepository,
  makeGh,
  makeProject,
  temporaryFolder,
  writeFiles,
} from '../../test/support/git-fixture.js'
import { createAde, MAX_DIFF } from './ade.js'
import { MAX_OUTPUT } from './command-runner.js'
import { parseStatus } from './git-status.js'

vi.setConfig({ testTimeout: 60_000 })
const withShell = test.skipIf(process.platform === 'win32')
const open = (projectPath: string, gh?: string) =>
  createAde({ projectPath, gh, env: { ...GIT_ENV, SHELL: '/bin/sh', LANG: 'C.UTF-8', LANGUAGE: 'ko' } })

withShell('a Mac without git gets a sentence, not that of its installer', async () => {
  const folder = temporaryFolder()
  const note = 'xcode-select: note: No developer tools were found, requesting install.'
  writeFiles(folder, { git: `#!/bin/sh\necho '${note}' >&2; exit 1` }, 0o755)
  const ade = createAde({ projectPath: folder, git: join(folder, 'git') })
  await expect(ade.status()).rejects.toThrow('git 을(를) 찾지 못했어요.')
})

test.each([
  ['## release/1.2.0...origin/release/1.2.0 [ahead 1, behind 2]', 'release/1.2.0', 'origin/release/1.2.0', 1, 2],
  ['## main...origin/main [gone]', 'main', 'origin/main', 0, 0],
  ['## No commits yet on main', 'main', null, 0, 0],
  ['## HEAD (no branch)', 'HEAD', null, 0, 0],
])('reads "%s"', (line, branch, upstream, ahead, behind) => {
  expect(parseStatus(`${line}\0`)).toEqual({ isRepo: true, branch, upstream, ahead, behind, files: [] })
})

test('a file that both sides have added, or one has deleted, is a conflict', () => {
  const { files } = parseStatus('## main\0AA a\0DU b\0UU c\0A  d\0 D e\0')
  expect(files.map(({ status }) => status).join('')).toBe('UUUAD')
})

withShell('lists and shows files whatever their names, and nothing outside the project', async () => {
  const folder = temporaryFolder()
  const project = makeProject(join(folder, 'shop'), { '*.txt': 'star\n', 'a.txt': 'one\n', old: 'moved\n' })
  git(project, 'mv', 'old', 'renamed')
  git(project, 'config', 'diff.external', 'true')
  writeFiles(project, { '*.txt': '별\n', 'a.txt': 'two\n', '새 폴더/메모.md': '안녕\n', long: 'x'.repeat(9e6) })
  const ade = open(project)
  const { files } = await ade.status()
  expect(files.map(({ status, path, staged }) => `${status} ${path} ${staged}`).sort()).toEqual([
    '? long false',
    '? 새 폴더/메모.md false',
    'M *.txt false',
    'M a.txt false',
    'R renamed true',
  ])
  expect((await ade.diff('*.txt')).diff.match(/^[+-](?![+-]).*/gm)).toEqual(['-star', '+별'])
  expect((await ade.diff('새 폴더/메모.md')).diff).toMatch(/b\/새 폴더\/메모\.md[\s\S]*\+안녕/)
  const long = await ade.diff('./sub/../long')
  expect([long.path, long.diff.length, long.truncated]).toEqual(['long', MAX_DIFF, true])
  symlinkSync(folder, join(project, 'link'))
  for (const path of ['../shop.git/HEAD', '/etc/hosts', '.', 'link/shop.git/HEAD']) {
    await expect(ade.diff(path)).rejects.toThrow('프로젝트 폴더 안의 파일만')
  }
})

test('works in a plain folder, before the first commit, and in a sub-folder of a repository', async () => {
  const folder = temporaryFolder()
  expect(await open(folder).status()).toMatchObject({ isRepo: false, files: [] })
  writeFiles(initRepository(folder), { 'web/a.txt': 'one\n' })
  git(folder, 'add', '-A')
  const ade = open(join(folder, 'web'))
  expect(await ade.diff('web/a.txt')).toMatchObject({ path: 'a.txt', diff: expect.stringContaining('+one') })
  commitFiles(folder, { 'a.txt': 'top\n' })
  writeFiles(folder, { 'a.txt': 'changed\n' })
  await expect(ade.diff('a.txt')).rejects.toThrow('프로젝트 폴더 안의 파일만')
  await expect(ade.createPr({ title: '제목' })).rejects.toThrow('origin')
})

withShell('branches, commits and opens a pull request; no text becomes an option', async () => {
  const folder = temporaryFolder()
  const project = makeProject(join(folder, 'shop'))
  const gh = makeGh(folder)
  const ade = open(project, gh)
  await expect(ade.createBranch('-f')).rejects.toThrow('- 로 시작할 수 없어요')
  for (const name of ['bad name', '@{-1}']) await expect(ade.createBranch(name)).rejects.toThrow('쓸 수 없는 글자')
  await expect(ade.commit(' ')).rejects.toThrow('커밋 메시지를 적어')
  await expect(ade.commit('빈 커밋')).rejects.toThrow(/nothing to commit|커밋할 사항 없음/)
  await ade.createBranch(' feature/쿠폰 ')
  writeFiles(project, { 'b.txt': '' })
  const { hash } = await ade.commit('--amend')
  expect(await ade.status()).toMatchObject({ upstream: null, ahead: 0 })
  writeFiles(project, { 'c.txt': '' })
  const url = 'https://git.example.test/pull/7'
  expect(await ade.createPr({ title: '--web', base: ' main ' })).toMatchObject({ url, existed: false, uncommitted: 1 })
  expect(readFileSync(`${gh}.args`, 'utf8')).toBe('pr\ncreate\n--title\n--web\n--body\n\n--base\nmain\n')
  expect(git(`${project}.git`, 'log', '--format=%h %s', 'main..feature/쿠폰')).toBe(`${hash} --amend`)

  writeFiles(
    folder,
    { gh: `#!/bin/sh\necho 'a pull request for this branch already exists:\n${url}' >&2; exit 1` },
    0o755,
  )
  await ade.commit('고침')
  expect(await ade.createPr({ title: 'x' })).toMatchObject({ url, existed: true, uncommitted: 0 })
  writeFiles(folder, { gh: "#!/bin/sh\necho 'please run: gh auth login' >&2; exit 4" }, 0o755)
  await expect(ade.createPr({ title: 'x' })).rejects.toThrow('브랜치는 올렸어요. please run: gh auth login')
  await expect(open(project, 'no-gh').createPr({ title: 'x' })).rejects.toThrow(
    '브랜치는 올렸어요. no-gh 을(를) 찾지 못했어요.',
  )
  writeFiles(project, { '.git/hooks/pre-push': "#!/bin/sh\necho 'FAIL cart.test.ts'; exit 1" }, 0o755)
  await expect(ade.createPr({ title: 'x' })).rejects.toThrow('FAIL cart.test.ts')
  git(project, 'switch', '--detach')
  await expect(ade.createPr({ title: 'x' })).rejects.toThrow('브랜치 위에서만')
})

withShell('a clone of one branch learns of a push, and a failing hook undoes no branch', async () => {
  const folder = temporaryFolder()
  makeProject(join(folder, 'shop'))
  const clone = initRepository(join(folder, 'clone'))
  git(clone, 'remote', 'add', '-t', 'main', 'origin', join(folder, 'shop.git'))
  git(clone, 'pull', 'origin', 'main')
  writeFiles(clone, { '.git/hooks/post-checkout': '#!/bin/sh\nexit 1' }, 0o755)
  const ade = open(clone, makeGh(folder))
  expect(await ade.createBranch('feature')).toEqual({ branch: 'feature' })
  await expect(ade.createBranch('feature')).rejects.toThrow('feature')
  writeFiles(clone, { 'b.txt': '' })
  await ade.commit('변경')
  await ade.createPr({ title: 'x' })
  expect(git(clone, 'rev-parse', 'origin/feature')).toBe(git(clone, 'rev-parse', 'HEAD'))
  expect(await ade.status()).toMatchObject({ ahead: 0 })
})

test('the base branch is never pushed', async () => {
  const project = makeProject(join(temporaryFolder(), 'shop'))
  const ade = open(project, 'no-gh')
  const before = git(`${project}.git`, 'rev-parse', 'main')
  commitFiles(project, { 'a.txt': 'two\n' })
  for (const base of ['', 'main', 'develop']) {
    await expect(ade.createPr({ title: 'x', base })).rejects.toThrow('먼저 브랜치를 만들어 주세요.')
  }
  expect(git(`${project}.git`, 'rev-parse', 'main')).toBe(before)
})

withShell(
  'a commit takes no conflict marker, secret or other repository, and leaves all staged when it fails',
  async () => {
    const project = makeProject(join(temporaryFolder(), 'shop'))
    const ade = open(project)
    git(project, 'config', 'diff.relative', 'true')
    git(project, 'switch', '-c', 'other')
    commitFiles(project, { 'web/a.txt': 'theirs\n', 'web/new.txt': 'theirs\n' })
    git(project, 'switch', 'main')
    commitFiles(project, { 'web/a.txt': 'ours\n', 'web/new.txt': 'ours\n' })
    expect(() => git(project, 'merge', 'other')).toThrow()
    writeFiles(project, { 'web/a.txt': 'both\n' })
    const inFolder = open(join(project, 'web'))
    await expect(inFolder.commit('병합')).rejects.toThrow('web/new.txt 에 충돌 표시가 남아 있어요.')
    writeFiles(project, { 'web/new.txt': 'both\n' })
    await inFolder.commit('병합')
    expect(git(project, 'status', '--porcelain')).toBe('')

    writeFiles(project, { 'a.txt': 'staged\n', 'app/.env': 'KEY=1' })
    git(project, 'add', 'a.txt')
    writeFiles(project, { 'a.txt': 'later\n' })
    await expect(ade.commit('변경')).rejects.toThrow('app/.env 에 비밀 값이')
    writeFiles(project, { '.gitignore': '.env\n' })
    commitFiles(initRepository(join(project, 'theme')), { 'a.txt': '' })
    await expect(ade.commit('변경')).rejects.toThrow('theme/ 는 따로 된 git 저장소')
    writeFiles(project, { '.gitignore': '.env\ntheme\n' })
    writeFiles(project, { '.git/hooks/pre-commit': '#!/bin/sh\necho "lint: no" >&2; exit 1' }, 0o755)
    await expect(ade.commit('변경')).rejects.toThrow('lint: no')
    expect(git(project, 'status', '--porcelain')).toBe('A  .gitignore\nM  a.txt')
  },
)

/** A project in which two branches have changed one picture. The other branch has settings with secrets, too. */
function makeBranches() {
  const project = makeProject(join(temporaryFolder(), 'shop'), { 'a.png': '\0', '.env.example': 'KEY=\nSHOP=1\n' })
  git(project, 'switch', '-c', 'other')
  commitFiles(project, { 'a.png': '\0theirs', 'app/.env': 'KEY=1' })
  git(project, 'switch', 'main')
  return project
}

withShell.for<[how: string, settings: string, stage: (project: string) => void]>([
  ['staged by an agent', '.env', () => {}],
  ['made from an example', '.env', (project) => git(project, 'mv', '-f', '.env.example', '.env')],
  ['merged', 'app/.env', (project) => git(project, 'merge', '--no-commit', '--no-ff', 'other')],
  ['merged as one commit', 'app/.env', (project) => git(project, 'merge', '--squash', 'other')],
  ['moved', 'web/.env', (project) => git(project, 'merge', 'other') && git(project, 'mv', 'app', 'web')],
])('a commit takes no new secrets, only those that others have committed: %s', async ([, settings, stage]) => {
  const project = makeBranches()
  stage(project)
  const isNew = settings === '.env'
  if (isNew) writeFiles(project, { '.env': 'KEY=2\nSHOP=1\n' })
  git(project, 'add', '-A')
  const ade = open(project)
  if (isNew) await expect(ade.commit('변경')).rejects.toThrow('.env 에 비밀 값이')
  writeFiles(project, { '.gitignore': '.env\n' })
  await ade.commit('변경')
  expect(git(project, 'ls-files', '*.env')).toBe(isNew ? '' : settings)
})

withShell('of two pictures, a merge takes the one that was chosen', async () => {
  const project = makeBranches()
  commitFiles(project, { 'a.png': '\0ours' })
  expect(() => git(project, 'merge', 'other')).toThrow()
  const ade = open(project)
  await expect(ade.commit('병합')).rejects.toThrow('a.png 는 양쪽에서 바뀌었어요.')
  git(project, 'add', 'a.png')
  await ade.commit('병합')
  expect(git(project, 'status', '--porcelain')).toBe('')
})

withShell('a command has the search path that it is given, whatever the profile says', async () => {
  const folder = temporaryFolder()
  writeFiles(folder, { '.profile': 'PATH=/usr/bin:/bin' })
  const env = { HOME: folder, SHELL: '/bin/sh', PATH: `/her's/bin:${GIT_ENV.PATH}` }
  let output = ''
  await createAde({ projectPath: folder, env }).exec('echo "$PATH"', { onOutput: ({ text }) => (output += text) })
  expect(output).toContain(`${env.PATH}:/usr/bin:/bin`)
})

withShell("the command prompt answers in Korean, whatever the computer's code page", async () => {
  const folder = temporaryFolder()
  const prompt = `case "$*" in *'chcp 65001>nul & '*) printf 한글;; *) printf '\\307\\321\\261\\333';; esac`
  writeFiles(folder, { 'cmd.exe': `#!/bin/sh\n${prompt}` }, 0o755)
  vi.stubEnv('ComSpec', join(folder, 'cmd.exe'))
  let output = ''
  const ade = createAde({ projectPath: folder, platform: 'win32' })
  await ade.exec('echo 한글', { onOutput: ({ text }) => (output += text) })
  expect(output).toBe('한글')
})

withShell('streams whole characters, cuts a flood, and stops a command with what it has started', async () => {
  const folder = temporaryFolder()
  const ade = open(folder)
  function run(command: string) {
    const output = { stdout: '', stderr: '' }
    return { output, done: ade.exec(command, { onOutput: ({ stream, text }) => (output[stream] += text) }) }
  }
  const split = run(String.raw`printf '\355\225'; sleep 0.1; printf '\234'; pwd >&2; exit 3`)
  await expect(ade.exec('true')).rejects.toThrow('아직 실행 중')
  expect(await split.done).toEqual({ code: 3, signal: null, truncated: false })
  expect(split.output).toEqual({ stdout: '한', stderr: `${folder}\n` })

  const flood = run('yes')
  expect(await flood.done).toMatchObject({ truncated: true })
  expect(flood.output.stdout.length).toBeLessThanOrEqual(MAX_OUTPUT)
  expect(flood.output.stderr).toContain('명령을 멈췄어요')

  const waiting = run('sleep 600 & echo started; wait')
  await vi.waitUntil(() => waiting.output.stdout, 30_000)
  expect(ade.cancel()).toBe(true)
  expect(await waiting.done).toMatchObject({ signal: 'SIGTERM' })
  expect(ade.cancel()).toBe(false)
  expect(await ade.exec('x', { shell: { file: 'no-shell', args: [] } })).toMatchObject({
    code: null,
    error: expect.stringContaining('ENOENT'),
  })
})
