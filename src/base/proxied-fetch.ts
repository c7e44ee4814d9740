/*
 * Gives `fetch` a way through the system's proxy. The wrapper looks up the proxy for an address
 * and hands the call to the original function when there is none or the address can't be parsed.
 * Otherwise it builds a `Request`, sends it with `openRequest`, follows redirects itself, and
 * turns Node's answer back into a web `Response`.
 */
import type { IncomingMessage } from 'node:http'
import { Readable } from 'node:stream'
import { openRequest, proxyFor } from './system-network.js'

const MAX_REDIRECTS = 20
const REDIRECTS = new Set([301, 302, 303, 307, 308])
const WITHOUT_BODY = new Set([204, 205, 304])

function toResponse(answer: IncomingMessage, url: URL) {
  const { statusCode: status = 0, headersDistinct } = answer
  const headers = new Headers()
  for (const [name, values = []] of Object.entries(headersDistinct))
    for (const value of values) headers.append(name, value)
  // A `Response` with one of these statuses must have a null body, so the answer is drained here
  // instead.
  if (WITHOUT_BODY.has(status)) answer.resume()
  const body = WITHOUT_BODY.has(status) ? null : (Readable.toWeb(answer) as ReadableStream)
  // A constructed `Response` has an empty `url`; an own property hides that getter.
  return Object.defineProperty(new Response(body, { status, headers }), 'url', { value: url.href })
}

async function fetchThroughProxy(request: Request): Promise<Response> {
  const { signal, redirect } = request
  const headers = new Headers(request.headers)
  let { method } = request
  let url = new URL(request.url)
  // Held in memory whole, because a 307 or 308 sends the same body again.
  let body = request.body && Buffer.from(await request.arrayBuffer())
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const sent = await openRequest(url, {
      method,
      headers: { 'user-agent': 'node', ...Object.fromEntries(headers) },
      signal,
    })
    const answer = await new Promise<IncomingMessage>((resolve, reject) => {
      sent.on('response', resolve).on('error', reject).end(body)
    })
    const {
      statusCode = 0,
      headers: { location },
    } = answer
    if (!REDIRECTS.has(statusCode) || !location || redirect === 'manual') return toResponse(answer, url)
    answer.destroy()
    if (redirect === 'error') throw new Error('unexpected redirect')
    const next = new URL(location, url)
    // Credentials meant for one origin must not reach another.
    if (next.origin !== url.origin) for (const secret of ['authorization', 'cookie']) headers.delete(secret)
    // 301, 302 and 303 go on as a GET without a body; 307 and 308 keep both.
    if (statusCode <= 303 && method !== 'HEAD') {
      method = 'GET'
      body = null
      for (const name of ['content-type', 'content-length']) headers.delete(name)
    }
    url = next
  }
  throw new Error('redirect count exceeded')
}

/** Wraps Node's `fetch`, which supports no proxy. Addresses without a proxy still use it. */
export function withSystemProxy(direct: typeof fetch): typeof fetch {
  return async (input, init) => {
    const url = URL.parse(input instanceof Request ? input.url : String(input))
    if (!url || !(await proxyFor(url))) return direct(input, init)
    const request = new Request(input, init)
    return fetchThroughProxy(request).catch((cause) => {
      throw request.signal.aborted ? request.signal.reason : new TypeError('fetch failed', { cause })
    })
  }
}
