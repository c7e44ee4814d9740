import type { McpToolInfo } from '../shared/diagnosis.js'
import { fieldsOf, nonEmptyOr, textOr } from '../shared/read-value.js'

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

const isListed = (tool: unknown): tool is ListedTool => nonEmptyOr(fieldsOf(tool).name, null) !== null

const infoOf = ({ name, title, description, _meta }: ListedTool): McpToolInfo => ({
  name,
  title: nonEmptyOr(title, name),
  description: textOr(description, ''),
  category: textOr(_meta?.category, '').trim(),
})

async function readAll({ mcpUrl, accessToken }: ProbeOptions) {
  if (!mcpUrl || !accessToken) return null
  const signal = AbortSignal.timeout(LISTING_MS)
  const headers = {
    'content-type': 'application/json',
    accept: 'application/json',
    authorization: `Bearer ${accessToken}`,
  }
  const tools = new Map<string, McpToolInfo>()
  const cursors = new Set<unknown>()
  for (let cursor: string | undefined; ; ) {
    const params = cursor === undefined ? {} : { cursor }
    const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/list', params })
    const response = await fetch(mcpUrl, { method: 'POST', headers, body, signal })
    const reply = response.ok
      ? ((await response.json()) as { result?: { tools?: unknown; nextCursor?: unknown } })
      : null
    const page = reply?.result?.tools
    if (!Array.isArray(page) || !page.every(isListed)) return null
    for (const tool of page) if (!tools.has(tool.name)) tools.set(tool.name, infoOf(tool))

    const next = reply!.result!.nextCursor ?? ''
    if (next === '') return [...tools.values()]
    if (typeof next !== 'string' || cursors.has(next)) return null
    cursors.add(next)
    cursor = next
  }
}

/** Lists the shop's tools for display. Returns null when the list can't be read, and never a part of it. */
export const listMcpTools = (options: ProbeOptions) => readAll(options).catch(() => null)

export const countMcpTools = async (options: ProbeOptions) => (await listMcpTools(options))?.length ?? null
