import type { McpServerEntry } from '../shared/sessions.js'

/** A server in the Claude Agent SDK's own form. */
export type SdkServer =
  | { type: 'http' | 'sse'; url: string; headers?: Record<string, string>; alwaysLoad?: boolean }
  | { type?: 'stdio'; command: string; args?: string[]; env?: Record<string, string>; alwaysLoad?: boolean }

export interface SessionServers {
  mcpServers: McpServerEntry[]
  sessionMeta?: { claudeCode: { options: { mcpServers: Record<string, SdkServer> } } }
  usedMcpNames: string[]
}

export type HttpServerEntry = Extract<McpServerEntry, { url: string }>

/** A server's headers or variables as one object. The last entry of a name wins. */
export const valuesByName = (entries: readonly { name: string; value: string }[] = []) =>
  Object.fromEntries(entries.map(({ name, value }) => [name, value]))

/**
 * Distributes the MCP servers of a session: Claude gets the screen server in the SDK's form, which can load at once.
 */
export function buildSessionServers({
  vendor,
  wrenfieldServers = [],
  screenEntry,
  additionalClaudeServers = {},
}: {
  vendor: string
  wrenfieldServers?: readonly McpServerEntry[]
  screenEntry?: HttpServerEntry | null
  additionalClaudeServers?: Record<string, SdkServer>
}): SessionServers {
  const names = wrenfieldServers.map((server) => server.name)
  if (!screenEntry) return { mcpServers: [...wrenfieldServers], usedMcpNames: names }

  const usedMcpNames = [...names, screenEntry.name]
  if (vendor !== 'claude') return { mcpServers: [...wrenfieldServers, screenEntry], usedMcpNames }

  // Claude finds MCP tools through a search of its own unless a server is marked to load at once.
  const screenServer: SdkServer = {
    type: 'http',
    url: screenEntry.url,
    headers: valuesByName(screenEntry.headers),
    alwaysLoad: true,
  }
  const mcpServers = { ...additionalClaudeServers, [screenEntry.name]: screenServer }
  return { mcpServers: [...wrenfieldServers], sessionMeta: { claudeCode: { options: { mcpServers } } }, usedMcpNames }
}
