// Runs the proxy of the app in WRENFIELD_TEST_APP_DIR, read-only, against a small upstream on loopback.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { text } from 'node:stream/consumers'
import { childProcesses } from '../src/base/child-processes.js'
import { closeAtOnce, listenOnLoopback } from '../src/base/loopback.js'
import { modulePath } from './packaged-app.js'
import { ensure } from './tooling.js'

/**
 * 2,000 rows with names of at least 60 characters, over 120,000 characters in all. The check below
 * expects the proxy to answer such a result with a handle.
 */
const ROWS = Array.from({ length: 2_000 }, (_, index) => ({ id: index, name: `상품 ${index}`.padEnd(60, '.') }))
/**
 * Only `delete_product` is marked as not read-only, which makes it the one that read mode has to
 * refuse.
 */
const TOOLS = ['get_shop', 'list_products', 'delete_product'].map((name) => ({
  name,
  inputSchema: { type: 'object' },
  annotations: { readOnlyHint: name !== 'delete_product' },
}))

/**
 * Answers `tools/list` with the tools and anything else with a successful result. `called` records
 * the tool calls that really arrive, which lets main tell a refusal by the proxy from an answer by
 * the upstream.
 */
async function startUpstream() {
  const called: string[] = []
  const server = createServer(async (request, response) => {
    const { id, method, params } = JSON.parse(await text(request))
    if (method === 'tools/call') called.push(params.name)
    const data = params.name === 'list_products' ? { rows: ROWS } : { shop: 'one' }
    const result =
      method === 'tools/list' ? { tools: TOOLS } : { content: [], structuredContent: { success: true, data } }
    response.setHeader('content-type', 'application/json').end(JSON.stringify({ jsonrpc: '2.0', id, result }))
  })
  return { server, called, url: `http://127.0.0.1:${await listenOnLoopback(server)}/mcp` }
}

export async function main() {
  const app = process.env.WRENFIELD_TEST_APP_DIR
  ensure(app, 'WRENFIELD_TEST_APP_DIR 값이 필요합니다.')
  const upstream = await startUpstream()
  // Port 0 lets the system choose, so the proxy has to report its port on stdout. Stdin carries
  // the route command, and errors go straight to this program's output.
  const proxy = childProcesses.start(process.execPath, [modulePath(app, 'mcp-proxy')], {
    stdio: ['pipe', 'pipe', 'inherit'],
    env: { WRENFIELD_MCP_URL: upstream.url, WRENFIELD_PROXY_HTTP_PORT: '0', WRENFIELD_PROXY_EVAL_MODE: 'read' },
  })
  try {
    // If the proxy ends before it prints anything, the exit event settles the race. Its exit code
    // doesn't match the pattern below, so the check fails with a message instead of waiting.
    const [line] = await Promise.race([once(proxy.stdout!, 'data'), once(proxy, 'exit')])
    const port = /^PROXY_LISTENING (\d+)/.exec(String(line))?.[1]
    ensure(port, '패키지의 프록시가 시작하지 못했어요.')
    proxy.stdin!.write('ROUTE DIRECT\n')

    // Returns the JSON-RPC result alone; a refused tool shows as `isError` inside it.
    async function call(name: string, input = {}) {
      const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: input } })
      const response = await fetch(`http://127.0.0.1:${port}/mcp`, { method: 'POST', body })
      return JSON.parse(await response.text()).result
    }
    assert.deepEqual((await call('get_shop')).structuredContent.data, { shop: 'one' })
    const { handle } = (await call('list_products')).structuredContent._proxy
    // Sorting by id downwards with a limit of 1 must return the row with id 1999, which shows that
    // the whole list is behind the handle.
    const last = await call('wrenfield_result_query', { handle, sortBy: 'id', order: 'desc', limit: 1 })
    assert.deepEqual(last.structuredContent.rows, ROWS.slice(-1))
    assert.equal((await call('delete_product')).isError, true)
    // Neither the query on the handle nor the refused deletion may have reached the upstream.
    assert.deepEqual(upstream.called, ['get_shop', 'list_products'])
    console.log('[packaged-mcp] 프록시 확인 통과')
  } finally {
    // Runs after a failed check too, so neither the proxy nor the server is left behind to keep
    // this program alive.
    await childProcesses.end(proxy)
    await closeAtOnce(upstream.server)
  }
}
