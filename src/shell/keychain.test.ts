/*
 * Checks that a key is encoded for storage only where the system has a real keychain.
 */
import { expect, test } from 'vitest'
import { encode } from '../base/encrypted-record.js'
import { requireKeychain } from './keychain.js'

test.each([
  ['linux', 'basic_text', false],
  ['linux', 'unknown', false],
  ['linux', 'gnome_libsecret', true],
  ['darwin', null, true],
] as const)('on %s with the backend %s a key reaches the disk: %s', (platform, backend, isStored) => {
  const storage = {
    isEncryptionAvailable: () => true,
    encryptString: (text: string) => Buffer.from(text),
    decryptString: String,
    // The method exists only on Linux.
    getSelectedStorageBackend: () => backend ?? expect.unreachable(),
  }
  expect(encode({ key: 'secret' }, requireKeychain(storage, { platform })) !== null).toBe(isStored)
})
