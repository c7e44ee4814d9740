import { createHash, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import type { Server as HttpServer } from 'node:http'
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

const digest = (text: string) => createHash('sha256').update(text).digest()

/** Takes the same time wherever the two differ. */
export const isSameSecret = (given: string, secret: string) => timingSafeEqual(digest(given), digest(secret))
