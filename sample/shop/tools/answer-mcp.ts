/*
 * Turns one MCP message into its result, given the access that the caller's token grants. Listing
 * shows the tools within the token's scopes, a page at a time. A tool call goes through fixed
 * steps: find the tool, check its scope, choose the shop, check the values, then run it. An
 * HttpError on this path becomes a tool result that the agent can read, while other errors pass on
 * to the caller. An unknown method gives null, which the route reports as a JSON-RPC error.
 */
import { fieldsOf } from '../../../src/shared/read-value.js'
import { HttpError } from '../../shared/http.js'
import type { Access } from '../access.js'
import type { ShopData, Shops } from '../data/shops.js'
import { CATALOG, definitionOf } from './catalog.js'
import type { ShopTool } from './tool.js'

const PAGE_SIZE = 120
const INSTRUCTIONS =
  '렌필드 쇼핑몰 도구입니다. 숫자는 도구 결과에 있는 값만 쓰고, 만들거나 보내는 일은 사용자에게 확인한 뒤 하세요.'

type Values = Record<string, unknown>

export interface ToolServerDependencies {
  shops: Shops
  now: () => number
  waitForExternalServer: () => Promise<void>
  origin: () => string
}

/**
 * The cursor is an offset into the allowed tools, sent as text. With 250 of them, the pages start
 * at 0, "120" and "240", and the last has no nextCursor. Since the offset counts after the scope
 * filter, it fits only a token with the same scopes.
 */
function listTools({ scopes }: Access, cursor: unknown) {
  const start = cursor === undefined ? 0 : Number(cursor)
  const allowed = [...CATALOG.values()].filter(({ scope }) => scopes.includes(scope))
  const tools = allowed.slice(start, start + PAGE_SIZE).map(definitionOf)
  const end = start + PAGE_SIZE
  return { tools, ...(end < allowed.length && { nextCursor: String(end) }) }
}

/** The target shop of a call: by its number, else by its name, else the token's shop. */
function shopOf({ memberId, shopId }: Access, shops: Shops, { tenantId, targetShopName }: Values): ShopData {
  // A name is looked up among the member's own shops and must match exactly once trimmed. It is
  // ignored when tenantId is given.
  const wanted =
    tenantId === undefined && targetShopName !== undefined
      ? shops.shopsOf(memberId).find(({ koreanName }) => koreanName === String(targetShopName).trim())?.id
      : String(tenantId ?? shopId)
  const shop = shops.open(memberId, wanted ?? '')
  // An unknown shop and a forbidden one get the same answer, so the reply does not tell which
  // shops exist.
  if (!shop) throw new HttpError(403, 'no_right', '이 쇼핑몰을 볼 권한이 없어요.')
  return shop
}

/**
 * Checks just two things: that required values are present and that top-level enum values are
 * listed. Types, ranges and nested items are left to the tools. A null counts as present, but an
 * enum refuses it unless it lists null.
 */
function check({ properties = {}, required = [] }: ShopTool, values: Values) {
  const missing = required.filter((name) => values[name] === undefined)
  if (missing.length > 0) throw new HttpError(422, 'refused', `필요한 항목이 없어요: ${missing.join(', ')}`)
  for (const [name, schema] of Object.entries(properties) as [string, { enum?: unknown[] }][]) {
    if (schema.enum && values[name] !== undefined && !schema.enum.includes(values[name])) {
      throw new HttpError(422, 'refused', `${name}: ${schema.enum.join(', ')} 가운데 하나여야 해요.`)
    }
  }
}

async function callTool(
  access: Access,
  params: Values,
  { shops, now, waitForExternalServer, origin }: ToolServerDependencies,
) {
  const tool = CATALOG.get(String(params.name))
  const values = fieldsOf(params.arguments)
  try {
    if (!tool) throw new HttpError(404, 'unknown_tool', '없는 도구예요.')
    // The scope is checked again here, because an agent can call a tool that its list did not
    // show.
    if (!access.scopes.includes(tool.scope)) throw new HttpError(403, 'no_scope', '이 연결로는 쓸 수 없는 도구예요.')
    const shop = shopOf(access, shops, values)
    check(tool, values)
    const member = shops.member(access.memberId)!
    const { message, data, extraContent } = await tool.run({
      shop,
      shops,
      member,
      values,
      now,
      waitForExternalServer,
      origin: origin(),
    })
    // extraContent is spread last, so a field of the same name in it replaces one set here.
    const structuredContent = { success: true, message, data, ...extraContent }
    // Repeats the structured result as text, for clients that pass only the text on to their
    // model.
    const text = `${message}\n\n구조화 결과 JSON:\n${JSON.stringify(structuredContent)}`
    return { content: [{ type: 'text', text }], structuredContent }
  } catch (error) {
    // Only an HttpError has a message meant for the agent. Anything else is a failure of the
    // program and must not look like a tool's answer.
    if (!(error instanceof HttpError)) throw error
    return { content: [{ type: 'text', text: error.message }], isError: true }
  }
}

/** Handles one MCP request. Requests are stateless: there are no sessions. */
export async function answerMcp(access: Access, message: Values, dependencies: ToolServerDependencies) {
  const params = fieldsOf(message.params)
  switch (message.method) {
    case 'initialize':
      return {
        protocolVersion: typeof params.protocolVersion === 'string' ? params.protocolVersion : '2025-06-18',
        capabilities: { tools: {} },
        serverInfo: { name: 'wrenfield-sample', version: '1.0.0' },
        instructions: INSTRUCTIONS,
      }
    case 'ping':
      return {}
    case 'tools/list':
      return listTools(access, params.cursor)
    case 'tools/call':
      return callTool(access, params, dependencies)
    default:
      return null
  }
}
