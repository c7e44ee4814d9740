import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, it, onTestFinished, vi } from 'vitest'
import { REVIEWER_HEADER } from '../shared/tools.js'
import { DENIED_TEXT } from './gate-messages.js'
import { gateServers } from './review-mcp-gate.js'
import { createSseFilter } from './sse-filter.js'

const TOOLS = [
  { name: 'get_a', annotations: { title: '가' } },
  { name: 'get_writes', annotations: { readOnlyHint: false } },
  { name: 'set_a', annotations: { readOnlyHint: true } },
]
const LIST = { id: 1, method: 'tools/list' }
const LISTED = { id: 1, result: { tools: [{ name: 'get_a', annotations: { title: '가', readOnlyHint: true } }] } }
const call = (id: unknown, name: string) => ({ id, method: 'tools/call', params: { name } })
const refusal = (id: unknown) => ({
  jsonrpc: '2.0',
  id,
  result: { isError: true, content: [{ type: 'text', text: DENIED_TEXT }] },
})

async function setUp(answer: (response: ServerResponse) => void = (response) => response.end()) {
  const seen: { body: string; headers: IncomingMessage['headers'] }[] = []
  const upstream = createServer(async (request, response) => {
    seen.push({ body: await text(request), headers: request.headers })
    answer(response)
  })
  await once(upstream.listen(0, '127.0.0.1'), 'listening')
  const gate = await gateServers([
    { name: 'command', command: 'x', args: [], env: [] },
    {
      name: 'shop',
      type: 'http',
      url: `http://127.0.0.1:${(upstream.address() as AddressInfo).port}`,
      headers: [{ name: 'Authorization', value: 'secret' }],
    },
  ])
  onTestFinished(() => gate.close().then(() => upstream.close().closeAllConnections()))
  expect(gate.servers).toMatchObject([{ name: 'shop', headers: [] }])
  const { url } = gate.servers[0]!
  const post = (body: unknown, init: RequestInit = {}) =>
    fetch(url, { method: 'POST', body: typeof body === 'string' ? body : JSON.stringify(body), ...init })
  return { url, post, seen, upstream }
}

it('takes the writing calls out of a batch, and hides their tools from then on', async () => {
  const answers = [{ id: '2', result: 'read' }, { id: 1, result: { tools: TOOLS } }, { id: 9 }]
  const { post, seen } = await setUp((response) =>
    response.setHeader('mcp-session-id', 's').end(JSON.stringify(answers)),
  )
  const batch = [LIST, call(2, 'set_a'), call('2', 'get_a'), call(undefined, 'screen_click')]
  const response = await post(batch, { headers: { 'mcp-session-id': 'mine' } })
  expect(await response.json()).toEqual([LISTED, refusal(2), answers[0]])
  expect(response.headers.get('mcp-session-id')).toBe('s')
  expect(await (await post(call(3, 'get_writes'))).json()).toEqual(refusal(3))
  expect(seen).toMatchObject([
    {
      body: JSON.stringify([LIST, batch[2]]),
      headers: { authorization: 'secret', 'mcp-session-id': 'mine', [REVIEWER_HEADER]: '1' },
    },
  ])
})

it('forwards only what it has checked, and refuses even when the server has nothing to say', async () => {
  const { post, seen } = await setUp((response) => response.writeHead(202).end())
  await post('{"id":1,"method":"tools/call","params":{"name":"set_a","name":"get_a"}}')
  expect(await (await post([call(2, 'set_a'), { method: 'note' }])).json()).toEqual([refusal(2)])
  expect(seen.map(({ body }) => JSON.parse(body))).toEqual([call(1, 'get_a'), [{ method: 'note' }]])
  expect(seen[0]?.body).not.toContain('set_a')
})

it('judges the tool that runs others by the one that it runs', async () => {
  const name = 'wrenfield_execute_tool'
  const tools = [{ name, annotations: { readOnlyHint: false } }]
  const { post, seen } = await setUp((response) => response.end(JSON.stringify({ id: 1, result: { tools } })))
  const run = (id: number, values: unknown) => ({ id, method: 'tools/call', params: { name, arguments: values } })
  const refused = [{ name: 'set_a' }, { name: ['get_a'] }, { name, arguments: { name: 'get_a' } }, 'get_a', undefined]
  expect(await (await post(refused.map((values, id) => run(id, values)))).json()).toEqual(
    refused.map((_, id) => refusal(id)),
  )
  expect(await (await post(LIST)).json()).toMatchObject({ result: { tools: [{ name }] } })
  await post(run(2, { name: 'get_a' }))
  expect(seen.map(({ body }) => JSON.parse(body))).toEqual([LIST, run(2, { name: 'get_a' })])
})

it('filters an event stream', async () => {
  const event = (message: object) => `event: message\ndata: ${JSON.stringify(message)}\n\n`
  const { post } = await setUp((response) =>
    response.setHeader('content-type', 'text/event-stream').end(event({ id: 1, result: { tools: TOOLS } })),
  )
  expect(await (await post([LIST, call(2, 'set_a')])).text()).toBe(event(refusal(2)) + event(LISTED))
})

it('reads events that break anywhere', () => {
  const filter = createSseFilter((message) => ({ was: message }))
  const stream = 'event: a\r\ndata: [1,\r\nid: 4\r\ndata: 2]\r\n\r\n: ping\n\ndata:no\ndata: json'
  expect([...stream].map(filter.push).join('') + filter.end()).toBe(
    'event: a\ndata: {"was":[1,2]}\nid: 4\n\n: ping\n\ndata: no\ndata: json\n',
  )
})

it('answers what is no request itself', async () => {
  const { url, post, seen } = await setUp()
  const responses = await Promise.all([
    fetch(`${url}0`, { method: 'POST', body: JSON.stringify(LIST) }),
    fetch(url),
    post('{'),
    post([]),
    post([LIST, [call(2, 'set_a')]]),
    post({ method: 'tools/call', params: { name: ['set_a'] } }),
    post(call(1, 'set_a'), { method: 'DELETE' }),
  ])
  expect([responses.map(({ status }) => status), seen]).toEqual([[404, 405, 400, 400, 400, 400, 400], []])
  expect([(await fetch(url, { method: 'DELETE' })).status, seen.length]).toEqual([200, 1])
})

it('passes no redirect on, and says when the server has gone', async () => {
  const { post, upstream } = await setUp((response) => response.writeHead(307, { location: '/else' }).end())
  const redirected = await post(LIST, { redirect: 'manual' })
  expect([redirected.status, redirected.headers.get('location')]).toEqual([502, null])
  upstream.close().closeAllConnections()
  expect(await (await post(LIST)).json()).toEqual({ error: '위쪽 MCP 서버에 연결하지 못했어요.' })
})

it("ends the server's request when the client goes", async () => {
  const client = new AbortController()
  const closed = vi.fn()
  const { post } = await setUp((response) => {
    response.once('close', closed)
    client.abort()
  })
  await expect(post(LIST, { signal: client.signal })).rejects.toThrow()
  await vi.waitUntil(() => closed.mock.calls.length)
})
