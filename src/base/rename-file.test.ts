/*
 * Tests renaming with fake rename functions that throw chosen error codes, so no real lock or
 * second drive is needed. Where retrying matters the platform is mocked too, since only Windows
 * retries.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { renameDownload, renameFile } from './rename-file.js'

afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

// Renaming is tried up to eight times, with seven waits between: after three codes the fourth try
// succeeds, while twenty outlast them all. Other codes, and other systems, fail at the first.
test.each([
  ['win32', ['EPERM', 'EBUSY', 'EACCES'], 'renamed'],
  ['win32', Array(20).fill('EPERM'), 'EPERM'],
  ['win32', ['ENOENT'], 'ENOENT'],
  ['darwin', ['EPERM'], 'EPERM'],
] as const)('on %s a rename that meets %j ends as %s', (platform, codes, expected) => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform)
  const left = [...codes]
  let outcome = ''
  const rename = () => {
    const code = left.shift()
    if (code) throw Object.assign(new Error(code), { code })
    outcome = 'renamed'
  }
  try {
    renameFile('a', 'b', rename)
  } catch (error) {
    outcome = (error as Error).message
  }
  expect(outcome).toBe(expected)
})

test('a program that a virus scanner reads for half a minute is renamed then, and the app goes on meanwhile', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
  const block = vi.spyOn(Atomics, 'wait')
  vi.useFakeTimers()
  // The fake clock also drives `Date.now()`. With a try each second, the one at 30 seconds
  // succeeds, within the 31 advanced.
  const free = Date.now() + 30_000
  const rename = vi.fn(() => {
    if (Date.now() < free) throw Object.assign(new Error('held'), { code: 'EPERM' })
  })
  const renamed = renameDownload('a', 'b', rename)
  await vi.advanceTimersByTimeAsync(31_000)
  await renamed
  expect(rename).toHaveLastReturnedWith(undefined)
  expect(block).not.toHaveBeenCalled()
})

test('a file whose new place is on another drive is copied, and replaces what was there', () => {
  const folder = mkdtempSync(join(tmpdir(), 'rename-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const [from, to] = [join(folder, 'a.tmp'), join(folder, 'a')]
  writeFileSync(from, 'new')
  writeFileSync(to, 'old')
  const rename = () => {
    throw Object.assign(new Error('cross-device link'), { code: 'EXDEV' })
  }
  renameFile(from, to, rename)
  // Only `a` is left: the copy overwrote it, and `a.tmp` was removed.
  expect([readdirSync(folder), readFileSync(to, 'utf8')]).toEqual([['a'], 'new'])
})
