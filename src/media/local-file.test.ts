/*
 * Checks pathOf and isLocalPath as a pair, with the platform passed in, so that the Windows cases
 * run on Linux too.
 */
import { expect, it } from 'vitest'
import { isLocalPath, pathOf } from './local-file.js'

it.each([
  ['linux', '/home/나/사진 1.png', '/home/나/사진 1.png'],
  ['linux', 'file:///home/%EB%82%98/a%20b.png', '/home/나/a b.png'],
  ['linux', 'relative/path.png', null],
  ['linux', 'javascript:alert(1)', null],
  ['win32', 'C:\\사진\\a.png', 'C:\\사진\\a.png'],
  ['win32', 'file:///C:/%EC%82%AC%EC%A7%84/a.png', 'C:/사진/a.png'],
  // These would send the login to another computer.
  ['win32', '//host/share/a.png', null],
  ['win32', '\\\\host\\share\\a.png', null],
  ['win32', 'file:////host/share/a.png', null],
] as const)('on %s, %s is the local path %s', (platform, source, path) => {
  // The script address comes back unchanged and the four-slash file address as //host/share/a.png;
  // isLocalPath refuses both.
  const named = pathOf(source, platform)
  expect(isLocalPath(named, platform) ? named : null).toBe(path)
})
