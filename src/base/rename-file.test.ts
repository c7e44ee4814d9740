import { expect, test } from 'vitest'
import { renameFile } from './rename-file.js'

test.each([
  ['win32', ['EPERM', 'EBUSY', 'EACCES'], 'renamed'],
  ['win32', Array(20).fill('EPERM'), 'EPERM'],
  ['win32', ['ENOENT'], 'ENOENT'],
  ['darwin', ['EPERM'], 'EPERM'],
] as const)('on %s a rename that meets %j ends as %s', (platform, codes, expected) => {
  const left = [...codes]
  let outcome = ''
  const rename = () => {
    const code = left.shift()
    if (code) throw Object.assign(new Error(code), { code })
    outcome = 'renamed'
  }
  try {
    renameFile('a', 'b', { platform, rename })
  } catch (error) {
    outcome = (error as Error).message
  }
  expect(outcome).toBe(expected)
})
