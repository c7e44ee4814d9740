/*
 * Reads from an agent's tool update which MCP tool was called, with what input and how large the
 * result was. Raw readers take the update as it stands, and the exported functions then look
 * through the execute wrapper to the tool inside. Name and input both test the raw identity for
 * the wrapper, so they refer to the same tool.
 */
import { EXECUTE_TOOL } from '../shared/executed-tool.js'
import { fieldsOf, isRecord, listOf } from '../shared/read-value.js'
import { parseMcpTitle, SHOP_SERVER } from '../shared/transcript/tool-titles.js'

export interface ToolIdentity {
  server: string
  name: string
}
/** A tool call, its update, or the call of a permission request. */
export interface ToolUpdate {
  title?: unknown
  rawInput?: unknown
  content?: unknown
  rawOutput?: unknown
}

function rawToolIdentityFromUpdate({ title, rawInput }: ToolUpdate): ToolIdentity | null {
  const { server, tool } = fieldsOf(rawInput)
  // Explicit fields win over the title, which is parsed only if one of them is missing, empty or
  // not text.
  if (server && tool && typeof server === 'string' && typeof tool === 'string') return { server, name: tool }
  return parseMcpTitle(String(title ?? ''))
}

function rawToolInputFromUpdate({ rawInput }: ToolUpdate): Record<string, unknown> {
  const { server: _server, tool: _tool, ...input } = fieldsOf(rawInput)
  // An input of server, tool and arguments {id: 412} becomes {id: 412}. With a name present, the
  // outer object stays, because the wrapper's inner tool is read from that name.
  return !('name' in input) && isRecord(input.arguments) ? input.arguments : input
}

const isWrapper = (identity: ToolIdentity | null) => identity?.server === SHOP_SERVER && identity.name === EXECUTE_TOOL

/** Which MCP tool is called, seen through the execute wrapper; null for an agent's own tools. */
export function toolIdentityFromUpdate(update: ToolUpdate): ToolIdentity | null {
  const identity = rawToolIdentityFromUpdate(update)
  const { name } = rawToolInputFromUpdate(update)
  // A wrapper call without a text name keeps the wrapper's own identity.
  return isWrapper(identity) && typeof name === 'string' ? { server: SHOP_SERVER, name } : identity
}

/** Only the shop's own tools have one. */
export function toolNameFromUpdate(update: ToolUpdate): string | null {
  const identity = toolIdentityFromUpdate(update)
  return identity?.server === SHOP_SERVER ? identity.name : null
}

export function toolInputFromUpdate(update: ToolUpdate): Record<string, unknown> {
  const input = rawToolInputFromUpdate(update)
  // Must test the raw identity: toolIdentityFromUpdate already gives the inner tool, which no
  // longer looks like the wrapper.
  return isWrapper(rawToolIdentityFromUpdate(update)) ? fieldsOf(input.arguments) : input
}

/** The size of a finished call's result. */
export function measureUpdateBytes({ content, rawOutput }: ToolUpdate): number {
  let bytes = 0
  for (const block of listOf(content)) {
    const { text, data } = fieldsOf(fieldsOf(block).content)
    if (typeof text === 'string') bytes += Buffer.byteLength(text)
    // Base64 holds 3 bytes in 4 characters, so 1000 characters count as 750; padding isn't
    // deducted.
    if (typeof data === 'string') bytes += Math.floor(data.length * 0.75)
  }
  try {
    // The raw output counts only if the content gave 0, so a result present in both isn't counted
    // twice. A value that can't be serialized, such as a cyclic one, gives 0.
    return bytes || Buffer.byteLength(JSON.stringify(rawOutput) ?? '')
  } catch {
    return 0
  }
}
