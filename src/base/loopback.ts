import { createHash, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import type { Server as HttpServer, IncomingMessage } from 'node:http'
import type { AddressInfo, Server } from 'node:net'

/**
 * Leaves it to the client to close an idle connection. After a busy moment the server's own timer could close one on
 * which a request has just been sent.
 */
export const KEEP_CONNECTIONS = { keepAliveTimeout: 0 }

/** Listens for this computer only, and resolves with the port. */
export async function listenOnLoopback(server: Server, port = 0) {
  await once(server.listen(port, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
}

/** Closes a server without waiting for its open requests. */
export const closeAtOnce = (server: HttpServer) =>
  new Promise<void>((resolve) => server.close(() => resolve()).closeAllConnections())

/** Reads a request's text. What exceeds the limit is discarded, so that the refusal can still be sent. */
export const readBody = (request: IncomingMessage, maxBytes: number) =>
  new Promise<string>((resolve, reject) => {
    const chunks: Buffer[] = []
    let size = 0
    request.on('data', (chunk: Buffer) => {
      size += chunk.length
      if (size > maxBytes) reject(new Error('본문이 너무 커요'))
      else chunks.push(chunk)
    })
    request.on('end', () => resolve(Buffer.concat(chunks).toString()))
    request.on('error', reject)
  })

/** True for a web page's request, also after DNS rebinding: its `Origin` or `Host` header shows that. */
export const isForeign = ({ headers: { origin, host = '' } }: IncomingMessage) =>
  origin !== undefined || !/^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/i.test(host)

const digest = (text: string) => createHash('sha256').update(text).digest()

/** Takes the same time wherever the two differ. */
export const isSameSecret = (given: string, secret: string) => timingSafeEqual(digest(given), digest(secret))
