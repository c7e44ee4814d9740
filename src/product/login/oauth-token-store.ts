import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { readWhenFree, writeFileAtomically } from '../../base/atomic-file.js'
import { fileIdentity } from '../../base/change-file.js'
import { decode, encode, type SecretStorage } from '../../base/encrypted-record.js'
import type { OAuthBundle } from './oauth.js'

export interface TokenStore {
  load(): OAuthBundle | null
  save(bundle: OAuthBundle): void
  clear(): void
}

/**
 * Stores the app's one login at the shop's server. Decrypting may make the system ask the user, so the file is read
 * once, and again only when another running copy of the app has changed it. Without encryption nothing reaches the
 * disk.
 */
export function makeTokenStore(dir: string, secretStorage: SecretStorage | null): TokenStore {
  const path = join(dir, 'mcp-token.bin')
  const storage = secretStorage?.isEncryptionAvailable() ? secretStorage : null
  let known: { bundle: OAuthBundle | null; file: string | null } | null = null
  const remember = (bundle: OAuthBundle | null) => {
    known = { bundle, file: fileIdentity(path) }
  }

  return {
    load() {
      const file = fileIdentity(path)
      if (known?.file === file) return known.bundle
      const bundle = file === null ? null : (decode(readWhenFree(path), storage) as OAuthBundle | null)
      if (bundle || file === null) remember(bundle)
      return bundle
    },

    save(bundle) {
      const data = encode(bundle, storage)
      if (data) writeFileAtomically(path, data)
      else
        console.warn(
          '[oauth] 안전한 저장소를 쓸 수 없어 토큰을 디스크에 저장하지 않아요. 앱을 끄면 다시 연결해야 해요.',
        )
      remember(bundle)
    },

    clear() {
      rmSync(path, { force: true })
      remember(null)
    },
  }
}
