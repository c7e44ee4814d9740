/*
 * Answers a request with server-sent events. The headers go out at once, progress follows at
 * intervals if the client gave a token, and `endEventStream` writes the replies and closes the
 * response. The timer notices that end by itself.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { wellFormed } from '../shared/cut-text.js'
import { fieldsOf } from '../shared/read-value.js'

const PROGRESS_MS = 15_000
const HEADERS = {
  'content-type': 'text/event-stream; charset=utf-8',
  'cache-control': 'no-cache',
  connection: 'keep-alive',
}

/**
 * JSON escapes line breaks, so a message fits on one `data` line; the blank line ends the event.
 */
const eventOf = (message: object) => `event: message\ndata: ${JSON.stringify(message, wellFormed)}\n\n`

export const wantsEventStream = ({ headers }: IncomingMessage) =>
  (headers.accept ?? '').split(',').some((entry) => entry.trim().toLowerCase().startsWith('text/event-stream'))

/**
 * Prevents the agent's time limit for a tool call that takes more than a minute: Claude Code needs headers, OpenCode
 * needs progress events.
 */
export function openEventStream(response: ServerResponse, params: unknown) {
  // `writeHead` alone would hold the headers back until the first write.
  response.writeHead(200, HEADERS).flushHeaders()
  const { progressToken } = fieldsOf(fieldsOf(params)._meta)
  if (progressToken === undefined) return
  let progress = 0
  const timer = setInterval(() => {
    // Stops at the first tick after the response has ended or its connection was lost.
    if (response.writableEnded || response.destroyed) return clearInterval(timer)
    const params = { progressToken, progress: ++progress }
    response.write(eventOf({ jsonrpc: '2.0', method: 'notifications/progress', params }))
  }, PROGRESS_MS).unref()
}

export const endEventStream = (response: ServerResponse, replies: readonly object[]) =>
  response.end(replies.map(eventOf).join(''))
