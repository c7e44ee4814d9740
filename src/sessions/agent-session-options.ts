import type {
  AgentCapabilities,
  AgentMetricsRecord,
  AskRequest,
  AskResponse,
  ConfigOption,
  McpServerEntry,
  PermissionRequest,
  SessionUpdate,
} from '../shared/sessions.js'
import type { SdkServer } from './session-servers.js'

/** The record a session is built from. */
export interface AgentSessionOptions {
  /** A key of `VENDORS`; "claude" when empty. */
  vendor?: string
  /** The agent's working folder. */
  cwd: string
  mcpServers: McpServerEntry[]
  /** Claude only: servers already in the SDK's own shape. */
  sessionMeta?: { claudeCode: { options: { mcpServers: Record<string, SdkServer> } } }
  /** Laid over the agent's environment: account keys and the app's own profile. */
  env?: Record<string, string>
  /** Stored preferences by config id, applied at the end of the start. */
  options?: OptionPreferences
  /** The agent's saved session to take over. */
  resume?: { sessionId: string | null } | null
  /** Runs a turn once more when it ended without an answer and without a tool. */
  emptyTurnRetry?: boolean
  /** OpenCode: an executable that the user chose. */
  binPath?: string | null
  /** Whose key the session carries; read back by its owner. */
  opencodeAccountId?: string | null
  /** Codex: whose profile the session runs in; read back by its owner. */
  accountProfileId?: string | null
  /** Keeps the child's error output and raw error texts out of the log. */
  privateDiagnostics?: boolean
  /** OpenCode reviews: nothing that writes or reaches outside. */
  reviewReadOnly?: boolean
  /** OpenCode and the free engine: commands and edits, which they would run unasked, go to `decidePermission`. */
  askBeforeChanges?: boolean
  /** Claude: only the given servers. */
  strictMcp?: boolean
  /** Codex thread policy. */
  sandbox?: string
  approvalPolicy?: string

  onUpdate(update: SessionUpdate): void
  decidePermission(request: PermissionRequest): Promise<string | null | undefined> | string | null | undefined
  onMetrics?(record: AgentMetricsRecord): unknown
  onConfigOptions?(options: ConfigOption[]): void
  onExit?(exit: SessionExit): void
  askUser?(
    request: AskRequest,
    values: { signal: AbortSignal },
  ): Promise<AskResponse | null | undefined> | AskResponse | null | undefined
  /** Codex: an MCP server asks for a confirmation. */
  requestElicitation?(request: unknown, values: { signal: AbortSignal }): Promise<ElicitationAnswer> | ElicitationAnswer
  /** The free engine answers with another model, given by its display name. */
  onFallback?(model: string): void
  onDiagnostic?(record: { type: string; data: unknown }): void
  /** One Korean sentence for the chat's notice line. */
  onNotice?(text: string): void
}

export interface ElicitationAnswer {
  action: 'accept' | 'decline' | 'cancel'
  content: unknown
}

/** Config id to the value the user prefers; nothing or an empty text means no preference. */
export type OptionPreferences = Record<string, string | null | undefined>

export interface SessionExit {
  code: number | null
  signal: string | null
  /** The session had been disposed before; otherwise the agent ended by itself. */
  expected: boolean
}

/** What a start resolves. ACP agents add fields of their own. */
export interface SessionInit {
  protocolVersion: string | number
  agentCapabilities: AgentCapabilities
  account?: unknown
  [field: string]: unknown
}

export type FigmaStatus = 'connected' | 'pending' | 'needs-auth' | 'unsupported'

export interface FigmaLogin {
  /** Where the user signs in; null when nothing is left to do. */
  authUrl: string | null
  /** The agent's tool has opened the browser itself. */
  browserOpened?: true
  done: Promise<boolean>
}
