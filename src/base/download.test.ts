/*
 * Runs `downloadFile` against a local HTTP server that answers by address: a 404, a body that
 * stops after one byte, or the whole content. The tests share this server and one target path in a
 * temporary folder. The one that succeeds removes its file, because the later ones take an
 * existing file as a failed cleanup.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { downloadFile, type Expected } from './download.js'

const content = Buffer.alloc(300_000, 'wren')
/**
 * Matches the served content. The failing cases spread their change over it, so each is wrong in
 * one respect.
 */
const right: Expected = { algorithm: 'sha256', digest: createHash('sha256').update(content).digest('hex') }
const folder = mkdtempSync(join(tmpdir(), 'download-'))
const file = join(folder, 'file')
const server = createServer(({ url }, response) => {
  if (url === '/missing') response.writeHead(404).end()
  else if (url === '/stalls') response.write('w')
  else response.end(content)
}).listen(0, '127.0.0.1')
// Port 0 lets the system pick a free port, which `address()` knows only once the server listens.
await once(server, 'listening')
const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
afterAll(() => {
  // `close` alone would wait for connections that are still open.
  server.closeAllConnections()
  server.close()
  rmSync(folder, { recursive: true })
})

test('saves what matches, and reports its progress', async () => {
  let received = 0
  await downloadFile(origin, file, { expected: { ...right, size: content.length }, onProgress: (n) => (received = n) })
  expect([readFileSync(file).equals(content), received]).toEqual([true, content.length])
  rmSync(file)
})

// A `size` one byte too large also raises the default `maxBytes` to 300,001, so it fails only at
// the end of the stream, whereas `maxBytes: 16` fails at the first chunk.
test.each([
  ['/', { digest: '0'.repeat(64) }, 'mismatch'],
  ['/', { digest: '' }, 'mismatch'],
  ['/', { size: content.length + 1 }, 'mismatch'],
  ['/', { maxBytes: 16 }, 'too_large'],
  ['/missing', {}, 'http'],
  ['/stalls', {}, 'stalled'],
])('leaves no file for %s %j', async (path, change, code) => {
  // Replaces the default of 60 seconds without a byte.
  const options = { expected: { ...right, ...change }, ...(code === 'stalled' && { idleMs: 200 }) }
  await expect(downloadFile(origin + path, file, options)).rejects.toMatchObject({ code })
  expect(existsSync(file)).toBe(false)
})

test('stops when it is aborted', async () => {
  const stop = new AbortController()
  // The single byte of `/stalls` triggers the abort, so the transfer is already under way.
  const options = { expected: right, signal: stop.signal, onProgress: () => stop.abort() }
  await expect(downloadFile(`${origin}/stalls`, file, options)).rejects.toMatchObject({ name: 'AbortError' })
  expect(existsSync(file)).toBe(false)
})
