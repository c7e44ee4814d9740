/*
 * Runs the proxy against a local HTTP server that plays the shop, and checks what an agent gets
 * when the shop is slow, silent or refuses the token. Each test decides per request whether and
 * when the shop answers, mostly through events, so the order of requests is forced and not left to
 * timing.
 */
import { EventEmitter, once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { closeAtOnce, listenOnLoopback } from '../../base/loopback.js'
import { createProxy } from './create-proxy.js'
import { readProxySettings } from './settings.js'

/** A proxy for a shop without tools, which answers a request if `answers` resolves with true. */
async function startProxy(
  answers: (method: string, request: IncomingMessage, response: ServerResponse) => boolean | Promise<boolean>,
  env: Record<string, string> = {},
  renewToken?: () => Promise<boolean>,
) {
  // One result serves every method, as it holds both `tools` and `instructions`. When `answers`
  // gives false, the response stays open unless the callback has ended it itself.
  const shop = createServer(async (request, response) => {
    const { id, method } = (await json(request)) as { id: number; method: string }
    const result = { tools: [], instructions: '쇼핑몰 도구' }
    if (await answers(method, request, response)) response.end(JSON.stringify({ jsonrpc: '2.0', id, result }))
  })
  onTestFinished(() => closeAtOnce(shop))
  const url = `http://127.0.0.1:${await listenOnLoopback(shop)}/mcp`
  const { handle } = createProxy(readProxySettings({ WRENFIELD_MCP_URL: url }), env, renewToken)
  return (method: string) => handle({ jsonrpc: '2.0', id: 1, method })
}

test('the tools are requested while a slow shop still answers the connecting agent', async () => {
  const events = new EventEmitter()
  // Subscribed before the proxy exists, since an event emitted earlier would be missed. The shop
  // holds back `initialize` until `tools/list` arrives, so a proxy that asked for them one after
  // the other would hang here.
  const listed = once(events, 'tools/list')
  const ask = await startProxy(async (method) => {
    events.emit(method)
    if (method === 'initialize') await listed
    return true
  })
  expect(await ask('initialize')).toMatchObject({ result: { instructions: expect.stringMatching('쇼핑몰 도구') } })
})

test('a connecting agent gets the tools that were requested for it, and later new ones', async () => {
  const requests: string[] = []
  // `push` returns the new length, so this records the method and always answers.
  const ask = await startProxy((method) => requests.push(method) > 0)
  await ask('initialize')
  // A call waits until the tools are there.
  await ask('tools/call')
  await ask('tools/list')
  // Sorted because the two requests may arrive in either order. The `tools/call` is absent: it did
  // not reach the shop.
  expect(requests.sort()).toEqual(['initialize', 'tools/list'])
  await ask('tools/list')
  expect(requests).toHaveLength(3)
})

test('the time in which the agent connects to a slow shop is not taken from the time for the tools', async () => {
  const limits: { ms: number; limit: AbortController }[] = []
  // No limit runs out by itself now; the test aborts the short ones by hand.
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const limit = new AbortController()
    limits.push({ ms, limit })
    return limit.signal
  })
  onTestFinished(() => timeout.mockRestore())
  const events = new EventEmitter()
  const listed = once(events, 'listed').then(() => true)
  const ask = await startProxy((method) => method === 'initialize' || listed)
  await ask('initialize')
  // Not awaited yet, because the shop answers it only after the `listed` event below.
  const tools = ask('tools/list')
  // Ten seconds have passed since the agent began to connect.
  for (const { ms, limit } of limits) if (ms <= 10_000) limit.abort()
  events.emit('listed')
  expect(await tools).toHaveProperty('result.tools')
})

test('an agent gets the tools although its first requests were lost', async () => {
  let isAwake = false
  // Read as each request arrives, so one that came before the change stays unanswered, and the
  // tools must come from a later request.
  const ask = await startProxy(() => isAwake)
  await ask('initialize')
  isAwake = true
  expect(await ask('tools/list')).toHaveProperty('result.tools')
})

test('a request is sent again with the new token, also when it was refused after another one had brought that', async () => {
  const events = new EventEmitter()
  const env = { WRENFIELD_MCP_TOKEN: 'old' }
  // Holds the refusal of `tools/list` until `initialize` has succeeded with the new token, so that
  // the 401 arrives when the renewal is already over.
  const renewed = once(events, 'renewed')
  const ask = await startProxy(
    async (method, { headers }, response) => {
      if (headers.authorization === 'Bearer new') return true
      if (method === 'tools/list') await renewed
      response.writeHead(401).end()
      return false
    },
    env,
    async () => {
      // Changes the very object that the proxy was given; the returned true carries no token.
      env.WRENFIELD_MCP_TOKEN = 'new'
      return true
    },
  )
  const tools = ask('tools/list')
  expect(await ask('initialize')).toHaveProperty('result')
  events.emit('renewed')
  expect(await tools).toHaveProperty('result')
})
