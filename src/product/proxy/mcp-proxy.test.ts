import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { build } from 'esbuild'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { type SampleShop, startSampleShop } from '../../../sample/shop/server.js'
import type { McpServerEntry } from '../../shared/sessions.js'
import { createProxyProcess, type ProxyProcess } from '../proxy-process.js'
import { shopPinFile, writeShopPin } from '../shop-pin.js'

let folder: string
let shop: SampleShop
let proxy: ProxyProcess
let entry: Extract<McpServerEntry, { url: string }>
const tokenFile = () => join(folder, 'token')
const signIn = (member: string, shopId: string) => writeFileSync(tokenFile(), shop.tokenFor(member, shopId))
const pinTo = (tenantId: string, name: string) => writeShopPin(folder, { pinned: { tenantId, name }, answer: null })

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'mcp-proxy-'))
  const script = join(folder, 'mcp-proxy.mjs')
  const banner = { js: `import { createRequire } from 'node:module'; const require = createRequire(import.meta.url)` }
  const entryPoints = [join(import.meta.dirname, 'mcp-proxy.ts')]
  const built = build({ entryPoints, bundle: true, platform: 'node', format: 'esm', outfile: script, banner })
  ;[shop] = await Promise.all([startSampleShop({ otherServersMs: 150 }), built])
  const logFile = join(folder, 'log')
  const files = { tokenFile: tokenFile(), shopFile: shopPinFile(folder), logFile, script }
  proxy = createProxyProcess({ mcpUrl: `${shop.url}/mcp`, ...files })
  entry = (await proxy.start()) as typeof entry
})
afterAll(async () => {
  await proxy.stop()
  await shop.close()
  rmSync(folder, { recursive: true })
})
beforeEach(() => {
  signIn('m1', 'saebomgyeol')
  pinTo('saebomgyeol', '새봄결')
})

const clients: Client[] = []
afterEach(() => Promise.all(clients.splice(0).map((client) => client.close())))

/** An agent's own client. */
async function connect(query = '') {
  const client = new Client({ name: 'test', version: '1' })
  const headers = Object.fromEntries(entry.headers.map(({ name, value }) => [name, value]))
  await client.connect(new StreamableHTTPClientTransport(new URL(entry.url + query), { requestInit: { headers } }))
  clients.push(client)
  // biome-ignore lint/suspicious/noExplicitAny: the tests compare what is in it
  const call = (name: string, values: object = {}): Promise<any> =>
    client.callTool({ name, arguments: values as Record<string, unknown> })
  return { client, call }
}

test('x', async () => {
  const { client, call } = await connect()
  const { tools } = await client.listTools()
  console.log(tools.length, JSON.stringify(tools).length, client.getInstructions())
  const r = await call('list_orders')
  console.log(JSON.stringify(r).length, r.content[0].text)
  for (const t of tools) {
    const s = performance.now()
    const r = await call(t.name)
    const ms = performance.now() - s
    if (r.isError || ms > 100) console.log(t.name, Math.round(ms), r.isError && r.content[0].text)
  }
  console.log(readFileSync(join(folder, 'log'), 'utf8').slice(0, 1500))
}, 60000)
