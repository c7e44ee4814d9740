import { DATA_MARKER } from '../../shared/transcript/result-facts.js'

/** Separates the message and the data in the text of a tool result. */
export const TEXT_MARKER = `\n\n${DATA_MARKER}`

export interface ContentBlock {
  type: string
  text?: string
}

/** A tool result as MCP sends it; members that aren't named here pass unchanged. */
export interface ToolResult {
  content?: ContentBlock[]
  structuredContent?: Record<string, unknown>
  isError?: boolean
}

/** Size of a value as compact JSON, in bytes. */
export const byteSize = (value: unknown) => (value === undefined ? 0 : Buffer.byteLength(JSON.stringify(value)))

/** Creates a result of the proxy itself. */
export const localToolResult = (payload: object, message: string): ToolResult => ({
  content: [{ type: 'text', text: `${message}${TEXT_MARKER}${JSON.stringify(payload)}` }],
  structuredContent: payload as Record<string, unknown>,
})

/** Creates a refusal of the proxy. The agent gets a failed tool call and can try another way. */
export const localToolError = (message: string): ToolResult => ({
  content: [{ type: 'text', text: message }],
  isError: true,
})
