import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { AgentAccountList, AgentAccountsState } from '../shared/accounts.js'
import { ACCOUNT_ID, newAccountEntry, openAccountList } from './account-list.js'

export const DEFAULT_ACCOUNT = 'default'
/** Stores a profile's login in a file: in the keychain all profiles would share one item. */
const PROFILE_SETTINGS = 'cli_auth_credentials_store = "file"\n'

const unsupported = (error: string): AgentAccountList => ({ accounts: [], activeId: null, unsupported: true, error })

/** Manages the list of Codex accounts. Each is a home folder with Codex's own login; no folder is ever deleted. */
export function makeAgentAccounts(userDataDir: string) {
  const folder = resolve(userDataDir, 'agent-accounts')
  const list = openAccountList(folder, {
    initial: { accounts: [{ id: DEFAULT_ACCOUNT, label: '기본 계정' }], activeId: DEFAULT_ACCOUNT },
    accepts: ({ accounts, activeId }) =>
      activeId !== null &&
      accounts.some(({ id }) => id === DEFAULT_ACCOUNT) &&
      accounts.every(({ id }) => id === DEFAULT_ACCOUNT || ACCOUNT_ID.test(id)),
    damagedMessage: '계정 목록을 읽지 못했어요. 기존 파일을 보존하고 설정 변경을 중지했어요.',
  })

  const homeOf = (id: string) => (id === DEFAULT_ACCOUNT ? resolve(userDataDir, 'codex') : join(folder, 'codex', id))

  function accountsOf(vendor: unknown) {
    if (vendor !== 'codex') throw new Error('이 계정 전환은 아직 지원하지 않아요.')
    return list.get()
  }

  return {
    state(): AgentAccountsState {
      const error = list.error()
      return {
        codex: error ? unsupported(error) : structuredClone(list.get()),
        claude: unsupported('Claude 계정 분리는 아직 지원하지 않아요.'),
      }
    },
    /** Returns the home of the active account, or of the given one. */
    home(vendor: unknown, id?: string): string {
      const { activeId } = accountsOf(vendor)
      return homeOf(list.listedId(id ?? activeId))
    },
    add(vendor: unknown, label: unknown): string {
      accountsOf(vendor)
      const entry = newAccountEntry(label)
      const home = homeOf(entry.id)
      mkdirSync(home, { recursive: true, mode: 0o700 })
      writeFileSync(join(home, 'config.toml'), PROFILE_SETTINGS, { mode: 0o600, flag: 'wx' })
      list.add(entry)
      return entry.id
    },
    activate(vendor: unknown, id: unknown) {
      accountsOf(vendor)
      list.activate(id)
    },
    remove(vendor: unknown, id: unknown) {
      accountsOf(vendor)
      if (id === DEFAULT_ACCOUNT) throw new Error('기본 계정은 지울 수 없어요.')
      list.remove(id, DEFAULT_ACCOUNT)
    },
  }
}

export type AgentAccounts = ReturnType<typeof makeAgentAccounts>
