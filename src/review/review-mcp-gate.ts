import { randomBytes } from 'node:crypto'
import http, { type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import https from 'node:https'
import { pipeline } from 'node:stream/promises'
import { closeAtOnce, KEEP_CONNECTIONS, listenOnLoopback } from '../base/loopback.js'
import type { HttpServerEntry } from '../sessions/session-servers.js'
import { parseJson } from '../shared/read-value.js'
import type { McpServerEntry } from '../shared/sessions.js'
import { REVIEWER_HEADER } from '../shared/tools.js'
import { filterMessages, isRequestItem, type Message } from './gate-messages.js'
import { createSseFilter } from './sse-filter.js'

const HOP_BY_HOP = [
  'connection',
  'keep-alive',
  'proxy-authenticate',
  'proxy-authorization',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
]
const REQUEST_SKIP = new Set([...HOP_BY_HOP, 'host', 'content-length', 'accept-encoding'])
const RESPONSE_SKIP = new Set([...HOP_BY_HOP, 'content-length', 'content-encoding'])
const JSON_TYPE = { 'content-type': 'application/json; charset=utf-8' }
const TEXT_TYPE = { 'content-type': 'text/plain; charset=utf-8' }

const without = (headers: IncomingHttpHeaders, skipped: Set<string>): IncomingHttpHeaders =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !skipped.has(name)))

/** The client's own headers have priority: its session header must arrive unchanged. */
const upstreamHeaders = ({ headers }: HttpServerEntry, request: IncomingMessage) => ({
  ...Object.fromEntries(headers.map(({ name, value }) => [name.toLowerCase(), value])),
  ...without(request.headers, REQUEST_SKIP),
  [REVIEWER_HEADER]: '1',
})

async function readText(stream: IncomingMessage) {
  const chunks: Buffer[] = []
  for await (const chunk of stream) chunks.push(chunk)
  return Buffer.concat(chunks).toString('utf8')
}

function send(response: ServerResponse, status: number, headers: IncomingHttpHeaders, body = '') {
  response.writeHead(status, { ...headers, 'content-length': Buffer.byteLength(body) }).end(body)
}
const sendJson = (response: ServerResponse, status: number, value: unknown, headers: IncomingHttpHeaders = {}) =>
  send(response, status, { ...headers, ...JSON_TYPE }, JSON.stringify(value))
const refuseRequest = (response: ServerResponse, code: number, message: string) =>
  sendJson(response, 400, { jsonrpc: '2.0', id: null, error: { code, message } })

/** Proxies one MCP server and allows only its reading tools. The client never receives the server's credentials. */
export async function startReadOnlyGate(upstream: HttpServerEntry) {
  const path = `/${randomBytes(18).toString('hex')}`
  const url = new URL(upstream.url)
  const client = url.protocol === 'https:' ? https : http
  const agent = new client.Agent({ keepAlive: true, timeout: 4_000 })
  const hidden = new Set<unknown>()

  /** Null for a redirect, which is refused here: neither the client nor the credentials may follow it. */
  async function forward(request: IncomingMessage, response: ServerResponse, body?: string) {
    const headers = { ...(body && { 'content-type': 'application/json' }), ...upstreamHeaders(upstream, request) }
    const answer = await new Promise<IncomingMessage>((resolve, reject) => {
      const outgoing = client.request(url, { method: request.method, headers, agent }, resolve).on('error', reject)
      response.once('close', () => response.writableFinished || outgoing.destroy())
      outgoing.end(body)
    })
    const status = answer.statusCode ?? 502
    if (status < 300 || status >= 400) return { answer, status, headers: without(answer.headers, RESPONSE_SKIP) }
    answer.destroy()
    sendJson(response, 502, { error: '위쪽 MCP 서버가 리다이렉트로 응답했어요.' })
    return null
  }

  async function forwardMessages(request: IncomingMessage, response: ServerResponse, payload: Message | Message[]) {
    const isBatch = Array.isArray(payload)
    const { forwarded, refusals, listsTools, rewriteResponse, mergeBatch } = filterMessages([payload].flat(), hidden)
    if (forwarded.length === 0) {
      return refusals.length > 0 ? sendJson(response, 200, isBatch ? refusals : refusals[0]) : send(response, 202, {})
    }
    // Serialised again, so that the server parses exactly what was checked: a duplicate key, for example.
    const reply = await forward(request, response, JSON.stringify(isBatch ? forwarded : forwarded[0]))
    if (!reply) return
    const { answer, status, headers } = reply

    if (headers['content-type']?.toLowerCase().includes('text/event-stream')) {
      response.writeHead(status, headers).flushHeaders()
      for (const refusal of refusals) response.write(`event: message\ndata: ${JSON.stringify(refusal)}\n\n`)
      const filter = createSseFilter(rewriteResponse)
      for await (const chunk of answer.setEncoding('utf8')) response.write(filter.push(chunk))
      return void response.end(filter.end())
    }

    const text = await readText(answer)
    // Results can be large, and need no change.
    const value = isBatch || listsTools ? parseJson(text) : undefined
    if (value !== undefined) {
      const rewritten = rewriteResponse(value)
      sendJson(response, status, isBatch ? mergeBatch(rewritten) : rewritten, headers)
    } else if (refusals.length > 0) sendJson(response, 200, refusals, headers)
    else send(response, status, headers, text)
  }

  async function handle(request: IncomingMessage, response: ServerResponse) {
    if (request.url?.split('?')[0] !== path) return send(response, 404, TEXT_TYPE, '찾을 수 없어요.')
    if (request.method !== 'POST' && request.method !== 'DELETE') {
      return send(response, 405, { ...TEXT_TYPE, allow: 'POST, DELETE' }, '허용하지 않는 메서드예요.')
    }
    const body = await readText(request)
    if (!body) {
      const reply = await forward(request, response)
      return reply && pipeline(reply.answer, response.writeHead(reply.status, reply.headers))
    }
    if (request.method === 'DELETE') return refuseRequest(response, -32600, 'DELETE 요청에는 본문을 보낼 수 없어요.')
    const payload = parseJson(body)
    if (payload === undefined) return refuseRequest(response, -32700, '요청 본문이 올바른 JSON이 아니에요.')
    if (isRequestItem(payload) || (Array.isArray(payload) && payload.length > 0 && payload.every(isRequestItem))) {
      return forwardMessages(request, response, payload)
    }
    refuseRequest(response, -32600, '올바른 JSON-RPC 요청이 아니에요.')
  }

  const server = http.createServer(KEEP_CONNECTIONS, (request, response) => {
    handle(request, response).catch(() => {
      if (response.headersSent || response.destroyed) response.end()
      else sendJson(response, 502, { error: '위쪽 MCP 서버에 연결하지 못했어요.' })
    })
  })
  const port = await listenOnLoopback(server)
  const entry: HttpServerEntry = {
    name: upstream.name,
    type: 'http',
    url: `http://127.0.0.1:${port}${path}`,
    headers: [],
  }

  return {
    entry,
    async close() {
      agent.destroy()
      await closeAtOnce(server)
    },
  }
}

/** Starts a gate for each HTTP server. One that runs as a command has no address to proxy, and is omitted. */
export async function gateServers(servers: readonly McpServerEntry[]) {
  const gates: Awaited<ReturnType<typeof startReadOnlyGate>>[] = []
  const close = async () => void (await Promise.all(gates.map((gate) => gate.close())))
  try {
    for (const server of servers) if (server.type === 'http') gates.push(await startReadOnlyGate(server))
  } catch (error) {
    await close()
    throw error
  }
  return { servers: gates.map(({ entry }) => entry), close }
}
