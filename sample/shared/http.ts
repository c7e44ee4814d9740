import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

const LONGEST_BODY = 64 * 1024

/** The id of an upload or a conversation in a path. */
export const LONG_ID = /(?<=\/)[0-9a-f]{24}(?=\/|$)/
export const newLongId = () => randomBytes(12).toString('hex')

/** Listens for this computer only, and resolves with the port. */
export async function listen(server: Server, port = 0) {
  await once(server.listen(port, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
}

/** Closes a server without waiting for its open requests. */
export const closeServer = (server: Server) =>
  new Promise<void>((resolve) => server.close(() => resolve()).closeAllConnections())

/** Ends a request with a status, a machine-readable code and a sentence for the user. */
export class HttpError extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
    readonly fields?: Record<string, string>,
  ) {
    super(message)
  }
}

/** Requests of a page have an `origin` or `sec-fetch-site` header; those of the desktop app have neither. */
export function requireDesktopApp({ headers }: Pick<IncomingMessage, 'headers'>) {
  if (headers.origin ?? headers['sec-fetch-site'] ?? headers['x-wrenfield-desktop'] !== '1') {
    throw new HttpError(403, 'not_desktop', '데스크톱 앱에서만 쓸 수 있어요.')
  }
}

export function readCookies(request: Pick<IncomingMessage, 'headers'>) {
  const pairs = (request.headers.cookie ?? '').split(';').map((pair) => pair.trim().split('='))
  return new Map(pairs.map(([name, ...value]) => [name!, value.join('=')]))
}

export async function readBytes(request: IncomingMessage, longest = LONGEST_BODY) {
  const parts: Buffer[] = []
  let size = 0
  for await (const part of request as AsyncIterable<Buffer>) {
    size += part.length
    if (size > longest) throw new HttpError(413, 'too_large', '보낸 내용이 너무 커요.')
    parts.push(part)
  }
  return Buffer.concat(parts)
}

export const readBody = async (request: IncomingMessage, longest?: number) =>
  (await readBytes(request, longest)).toString()

/** Reads a JSON object. Requiring the JSON content type rejects simple form posts of other sites. */
export async function readJson(request: IncomingMessage, longest?: number): Promise<Record<string, unknown>> {
  if (!request.headers['content-type']?.startsWith('application/json')) {
    throw new HttpError(415, 'not_json', 'JSON으로 보내 주세요.')
  }
  try {
    const body: unknown = JSON.parse(await readBody(request, longest))
    if (typeof body === 'object' && body !== null && !Array.isArray(body)) return body as Record<string, unknown>
  } catch (error) {
    if (error instanceof HttpError) throw error
  }
  throw new HttpError(400, 'bad_json', '보낸 내용을 읽지 못했어요.')
}

export function sendJson(
  response: ServerResponse,
  status: number,
  body: unknown,
  headers: Record<string, string> = {},
) {
  response.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'cache-control': 'no-store',
    ...headers,
  })
  response.end(JSON.stringify(body))
}

export function redirect(response: ServerResponse, location: string) {
  response.writeHead(303, { location, 'cache-control': 'no-store' })
  response.end()
}
