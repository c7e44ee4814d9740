/*
 * Checks that an evaluation token is narrow enough before it is used, and throws if it isn't.
 * Requests go out through one function that validates the address each time, so the token isn't
 * sent to an address that fails validation. One path collects the paged tool list and judges each
 * entry as read-only or not; the other asks which shops the token sees and demands exactly the
 * expected one.
 */
import { isDangerousToolName, type JudgedTool } from '../product/mcp-eval-policy.js'
import { readToolPages } from '../product/tool-pages.js'
import { fieldsOf, listOf } from '../shared/read-value.js'
import { isSafeForSecrets } from '../shared/web-rules.js'

const TIMEOUT_MS = 30_000

/** Rejects an address that would expose the token. */
export function validateMcpUrl(text: string): string {
  // Comes first because the URL constructor below would throw its own, untranslated error.
  if (!URL.canParse(text)) throw new Error('WRENFIELD_MCP_URL이 올바른 URL이 아니에요.')
  if (!isSafeForSecrets(text)) {
    throw new Error('평가 MCP URL은 HTTPS만 허용해요. 로컬 개발은 localhost HTTP만 가능해요.')
  }
  const { username, password, href } = new URL(text)
  if (username || password) throw new Error('평가 MCP URL에 계정정보를 넣을 수 없어요.')
  return href
}

export interface McpAccess {
  mcpUrl: string
  token: string
  fetchImpl?: typeof fetch
}

/**
 * The id can be constant, since each request is an HTTP exchange of its own with one reply. The
 * time limit also covers reading the body.
 */
function post({ mcpUrl, token, fetchImpl = fetch }: McpAccess, method: string, params: object) {
  return fetchImpl(validateMcpUrl(mcpUrl), {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, Accept: 'application/json', 'Content-Type': 'application/json' },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method, params }),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
}

async function fetchToolPage(access: McpAccess, params: object) {
  const failure = (text: string) => new Error(`평가용 MCP tools/list${text}`)
  // An invalid address throws inside post before a promise exists, so its message passes by this
  // catch unchanged. Only a failed request is reworded here.
  const response = await post(access, 'tools/list', params).catch((error: Error) => {
    throw failure(error.name === 'TimeoutError' ? ` 제한 시간(${TIMEOUT_MS}ms) 초과` : ' 연결에 실패했어요.')
  })
  if (!response.ok) throw failure(` 확인 실패: HTTP ${response.status}`)
  const reply = await response.json().catch(() => Promise.reject(failure(' 응답이 JSON이 아니에요.')))
  const { result } = fieldsOf(reply)
  if (!Array.isArray(fieldsOf(result).tools)) throw failure(' 응답에 tools 배열이 없어요.')
  // The whole result goes back, not just the tools, because the page reader gets nothing else of
  // the reply.
  return result
}

/** Reads all pages of the list, since each may contain a tool that writes. */
export async function fetchMcpToolList(access: McpAccess): Promise<JudgedTool[]> {
  const tools = await readToolPages((params) => fetchToolPage(access, params))
  // An empty list must fail here, since assertReadOnlyTools would accept it and return 0.
  if (tools.length === 0) throw new Error('평가용 MCP tools/list에 사용할 수 있는 도구가 없어요.')
  return tools as JudgedTool[]
}

/** Both the server's hint and the name must say that a tool only reads. */
export function assertReadOnlyTools(tools: readonly unknown[]): number {
  // A tool without annotations is an offender, and so is one with the hint set to true whose name
  // counts as dangerous.
  const offenders = tools
    .map(fieldsOf)
    .filter(({ name, annotations }) => fieldsOf(annotations).readOnlyHint !== true || isDangerousToolName(name))
  if (offenders.length === 0) return tools.length
  // The message lists at most ten names: of 14 named offenders, 4 go unmentioned. Offenders
  // without a text name are left out of it but still cause the error.
  const names = offenders.flatMap(({ name }) => (typeof name === 'string' ? name : [])).slice(0, 10)
  throw new Error(`평가용 토큰이 읽기 전용이 아니에요. 노출된 쓰기·미분류 도구: ${names.join(', ') || '이름 없음'}`)
}

/** A token that also sees another customer's shop never starts an evaluation that may write. */
export async function assertWriteEvalTenant(access: McpAccess, tenant: string) {
  const response = await post(access, 'tools/call', { name: 'list_accessible_shops', arguments: {} })
  if (!response.ok) throw new Error(`쓰기 평가 몰 확인 실패: HTTP ${response.status}`)
  const shops = ['result', 'structuredContent', 'data', 'shops'].reduce(
    (value, key) => fieldsOf(value)[key],
    await response.json(),
  )
  // A shell may hand Hangul over in decomposed form.
  const names = listOf(shops).map((shop) => String(fieldsOf(shop).shopName ?? '').normalize('NFC'))
  // Seeing the right shop isn't enough: no shop, or this shop and a second one, both throw.
  if (names.length === 1 && names[0] === tenant.normalize('NFC')) return
  throw new Error(
    `쓰기 평가는 ${tenant} 몰 하나만 보이는 토큰으로만 돌릴 수 있어요. 지금 보이는 몰: ${names.join(', ') || '없음'}`,
  )
}
