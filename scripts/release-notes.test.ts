/*
 * Covers refusal of bad histories, comparison with a published history, the text of the release
 * page and the command itself. The cases are built by laying partial changes over one valid
 * `entry`. The last test runs the real command in a child process on the repository's own history,
 * so it fails if that history lacks the app's current version.
 */
import { spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { compareReleaseHistory, createReleaseArtifacts, validateReleaseDocument } from './release-notes.js'
import { APP_ROOT, sourceVersion, TOOL_RUNNER } from './tooling.js'

const entry = { version: '1.0.0-beta.1', date: '2026-02-28', notes: ['Café mode — faster…', 'Two.'] }
const history = (...changes: object[]) => ({
  language: 'en',
  releases: changes.map((change) => ({ ...entry, ...change })),
})

// Releases are counted from 1 and notes from 0, so a bad second note in the first release is
// reported as `릴리즈 1 notes[1]`. The note `1.2!` is refused because it has no letter at all.
test.each([
  [[], '릴리즈 정본은 객체여야 합니다.'],
  [{ releases: [entry] }, '릴리즈 정본의 language는 en이어야 합니다.'],
  [history(), '릴리즈 정본의 releases가 비어 있습니다.'],
  [history({ version: 'v1.0.0' }), '릴리즈 1 버전 형식이 잘못됐습니다.'],
  [history({}, {}), '중복 버전이 있습니다: 1.0.0-beta.1'],
  [history({ date: '2026-2-3' }), '릴리즈 1 날짜 형식이 잘못됐습니다.'],
  [history({ date: '2026-02-30' }), '릴리즈 1 날짜가 유효하지 않습니다.'],
  [history({ date: '2026-13-01' }), '릴리즈 1 날짜가 유효하지 않습니다.'],
  [history({ notes: [] }), '릴리즈 1 notes가 비어 있습니다.'],
  [history({ notes: ['Fine.', 'A 쿠폰 fix.'] }), '릴리즈 1 notes[1]가 영어 릴리즈 텍스트가 아닙니다.'],
  [history({ notes: ['1.2!'] }), '릴리즈 1 notes[0]가 영어 릴리즈 텍스트가 아닙니다.'],
])('a history is refused: %j', (document, message) => {
  expect(() => validateReleaseDocument(document)).toThrow(message)
})

test('a published release may be reworded, but not dropped or re-dated', () => {
  // Returns a function because `toThrow` has to make the call itself. The Korean note passes since
  // only the source side must be English.
  const compare = (published: object) => () =>
    compareReleaseHistory(history({}, { version: '2.0.0' }), history(published))
  expect(compare({ notes: ['첫 버전'] })).not.toThrow()
  expect(compare({ version: '3.0.0' })).toThrow('원격 릴리즈 이력이 정본에서 빠졌습니다: 3.0.0')
  expect(compare({ date: '2026-02-27' })).toThrow('릴리즈 날짜가 바뀌었습니다: 1.0.0-beta.1')
})

test('the release page lists the notes and the four downloads', () => {
  expect(
    createReleaseArtifacts({ ...entry, version: '1.0.0', notes: ['One.'] }, 'https://d.test').githubBody,
  ).toBe(`## What's changed

- One.

## Downloads

- [macOS arm64 DMG](https://d.test/Wrenfield-1.0.0-mac-arm64.dmg)
- [macOS arm64 ZIP](https://d.test/Wrenfield-1.0.0-mac-arm64.zip)
- [macOS Intel DMG](https://d.test/Wrenfield-1.0.0-mac-x64.dmg)
- [macOS Intel ZIP](https://d.test/Wrenfield-1.0.0-mac-x64.zip)
`)
})

test("the command accepts the repository's history for the app's version only", () => {
  const validate = (version: string) => {
    const values = [TOOL_RUNNER, 'release-notes', 'validate', '--file', 'web/releases.json', '--version', version]
    const { status, stderr } = spawnSync(process.execPath, values, { cwd: APP_ROOT, encoding: 'utf8' })
    return [status, stderr]
  }
  // The comparison with an empty stderr means that even a warning from the child fails this test.
  expect(validate(sourceVersion(APP_ROOT))).toEqual([0, ''])
  expect(validate('0.0.0')).toEqual([1, '릴리즈 노트 검증 실패: 정본에 버전 0.0.0이 없습니다.\n'])
})
