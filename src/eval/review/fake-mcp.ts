/*
 * Serves just enough JSON-RPC over loopback HTTP for an MCP client to initialize, list two tools
 * and call them. A POST body is noted in the shared arrays first and then answered through
 * responseFor, so a client that has its reply can rely on the call being recorded. startFakeMcp
 * returns those same arrays, which keep growing until close is called.
 */
import { createServer } from 'node:http'
import { text } from 'node:stream/consumers'
import { closeAtOnce, listenOnLoopback } from '../../base/loopback.js'
import { fieldsOf, parseJson, textOr } from '../../shared/read-value.js'

export const FAKE_SERVER_NAME = 'probe-fake'
const SESSION = { 'mcp-session-id': 'probe-session' }

export const toolListResult = () => ({
  tools: [
    { name: 'get_crm_live_campaign', description: '캠페인 조회', inputSchema: { type: 'object' } },
    { name: 'set_crm_live_campaign_status', description: '캠페인 상태 변경', inputSchema: { type: 'object' } },
  ],
})

function responseFor(message: Record<string, unknown>) {
  // A message without an id is a notification and gets no answer. An id of null is still present,
  // so it is answered.
  if (!Object.hasOwn(message, 'id')) return null
  const { id, method } = message
  const { protocolVersion, name } = fieldsOf(message.params)
  const answer = (result: object) => ({ jsonrpc: '2.0', id, result })
  if (method === 'tools/list') return answer(toolListResult())
  // The name is echoed without a look at the tool list, so a call to an unknown tool succeeds too.
  if (method === 'tools/call') return answer({ content: [{ type: 'text', text: `ok:${name}` }], isError: false })
  // A client that tries a newer way of discovery first then falls back to `initialize`.
  if (method !== 'initialize') {
    return { jsonrpc: '2.0', id, error: { code: -32601, message: `지원하지 않는 MCP method예요: ${method}` } }
  }
  // The client's own protocol version is sent back, with a fixed one as the fallback.
  return answer({
    protocolVersion: textOr(protocolVersion, '2025-06-18'),
    capabilities: { tools: { listChanged: false } },
    serverInfo: { name: FAKE_SERVER_NAME, version: '0.0.0' },
  })
}

/**
 * The prefix test also accepts an entry with parameters, such as text/event-stream;q=0.9.
 */
const wantsEventStream = (accept = '') =>
  accept.split(',').some((type) => type.trim().toLowerCase().startsWith('text/event-stream'))

export interface FakeRequest {
  method?: string
  accept?: string
  session?: string | string[]
  bodyHead: string
}

/** An MCP server with one reading and one writing tool, which notes all that reaches it. */
export async function startFakeMcp() {
  const calls: string[] = []
  const methods: string[] = []
  const requests: FakeRequest[] = []

  const server = createServer(async (request, response) => {
    const body = await text(request).catch(() => '')
    const { accept, 'mcp-session-id': session } = request.headers
    // Noted before the method is checked, so GET and DELETE requests show up here as well. The
    // body is cut to 240 characters.
    requests.push({ method: request.method, accept, session, bodyHead: body.slice(0, 240) })
    if (request.method !== 'POST') return response.writeHead(200, { 'content-type': 'text/plain' }).end('ok')
    const payload = parseJson(body) ?? []
    // flat lets a single message and a batch take the same path; payload keeps the original shape
    // for the reply.
    const messages = [payload].flat().map(fieldsOf)
    for (const { method, params } of messages) {
      if (typeof method === 'string') methods.push(method)
      if (method === 'tools/call') calls.push(String(fieldsOf(params).name))
    }
    const answers = messages.flatMap((message) => responseFor(message) ?? [])
    // Reached when a body held notifications alone or no messages; the client gets 202 and no
    // body.
    if (answers.length === 0) return response.writeHead(202, SESSION).end()
    if (wantsEventStream(accept)) {
      const headers = { ...SESSION, 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-cache' }
      const events = answers.map((answer) => `event: message\ndata: ${JSON.stringify(answer)}\n\n`)
      return response.writeHead(200, headers).end(events.join(''))
    }
    // A batch is answered with an array even when it has one answer, and a single message with a
    // bare object.
    const json = JSON.stringify(Array.isArray(payload) ? answers : answers[0])
    return response.writeHead(200, { ...SESSION, 'content-type': 'application/json' }).end(json)
  })
  const url = `http://127.0.0.1:${await listenOnLoopback(server)}/mcp`

  return {
    entry: { name: FAKE_SERVER_NAME, type: 'http' as const, url, headers: [] },
    calls,
    methods,
    requests,
    close: () => closeAtOnce(server),
  }
}
