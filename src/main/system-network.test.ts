import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { withSystemProxy } from '../base/proxied-fetch.js'
import { requestOnce } from '../base/request-once.js'
import { useSystemNetwork } from '../base/system-network.js'
import { openAddress } from '../media/open-address.js'
import { createUpstream } from '../product/proxy/upstream.js'

const seen: string[] = []
const proxy = createServer(async (request, response) => {
  const { method, url, headers } = request
  seen.push(
    [method, url, headers.authorization, url?.endsWith('/moved') && (await text(request))].filter(Boolean).join(' '),
  )
  if (url?.endsWith('/moved')) response.writeHead(302, { location: 'http://other.invalid/file' })
  response.end('{"result":1}')
}).on('connect', ({ url }, socket) => {
  seen.push(`CONNECT ${url}`)
  if (url?.startsWith('refused')) return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
  socket.write('HTTP/1.1 200 OK\r\n\r\n')
  socket.once('data', (hello: Buffer) => {
    if (hello[0] === 0x16 && hello.includes('shop.invalid')) seen.push('TLS for shop.invalid')
    socket.destroy()
  })
})
let place = ''
beforeAll(async () => {
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
  place = `127.0.0.1:${(proxy.address() as AddressInfo).port}`
  useSystemNetwork(async () => `SOCKS5 127.0.0.1:9; PROXY ${place}; DIRECT`)
})
afterAll(() => void proxy.close())
beforeEach(() => void seen.splice(0))

const get = (url: string) =>
  requestOnce(new URL(url), { method: 'GET', headers: {}, signal: AbortSignal.timeout(20_000) })

test('every client goes through the system proxy, but never to loopback', async () => {
  await get('http://shop.invalid/a?b')
  await get(`http://${place}/own`)
  expect(await createUpstream('http://shop.invalid/mcp')({ method: 'ping', token: 't' })).toEqual({ result: 1 })
  expect(await text(await openAddress('http://me:secret@pictures.invalid/a.png'))).toBe('{"result":1}')
  const moved = await withSystemProxy(fetch)('http://shop.invalid/moved', {
    method: 'POST',
    body: 'form',
    headers: { authorization: 'Bearer t' },
  })
  expect([moved.url, await moved.json()]).toEqual(['http://other.invalid/file', { result: 1 }])
  await expect(get('https://shop.invalid/')).rejects.toThrow()
  expect(seen).toEqual([
    'GET http://shop.invalid/a?b',
    'GET /own',
    'POST http://shop.invalid/mcp Bearer t',
    'GET http://pictures.invalid/a.png',
    'POST http://shop.invalid/moved Bearer t form',
    'GET http://other.invalid/file',
    'CONNECT shop.invalid:443',
    'TLS for shop.invalid',
  ])
})

test('a refused tunnel counts as never sent', async () => {
  const call = createUpstream('https://refused.invalid/mcp')({ method: 'tools/call', token: 't', isWriting: true })
  await expect(call).rejects.toThrow('연결하지 못했어요')
  expect(seen).toEqual(['CONNECT refused.invalid:443'])
})
