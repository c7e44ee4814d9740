/** The records that an agent session exchanges with the rest of the app. */

export const VENDOR_IDS = ['quorlix', 'claude', 'codex', 'opencode'] as const
export type VendorId = (typeof VENDOR_IDS)[number]

/** The vendors' names in the chat, notices and settings. Lists of vendors follow this order. */
export const VENDORS: Readonly<Record<VendorId, { label: string }>> = {
  quorlix: { label: 'Quorlix' },
  claude: { label: 'Claude' },
  codex: { label: 'Codex' },
  opencode: { label: 'OpenCode' },
}

export const isVendorId = (value: unknown): value is VendorId =>
  typeof value === 'string' && Object.hasOwn(VENDORS, value)

export interface TextContent {
  type: 'text'
  text: string
}
export interface ImageContent {
  type: 'image'
  /** Base64. */
  data: string
  mimeType: string
  /** The file that holds it, for an agent that reads it from there. */
  path?: string
}
export interface ResourceLink {
  type: 'resource_link'
  name: string
  uri: string
}
export type PromptBlock = TextContent | ImageContent | ResourceLink

export interface ToolCallContent {
  type: 'content'
  content: TextContent | ImageContent
}
export type ToolCallStatus = 'pending' | 'in_progress' | 'completed' | 'failed'

export interface ToolCallStart {
  sessionUpdate: 'tool_call'
  toolCallId: string
  title: string
  /** "read", "edit", "execute", "search", "fetch", "think", "other", or another value of an ACP agent. */
  kind: string
  status: ToolCallStatus
  rawInput: unknown
  locations: { path: string }[]
  name?: string
  content?: ToolCallContent[]
  rawOutput?: unknown
  /** For a call that a script of the agent makes: equal if its model has decided nothing between two of them. */
  scriptRun?: number
}
export interface ToolCallChange {
  sessionUpdate: 'tool_call_update'
  toolCallId: string
  status?: ToolCallStatus
  content?: ToolCallContent[]
  rawOutput?: unknown
  title?: string
  name?: string
  kind?: string
  rawInput?: unknown
  locations?: { path: string }[]
}
export interface PlanEntry {
  content: string
  status: 'pending' | 'in_progress' | 'completed'
  priority: string
}
export type SubagentStatus = 'running' | 'paused' | 'completed' | 'failed' | 'stopped'
export interface SubagentRecord {
  id: string
  name: string
  status: SubagentStatus
  model?: string
  detail?: string
  /** A finished subagent runs again. */
  restarted?: boolean
}

export type AgentUpdate =
  /** `startsMessage`: the agent's previous message has ended, complete or not, and this text begins the next one. */
  | { sessionUpdate: 'agent_message_chunk'; content: TextContent; messageId?: string; startsMessage?: true }
  /** The answer's end, which the agent writes again: the connection to its model broke. */
  | { sessionUpdate: 'agent_message_retract'; content: TextContent }
  /** Why the agent can't go on at the moment, as a sentence for the user; empty when it goes on. Over with its next output. */
  | { sessionUpdate: 'turn_delay'; text: string }
  | { sessionUpdate: 'agent_thought_chunk'; content: TextContent }
  | ToolCallStart
  | ToolCallChange
  | { sessionUpdate: 'plan'; entries: PlanEntry[] }
  | { sessionUpdate: 'plan_update'; entries?: PlanEntry[]; plan?: { entries: PlanEntry[] } }
  | { sessionUpdate: 'plan_removed' }
  | { sessionUpdate: 'subagent_activity'; subagent: SubagentRecord }
  | { sessionUpdate: 'agent_message_replace'; content: TextContent; original: string }
  | { sessionUpdate: 'config_option_update'; configOptions: ConfigOption[] }
  | { sessionUpdate: 'user_message_chunk'; content: TextContent }

/** One event of an agent session. ACP agents may send further kinds and fields; they are forwarded and ignored. */
export interface SessionUpdate {
  sessionId?: string | null
  update: AgentUpdate
}

export interface ConfigOption {
  id: string
  name: string
  description: string | null
  /** "model", "thought_level", "model_config", "mode" (never shown or applied), or an engine's own. */
  category?: string
  type: string
  currentValue: string | null
  options: { value: string; name: string; description: string | null }[]
}

export interface PermissionOption {
  optionId: string
  kind: 'allow_once' | 'allow_always' | 'reject_once' | 'reject_always'
  name: string
}
export interface PendingToolCall {
  toolCallId: string
  title: string
  kind: string
  status: 'pending'
  rawInput: unknown
  locations?: { path: string }[]
}
export interface PermissionRequest {
  sessionId: string | null
  toolCall: PendingToolCall
  options: PermissionOption[]
}

export interface AskQuestion {
  id: string
  header: string
  question: string
  /** What a permission is asked for, word by word. To skip such a question is to refuse. */
  command?: string
  options: { label: string; description: string }[]
  multiSelect: boolean
  allowOther: boolean
  secret: boolean
}
/** Stored inside transcripts unchanged: names and kinds are a file format. */
export type AskRequest =
  | {
      kind: 'question'
      questions: AskQuestion[]
      /** The agent doesn't wait for the answer. After its turn, the user can answer with a message. */
      agentGoesOn?: true
    }
  | { kind: 'plan'; plan?: string }
export type AskResponse =
  { answers: Record<string, string[]> } | { approved: true } | { approved: false; feedback: string }

export interface SteerResult {
  outcome: 'steered' | 'promptRequired' | 'startedNewTurn' | 'unsupported' | 'failed'
  reason?: string
  error?: string
}

export interface PromptResult {
  /** "end_turn", "cancelled", "max_tokens", "refusal", or another value of an ACP agent. */
  stopReason: string
}

/** An agent's capabilities, as the Agent Client Protocol names them. */
export interface AgentCapabilities {
  loadSession?: boolean
  promptCapabilities?: { image?: boolean; embeddedContext?: boolean; audio?: boolean }
  mcpCapabilities?: { http?: boolean; sse?: boolean }
}

/** The duration of a start or a prompt. Never holds text, ids or errors, so that it can be stored without review. */
export interface AgentMetricsRecord {
  stage: 'start' | 'prompt'
  vendor: string
  status: 'success' | 'error' | 'cancelled' | 'disposed'
  durationMs: number
  selectedModel: string | null
  attemptedModels: (string | null)[]
  fallbackCount: number
  firstResponseMs?: number | null
  firstToolMs?: number | null
  toolCount?: number
}

/** An MCP server for an agent: an address with headers, or a command. */
export type McpServerEntry =
  | { name: string; type: 'http' | 'sse'; url: string; headers: { name: string; value: string }[] }
  | { name: string; type?: 'stdio'; command: string; args: string[]; env: { name: string; value: string }[] }
