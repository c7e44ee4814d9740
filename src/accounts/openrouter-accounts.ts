import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeFileAtomically } from '../base/atomic-file.js'
import { decode, encode, type SecretStorage } from '../base/encrypted-record.js'
import type { OpenRouterAccountsState } from '../shared/accounts.js'
import { fieldsOf } from '../shared/read-value.js'
import { ACCOUNT_ID, newAccountEntry, openAccountList } from './account-list.js'

const SHOWN_CHARACTERS = 7

export const openRouterProfileDir = (base: string) => join(base, 'agent-accounts', 'openrouter')

/** Returns the only form of a key that leaves the main process. */
export const maskKey = (key: string | null | undefined): string =>
  key ? `${key.slice(0, SHOWN_CHARACTERS)}... 길이 ${key.length}` : '미등록'

/** Stores the user's OpenRouter keys, each encrypted in a folder of its own, and which of them is active. */
export function makeOpenRouterAccounts(userDataDir: string, storage?: SecretStorage | null) {
  const folder = openRouterProfileDir(userDataDir)
  const list = openAccountList(folder, {
    initial: { accounts: [], activeId: null },
    accepts: () => true,
    damagedMessage: 'OpenRouter 계정 목록을 읽지 못했어요. 기존 파일을 보존하고 설정 변경을 중지했어요.',
  })
  /** Keys that couldn't be encrypted, by account id. */
  const inMemory = new Map<string, string>()
  const keyFile = (id: string) => join(folder, id, 'auth.json')

  function readKey(id: string): string | null {
    if (!ACCOUNT_ID.test(id)) return null
    try {
      const key = inMemory.get(id) ?? fieldsOf(fieldsOf(decode(readFileSync(keyFile(id)), storage)).openrouter).key
      return typeof key === 'string' && key ? key : null
    } catch {
      // Pages show such an account as one without a key.
      return null
    }
  }

  const listOpenRouterAccounts = () =>
    list.get().accounts.map((entry) => ({ ...entry, maskedKey: maskKey(readKey(entry.id)) }))

  return {
    state(): { openrouter: Pick<OpenRouterAccountsState, 'accounts' | 'activeId' | 'error'> } {
      const error = list.error()
      if (error) return { openrouter: { accounts: [], activeId: null, error } }
      return { openrouter: { accounts: listOpenRouterAccounts(), activeId: list.get().activeId } }
    },
    listOpenRouterAccounts,
    saveOpenRouterAccount(label: unknown, value: unknown): string {
      list.get()
      const entry = newAccountEntry(label)
      const key = typeof value === 'string' ? value.trim() : ''
      if (!key) throw new Error('OpenRouter 키를 입력해 주세요.')
      mkdirSync(join(folder, entry.id), { recursive: true, mode: 0o700 })
      const bytes = encode({ openrouter: { type: 'api', key } }, storage)
      if (bytes) writeFileAtomically(keyFile(entry.id), bytes)
      else {
        if (!inMemory.size) console.warn('[openrouter] secret storage is unavailable: keys are kept in memory only')
        inMemory.set(entry.id, key)
      }
      list.add(entry)
      return entry.id
    },
    /** Returns the key of the active account, or of the given one. Throws while the list is damaged. */
    activeKey(id = list.get().activeId): string | null {
      const account = list.get().accounts.find((entry) => entry.id === id)
      return account ? readKey(account.id) : null
    },
    error: list.error,
    activate: list.activate,
    remove: (id: unknown) => list.remove(id),
  }
}
