import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto'
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { keepDamagedFile } from '../../base/atomic-file.js'
import type { Shell } from '../shell.js'

const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
const VERSION = Buffer.from('w1')

/** Reads the profile's key, or creates it. Two instances that start at the same time get the same key. */
function loadKey(path: string): Buffer {
  for (;;) {
    try {
      const key = readFileSync(path)
      if (key.length === KEY_BYTES) return key
      keepDamagedFile(path)
      rmSync(path)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
    mkdirSync(dirname(path), { recursive: true })
    const draft = `${path}.${randomUUID()}`
    writeFileSync(draft, randomBytes(KEY_BYTES), { mode: 0o600, flush: true })
    try {
      // Creating a link is atomic and never replaces an existing file.
      linkSync(draft, path)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    } finally {
      rmSync(draft, { force: true })
    }
  }
}

const refuseWithoutKeychain = () => {
  throw new Error('Encryption is not available.')
}

/** Behaves like Electron on a computer without a keychain. */
export const NO_KEYCHAIN: Shell['safeStorage'] = {
  isEncryptionAvailable: () => false,
  encryptString: refuseWithoutKeychain,
  decryptString: refuseWithoutKeychain,
}

/** Encrypts secrets with a random key in a private file of the profile. */
export function createSafeStorage(keyPath: string): Shell['safeStorage'] {
  const key = loadKey(keyPath)
  return {
    isEncryptionAvailable: () => true,
    encryptString(text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', key, nonce)
      const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([VERSION, nonce, cipher.getAuthTag(), encrypted])
    },
    decryptString(data) {
      const start = VERSION.length + NONCE_BYTES
      if (!data.subarray(0, VERSION.length).equals(VERSION) || data.length < start + TAG_BYTES) {
        throw new Error('Error while decrypting the ciphertext provided to safeStorage.decryptString.')
      }
      const decipher = createDecipheriv('aes-256-gcm', key, data.subarray(VERSION.length, start))
      decipher.setAuthTag(data.subarray(start, start + TAG_BYTES))
      return Buffer.concat([decipher.update(data.subarray(start + TAG_BYTES)), decipher.final()]).toString('utf8')
    },
  }
}
