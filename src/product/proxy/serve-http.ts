/*
 * Takes JSON-RPC messages by HTTP POST and hands them to the proxy. The origin, the secret and the
 * method are checked before the body is read, so a refused caller costs little. The entries of a
 * batch run one after another, and their replies keep that order. A quick answer goes out as plain
 * JSON; one that takes 20 seconds becomes an event stream if the caller accepts that.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { endEventStream, openEventStream, wantsEventStream } from '../../base/event-stream.js'
import { isForeign, isSameSecret, KEEP_CONNECTIONS, listenOnLoopback, readBody } from '../../base/loopback.js'
import { wellFormed } from '../../shared/cut-text.js'
import { fieldsOf, parseJson } from '../../shared/read-value.js'
import { REVIEWER_HEADER } from '../../shared/tools.js'
import { SEARCH_PROFILE } from '../search-profile.js'
import type { McpProxy } from './create-proxy.js'

const LONGEST_BODY = 32 * 1024 * 1024
/** A call that still runs then is answered as an event stream. */
const STREAM_AFTER_MS = 20_000
const JSON_TYPE = { 'content-type': 'application/json' }

/** Serves the proxy on loopback, to callers that know the secret. Resolves with the port. */
export async function serveHttp(
  proxy: Pick<McpProxy, 'handle'>,
  { port, secret }: { port: number; secret: string | null },
) {
  async function answer(request: IncomingMessage, response: ServerResponse) {
    // The length is counted in bytes: a Hangul syllable is one character but three bytes in UTF-8.
    const send = (status: number, headers: object = {}, body = '') =>
      response.writeHead(status, { ...headers, 'content-length': Buffer.byteLength(body) }).end(body)
    if (isForeign(request)) return send(403)
    if (secret !== null && !isSameSecret(request.headers.authorization ?? '', `Bearer ${secret}`)) return send(401)
    if (request.method !== 'POST') return send(405, { allow: 'POST' })
    // It also fails when the caller disconnects; then the 413 is not delivered.
    const body = await readBody(request, LONGEST_BODY).catch(() => null)
    if (body === null) return send(413, { connection: 'close' })
    const message = parseJson(body)
    if (message === undefined) {
      // The id is null because it can't be known from a body that doesn't parse.
      const error = { code: -32700, message: 'JSON 을 읽지 못했어요.' }
      return send(400, JSON_TYPE, JSON.stringify({ jsonrpc: '2.0', id: null, error }))
    }
    const profile = new URL(request.url!, 'http://localhost').searchParams.get('profile')
    const isReviewer = REVIEWER_HEADER in request.headers
    // Opening the stream sends the status and headers, so from then on the replies can only follow
    // as events. For a caller that doesn't accept streams nothing happens here, and it waits for
    // the JSON.
    const timer = setTimeout(() => {
      if (wantsEventStream(request)) openEventStream(response, fieldsOf(message).params)
    }, STREAM_AFTER_MS)
    const replies: object[] = []
    for (const entry of Array.isArray(message) ? message : [message]) {
      // An unknown profile counts as 'full'.
      const reply = await proxy.handle(entry, profile === SEARCH_PROFILE ? profile : 'full', isReviewer)
      if (reply) replies.push(reply)
    }
    // Must stop before the reply is sent, or the timer could later open a stream on a finished
    // response.
    clearTimeout(timer)
    if (response.headersSent) return endEventStream(response, replies)
    // No entry had a reply, as with notifications.
    if (replies.length === 0) return send(202)
    // A batch is answered with an array even when it holds a single reply.
    send(200, JSON_TYPE, JSON.stringify(Array.isArray(message) ? replies : replies[0], wellFormed))
  }

  const server = createServer(KEEP_CONNECTIONS, (request, response) => {
    // It fails when the caller has disconnected.
    answer(request, response).catch(() => response.destroy())
  })
  return listenOnLoopback(server, port)
}
