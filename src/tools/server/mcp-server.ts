import { randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { convertToJpeg } from '../../base/drawing-page.js'
import { endEventStream, openEventStream, wantsEventStream } from '../../base/event-stream.js'
import { isForeign, isSameSecret, KEEP_CONNECTIONS, listenOnLoopback, readBody } from '../../base/loopback.js'
import { wellFormed } from '../../shared/cut-text.js'
import { listedSchema } from '../../shared/listed-schema.js'
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf } from '../../shared/read-value.js'
import type { McpServerEntry } from '../../shared/sessions.js'
import { type Caller, REVIEWER_HEADER, type ToolDefinition, type ToolResult } from '../../shared/tools.js'
import type { Shell } from '../../shell/shell.js'
import { createToolQueue, SUPERSEDED } from './tool-queue.js'
import { failResult, McpInputError } from './tool-results.js'

/** Newest first. */
const PROTOCOL_VERSIONS = ['2025-11-25', '2025-06-18', '2025-03-26']
const MAX_BODY_BYTES = 1024 * 1024
/** Longer than the slowest ordinary call: a form action of 25 seconds and the wait for its requests. */
const DEFAULT_TOOL_TIMEOUT_MS = 40_000
const MAX_SEEN_METHODS = 200
/** In Base64. Each later request carries the picture again, and some services take no more than 6 MB. */
const HEAVY_PICTURE = 400_000
const UNAUTHORIZED = { error: 'invalid_token', error_description: '화면 MCP 비밀이 필요해요.' }

export interface McpServerOptions {
  tools: ToolDefinition[]
  instructions?: string
  /** Makes heavy pictures lighter. */
  shell?: Pick<Shell, 'WebContentsView'>
  version?: string
  name?: string
  toolTimeoutMs?: number
  /** Returns why a call may not run, or null. The user may take her time to decide: the time limit begins afterwards. */
  refusal?(tool: string, values: Record<string, unknown>, caller: Caller): Promise<string | null>
  /** Receives one JSON line for each call. */
  logFile?: string | null
}

export interface RpcRequest {
  id?: unknown
  method: string
  params?: unknown
}

const newSecret = () => randomBytes(24).toString('hex')
const rpcError = (id: unknown, code: number, message: string) => ({
  jsonrpc: '2.0',
  id: id ?? null,
  error: { code, message },
})

function sendJson(response: ServerResponse, status: number, body: object) {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body, wellFormed))
}

/** The stateless MCP server on loopback that every local tool set of a task runs on. */
export function createScreenMcpServer({
  tools,
  instructions = '',
  shell,
  version = '0.0.0',
  name = 'wrenfield-screen',
  toolTimeoutMs = DEFAULT_TOOL_TIMEOUT_MS,
  refusal,
  logFile = null,
}: McpServerOptions) {
  const queue = createToolQueue(toolTimeoutMs, logFile)
  const seenMethods: string[] = []
  const openResponses = new Set<Promise<unknown>>()
  let secret = newSecret()
  let url: string | null = null
  let closing: Promise<void> | undefined

  function hasSecret({ headers }: IncomingMessage) {
    const given = /^Bearer\s+(.+)$/i.exec(headers.authorization ?? '')?.[1] ?? ''
    return isSameSecret(given.trim(), secret)
  }

  async function callTool(params: unknown, caller: Caller) {
    const call = fieldsOf(params)
    const tool = tools.find((candidate) => candidate.name === call.name)
    if (!tool) throw new McpInputError(`알 수 없는 도구예요: ${call.name}`)
    const values = fieldsOf(call.arguments)
    if (!refusal) return queue.call(tool, values, caller)
    const arrivedWith = secret
    const reason = await refusal(tool.name, values, caller)
    if (reason !== null) return failResult(reason)
    return secret === arrivedWith ? queue.call(tool, values, caller) : failResult(SUPERSEDED)
  }

  async function lighten(block: ToolResult['content'][number]) {
    if (!shell || block.type === 'text' || block.data.length <= HEAVY_PICTURE) return block
    const [jpeg] = await convertToJpeg(shell, Buffer.from(block.data, 'base64'), true).catch(() => [])
    const data = jpeg?.toString('base64')
    // A page full of small text is heavier so.
    return data && data.length < block.data.length ? { ...block, data, mimeType: 'image/jpeg' } : block
  }

  async function dispatch({ id, method, params }: RpcRequest, caller: Caller) {
    const answer = (result: object) => ({ jsonrpc: '2.0', id: id ?? null, result })
    switch (method) {
      case 'initialize':
        return answer({
          protocolVersion:
            PROTOCOL_VERSIONS.find((known) => known === fieldsOf(params).protocolVersion) ?? PROTOCOL_VERSIONS[0],
          capabilities: { tools: { listChanged: false } },
          serverInfo: { name, version },
          instructions,
        })
      case 'ping':
        return answer({})
      case 'tools/list':
        return answer({
          tools: tools.map(({ name, description, inputSchema, annotations }) => ({
            name,
            description,
            inputSchema: listedSchema(inputSchema),
            ...(annotations && { annotations }),
          })),
        })
      case 'tools/call':
        try {
          const { content, isError } = await callTool(params, caller)
          return answer({ content: await Promise.all(content.map(lighten)), ...(isError && { isError }) })
        } catch (error) {
          const code = error instanceof McpInputError ? -32602 : -32000
          return rpcError(id, code, messageOf(error) || '도구 실행에 실패했어요.')
        }
      default:
        return rpcError(id, -32601, `지원하지 않는 MCP method예요: ${method}`)
    }
  }

  /** The JSON-RPC dispatcher alone, without the checks of a request. */
  async function handleRpc(request: RpcRequest, caller: Caller = {}) {
    return { status: 200, body: await dispatch(request, caller) }
  }

  async function onPost(request: IncomingMessage, response: ServerResponse) {
    const clientGone = new AbortController()
    response.once('close', () => response.writableEnded || clientGone.abort())
    let message: Record<string, unknown>
    try {
      message = fieldsOf(JSON.parse(await readBody(request, MAX_BODY_BYTES)))
    } catch {
      return sendJson(response, 400, rpcError(null, -32700, 'JSON body를 파싱할 수 없어요.'))
    }
    const { jsonrpc, id, method, params } = message
    if (jsonrpc !== '2.0' || typeof method !== 'string') {
      return sendJson(response, 400, rpcError(id, -32600, '유효하지 않은 JSON-RPC 요청이에요.'))
    }
    const isAuthorized = hasSecret(request)
    if (isAuthorized && seenMethods.push(method) > MAX_SEEN_METHODS) seenMethods.shift()
    if (method.startsWith('notifications/')) return void response.writeHead(202).end()
    if (!isAuthorized) return sendJson(response, 401, UNAUTHORIZED)

    const closed = new Promise((resolve) => response.once('close', resolve))
    openResponses.add(closed)
    closed.then(() => openResponses.delete(closed))
    const isStream = wantsEventStream(request)
    if (isStream) openEventStream(response, params)
    const caller = { signal: clientGone.signal, isReviewer: REVIEWER_HEADER in request.headers }
    const { status, body } = await handleRpc({ id, method, params }, caller)
    if (isStream) endEventStream(response, [body])
    else sendJson(response, status, body)
  }

  async function onRequest(request: IncomingMessage, response: ServerResponse) {
    if (isForeign(request)) return sendJson(response, 403, { error: 'forbidden_origin' })
    if (request.method === 'POST') return onPost(request, response)
    if (!hasSecret(request)) return sendJson(response, 401, UNAUTHORIZED)
    // A GET asks for a stream of the server's own messages. It has none, and an agent would reopen one that ends.
    sendJson(response, 405, { error: 'method_not_allowed' })
  }

  const server = createServer(KEEP_CONNECTIONS, (request, response) => {
    onRequest(request, response).catch((error) => {
      if (response.headersSent) response.destroy()
      else sendJson(response, 500, rpcError(null, -32000, messageOf(error) || '서버 오류'))
    })
  })

  async function shutDown() {
    queue.cancelPending()
    const stopped = new Promise((resolve) => server.close(resolve))
    // Cancelled calls have a moment to respond. One that ignores its signal must not delay the task's end or the quit.
    await Promise.race([Promise.all(openResponses), new Promise((resolve) => setTimeout(resolve, 500).unref())])
    server.closeAllConnections()
    await Promise.all([stopped, queue.flushLog()])
  }

  return {
    async listen() {
      url = `http://127.0.0.1:${await listenOnLoopback(server)}/mcp`
      return { url, secret }
    },
    close: () => (closing ??= shutDown()),
    /** Contains the current secret: read it again after each rotation. The server must be listening. */
    mcpServerEntry(): Extract<McpServerEntry, { url: string }> {
      if (!url) throw new Error(`${name} is not listening yet`)
      return { name, type: 'http', url, headers: [{ name: 'Authorization', value: `Bearer ${secret}` }] }
    },
    /** Locks out every earlier agent process, its queued calls included. */
    rotateSecret() {
      queue.cancelPending()
      secret = newSecret()
      return secret
    },
    cancelPending: queue.cancelPending,
    handleRpc,
    /** The methods of authorized requests, oldest first. */
    seenMethods,
    get secret() {
      return secret
    },
    get url() {
      return url
    },
  }
}

export type ScreenMcpServer = ReturnType<typeof createScreenMcpServer>
