import type {
  AgentCapabilities,
  AgentMetricsRecord,
  AskRequest,
  AskResponse,
  ConfigOption,
  McpServerEntry,
  PendingToolCall,
  PermissionRequest,
  SessionUpdate,
} from '../shared/sessions.js'
import type { SdkServer } from './session-servers.js'

/** The options of a session. */
export interface AgentSessionOptions {
  /** A key of `VENDORS`; "claude" when empty. */
  vendor?: string
  /** The agent's working folder. */
  cwd: string
  mcpServers: McpServerEntry[]
  /** Claude only: servers that are already in the SDK's own form. */
  sessionMeta?: { claudeCode: { options: { mcpServers: Record<string, SdkServer> } } }
  /** Merged into the agent's environment: account keys and the app's own profile. */
  env?: Record<string, string>
  /** Stored preferences by config id, applied at the end of the start. */
  options?: OptionPreferences
  /** The agent's saved session to resume. */
  resume?: { sessionId: string | null } | null
  /** Repeats a turn once when it ended without an answer and without a tool call. */
  emptyTurnRetry?: boolean
  /** OpenCode: an executable that the user chose. */
  binPath?: string | null
  /** The account whose key the session uses. Set and read by its owner. */
  opencodeAccountId?: string | null
  /** Codex: the account whose profile the session uses. Set and read by its owner. */
  accountProfileId?: string | null
  /** Keeps the child's error output and raw error texts out of the log. */
  privateDiagnostics?: boolean
  /** OpenCode reviews: nothing that writes or reaches outside. */
  reviewReadOnly?: boolean
  /** OpenCode and the free engine: commands and edits, which they would run unasked, go to `decidePermission`. */
  askBeforeChanges?: boolean
  /** Claude: only the given servers. */
  strictMcp?: boolean
  /** Claude: where it keeps its memory; null: it has none. Otherwise it chooses a place for each working folder. */
  memoryFolder?: string | null
  /** Claude and Codex: without skills of the program's own that a shop doesn't need. */
  isForShop?: boolean
  /** Codex thread policy. */
  sandbox?: string
  approvalPolicy?: string

  onUpdate(update: SessionUpdate): void
  decidePermission(request: PermissionRequest): Promise<string | null | undefined> | string | null | undefined
  /**
   * Called before tool calls, also those that the agent's or the user's own settings allow. True: the agent has to ask
   * `decidePermission`.
   */
  mustAsk?(toolCall: PendingToolCall): boolean
  /** OpenCode and the free engine: whether a tool call may do what must not be done twice. */
  mayChange?(toolCall: PendingToolCall): boolean
  onMetrics?(record: AgentMetricsRecord): unknown
  onConfigOptions?(options: ConfigOption[]): void
  onExit?(exit: SessionExit): void
  askUser?(
    request: AskRequest,
    values: { signal: AbortSignal },
  ): Promise<AskResponse | null | undefined> | AskResponse | null | undefined
  /** Codex: an MCP server requests a confirmation. */
  requestElicitation?(request: unknown, values: { signal: AbortSignal }): Promise<ElicitationAnswer> | ElicitationAnswer
  /** The free engine has changed to another model, given by its display name. */
  onFallback?(model: string): void
  onDiagnostic?(record: { type: string; data: unknown }): void
  /** One Korean sentence for the chat's notice line. */
  onNotice?(text: string): void
}

export interface ElicitationAnswer {
  action: 'accept' | 'decline' | 'cancel'
  content: unknown
}

/** Config id to the preferred value. An empty one means no preference. */
export type OptionPreferences = Record<string, string | null | undefined>

export interface SessionExit {
  code: number | null
  signal: string | null
  /** False if the agent exited before the session was disposed. */
  expected: boolean
}

/** The result of a start. ACP agents add fields of their own. */
export interface SessionInit {
  protocolVersion: string | number
  agentCapabilities: AgentCapabilities
  account?: unknown
  [field: string]: unknown
}

export type FigmaStatus = 'connected' | 'pending' | 'needs-auth' | 'unsupported'

export interface FigmaLogin {
  /** The address where the user signs in; null when already connected. */
  authUrl: string | null
  /** The agent's tool has opened the browser itself. */
  browserOpened?: true
  done: Promise<boolean>
}
