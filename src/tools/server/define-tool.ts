/*
 * Builds a full tool definition from a short one. The handler wraps a plain string from `run` as a
 * text result and passes a ready result through, so a tool may return either.
 */
import { messageOf } from '../../shared/message-of.js'
import type { ToolDefinition, ToolResult } from '../../shared/tools.js'
import { failResult, McpInputError, textResult } from './tool-results.js'

export interface ToolOptions extends Pick<ToolDefinition, 'name' | 'description'> {
  /**
   * Left out, it gives a `readOnlyHint` of false, and `createScreenTools` wraps such a tool,
   * unless it is a moving one, to refuse while another shop is open.
   */
  readOnly?: boolean
  properties?: Record<string, object>
  required?: string[]
  run(values: Record<string, unknown>, signal: AbortSignal, isReviewer?: boolean): Promise<string | ToolResult>
}

export const objectSchema = (properties: object, required?: string[]) => ({
  type: 'object',
  properties,
  ...(required && { required }),
  additionalProperties: false,
})

/** Invalid arguments stay protocol errors; any other error of `run` becomes a refusal that the agent can read. */
export const defineTool = ({
  readOnly = false,
  properties = {},
  required,
  run,
  ...tool
}: ToolOptions): ToolDefinition => ({
  ...tool,
  inputSchema: objectSchema(properties, required),
  annotations: { readOnlyHint: readOnly },
  async handler(values, { signal, isReviewer }) {
    try {
      const result = await run(values, signal, isReviewer)
      return typeof result === 'string' ? textResult(result) : result
    } catch (error) {
      // The server's dispatcher recognises this class and answers with code -32602.
      if (error instanceof McpInputError) throw error
      return failResult(messageOf(error))
    }
  },
})
