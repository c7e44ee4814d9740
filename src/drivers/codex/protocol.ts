/**
 * The part of the Codex app server's protocol that the driver uses. Fields that the server may omit, or that older
 * versions lack, are optional.
 */

export const LONGEST_ID = 256
/** True for a usable id of a thread, a turn or a subagent. */
export const isId = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= LONGEST_ID

export interface CodexModelRecord {
  id: string
  displayName?: string
  description?: string
  isDefault?: boolean
  hidden?: boolean
  defaultReasoningEffort?: string
  supportedReasoningEfforts?: { reasoningEffort?: string }[]
  serviceTiers?: { id?: string }[]
  additionalSpeedTiers?: string[]
}
export interface ModelPage {
  data?: CodexModelRecord[]
  nextCursor?: string | null
}

export interface ThreadAnswer {
  thread: { id: string }
  model?: string | null
  reasoningEffort?: string | null
}
export interface AccountAnswer {
  account?: unknown
  requiresOpenaiAuth?: boolean
}
export interface ConfigAnswer {
  config?: { mcp_servers?: Record<string, { url?: unknown } | null> | null }
}
export interface ServerStatusAnswer {
  data?: { name?: string; authStatus?: string }[]
}

export interface TurnError {
  message?: unknown
  /** Why Codex tries again. */
  additionalDetails?: unknown
  /** A string, or a record with one as its key. */
  codexErrorInfo?: string | Record<string, { httpStatusCode?: number | null } | undefined> | null
}
export interface TurnRecord {
  id?: unknown
  status?: unknown
  error?: TurnError | null
}

export type InputItem = { type: 'text'; text: string; text_elements: [] } | { type: 'image'; url: string }

interface ItemBase {
  id: string
  /** "inProgress", "completed", "failed" or "declined". */
  status?: string
}
/** A block of an MCP server's result. */
export interface ResultBlock {
  type?: string
  text?: unknown
  data?: string
  mimeType?: string
}
export interface FileChange {
  path?: string
  diff?: string
  kind?: { move_path?: string | null }
}
export type ThreadItem = ItemBase &
  (
    | {
        type: 'mcpToolCall'
        server: string
        tool: string
        arguments?: unknown
        result?: { content?: ResultBlock[] } | null
        error?: { message?: string } | null
      }
    | {
        type: 'commandExecution'
        command?: string
        cwd?: string
        aggregatedOutput?: string | null
        exitCode?: number | null
        processId?: string | null
      }
    | { type: 'fileChange'; changes?: FileChange[] }
    | { type: 'webSearch'; query?: string; results?: unknown[] | null }
    | { type: 'imageView'; path?: string }
    | { type: 'imageGeneration'; savedPath?: string | null }
    | { type: 'agentMessage'; text?: string; questions?: LaterQuestion[] | null }
    | SubagentItem
  )
export type SubagentItem =
  | {
      type: 'subAgentActivity'
      kind?: unknown
      agentThreadId?: unknown
      agentPath?: unknown
      model?: unknown
    }
  | {
      type: 'collabAgentToolCall'
      id?: unknown
      tool?: unknown
      model?: unknown
      receiverThreadIds?: unknown
      agentsStates?: unknown
    }

/** The fields of all notifications that are read. */
export interface NotificationFields {
  threadId?: unknown
  turnId?: unknown
  itemId?: string
  delta?: string
  item?: ThreadItem
  startedAtMs?: number
  completedAtMs?: number
  plan?: { step?: string; status?: string }[]
  turn?: TurnRecord
  error?: TurnError
  willRetry?: boolean
  name?: string
  success?: unknown
}

export interface Question {
  id?: string
  header?: string
  question?: string
  isOther?: boolean
  isSecret?: boolean
  options?: { label?: string; description?: string }[] | null
}
/** The model doesn't wait for the answer, which is sent as a message. */
export interface LaterQuestion {
  title?: string
  options?: string[] | null
}

/** The fields of all requests that the server sends to us. */
export interface RequestFields {
  threadId?: unknown
  turnId?: unknown
  itemId?: string
  command?: string | string[] | null
  cwd?: string | null
  reason?: string | null
  permissions?: object
  mode?: string
  questions?: Question[]
}
