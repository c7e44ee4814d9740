/*
 * Tests serveHttp over real loopback connections, with a handler that the test holds back until it
 * calls finish. Timers are faked, so a call can seem to last 20 seconds or more at once. Each test
 * waits for `started` before it moves the clock, because the server sets its timer only after it
 * has read the body.
 */
import { once } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { serveHttp } from './serve-http.js'

const call = (id: number) => ({ id, method: 'tools/call', params: { _meta: { progressToken: 7 } } })

/** A proxy whose calls end with `finish`. */
async function startSlowProxy() {
  // Only these are faked; setImmediate and process.nextTick stay real, as the sockets need them to
  // make progress.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const events = new EventTarget()
  const started = once(events, 'start')
  // The promise stays resolved after the first finish, so later calls are answered at once. The
  // tests use this for their quick call.
  const finished = once(events, 'finish')
  const handled: unknown[] = []
  const handle = async (message: unknown) => {
    events.dispatchEvent(new Event('start'))
    await finished
    handled.push(message)
    return { id: (message as { id: number }).id, result: '쿠폰' }
  }
  const url = `http://127.0.0.1:${await serveHttp({ handle }, { port: 0, secret: null })}/mcp`
  const headers = { accept: 'application/json, text/event-stream' }
  const post = (message: object, signal?: AbortSignal) =>
    fetch(url, { method: 'POST', headers, body: JSON.stringify(message), signal })
  return { post, started, handled, finish: () => events.dispatchEvent(new Event('finish')) }
}

test.each([
  ['a call', call(1), /notifications\/progress.*"progressToken":7.*data: {"id":1,"result":"쿠폰"}\n\n$/s],
  ['a batch', [call(1), call(2)], /^event: message\ndata: {"id":1,.*\n\nevent: message\ndata: {"id":2,.*\n\n$/],
])('%s that takes long is answered as an event stream, a quick one as JSON', async (_name, message, events) => {
  const { post, started, finish } = await startSlowProxy()
  const slow = post(message)
  await started
  vi.advanceTimersByTime(20_000)
  // fetch resolves as soon as the headers arrive, while the handler is still waiting.
  const response = await slow
  // Time for a progress notification, which carries the call's token 7. A batch has no params of
  // its own, so its stream begins with the replies.
  vi.advanceTimersByTime(15_000)
  finish()
  expect(await response.text()).toMatch(events)
  expect((await post(message)).headers.get('content-type')).toBe('application/json')
})

test('a call goes on when its caller has disconnected', async () => {
  const { post, started, handled, finish } = await startSlowProxy()
  const caller = new AbortController()
  const lost = post(call(1), caller.signal)
  await started
  caller.abort()
  await expect(lost).rejects.toThrow()
  // Passes the moment at which the server would turn to an event stream, now with nobody
  // connected.
  vi.advanceTimersByTime(60_000)
  finish()
  expect((await post(call(2))).status).toBe(200)
  expect(handled).toEqual([call(1), call(2)])
})
