import type { Shell } from './shell.js'

/**
 * On a Linux desktop without a keychain Electron "encrypts" with a publicly known password. That doesn't count as
 * available encryption, so that secrets stay in memory there.
 */
export function requireKeychain(
  storage: Shell['safeStorage'] & { getSelectedStorageBackend(): string },
  { platform = process.platform } = {},
): Shell['safeStorage'] {
  const hasKeychain = () =>
    platform !== 'linux' || !['basic_text', 'unknown'].includes(storage.getSelectedStorageBackend())
  return {
    isEncryptionAvailable: () => hasKeychain() && storage.isEncryptionAvailable(),
    encryptString: (text) => storage.encryptString(text),
    decryptString: (data) => storage.decryptString(data),
  }
}
