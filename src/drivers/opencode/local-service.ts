import { randomInt, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { listenOnLoopback } from '../../base/loopback.js'

interface Change {
  method: 'POST' | 'PATCH'
  body: object
}

/**
 * The service takes its port seconds later. Until then the system could give a higher one to any connection that a program
 * opens.
 */
async function findFreePort(): Promise<number> {
  const server = createServer()
  const port = await listenOnLoopback(server, randomInt(20_000, 32_000)).catch(() => listenOnLoopback(server))
  await once(server.close(), 'close')
  return port
}

/**
 * The HTTP service that OpenCode and the free engine open beside ACP. It holds the keys and runs commands, so every
 * start gets a new password.
 */
export async function createLocalService(userName: string) {
  const port = await findFreePort()
  const password = randomUUID()
  const url = `http://127.0.0.1:${port}`
  const authorization = `Basic ${Buffer.from(`${userName}:${password}`).toString('base64')}`

  return {
    url,
    password,
    args: ['acp', '--hostname', '127.0.0.1', '--port', String(port)],
    env: { OPENCODE_SERVER_USERNAME: userName, OPENCODE_SERVER_PASSWORD: password },

    /** Sends a GET, unless there is a `change`. Throws `failure` for an error status. */
    async request<Answer>(path: string, failure: string, signal: AbortSignal, change?: Change): Promise<Answer> {
      const response = await fetch(url + path, {
        headers: { authorization, 'content-type': 'application/json' },
        signal,
        ...(change && { method: change.method, body: JSON.stringify(change.body) }),
      })
      if (response.ok) return (await response.json()) as Answer
      await response.body?.cancel()
      throw new Error(failure)
    },
  }
}

export type LocalService = Awaited<ReturnType<typeof createLocalService>>
