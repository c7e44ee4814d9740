import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonFile } from '../base/atomic-file.js'
import { changeFile } from '../base/change-file.js'
import type { AccountEntry } from '../shared/accounts.js'
import { fieldsOf, textOr } from '../shared/read-value.js'

export const NO_SUCH_ACCOUNT = '계정을 찾지 못했어요.'
/** Ids are used as folder names, so no other characters are accepted. */
export const ACCOUNT_ID = /^[0-9a-f-]{36}$/
const LONGEST_LABEL = 60

export interface AccountList {
  accounts: AccountEntry[]
  activeId: string | null
}

interface ListRules {
  /** The list before the first change. */
  initial: AccountList
  /** The store's further check of a well-formed list. */
  accepts(list: AccountList): boolean
  damagedMessage: string
}

/** Validates a label that the user typed, and creates an entry with a new id. */
export function newAccountEntry(label: unknown): AccountEntry {
  const trimmed = textOr(label, '').trim()
  if (!trimmed || trimmed.length > LONGEST_LABEL) throw new Error('계정 이름을 1~60자로 입력해 주세요.')
  return { id: randomUUID(), label: trimmed }
}

function parseList(stored: unknown): AccountList | null {
  const { accounts: entries, activeId } = fieldsOf(stored)
  if (!Array.isArray(entries)) return null
  const accounts: AccountEntry[] = []
  for (const { id, label } of entries.map(fieldsOf)) {
    if (typeof id !== 'string' || !id || accounts.some((known) => known.id === id)) return null
    if (typeof label !== 'string' || !label.trim() || label.length > LONGEST_LABEL) return null
    accounts.push({ id, label })
  }
  const active = accounts.find(({ id }) => id === activeId)
  return active || activeId === null ? { accounts, activeId: active?.id ?? null } : null
}

/**
 * The accounts.json of a folder. A file that can't be read is left as it is, and nothing changes for the rest of the
 * run.
 */
export function openAccountList(folder: string, { initial, accepts, damagedMessage }: ListRules) {
  const path = join(folder, 'accounts.json')

  function load(): AccountList | null {
    const file = readJsonFile(path)
    if (file.state === 'missing') return initial
    const list = file.state === 'read' ? parseList(file.value) : null
    return list && accepts(list) ? list : null
  }
  let current = load()

  function get(): AccountList {
    if (!current) throw new Error(damagedMessage)
    return current
  }

  /** `next` returns null to leave the file alone. */
  function change(next: (list: AccountList) => AccountList | null) {
    get()
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const written = changeFile(path, () => {
      // A second running copy of the app may have changed it.
      current = load()
      const value = next(get())
      return value && { data: JSON.stringify(value), value }
    })
    current = written ?? current
  }

  function assertListed(id: unknown, { accounts } = get()): asserts id is string {
    if (!accounts.some((account) => account.id === id)) throw new Error(NO_SUCH_ACCOUNT)
  }

  return {
    /** Throws while the file is damaged. */
    get,
    error: () => (current ? null : damagedMessage),
    /** Returns the id, and throws when it isn't listed. */
    listedId(id: unknown): string {
      assertListed(id)
      return id
    },
    add(entry: AccountEntry) {
      change(({ accounts }) => ({ accounts: [...accounts, entry], activeId: entry.id }))
    },
    activate(id: unknown) {
      change((list) => {
        assertListed(id, list)
        return id === list.activeId ? null : { ...list, activeId: id }
      })
    },
    /** When the account was active, `successor` becomes active, or else the first remaining one. */
    remove(id: unknown, successor?: string) {
      change((list) => {
        assertListed(id, list)
        const accounts = list.accounts.filter((account) => account.id !== id)
        return { accounts, activeId: list.activeId === id ? (successor ?? accounts[0]?.id ?? null) : list.activeId }
      })
    },
  }
}
