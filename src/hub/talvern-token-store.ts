import { chmodSync, existsSync, mkdirSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { readWhenFree, writeFileAtomically } from '../base/atomic-file.js'
import { decode, encode, type SecretStorage } from '../base/encrypted-record.js'
import { messageOf } from '../shared/message-of.js'
import { fieldsOf, isRecord } from '../shared/read-value.js'

/** The member who is logged in to the hub; stored as the hub sent it. */
export interface TalvernMember {
  id?: string | number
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

function loginOf(value: unknown): TalvernLogin | null {
  const { token, member = null } = fieldsOf(value)
  return typeof token === 'string' ? { token, member: member as TalvernMember | null } : null
}

/**
 * Stores one member's login to the hub, in a file that holds those of all members. Without encryption nothing reaches
 * the disk.
 */
export function createTokenStore(
  file: string,
  secretStorage: SecretStorage | null,
  memberId: string,
): TalvernTokenStore {
  const storage = secretStorage?.isEncryptionAvailable() ? secretStorage : null
  let inMemory: TalvernLogin | null = null
  let warned = false

  /** Earlier versions stored a single login. Without a name it belongs to the member who asks first. */
  function readAll(): Record<string, unknown> {
    if (!storage || !existsSync(file)) return {}
    const stored = fieldsOf(decode(readWhenFree(file), storage))
    if (isRecord(stored.members)) return stored.members
    const old = loginOf(stored)
    const logins = old ? { [String(old.member?.id ?? memberId)]: old } : {}
    if (old) save(logins)
    return logins
  }

  function save(logins: Record<string, unknown>) {
    const data = encode({ members: logins }, storage)
    if (!data) return false
    const folder = dirname(file)
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    try {
      chmodSync(folder, 0o700)
    } catch {
      // Some file systems support no modes.
    }
    writeFileAtomically(file, data)
    return true
  }

  /** An unreadable file holds nothing that could be kept. */
  function readOthers(): Record<string, unknown> {
    try {
      const { [memberId]: _, ...others } = readAll()
      return others
    } catch {
      return {}
    }
  }

  return {
    read() {
      if (!storage) return inMemory
      try {
        return loginOf(readAll()[memberId])
      } catch (error) {
        console.warn('[talvern] 저장한 로그인을 읽지 못했어요:', messageOf(error))
        return null
      }
    },

    write({ token, member = null }) {
      const login = { token, member }
      if (save({ ...readOthers(), [memberId]: login })) return
      inMemory = login
      if (!warned) console.warn('[talvern] 안전한 저장소를 쓸 수 없어 토큰을 디스크에 저장하지 않아요(메모리만)')
      warned = true
    },

    clear() {
      inMemory = null
      const others = readOthers()
      if (Object.keys(others).length === 0 || !save(others)) rmSync(file, { force: true })
    },
  }
}
