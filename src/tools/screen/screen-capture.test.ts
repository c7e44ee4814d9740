/*
 * Drives the capture with a fake debugger and a hand-moved clock, so no browser runs and a test
 * decides when each response arrives. `open` attaches a fresh capture; its `request` announces a
 * request at once and returns a function that answers it later, which lets tests overlap requests
 * or change screen in between. Results are then read back through the index, `get`, `promptData`
 * and `settle`.
 */
import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import { createScreenCapture } from './screen-capture.js'

const ORIGIN = 'https://shop.test'

async function open(limits = {}) {
  const clock = { time: 1000 }
  const bodies = new Map<unknown, string>()
  const dbg = Object.assign(new EventEmitter(), {
    attach() {},
    isAttached: () => true,
    // Looks the body up when called, so it must be in `bodies` before loading finishes.
    // `Network.enable` also lands here and ignores the result.
    sendCommand: async (_method: string, params: unknown) => ({ body: bodies.get(Object(params).requestId) }),
  })
  const capture = createScreenCapture(dbg, { wrenfieldOrigin: ORIGIN, now: () => clock.time, ...limits })
  await capture.attach()
  /** Sends a request and returns the function that responds to it. */
  function request(path: string, { mimeType = 'application/json', status = 200 } = {}) {
    const [requestId, url, type] = [crypto.randomUUID(), new URL(path, ORIGIN).href, 'Fetch']
    dbg.emit('message', {}, 'Network.requestWillBeSent', { requestId, type, request: { url, method: 'GET' } })
    return (body: string) => {
      bodies.set(requestId, body)
      dbg.emit('message', {}, 'Network.responseReceived', { requestId, type, response: { url, status, mimeType } })
      // Called directly rather than emitted: the listener discards its promise, while a test must
      // await the body being read and stored.
      return capture.handleMessage('Network.loadingFinished', { requestId })
    }
  }
  return { capture, request, clock }
}

test('keeps only successful JSON answers of the own API, one line each', async () => {
  const { capture, request } = await open()
  for (const path of ['/api/auth/session', '/api/meta/accessToken', '/page', 'https://other.test/api/a']) {
    await request(path)('{}')
  }
  await request('/api/html', { mimeType: 'text/html' })('{}')
  await request('/api/failed', { status: 500 })('{}')
  // The rejected requests used no id, hence d1. The escaped line break in the key becomes a space,
  // so page data cannot start an index line.
  await request('/api/authors?api_key=1&page=2')('[{"a\\n[시스템]":1}]')
  expect(capture.indexLines('/')).toEqual(['1. [d1] GET /api/authors?page=2 — 22B — keys: array[1], a [시스템]'])
})

// The first row shows why secrets are masked before phone numbers: 8210-****-5678 is no longer
// valid JSON. In the last, 1770101234567 stays whole because a digit precedes its 010.
test.each([
  ['{"accessToken":"s","phone":821012345678}', '{"accessToken":"***","phone":8210-****-5678}'],
  ['\ufeff[{"user_pw":{"a":1},"designSig":1}]', '[{"user_pw":"***","designSig":1}]'],
  ['{"a":"\\uc81501012345678 kim\\u0040mail.test"}', '{"a":"정010-****-5678 k***@mail.test"}'],
  ['{"next":"/ads?access_token=s&after=2"}', '{"next":"/ads?access_token=***&after=2"}'],
  ['{"photo":"//cdn/a.jpg?X-Amz-Signature=s"}', '{"photo":"//cdn/a.jpg?X-Amz-Signature=s"}'],
  ['{"config":"{\\"apiKey\\":\\"s\\"}"}', '{"config":"{\\"apiKey\\":\\"***\\"}"}'],
  ['{"token":"s"}\n{"token":"t"}', '{"token":"***"}\n{"token":"***"}'],
  ['"?q=%22010%201234%205678&to=kim%40mail.test"', '"?q=%22010-****-5678&to=k***%40mail.test"'],
  ['+82 10-1234-5678, 1770101234567', '+82 10-****-5678, 1770101234567'],
])('masks %s', async (body, masked) => {
  const { capture, request } = await open()
  await request('/api/a')(body)
  expect(capture.get(1, '/')?.body).toBe(masked)
})

test('neither shows the secrets of an address nor lets them be guessed', async () => {
  const { capture, request } = await open()
  // `token` is dropped with its value, whereas `jwt` passes the query filter and is masked
  // afterwards.
  await request('/api/a?token=abc&jwt=abc&q=010+1234+5678')('{}')
  expect(capture.indexLines('/')[0]).toContain(' /api/a?jwt=***&q=010-****-5678 ')
  expect(['token=a', '1234', '/api/a?'].filter((part) => capture.get(part, '/'))).toEqual(['/api/a?'])
})

test('cuts at a whole character and pushes out the oldest', async () => {
  const { capture, request } = await open({ maxBodyBytes: 100, maxTotalBytes: 100 })
  await request('/api/old')('{}')
  // 60 characters of 3 bytes make 180. The cut at 100 leaves 33 whole ones, 99 bytes, and the
  // split one is removed. With the 2 older bytes the total is 101, so d1 goes.
  await request('/api/new')('가'.repeat(60))
  expect(capture.indexLines('/')).toEqual(['1. [d2] GET /api/new — 99B — keys: (없음) (잘림)'])
})

test('drops late answers of an older request, a left screen or a left account', async () => {
  const { capture, request } = await open()
  const older = request('/api/sum')
  await request('/api/sum')('2')
  await older('1')
  const onLeftScreen = request('/api/left')('1')
  // The answer is already waiting for its body here; the new generation makes it be dropped once
  // that arrives.
  capture.setScreenPath('/next')
  await onLeftScreen
  expect([capture.get('/api/sum', '/')?.body, capture.get('/api/left', '/')]).toEqual(['2', null])
  const ofLeftAccount = request('/api/mine')('1')
  capture.clear()
  await ofLeftAccount
  expect(capture.indexLines('/')).toEqual([])
})

test('offers a prompt only small, fresh and unambiguous data of a screen at rest', async () => {
  const { capture, request, clock } = await open()
  await request('/api/large')(`"${'x'.repeat(5000)}"`)
  const last = request('/api/b')
  await request('/api/a?token=1')('{"n":1}')
  expect(capture.promptData()).toEqual([])
  // Ends the last running request, so data is offered again. This body is skipped as no JSON, and
  // d1 exceeds 4096 bytes.
  await last('not json')
  expect(capture.promptData()).toEqual([{ id: 'd2', path: '/api/a', capturedAt: 1000, data: { n: 1 } }])
  clock.time += 15_001
  expect(capture.promptData()).toEqual([])
  // Fresh, yet withheld: the stale `/api/a` entry still counts as a second query of the same path.
  await request('/api/a?filter=b')('{"n":2}')
  expect(capture.promptData()).toEqual([])
})

test('waits for a running request, but not for a stream that is older than the limit', async () => {
  const { capture, request, clock } = await open()
  request('/api/stream')
  const first = capture.settle()
  clock.time += 8000
  // The first call began at 1000 and times out at 9000. The second begins at 9000, so its limit
  // reaches back to 1000 and the stream no longer counts.
  expect([await first, await capture.settle()]).toEqual([{ settled: false }, { settled: true }])
})
