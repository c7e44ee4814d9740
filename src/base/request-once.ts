import http from 'node:http'
import https from 'node:https'

/**
 * Asks a server and reads its whole answer. Unlike `fetch` it asks only once: that one goes on for as long as it may
 * where a server takes the connection and hangs up.
 */
export function requestOnce(
  url: URL,
  { method, headers, signal }: { method: string; headers: Record<string, string>; signal: AbortSignal },
): Promise<Response> {
  const { request } = url.protocol === 'https:' ? https : http
  return new Promise((resolve, reject) => {
    const sent = request(url, { method, headers, signal, agent: false }, (answer) => {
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
