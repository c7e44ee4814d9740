import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { writeFileAtomically } from '../base/atomic-file.js'
import { decode, encode, type SecretStorage } from '../base/encrypted-record.js'
import { messageOf } from '../shared/message-of.js'

/** The member who is logged in to the hub; stored as the hub sent it. */
export interface TalvernMember {
  role?: string | null
  shops?: { tenantId: string; name?: string }[]
}

export interface TalvernLogin {
  token: string
  member: TalvernMember | null
}

export interface TalvernTokenStore {
  read(): TalvernLogin | null
  write(login: { token: string; member?: TalvernMember | null }): void
  clear(): void
}

/**
 * Stores this computer's login to the hub. All tasks read the same file each time, so that they see each other's new
 * logins. Without encryption nothing reaches the disk.
 */
export function createTokenStore(file: string, secretStorage: SecretStorage | null): TalvernTokenStore {
  const storage = secretStorage?.isEncryptionAvailable() ? secretStorage : null
  let inMemory: TalvernLogin | null = null
  let warned = false

  return {
    read() {
      if (!storage) return inMemory
      if (!existsSync(file)) return null
      try {
        const login = decode(readFileSync(file), storage) as TalvernLogin | null
        return typeof login?.token === 'string' ? { token: login.token, member: login.member ?? null } : null
      } catch (error) {
        console.warn('[talvern] 저장한 로그인을 읽지 못했어요:', messageOf(error))
        return null
      }
    },

    write({ token, member = null }) {
      const login = { token, member }
      const data = encode(login, storage)
      if (!data) {
        inMemory = login
        if (!warned) console.warn('[talvern] 안전한 저장소를 쓸 수 없어 토큰을 디스크에 저장하지 않아요(메모리만)')
        warned = true
        return
      }
      const folder = dirname(file)
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      try {
        chmodSync(folder, 0o700)
      } catch {
        // Some file systems support no modes.
      }
      writeFileAtomically(file, data)
    },

    clear() {
      inMemory = null
      rmSync(file, { force: true })
    },
  }
}
