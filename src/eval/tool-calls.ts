import { fieldsOf, isRecord, listOf } from '../shared/read-value.js'

export const PRODUCT_SERVER = 'wrenfield'
export const SCREEN_SERVER = 'wrenfield-screen'
const EXECUTE_WRAPPER = 'wrenfield_execute_tool'
/** How Codex, Claude Code and the ACP agents join server and tool in a title. */
const TITLE_FORMS = [/^mcp\.([^.]+)\.(.+)$/s, /^mcp__(?!__)(.+?)__(.+)$/s, /^(wrenfield|wrenfield-screen)_(.+)$/s]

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
  if (server && tool && typeof server === 'string' && typeof tool === 'string') return { server, name: tool }
  const found = TITLE_FORMS.map((form) => form.exec(String(title ?? ''))).find(Boolean)
  return found ? { server: found[1]!, name: found[2]! } : null
}

function rawToolInputFromUpdate({ rawInput }: ToolUpdate): Record<string, unknown> {
  const { server: _server, tool: _tool, ...input } = fieldsOf(rawInput)
  return !('name' in input) && isRecord(input.arguments) ? input.arguments : input
}

const isWrapper = (identity: ToolIdentity | null) =>
  identity?.server === PRODUCT_SERVER && identity.name === EXECUTE_WRAPPER

/** Which MCP tool is called, seen through the execute wrapper; null for an agent's own tools. */
export function toolIdentityFromUpdate(update: ToolUpdate): ToolIdentity | null {
  const identity = rawToolIdentityFromUpdate(update)
  const { name } = rawToolInputFromUpdate(update)
  return isWrapper(identity) && typeof name === 'string' ? { server: PRODUCT_SERVER, name } : identity
}

/** Only the shop's own tools have one. */
export function toolNameFromUpdate(update: ToolUpdate): string | null {
  const identity = toolIdentityFromUpdate(update)
  return identity?.server === PRODUCT_SERVER ? identity.name : null
}

export function toolInputFromUpdate(update: ToolUpdate): Record<string, unknown> {
  const input = rawToolInputFromUpdate(update)
  return isWrapper(rawToolIdentityFromUpdate(update)) ? fieldsOf(input.arguments) : input
}

/** The size of a finished call's result. */
export function measureUpdateBytes({ content, rawOutput }: ToolUpdate): number {
  let bytes = 0
  for (const block of listOf(content)) {
    const { text, data } = fieldsOf(fieldsOf(block).content)
    if (typeof text === 'string') bytes += Buffer.byteLength(text)
    if (typeof data === 'string') bytes += Math.floor(data.length * 0.75)
  }
  try {
    return bytes || Buffer.byteLength(JSON.stringify(rawOutput) ?? '')
  } catch {
    return 0
  }
}
