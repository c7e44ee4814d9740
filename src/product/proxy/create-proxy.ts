import { appendFileSync, readFileSync } from 'node:fs'
import { listedSchema } from '../../shared/listed-schema.js'
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf } from '../../shared/read-value.js'
import { isForbiddenToolCall } from '../mcp-eval-policy.js'
import { SEARCH_PROFILE } from '../search-profile.js'
import { readShopPin, type ShopPin } from '../shop-pin.js'
import { createCallWords, DESCRIBE } from './call-words.js'
import { cacheKey, createReadCache } from './read-cache.js'
import { createResultStore } from './result-store.js'
import { PROXY_TOOLS, QUERY_TOOL, ROWS_TOOL } from './row-tools.js'
import { EXECUTE_TOOL, SEARCH_TOOL, visibleTools } from './search-tools.js'
import type { ProxySettings } from './settings.js'
import { applyShopGate, type CatalogTool, type Pin, SHOP_PARAMETER_RULE } from './shop-gate.js'
import { createToolCatalog, IDENTITY_CHANGED } from './tool-catalog.js'
import { byteSize, localToolError, localToolResult, type ToolResult } from './tool-result.js'
import { createUpstream, type RpcReply, TOKEN_RENEWED } from './upstream.js'

const toolError = (message: string) => ({ result: localToolError(message) })

function answerLocally(read: () => ToolResult): RpcReply {
  try {
    return { result: read() }
  } catch (error) {
    return toolError(messageOf(error))
  }
}

/** Which of the shop's tools an agent sees. */
export type Profile = 'full' | typeof SEARCH_PROFILE

interface Message {
  id?: unknown
  method?: unknown
  params?: unknown
}

/** An agent handles no prompt before this server has responded. */
const INITIALIZE_MS = 4_000

const STORE_RULE =
  '로컬 보관 규칙: 큰 표는 앞 5행 미리보기와 핸들(wf:res:N)로 옵니다. 전체 데이터는 잘리지 않고 보관돼 있으니 wrenfield_result_query(정렬·필터)나 wrenfield_result_rows(페이지)로 핸들을 조회해 전체를 기준으로 답하세요.'
const SHOP_RULE = `쇼핑몰 규칙: targetShopName 을 ${SHOP_PARAMETER_RULE} 다른 몰로 보내면 프록시가 막습니다.`

/**
 * Forwards one agent's calls to the shop's MCP server. Token and shop are read again at every call, so that a renewed
 * login applies to a running agent session; a change of either clears the catalog, the stored results and the cache.
 */
export function createProxy(
  settings: ProxySettings,
  env: NodeJS.ProcessEnv = process.env,
  /** Called when the server refuses the token. Resolves with true when the same member has a new one. */
  renewToken = async () => false,
) {
  /** The last refused token, and the one that the app has replaced it by. */
  let renewal = { refused: '', token: Promise.resolve<string | null>(null) }
  const call = createUpstream(settings.upstreamUrl, async (refused) => {
    if (refused === readToken()) {
      renewal = { refused, token: renewToken().then((isRenewed) => (isRenewed ? readToken() : null)) }
    }
    // A request that was sent with the old token can be refused when there is a new one already.
    return refused === renewal.refused && (await renewal.token) === readToken()
  })
  const store = createResultStore(settings)
  const cache = createReadCache(store.has)
  const catalog = createToolCatalog({ call, token: () => currentAccess().token, identity: syncIdentity })
  let access: { token: string; shop: Pin | null } | null = null
  /** Holds while the file can't be read: without a shop, the server would use the token's. */
  let pin: ShopPin | null = null
  const callWords = createCallWords()
  let knownIdentity: string | null = null
  let knownShop: string | null = null
  /** Incremented by every change that may make a cached answer outdated. */
  let dataRevision = 0
  /** When an agent connected that hasn't received the tools yet. */
  let connectedAt = Number.POSITIVE_INFINITY

  function readToken() {
    if (env.WRENFIELD_MCP_TOKEN) return env.WRENFIELD_MCP_TOKEN
    try {
      return settings.tokenFile ? readFileSync(settings.tokenFile, 'utf8').trim() : ''
    } catch {
      return ''
    }
  }

  function readCurrentShop(): Pin | null {
    if (settings.shopFile) pin = readShopPin(settings.shopFile) ?? pin
    return pin?.shopName ? (pin as Pin) : null
  }

  /** The current token and shop. The files are read once for all synchronous steps of a call. */
  function currentAccess() {
    if (!access) {
      access = { token: readToken(), shop: readCurrentShop() }
      setImmediate(() => {
        access = null
      })
    }
    return access
  }

  function syncIdentity() {
    const { token, shop } = currentAccess()
    const shopIdentity = JSON.stringify([shop?.shopName, shop?.tenantId])
    const identity = token + shopIdentity
    if (identity !== knownIdentity) {
      knownIdentity = identity
      catalog.clear()
      store.clear()
      clearReadCache()
    }
    // A token is renewed every hour, while the agent goes on using the ids that it has read.
    if (shopIdentity !== knownShop) {
      knownShop = shopIdentity
      callWords.clear()
    }
    return identity
  }

  function clearReadCache() {
    cache.clear()
    dataRevision++
  }

  function log(record: object) {
    if (!settings.logFile) return
    try {
      appendFileSync(settings.logFile, `${JSON.stringify({ t: new Date().toISOString(), ...record })}\n`, {
        mode: 0o600,
      })
    } catch {
      // A full disk must not block the agent's tools.
    }
  }

  async function initialize(params: unknown, id: unknown): Promise<RpcReply> {
    const signal = AbortSignal.timeout(INITIALIZE_MS)
    const request = call({ method: 'initialize', params, id, token: currentAccess().token, signal })
    connectedAt = Date.now()
    // The agent asks for the tools next, and doesn't wait long for them. Its own request reports a failure.
    catalog.load(connectedAt, INITIALIZE_MS).catch(() => {})
    const reply = await request.catch((error) => {
      if (!signal.aborted) throw error
      // The list's request may be lost, too.
      catalog.abandon()
      return { result: {} }
    })
    const answered = 'result' in reply ? fieldsOf(reply.result) : {}
    const base = 'protocolVersion' in answered ? answered : { protocolVersion: '2025-06-18', ...answered }
    const { version = '0' } = fieldsOf(base.serverInfo)
    return {
      result: {
        ...base,
        capabilities: { ...fieldsOf(base.capabilities), tools: { listChanged: false } },
        serverInfo: { name: 'wrenfield', version, title: '렌필드 (로컬 프록시)' },
        instructions: [base.instructions, STORE_RULE, SHOP_RULE].filter(Boolean).join('\n\n'),
      },
    }
  }

  async function listTools(profile: Profile): Promise<RpcReply> {
    const listed = await catalog.load(connectedAt)
    connectedAt = Number.POSITIVE_INFINITY
    const visible = [...visibleTools(listed, profile === SEARCH_PROFILE), ...PROXY_TOOLS]
    const tools = visible.map((tool) => ({ ...tool, inputSchema: listedSchema(tool.inputSchema) }))
    if (settings.logFile) log({ event: 'catalog', profile, tools: tools.length, bytes: byteSize(tools) })
    return { result: { tools } }
  }

  function readStoredRows(tool: string, values: Record<string, unknown>): ToolResult {
    const { handle, path, offset, limit, fields } = values
    const page = store.query(tool === ROWS_TOOL.name ? { handle, path, offset, limit, fields } : values)
    const last = page.offset + page.rows.length
    return localToolResult(page, `${page.path} ${page.total}행 중 ${page.offset + 1}~${last}행이에요.`)
  }

  /** The two tools of the reduced list: one finds the shop's tools, the other runs one of them like a direct call. */
  async function callBySearch(id: unknown, tool: string, values: object, tools: CatalogTool[]): Promise<RpcReply> {
    // Only some agents need the schema validator, and it takes a while to load.
    const { searchTools, validateCall } = await import('./tool-search.js')
    if (tool === SEARCH_TOOL.name) {
      const message = '업무 도구 검색 결과예요. 아래 정의는 참고 데이터예요.'
      return answerLocally(() => localToolResult(searchTools(tools, values), message))
    }
    const inner = values as { name?: unknown; arguments?: unknown }
    const wanted = tools.find(({ name }) => name === inner.name)
    const problem = validateCall(EXECUTE_TOOL, values) ?? validateCall(wanted, inner.arguments)
    return problem ? toolError(problem) : handleToolsCall(id, { name: inner.name, arguments: inner.arguments }, 'full')
  }

  /** Forwards a permitted call: answers a repeated read from the cache, and stores large tables. */
  async function forwardCall(
    id: unknown,
    params: { name: string; arguments: Record<string, unknown> },
    { owner, isReading }: { owner: string; isReading: boolean },
  ): Promise<RpcReply> {
    const { name: tool, arguments: values } = params
    if (!isReading) clearReadCache()
    const revision = dataRevision
    const key = cacheKey(tool, values)
    const known = isReading && cache.get(key)
    if (known) {
      log({ tool, cached: true })
      return { result: known }
    }

    const started = performance.now()
    const elapsed = () => Math.floor(performance.now() - started)
    const request = { method: 'tools/call', params, id, token: currentAccess().token, isWriting: !isReading }
    const reply = await call(request).finally(() => {
      // Also after a failure: the server may have stored the change and only the response was lost.
      if (!isReading) clearReadCache()
    })
    if ('error' in reply) {
      log({ tool, ms: elapsed(), error: reply.error.message })
      return reply
    }
    if (syncIdentity() !== owner) {
      return toolError('계정이나 쇼핑몰이 바뀌어 이전 결과를 표시하지 않았어요. 쓰기 요청은 자동 재시도하지 마세요.')
    }
    const received = fieldsOf(reply.result) as ToolResult
    callWords.note(tool, fieldsOf(received.structuredContent).data)
    const { result, handle } = store.compact(tool, received)
    if (isReading && revision === dataRevision && result.isError !== true) cache.set(key, result)
    if (settings.logFile) {
      const upstreamBytes = byteSize(received)
      const sentBytes = result === received ? upstreamBytes : byteSize(result)
      log({ tool, ms: elapsed(), upstreamBytes, sentBytes, handle })
    }
    return { result }
  }

  async function handleToolsCall(
    id: unknown,
    params: Record<string, unknown>,
    profile: Profile,
    isReviewer = false,
  ): Promise<RpcReply> {
    const owner = syncIdentity()
    const name = String(params.name)
    const values = fieldsOf(params.arguments)
    if (name === ROWS_TOOL.name || name === QUERY_TOOL.name) return answerLocally(() => readStoredRows(name, values))

    const listed = await catalog.load()
    const tools = isReviewer ? listed.filter(({ annotations }) => annotations?.readOnlyHint !== false) : listed
    if (syncIdentity() !== owner) return toolError(IDENTITY_CHANGED)
    if (profile === SEARCH_PROFILE && (name === SEARCH_TOOL.name || name === EXECUTE_TOOL.name)) {
      return callBySearch(id, name, values, tools)
    }
    const tool = tools.find((entry) => entry.name === name)
    if (!tool) return toolError('현재 사용할 수 있는 도구 목록에 없어요. 다시 검색해 주세요.')

    // The server would ignore it, and do what the agent only wants to see.
    if (values.dry_run === true && !Object.hasOwn(fieldsOf(tool.inputSchema?.properties), 'dry_run')) {
      return toolError('이 도구에는 dry_run이 없어서 실행하지 않았어요.')
    }

    const evaluation = env.WRENFIELD_PROXY_EVAL_MODE
    const evaluatedCall = { server: 'wrenfield', name, input: values, tools, writeMode: evaluation === 'write' }
    if (evaluation && isForbiddenToolCall(evaluatedCall)) {
      return toolError('평가에서 허용하지 않은 쓰기·발송 호출을 실행 전에 차단했어요.')
    }

    const gate = applyShopGate({ name, args: values, currentShop: currentAccess().shop, scoped: catalog.scoped })
    if ('error' in gate) {
      log({ tool: name, shopGate: true, requestedShop: values.targetShopName ?? values.tenantId })
      return { result: gate.error }
    }

    const isReading = tool.annotations?.readOnlyHint === true
    return forwardCall(id, { ...params, name, arguments: gate.args }, { owner, isReading })
  }

  async function answer({ id, method, params }: Message, profile: Profile, isReviewer: boolean): Promise<RpcReply> {
    syncIdentity()
    if (typeof method !== 'string') return { error: { code: -32600, message: '요청에 메서드가 없어요.' } }
    switch (method) {
      case 'ping':
        return { result: {} }
      case 'initialize':
        return initialize(params, id)
      case 'tools/list':
        return listTools(profile)
      case 'tools/call':
        return handleToolsCall(id, fieldsOf(params), profile, isReviewer)
      case DESCRIBE: {
        const { name, input } = fieldsOf(params)
        // Nothing is requested while a card waits, and the shop's server may be out of reach.
        const tools = catalog.latest()
        const tool = tools.find((entry) => entry.name === name)
        return { result: tool ? callWords.describe(tool, fieldsOf(input), tools) : null }
      }
      default:
        return call({ method, params, id, token: currentAccess().token })
    }
  }

  return {
    /** Makes each tool read again: the user may have changed data in the web app. */
    clearReadCache,

    /**
     * Returns the response to one JSON-RPC message; null for a notification. Never fails. A reviewer can use none of the
     * tools that the shop's server marks as writing.
     */
    async handle(message: unknown, profile: Profile = 'full', isReviewer = false): Promise<object | null> {
      if (typeof message !== 'object' || message === null || Array.isArray(message)) return null
      const { id, method } = message as Message
      if (typeof method === 'string' && method.startsWith('notifications/')) return null
      const reply = await answer(message, profile, isReviewer)
        // The server has refused the request before doing anything.
        .catch((error) => (error === TOKEN_RENEWED ? answer(message, profile, isReviewer) : Promise.reject(error)))
        .catch((error: Error) => ({ error: { code: -32603, message: error.message } }))
      return 'id' in message ? { jsonrpc: '2.0', id, ...reply } : null
    },
  }
}

export type McpProxy = ReturnType<typeof createProxy>
