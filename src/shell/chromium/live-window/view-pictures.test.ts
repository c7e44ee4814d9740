/*
 * Drives `createViewPictures` with a fake page and fake timers, and checks which screencast
 * streams it requests. The page records the parameters of each start and captures the frame
 * listener, through which `take` delivers made-up pictures. The steps share one running instance,
 * so their order matters.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createViewPictures } from './view-pictures.js'

afterEach(() => vi.useRealTimers())

test('lossless at rest, JPEG in motion, smaller when the machine is late, and asked again for a wrong size or after a series', () => {
  vi.useFakeTimers()
  const streams: { format?: string }[] = []
  let onFrame = (_frame: object) => {}
  const page = {
    async call<Result>(method: string, parameters: object = {}) {
      if (method === 'Page.startScreencast') streams.push(parameters)
      return {} as Result
    },
    on(method: string, listener: (event: never) => void) {
      if (method === 'Page.screencastFrame') onFrame = listener as typeof onFrame
      return () => {}
    },
  }
  const size = { width: 1000, height: 960 }
  const light: boolean[] = []
  const pictures = createViewPictures(
    page,
    false,
    () => size,
    (picture) => light.push(picture.light),
  )
  let count = 0
  /** One picture every 16 ms, in the format that was asked for last. */
  const take = (pictureCount: number, delay = 0, width = size.width) => {
    for (let one = 0; one < pictureCount; one++) {
      vi.advanceTimersByTime(16)
      // The changing fill byte makes each picture differ from the last, as repeated data doesn't
      // count towards motion. Bytes 16 and 20 are where the PNG size is read.
      const file = Buffer.alloc(40, ++count)
      file.writeUInt32BE(width, 16)
      file.writeUInt32BE(size.height, 20)
      // Only the first three bytes are replaced, so the size survives while the prefix tells JPEG
      // from PNG.
      const data = (streams.at(-1)?.format === 'jpeg' ? '/9j/' : 'iVBO') + file.toString('base64').slice(4)
      onFrame({ data, sessionId: streams.length, metadata: { timestamp: (Date.now() - delay) / 1000 } })
    }
  }
  const jpeg = { format: 'jpeg', quality: 82 }
  const png = { format: 'png', quality: 82 }

  pictures.start()
  take(5)
  expect(streams).toEqual([png, jpeg])
  take(10)
  vi.advanceTimersByTime(500)
  expect(streams).toEqual([png, jpeg, png])

  take(5)
  take(6, 100)
  // The sixth picture in a row over the 45 ms limit requests the smaller stream. 1000 × 960 is
  // four times 240,000 pixels, so each side is halved.
  expect(streams.slice(3)).toEqual([jpeg, { ...jpeg, maxWidth: 500, maxHeight: 480 }])
  take(1, 100)
  expect([light.at(-2), light.at(-1)]).toEqual([false, true])
  vi.advanceTimersByTime(1_000)
  expect(streams.length).toBe(6)

  take(1, 0, 700)
  vi.advanceTimersByTime(500)
  expect(streams.slice(5)).toEqual([png, png])
  take(1)
  vi.advanceTimersByTime(5_000)
  expect(streams.length).toBe(7)

  // The last picture of a short series may have been dropped: one new stream brings it.
  take(2)
  // Two pictures 16 ms apart are a series, so a new stream starts 300 ms after the second. Its
  // single picture makes no series, and no further stream follows.
  vi.advanceTimersByTime(500)
  take(1)
  vi.advanceTimersByTime(5_000)
  expect(streams.slice(7)).toEqual([png])
  pictures.dispose()
})
