import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { readWhenFree, writeFileAtomically } from '../../base/atomic-file.js'
import { fileIdentity } from '../../base/change-file.js'
import { decode, encode, type SecretStorage } from '../../base/encrypted-record.js'
import type { OpencodeAccountsState } from '../../shared/accounts.js'
import { messageOf } from '../../shared/message-of.js'
import { cutText, fieldsOf, parseJson } from '../../shared/read-value.js'

/** All versions of OpenCode read their key from this variable. */
const ENV_KEY = 'OPENCODE_API_KEY'
const ACCOUNT_STATUSES = ['expired', 'auth', 'model'] as const
const UNREADABLE = 'OpenCode 설정 파일을 읽지 못했어요. 파일을 지우면 계정을 다시 등록할 수 있어요.'

export type AccountStatus = (typeof ACCOUNT_STATUSES)[number]

export interface OpencodeAccount {
  id: string
  label: string
  key: string
  /** The last login error seen with this key. */
  status?: AccountStatus
}
export interface OpencodeConfigRecord {
  accounts: OpencodeAccount[]
  activeId: string | null
  /** An executable that the user chose. */
  binPath: string | null
}

const isStatus = (value: unknown): value is AccountStatus => ACCOUNT_STATUSES.includes(value as AccountStatus)

function freeLabel(accounts: readonly OpencodeAccount[]): string {
  const taken = new Set(accounts.map(({ label }) => label))
  for (let number = 1; number <= 999; number++) if (!taken.has(`계정 ${number}`)) return `계정 ${number}`
  return `계정 ${randomUUID().slice(0, 4)}`
}

function normalizeAccount(raw: unknown, accounts: readonly OpencodeAccount[] = []): OpencodeAccount | null {
  const { id, label, key, status } = fieldsOf(raw)
  const cleanKey = cutText(key, 4_000)
  if (!cleanKey) return null
  return {
    id: cutText(id, 64) || randomUUID(),
    label: cutText(label, 60) || freeLabel(accounts),
    key: cleanKey,
    ...(isStatus(status) && { status }),
  }
}

/** Migrates a stored value of any version to the current format. */
function migrate(stored: unknown): OpencodeConfigRecord {
  const { accounts, activeId, binPath, goKey, zenKey } = fieldsOf(stored)
  // Early versions stored one key for each plan.
  const perPlan = [
    { id: 'legacy-go', label: 'OpenCode Go', key: goKey },
    { id: 'legacy-zen', label: 'OpenCode Zen', key: zenKey },
  ]
  const kept = (Array.isArray(accounts) ? accounts : perPlan)
    .map((account) => normalizeAccount(account))
    .filter((account) => account !== null)
  const active = kept.find(({ id }) => id === activeId) ?? kept[0]
  return { accounts: kept, activeId: active?.id ?? null, binPath: cutText(binPath, 200) || null }
}

/** Stores the OpenCode keys that the user has registered, and which of them is in use. */
export function makeOpencodeConfig(folder: string, storage?: SecretStorage | null) {
  const path = join(folder, 'opencode-config.bin')
  let record: OpencodeConfigRecord = migrate(null)
  /** The identity of the file that `record` was read from; undefined until then. */
  let known: string | null | undefined
  let unreadable = false
  let warned = false

  function get(): OpencodeConfigRecord {
    const identity = fileIdentity(path)
    // A second running instance of the app may have changed it.
    if (identity === known) return record
    const bytes = identity === null ? null : readBytes(path)
    const stored = bytes && decode(bytes, storage)
    unreadable = bytes !== null && stored === null
    record = migrate(stored)
    known = unreadable ? undefined : identity
    if (stored !== null && isPlain(bytes!)) encryptPlainFile()
    return record
  }

  function encryptPlainFile() {
    try {
      const bytes = encode(record, storage)
      if (bytes) write(bytes)
    } catch (error) {
      console.warn('[opencode] the key file could not be encrypted:', messageOf(error))
    }
  }

  function write(bytes: Uint8Array | string) {
    writeFileAtomically(path, bytes)
    known = fileIdentity(path)
  }

  function persist(next: OpencodeConfigRecord): OpencodeConfigRecord {
    if (unreadable) throw new Error(UNREADABLE)
    const { accounts, activeId, binPath } = next
    const stored = { accounts, activeId, binPath }
    const bytes = encode(stored, storage)
    if (bytes) write(bytes)
    else keepInMemory(stored)
    record = stored
    return get()
  }

  /** Keys that can't be encrypted stay in memory only. Removed keys are still deleted from an old unencrypted file. */
  function keepInMemory(next: OpencodeConfigRecord) {
    const onDisk = known ? migrate(decode(readWhenFree(path), storage)).accounts : []
    const left = onDisk.filter(({ key }) => next.accounts.some((account) => account.key === key))
    if (left.length < onDisk.length) write(JSON.stringify({ ...next, accounts: left }))
    if (next.accounts.length === 0 || warned) return
    warned = true
    console.warn('[opencode] secret storage is unavailable: keys are kept in memory only')
  }

  const update = (id: string, change: (account: OpencodeAccount) => OpencodeAccount) => {
    const current = get()
    const accounts = current.accounts.map((account) => (account.id === id ? change(account) : account))
    const changed = accounts.some((account, index) => account !== current.accounts[index])
    return changed ? persist({ ...current, accounts }) : current
  }
  const activeAccount = () => {
    const { accounts, activeId } = get()
    return accounts.find(({ id }) => id === activeId) ?? null
  }
  const activeKey = () => activeAccount()?.key ?? null

  return {
    /** Contains the keys: never send it to pages. */
    get,
    /** The state without keys, for pages. */
    state(): OpencodeAccountsState {
      const { accounts, activeId, binPath } = get()
      const error = unreadable ? UNREADABLE : undefined
      return { accounts: accounts.map(({ key: _, ...shown }) => shown), activeId, binPath, error }
    },
    activeAccount,
    /** Null: OpenCode uses its own login. */
    activeKey,
    env(): Record<string, string> {
      const key = activeKey()
      return key ? { [ENV_KEY]: key } : {}
    },
    markAccountStatus: (id: string, status: unknown) =>
      update(id, (account) => (isStatus(status) && account.status !== status ? { ...account, status } : account)),
    clearAccountStatus: (id: string) =>
      update(id, (account) => {
        const { status, ...rest } = account
        return status ? rest : account
      }),
    /** Null when there is no key to add. */
    addAccount({ label, key }: { label?: unknown; key?: unknown }): OpencodeConfigRecord | null {
      const current = get()
      const account = normalizeAccount({ label, key }, current.accounts)
      if (!account) return null
      return persist({ ...current, accounts: [...current.accounts, account], activeId: account.id })
    },
    removeAccount(id: string): OpencodeConfigRecord {
      const current = get()
      const accounts = current.accounts.filter((account) => account.id !== id)
      if (accounts.length === current.accounts.length) return current
      const activeId = current.activeId === id ? (accounts[0]?.id ?? null) : current.activeId
      return persist({ ...current, accounts, activeId })
    },
    activateAccount(id: string): OpencodeConfigRecord {
      const current = get()
      return current.accounts.some((account) => account.id === id) ? persist({ ...current, activeId: id }) : current
    },
    clearKeys: () => persist({ ...get(), accounts: [], activeId: null }),
  }
}

/** A file that can't be opened counts as a damaged one. */
function readBytes(path: string): Buffer {
  try {
    return readWhenFree(path)
  } catch (error) {
    console.warn('[opencode] the key file could not be opened:', messageOf(error))
    return Buffer.alloc(0)
  }
}

const isPlain = (bytes: Buffer) => parseJson(bytes.toString()) !== undefined
