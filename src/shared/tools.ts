/** Marks the calls of a reviewer, which reads what the agent has done. */
export const REVIEWER_HEADER = 'x-wrenfield-reviewer'

export interface Caller {
  signal?: AbortSignal
  /** A reviewer, and not the conversation's agent. */
  isReviewer?: boolean
}

/** A tool that the app itself offers to agents over a local MCP server. */
export interface ToolDefinition {
  name: string
  description: string
  /** A JSON Schema. Agents get what `listedSchema` leaves of it. */
  inputSchema: object
  annotations?: { readOnlyHint?: boolean; destructiveHint?: boolean }
  handler(values: Record<string, unknown>, context: Caller & { signal: AbortSignal }): Promise<ToolResult>
}

export interface ToolResult {
  content: ({ type: 'text'; text: string } | { type: 'image'; data: string; mimeType: 'image/png' })[]
  isError?: boolean
  /** The call was refused or failed. Only the call log reads it; it is never sent. */
  failed?: true
}
