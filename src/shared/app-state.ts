import type { AccountsState, ClaudeAccount, PendingAccountChange } from './accounts.js'
import type { ConfigOption, VendorId } from './sessions.js'
import type { ProjectView } from './tasks.js'
import type { ThemeState } from './theme.js'

export type AgentStatus =
  | 'idle'
  | 'starting'
  | 'ready'
  | 'refreshing'
  | 'failed'
  | 'not_installed'
  | 'closed'
  | 'login_required'
  | 'consent_required'

/** No session could be started, or the last one lost its login. */
export const UNUSABLE_STATUSES: readonly AgentStatus[] = ['failed', 'not_installed', 'login_required']
/** The task list shows these as an error. */
export const FAILED_STATUSES: readonly AgentStatus[] = [...UNUSABLE_STATUSES, 'closed', 'consent_required']

export interface UpdateStatus {
  available?: boolean
  phase?: 'available' | 'downloading' | 'ready' | 'confirming' | 'installing'
  percent?: number
  version?: string
  error?: string
  notes?: string
  store?: boolean
  /** The Store's newest version, once a check has succeeded. */
  latest?: string
}

/** One setting that a vendor's sessions offer, with its current value. */
export interface SessionOption {
  id: string
  name: string
  category: string | null
  current: string | null
  options: ConfigOption['options']
}

/** The connection to the shop's tools. */
export interface WrenfieldState {
  status: 'checking' | 'connected' | 'disconnected' | 'error'
  source: TokenSource | null
  toolCount: number | null
  error: string | null
  /** The user has disconnected the tools. Otherwise they connect with the next login. */
  isOff?: boolean
}
export type TokenSource = 'config' | 'web' | 'oauth'

/** The snapshot from which a task's pages are drawn. */
export interface AppState extends AccountsState {
  appVersion: string
  platform: string
  arch: string
  theme: ThemeState
  autoReview: boolean
  conversationId: string
  /** Whose agent works in the conversation; null before anybody has signed in, and after a sign-out. */
  memberId: string | null
  vendor: VendorId
  vendorLabel: string
  /** With which new tasks start. */
  defaultVendor: VendorId
  wrenfieldUrl: string
  agent: { status: AgentStatus; mcpConnected: boolean; error: string | null; account?: ClaudeAccount }
  turn: { running: boolean; unseen: boolean }
  update: UpdateStatus | null
  onboardingCompleted: boolean
  project: {
    current: ProjectView | null
    list: ProjectView[]
    isolated: boolean
    worktreePath: string | null
    worktreeError: string | null
  }
  models: Partial<Record<VendorId, { current: string | null; options: ConfigOption['options'] }>>
  sessionOptions: Partial<Record<VendorId, SessionOption[]>>
  wrenfield: WrenfieldState
  accountChangePending: PendingAccountChange | null
  quorlix: { supported: boolean; consented: boolean; requestConsent?: boolean }
  computerUse: { supported: boolean; enabled: boolean }
}
