/*
 * Checks the storage against real key files in a temporary folder: sharing a key file, using
 * another one, the file's mode and altered data.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createSafeStorage } from './safe-storage.js'

test('secrets are read by every copy on the same profile, by no other, and never when they were changed', () => {
  const folder = mkdtempSync(join(tmpdir(), 'wrenfield-secrets-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const key = join(folder, 'secret.key')
  const secret = createSafeStorage(key).encryptString('비밀번호')
  expect(createSafeStorage(key).decryptString(secret)).toBe('비밀번호')
  expect(statSync(key).mode & 0o777).toBe(0o600)
  expect(() => createSafeStorage(join(folder, 'other.key')).decryptString(secret)).toThrow()
  // Flips one bit in the last byte of the encrypted text, so the authentication tag no longer
  // matches.
  secret[secret.length - 1]! ^= 1
  expect(() => createSafeStorage(key).decryptString(secret)).toThrow()
})
