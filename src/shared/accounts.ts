import type { VendorId } from './sessions.js'

/** Accounts and keys as pages see them. No record here ever holds a key. */

/** The vendors with accounts of their own. */
export type AccountVendor = Exclude<VendorId, 'quorlix'>
export const ACCOUNT_VENDORS: readonly AccountVendor[] = ['claude', 'codex', 'opencode']

/** One limit of an account, as its vendor reported it. */
export interface UsageWindow {
  limitId: string
  limitName: string | null
  durationMinutes: number | null
  /** 0 to 100. */
  usedPercent: number
  /** Seconds since the epoch. */
  resetsAt: number | null
}
export interface UsageRecord {
  status: 'ok' | 'unavailable' | 'login-required' | 'unsupported' | 'loading'
  /** Empty unless the status is "ok". */
  windows: UsageWindow[]
  /** Milliseconds since the epoch. */
  checkedAt: number
}
/** By vendor and account id; Claude has the single account "default". */
export type AccountUsage = Record<AccountVendor, Record<string, UsageRecord>>

export interface AccountEntry {
  id: string
  label: string
}

export interface AgentAccountList {
  accounts: AccountEntry[]
  activeId: string | null
  unsupported?: true
  error?: string
}
export type AgentAccountsState = Record<'codex' | 'claude', AgentAccountList>

export interface OpencodeAccountsState {
  accounts: (AccountEntry & { status?: 'expired' | 'auth' | 'model' })[]
  activeId: string | null
  binPath: string | null
  /** The reason why the key file couldn't be read. */
  error?: string
}
export interface OpencodeState extends OpencodeAccountsState {
  plan: 'go' | 'zen'
  planSource: 'env' | 'account' | 'login'
}

export interface OpenRouterAccountsState {
  accounts: (AccountEntry & { maskedKey: string })[]
  activeId: string | null
  error?: string
  verified: string[]
  defaultModel: string
}
export interface OpenRouterModel {
  id: string
  tools: boolean
  pricing: unknown
  context: number | null
}

export interface ClaudeApiKeyState {
  hasKey: boolean
  enabled: boolean
  error: string | null
}
export interface ClaudeAccount {
  email?: string
  organization?: string
  subscriptionType?: string
  apiProvider?: string
  apiKeySource?: string
}

/** The part of a task's state that is the same in all tasks. */
export interface AccountsState {
  agentAccounts: AgentAccountsState
  opencode: OpencodeState
  openrouter: OpenRouterAccountsState
  claudeApiKey: ClaudeApiKeyState
  accountUsage: AccountUsage
}

/** An account change that waits for the running turn to end. */
export interface PendingAccountChange {
  vendor: AccountVendor
  activeId?: string | null
  selectedId?: string
}
