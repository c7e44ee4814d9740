/*
 * Tests the MCP server both over real loopback HTTP and through `handleRpc`, which skips the
 * origin and secret checks. `serve` starts a server with the given handlers and closes it when the
 * test finishes. Tests of order and cancellation hold a handler at a known point with `signal`
 * promises instead of delays, and tests that depend on time use fake timers.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ToolDefinition } from '../../shared/tools.js'
import { createScreenMcpServer, type McpServerOptions } from './mcp-server.js'
import { failResult, McpInputError, textResult } from './tool-results.js'

async function serve(handlers: Record<string, ToolDefinition['handler']>, options: Partial<McpServerOptions> = {}) {
  const tools = Object.entries(handlers).map(([name, handler]) => ({
    name,
    description: name,
    inputSchema: { type: 'object' },
    handler,
  }))
  const server = createScreenMcpServer({ tools, ...options })
  const { url, secret } = await server.listen()
  onTestFinished(() => server.close())
  // Built once from the first secret, so `post` still sends the old one after a rotation.
  const headers = { authorization: `Bearer ${secret}` }
  const request = (name: string) => ({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name } })
  return {
    server,
    url,
    headers,
    post: (name: string, signal?: AbortSignal) =>
      fetch(url, { method: 'POST', headers, body: JSON.stringify(request(name)), signal }),
    // The whole body becomes text, so a test can search a result and an error alike.
    call: async (name: string) => JSON.stringify((await server.handleRpc(request(name))).body),
  }
}

/**
 * A promise that is resolved from outside. The executor runs at once, so `fire` is already the
 * real resolver when it is returned.
 */
function signal() {
  let fire = () => {}
  const fired = new Promise<void>((resolve) => (fire = resolve))
  return { fire, fired }
}

test('an MCP client lists and calls tools, and each call is logged', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tool-log-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const logFile = join(folder, 'calls.log')
  const { server, url, headers } = await serve(
    {
      // These handlers do without `defineTool`, so a plain Error reaches the dispatcher and
      // becomes -32000 instead of a refusal.
      bad: () => Promise.reject(new McpInputError('잘못된 값')),
      broken: () => Promise.reject(new Error('고장')),
      refuse: async () => failResult('안 돼요'),
      echo: async ({ text }) => textResult(String(text)),
    },
    { instructions: '안내', logFile },
  )
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
  expect(client.getInstructions()).toBe('안내')
  expect((await client.listTools()).tools.map(({ name }) => name)).toEqual(['bad', 'broken', 'refuse', 'echo'])
  // An unknown tool fails before it reaches the queue, which writes the log, so this call has no
  // line below.
  await expect(client.callTool({ name: 'none' })).rejects.toMatchObject({ code: -32602 })
  await expect(client.callTool({ name: 'bad' })).rejects.toMatchObject({ code: -32602 })
  await expect(client.callTool({ name: 'broken' })).rejects.toMatchObject({ code: -32000 })
  // The client gets a refusal as ordinary text without `isError`, while the log still records `ok:
  // false`.
  expect(await client.callTool({ name: 'refuse' })).toEqual(textResult('실패: 안 돼요'))
  // Two syllables of three UTF-8 bytes each, 50,000 times, make the 300,000 bytes expected in the
  // log. Counting characters would give 100,000.
  const text = '한글'.repeat(50_000)
  expect(await client.callTool({ name: 'echo', arguments: { text } })).toEqual(textResult(text))
  // A page may have cut its own text within an emoji, for which an agent drops the whole message.
  expect(await client.callTool({ name: 'echo', arguments: { text: '세일 🎉'.slice(0, -1) } })).toEqual(
    textResult('세일 \ufffd'),
  )
  await client.close()
  // Closing waits for the pending log writes, so the file is complete when it is read.
  await server.close()
  const lines = (await readFile(logFile, 'utf8')).trim().split('\n')
  expect(lines.map((line) => JSON.parse(line))).toMatchObject([
    { tool: 'bad', ok: false, error: '잘못된 값' },
    { tool: 'broken', ok: false, bytes: 0, error: '고장' },
    { tool: 'refuse', ok: false },
    { tool: 'echo', ok: true, bytes: 300_000 },
    { tool: 'echo', ok: true },
  ])
})

test('web pages, strangers and malformed requests get nothing', async () => {
  const { server, url, headers } = await serve({})
  // Still valid JSON with spaces after it, so in the padded case only the limit of 1 MiB can cause
  // the 400.
  const ping = '{"jsonrpc":"2.0","id":1,"method":"ping"}'
  // The order of the checks shows here: a foreign origin gets 403 even with the right secret, and
  // a notification gets 202 without one.
  const cases: [RequestInit, number][] = [
    [{ method: 'POST', body: ping, headers: { ...headers, origin: 'https://shop.test' } }, 403],
    [{ method: 'POST', body: ping }, 401],
    [{ method: 'POST', body: ping, headers: { authorization: 'Bearer wrong' } }, 401],
    [{ method: 'POST', body: '{"jsonrpc":"2.0","method":"notifications/initialized"}' }, 202],
    [{ method: 'POST', body: '{', headers }, 400],
    [{ method: 'POST', body: `[${ping}]`, headers }, 400],
    [{ method: 'POST', body: ping + ' '.repeat(1024 * 1024), headers }, 400],
    [{ method: 'DELETE', headers }, 405],
    [{}, 401],
    [{ headers: { ...headers, accept: 'text/event-stream' } }, 405],
  ]
  for (const [index, [init, status]] of cases.entries()) {
    // The index is compared too, so that a failure names its case.
    expect([index, (await fetch(url, init)).status]).toEqual([index, status])
  }
  // Methods are recorded only for authorized requests that parse. The posts with the right secret
  // all fail before that point.
  expect(server.seenMethods).toEqual([])
})

// A known version is echoed, and an unknown one gets the newest.
test.each([
  ['2025-06-18', '2025-06-18'],
  ['1999-01-01', '2025-11-25'],
])('a client that speaks version %s is answered in %s', async (protocolVersion, answered) => {
  const { server } = await serve({})
  const { body } = await server.handleRpc({ method: 'initialize', params: { protocolVersion } })
  expect(body).toMatchObject({ result: { protocolVersion: answered } })
})

test('a new secret locks out the old caller and drops its queued call', async () => {
  const [started, release] = [signal(), signal()]
  const queued = vi.fn(async () => textResult('queued'))
  const { server, call, post } = await serve({
    queued,
    async slow(_, { signal }) {
      started.fire()
      await release.fired
      return textResult(`aborted ${signal.aborted}`)
    },
  })
  // Both calls join the queue at once, in generation 0, and `queued` waits behind `slow`.
  const calls = [call('slow'), call('queued')]
  await started.fired
  // This raises the generation to 1 and aborts `slow`. Once `slow` returns, `queued` still belongs
  // to generation 0 and is answered without running.
  const secret = server.rotateSecret()
  release.fire()
  expect(await calls[0]).toContain('aborted true')
  expect(await calls[1]).toContain('이전 실행의 대기 도구는 실행하지 않아요.')
  expect((await post('queued')).status).toBe(401)
  expect(queued).not.toHaveBeenCalled()
  expect(server.mcpServerEntry().headers).toEqual([{ name: 'Authorization', value: `Bearer ${secret}` }])
})

test('a stalled call is answered at the limit and holds the queue for twice as long', async () => {
  const next = vi.fn(async () => textResult('next'))
  const { call } = await serve({ next, stalled: () => new Promise(() => {}) }, { toolTimeoutMs: 2000 })
  // Set before the calls, because the queue creates its timers when a call starts.
  vi.useFakeTimers()
  try {
    const calls = [call('stalled'), call('next')]
    // With a limit of 2000 ms the stalled call is answered at 2000, but the queue is held until
    // 4000. At 3999 `next` must still be waiting, and one more millisecond lets it run.
    await vi.advanceTimersByTimeAsync(3999)
    expect(await calls[0]).toContain('실패: 도구 실행이 2초 안에 끝나지 않았어요.')
    expect(next).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1)
    expect(await calls[1]).toContain('next')
  } finally {
    vi.useRealTimers()
  }
})

test('a client that goes away aborts its call', async () => {
  const client = new AbortController()
  const aborted = signal()
  const { post } = await serve({
    async wait(_, context) {
      // The listener is in place before the client leaves. The closed response then aborts the
      // caller's signal, which the queue passes on to the handler's own.
      context.signal.addEventListener('abort', aborted.fire)
      client.abort()
      await aborted.fired
      return textResult('')
    },
  })
  await expect(post('wait', client.signal)).rejects.toThrow()
  // If the abort never came, the test would hang here until it timed out.
  await aborted.fired
})

test('a long call has its headers at once, and reports progress until it ends', async () => {
  const finish = signal()
  const { url, headers } = await serve({ slow: () => finish.fired.then(() => textResult('끝')) })
  // Only intervals are faked, so the queue's own time limit stays on the real clock.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const params = { name: 'slow', _meta: { progressToken: 7 } }
  // `finish` has not fired yet, so this resolves only if the headers are sent before the tool
  // ends.
  const response = await fetch(url, {
    method: 'POST',
    headers: { ...headers, accept: 'text/event-stream' },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params }),
  })
  vi.advanceTimersByTime(20_000)
  finish.fire()
  // The text is complete only when the stream ends. The `s` flag lets the pattern span lines, and
  // progress must come before the result.
  expect(await response.text()).toMatch(/notifications\/progress.*"progressToken":7.*끝/s)
})
