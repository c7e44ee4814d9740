/*
 * Asks the tool server for its list over JSON-RPC, page by page, and reduces each tool to what the
 * app displays. Failures of any kind end as null, and the count is taken from the same list.
 */
import type { McpToolInfo } from '../shared/diagnosis.js'
import { fieldsOf, nonEmptyOr, textOr } from '../shared/read-value.js'
import { readToolPages } from './tool-pages.js'

const LISTING_MS = 10_000

interface ProbeOptions {
  mcpUrl: string | null
  accessToken: string | null
}

interface ListedTool {
  name: string
  title?: unknown
  description?: unknown
  _meta?: { category?: unknown } | null
}

/**
 * A tool needs a usable name, because the name is its key and its fallback title.
 */
const isListed = (tool: unknown): tool is ListedTool => nonEmptyOr(fieldsOf(tool).name, null) !== null

const infoOf = ({ name, title, description, _meta }: ListedTool): McpToolInfo => ({
  name,
  title: nonEmptyOr(title, name),
  description: textOr(description, ''),
  category: textOr(_meta?.category, '').trim(),
})

async function readAll({ mcpUrl, accessToken }: ProbeOptions) {
  if (!mcpUrl || !accessToken) return null
  // One deadline covers all pages together, since each request gets this same signal.
  const signal = AbortSignal.timeout(LISTING_MS)
  const headers = {
    'content-type': 'application/json',
    accept: 'application/json',
    authorization: `Bearer ${accessToken}`,
  }
  const tools = await readToolPages(async (params) => {
    const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/list', params })
    const response = await fetch(mcpUrl, { method: 'POST', headers, body, signal })
    return response.ok ? fieldsOf(await response.json()).result : null
  })
  // A single entry without a name voids the whole list, which would otherwise be shown incomplete.
  if (!tools.every(isListed)) return null
  const listed = new Map<string, McpToolInfo>()
  // The first of several tools with the same name wins.
  for (const tool of tools) if (!listed.has(tool.name)) listed.set(tool.name, infoOf(tool))
  return [...listed.values()]
}

/** Lists the shop's tools for display. Returns null when the list can't be read, and never a part of it. */
export const listMcpTools = (options: ProbeOptions) => readAll(options).catch(() => null)

/**
 * An empty list counts as 0, which stays distinct from null for a list that couldn't be read.
 */
export const countMcpTools = async (options: ProbeOptions) => (await listMcpTools(options))?.length ?? null
