import type { SecretStorage } from '../../src/base/encrypted-record.js'

const invert = (bytes: Uint8Array) => Buffer.from(bytes.map((byte) => byte ^ 255))

/** Stands in for the system's keychain: no text that it has encrypted can be found on the disk. */
export const secretStorage: SecretStorage = {
  isEncryptionAvailable: () => true,
  encryptString: (text) => invert(Buffer.from(text)),
  decryptString: (data) => invert(data).toString(),
}
