import { existsSync, mkdtempSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { makeReviewCodexHome } from './review-codex-home.js'

function setUp() {
  const folder = mkdtempSync(join(tmpdir(), 'review-home-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const login = join(folder, 'auth.json')
  writeFileSync(login, 'old')
  return { login, path: join(folder, 'review') }
}

it.each([
  ['written through the link', (file: string) => writeFileSync(file, 'new')],
  [
    'put in the place of the link',
    (file: string) => {
      writeFileSync(`${file}.tmp`, 'new')
      renameSync(`${file}.tmp`, file)
    },
  ],
  [
    'written after the link was deleted',
    (file: string) => {
      rmSync(file)
      writeFileSync(file, 'new')
    },
  ],
])('a login that was %s stays when the home goes', (_how, refresh) => {
  const { login, path } = setUp()
  const home = makeReviewCodexHome(path, login)
  refresh(join(path, 'auth.json'))
  home.remove()
  expect([existsSync(path), readFileSync(login, 'utf8')]).toEqual([false, 'new'])
})

it('without links the review has a copy, and its renewed login comes back', () => {
  const { login, path } = setUp()
  const refuse = () => {
    throw new Error('EPERM')
  }
  const home = makeReviewCodexHome(path, login, refuse)
  const copy = join(path, 'auth.json')
  // Codex renews no login in a file that has several names.
  expect([readFileSync(copy, 'utf8'), statSync(copy).nlink]).toEqual(['old', 1])
  writeFileSync(copy, 'new')
  home.remove()
  expect(readFileSync(login, 'utf8')).toBe('new')

  rmSync(login)
  expect(() => makeReviewCodexHome(path, login, refuse)).toThrow('연결하지 못했어요')
})
