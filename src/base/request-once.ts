import { openRequest } from './system-network.js'

/**
 * Asks a server and reads its whole answer. Unlike `fetch` it asks only once: that one goes on for as long as it may
 * where a server takes the connection and hangs up.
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
