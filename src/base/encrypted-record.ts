/** The platform's keychain, as far as files with keys need it. Decrypting what it didn't encrypt throws. */
export interface SecretStorage {
  isEncryptionAvailable(): boolean
  encryptString(text: string): Uint8Array
  decryptString(data: Buffer): string
}

/** The bytes to store of a record that holds keys; null when it can't be encrypted and must not reach the disk. */
export function encode(record: unknown, storage: SecretStorage | null | undefined): Uint8Array | null {
  return storage?.isEncryptionAvailable() ? storage.encryptString(JSON.stringify(record)) : null
}

/** Reads what `encode` has written, or the plain JSON of earlier versions. Null: neither. */
export function decode(bytes: Buffer, storage: SecretStorage | null | undefined): unknown {
  const texts = [() => (storage?.isEncryptionAvailable() ? storage.decryptString(bytes) : ''), () => bytes.toString()]
  for (const text of texts) {
    try {
      return JSON.parse(text())
    } catch {
      // The other format may match.
    }
  }
  return null
}
