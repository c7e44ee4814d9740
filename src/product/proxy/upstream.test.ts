/*
 * Runs the upstream client against a real HTTP server on the loopback interface and checks which
 * result or error comes out of a status and body. Each case stores its reply in a shared variable
 * before it calls, and the server answers any request with it, so the cases must run one after
 * another.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createUpstream } from './upstream.js'

let reply: [status: number, body: string]
const server = createServer((_request, response) => response.writeHead(reply[0]).end(reply[1]))
// Port 0 lets the system pick a free port, which is known only once the server listens.
beforeAll(() => new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening)))
afterAll(() => void server.close())

test.each<[string, number, string, string | object, boolean?]>([
  ['a refused login', 401, '{"error":"invalid_token","error_description":"x"}', /다시 로그인해 주세요/],
  ['a failing gateway', 500, '{"error":"Internal Server Error"}', /^렌필드 MCP HTTP 500$/],
  [
    'a failing gateway after a change',
    502,
    '<html>',
    /응답을 읽지 못했어요 \(HTTP 502\)\. .*결과를 먼저 확인하세요/,
    true,
  ],
  ['an answer without a result', 200, '{}', /^렌필드 MCP 응답을 읽지 못했어요 \(HTTP 200\)$/],
  ['a change without a result', 200, '{}', /결과를 먼저 확인하세요/, true],
  ["the tool server's own error", 400, '{"error":{"code":-32602,"message":"no such tool"}}', /^no such tool$/],
  ['a result', 200, '{"result":{"content":[]}}', { result: { content: [] } }],
])('%s', async (_name, status, body, expected, isWriting = false) => {
  reply = [status, body]
  const call = createUpstream(`http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`)
  const answer = await call({ method: 'tools/call', token: 'made-up', isWriting })
  if (expected instanceof RegExp) {
    // A pattern stands for an error reply. Even a 401 resolves with one instead of throwing,
    // because the default `renewToken` returns false.
    expect(answer).toEqual({ error: { code: expect.any(Number), message: expect.stringMatching(expected) } })
  } else expect(answer).toEqual(expected)
})
