import { EventEmitter, once } from 'node:events'
import { createServer } from 'node:http'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { closeAtOnce, listenOnLoopback } from '../../base/loopback.js'
import { createProxy } from './create-proxy.js'
import { readProxySettings } from './settings.js'

test('the tools are requested while a slow shop still answers the connecting agent', async () => {
  const events = new EventEmitter()
  const listed = once(events, 'tools/list')
  const shop = createServer(async (request, response) => {
    const { id, method } = (await json(request)) as { id: number; method: string }
    events.emit(method)
    if (method === 'initialize') await listed
    response.end(JSON.stringify({ jsonrpc: '2.0', id, result: { tools: [], instructions: '쇼핑몰 도구' } }))
  })
  onTestFinished(() => closeAtOnce(shop))
  const url = `http://127.0.0.1:${await listenOnLoopback(shop)}/mcp`
  const proxy = createProxy(readProxySettings({ WRENFIELD_MCP_URL: url }), {})
  const answer = await proxy.handle({ jsonrpc: '2.0', id: 1, method: 'initialize' })
  expect(answer).toMatchObject({ result: { instructions: expect.stringMatching('쇼핑몰 도구') } })
})
