import { openRequest } from './system-network.js'

/**
 * Sends one request and reads the whole response. `fetch` would retry until its time limit when a server accepts the
 * connection and closes it.
 */
export async function requestOnce(
  url: URL,
  { method, headers, signal }: { method: string; headers: Record<string, string>; signal: AbortSignal },
): Promise<Response> {
  const sent = await openRequest(url, { method, headers, signal, agent: false })
  return new Promise((resolve, reject) => {
    sent.on('response', (answer) => {
      const parts: Buffer[] = []
      answer.on('data', (part: Buffer) => parts.push(part))
      answer.on('error', reject)
      answer.on('end', () => {
        const body = Buffer.concat(parts)
        try {
          resolve(new Response(body.length > 0 ? body : null, { status: answer.statusCode }))
        } catch (error) {
          // A status that HTTP doesn't have.
          reject(error)
        }
      })
    })
    sent.on('error', reject)
    sent.end()
  })
}
