/*
 * Runs createPictureStreams with a fake view and a fake client, and checks which pictures are sent
 * and when the view's frames are acknowledged.
 */
import { expect, test } from 'vitest'
import { createPictureStreams, type Viewer } from './picture-streams.js'
import { PICTURE_HEADER } from './protocol.js'

test('a slow page gets few pictures and the newest, and the view waits for it', () => {
  const listeners = new Map<string, (event: unknown) => void>()
  const calls: string[] = []
  const view = {
    id: 7,
    bounds: { x: 0, y: 0, width: 10, height: 10 },
    visible: true,
    background: '#ffffff',
    async call<Result>(method: string) {
      calls.push(method)
      return {} as Result
    },
    on(method: string, listener: (event: never) => void) {
      listeners.set(method, listener as (event: unknown) => void)
      return () => listeners.delete(method)
    },
  }
  const shown: string[] = []
  const page: Viewer = {
    visible: true,
    sendPicture: (message) => shown.push(message.subarray(PICTURE_HEADER).toString()),
  }
  const streams = createPictureStreams(() => 1)
  const asked = () => calls.filter((method) => method === 'Page.screencastFrameAck').length
  // Begins like every JPEG file.
  const take = (name: string) =>
    listeners.get('Page.screencastFrame')?.({
      data: `/9j/${Buffer.from(name).toString('base64')}`,
      sessionId: 1,
      metadata: {},
    })
  // The last character of each message is the picture's name, after the header and the leading
  // JPEG bytes.
  const names = () => shown.map((text) => text.slice(-1))

  streams.show([view])
  expect(calls).not.toContain('Page.startScreencast')
  streams.watch(page)
  expect(calls).toContain('Page.startScreencast')

  for (const name of ['a', 'b', 'c', 'd']) take(name)
  // After "a" the client has room for one more, so "a" is acknowledged. "b" fills the second
  // place; "c" and "d" wait without acknowledgement.
  expect([names(), asked()]).toEqual([['a', 'b'], 1])
  streams.drawn(page, 7)
  // The free place goes to "d", the newest, and "c" is never sent. The client is full again.
  expect([names(), asked()]).toEqual([['a', 'b', 'd'], 1])
  streams.drawn(page, 7)
  // Nothing newer is left to send, so the three waiting acknowledgements go out together: 1 + 3 =
  // 4.
  expect([names(), asked()]).toEqual([['a', 'b', 'd'], 4])
  streams.leave(page)
  expect(calls.at(-1)).toBe('Page.stopScreencast')
  streams.dispose()
})
