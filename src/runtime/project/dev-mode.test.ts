import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { AskRequest, AskResponse, PermissionRequest } from '../../shared/sessions.js'
import { makeDevPermissionPolicy, riskOf, riskOfCommand } from './dev-mode.js'

const PUSH = 'git push 명령이에요.'
const REMOVE = 'rm -rf 명령이에요.'
const DELETE = '폴더를 되돌릴 수 없게 지우는 명령이에요.'
const DISCARD = '커밋하지 않은 변경을 버리는 git 명령이에요.'

// Quotes become spaces and every word is tried as a program, so `bash -c 'git push'` yields bash,
// -c, git, push and is caught at the third word, while `push-notes` stays one harmless word. A
// deletion needs both flags within its own piece: in `Remove-Item -Force a.txt; Get-ChildItem
// -Recurse` the semicolon keeps them apart, hence null.
test.each([
  ['git status && npm test', null],
  ["git commit -m 'x'", null],
  ['rm -r build', null],
  ['echo pushed', null],
  ['git branch -d old', null],
  ['git push-notes', null],
  ['git log --oneline | grep push', null],
  ['git push origin main', PUSH],
  ['npm test && git push', PUSH],
  ['/usr/bin/git push origin main', PUSH],
  ["bash -c 'git push'", PUSH],
  ['sh -c "cd x && git push"', PUSH],
  ['git -C ../other push', PUSH],
  ['git -c push.default=simple push', PUSH],
  ['(git push)', PUSH],
  ['git push&', PUSH],
  ['git push>log 2>&1', PUSH],
  ['git \\\n  push', PUSH],
  ['rm -rf build', REMOVE],
  ['rm -r --force build', REMOVE],
  ['rm -Rf build', REMOVE],
  ['rm build -f -r', REMOVE],
  ['rm -Recurse -Force build', REMOVE],
  ['Remove-Item -Path build -Recurse -Force', DELETE],
  ['powershell.exe -Command "ri .\\build -rec -fo"', DELETE],
  ['cmd /c "rd /s/q build"', DELETE],
  ['del /S /Q build', DELETE],
  ['Remove-Item -Force a.txt; Get-ChildItem -Recurse -Filter *.rm', null],
  ['git log -- src/rm -recent', null],
  ['"C:\\Program Files\\Git\\cmd\\git.exe" push', PUSH],
  ['git reset --hard HEAD~1', 'git reset --hard 명령이에요.'],
  ['git clean -fd', 'git clean -f 명령이에요.'],
  ['git branch -D old', '브랜치 강제 삭제 명령이에요.'],
  ['git branch -df old', '브랜치 강제 삭제 명령이에요.'],
  ['git checkout main && git checkout -b release/1.2 && git switch -', null],
  ['git checkout feature/v2.x', null],
  ['git restore --staged a.txt; git stash -q; git stash pop', null],
  ['git restore a.txt', DISCARD],
  ['git restore -SW a.txt', DISCARD],
  ['git checkout -- sections', DISCARD],
  ['git checkout .', DISCARD],
  ['git checkout sections/banner.liquid', DISCARD],
  ['git switch -f main', DISCARD],
  ['git stash -q && git stash drop -q', DISCARD],
  ['gh pr merge 12 --merge', 'PR 병합 명령이에요.'],
  ['sudo rm x', 'sudo 명령이에요.'],
])('%s: %s', (command, risk) => expect(riskOfCommand(command)).toBe(risk))

test.each([
  ['git switch -c feature/coupon', true],
  ['git checkout main', true],
  ['git checkout -b x', true],
  ['git branch -m x', true],
  ['git branch -d old; git commit -m x', false],
])('an isolated task keeps its branch: %s', (command, asks) => {
  // Looks for the branch reason alone; a command with no risk gives null, which counts as not
  // asking.
  expect(riskOfCommand(command, true)?.includes('별도 작업 공간의 브랜치') ?? false).toBe(asks)
})

const home = realpathSync(mkdtempSync(join(tmpdir(), 'dev-mode-')))
const project = join(home, 'app')
mkdirSync(join(project, 'src'), { recursive: true })
// The link leads back to the project's parent, so link/b.ts is inside the project by its spelling
// but outside by its real place.
symlinkSync(home, join(project, 'link'))
afterAll(() => rmSync(home, { recursive: true }))

test.each([
  ['edit', ['src/new.ts'], null],
  ['edit', [join(project, 'src/new.ts')], null],
  ['edit', ['../other.ts'], `프로젝트 폴더 밖의 파일을 바꿔요: ${join(home, 'other.ts')}`],
  ['edit', ['src/a.ts', 'link/b.ts'], `프로젝트 폴더 밖의 파일을 바꿔요: ${join(project, 'link/b.ts')}`],
  ['edit', [], '어느 파일을 바꾸는지 알 수 없는 변경이에요.'],
  ['read', ['/etc/hosts'], null],
])('%s %j: %s', (kind, paths, risk) => {
  // Relative paths are taken from the project folder, and the first path outside is the one named,
  // even after others that are inside. Reading is not judged, wherever the file lies.
  expect(riskOf({ kind, locations: paths.map((path) => ({ path })) }, project)).toBe(risk)
})

/**
 * The ids differ from the kinds, so a policy that returned the kind instead of the id would fail.
 */
const request = (command: unknown): PermissionRequest => ({
  sessionId: null,
  toolCall: { toolCallId: '1', title: '명령', kind: 'execute', status: 'pending', rawInput: { command } },
  options: [
    { optionId: 'yes', kind: 'allow_once', name: '허용' },
    { optionId: 'no', kind: 'reject_once', name: '거부' },
  ],
})
/**
 * The key must equal the question id in permission-card.ts; under another key even '허용' would
 * count as a refusal.
 */
const answer = (text: string): AskResponse => ({ answers: { permission: [text] } })

// Only the exact label of the allowing option permits the command. A dismissed card (null) and a
// card that fails both end in the rejecting option, and the failure does not reach the caller.
test.each([
  ['ls', null, 'yes'],
  [['git', 'push', '--force'], answer('허용'), 'yes'],
  ['git push', answer('거부'), 'no'],
  ['git push', null, 'no'],
  ['git push', new Error('closed'), 'no'],
])('%j, answered with %j: %s', async (command, response, option) => {
  const asked: AskRequest[] = []
  const decide = makeDevPermissionPolicy({
    projectPath: project,
    askUser: async (card) => {
      asked.push(card)
      if (response instanceof Error) throw response
      return response
    },
  })
  expect(await decide(request(command))).toBe(option)
  expect(asked).toHaveLength(command === 'ls' ? 0 : 1)
})

/**
 * Alone longer than the 300 characters up to which a command is shown uncut.
 */
const LONG = 'x'.repeat(400)
// The second command splits at the line break and the semicolon into three pieces. The middle one
// is the first that is risky, and as it neither begins nor ends the command, it gets an ellipsis
// on both sides. In the third, the continued line is joined before splitting, which leaves three
// spaces between git and push.
test.each([
  [`echo ${LONG} && rm -rf ~/precious`, '… rm -rf ~/precious'],
  [`cd shop\ngit push ${LONG}; ls`, `… git push ${LONG} …`],
  [`echo ${LONG} | git \\\n push`, `… git   push`],
  ['ls && git push', 'ls && git push'],
])('the user sees what would run: %#', async (command, shown) => {
  const asked: AskRequest[] = []
  const decide = makeDevPermissionPolicy({
    projectPath: project,
    askUser: async (card) => {
      asked.push(card)
      return null
    },
  })
  await decide(request(command))
  expect(asked).toMatchObject([{ questions: [{ command: shown }] }])
})
