/*
 * Checks that the sample model takes or refuses requests with pictures by their size and type,
 * whichever of three API formats carries them. One server, started before the tests and closed
 * after them, serves every case. A case gives pictures, a status and a message, and its test posts
 * those pictures to each path of the format table in turn.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { encodePng } from '../../src/shell/chromium/png.js'
import { type SampleModel, startSampleModel } from './server.js'

let model: SampleModel
beforeAll(async () => {
  // The last case needs this limit: two strings of 4,000,000 characters each stay under the
  // 5,242,880 allowed for one picture, but with the JSON around them exceed 8,000,000 bytes. The
  // single one of 5,300,000 fits, so it is refused as a picture.
  model = await startSampleModel({ largestRequest: 8_000_000 })
})
afterAll(() => model.close())

const png = (width: number, height = 10) =>
  encodePng({ width, height, data: new Uint8Array(width * height * 4) }).toString('base64')

/** A request with pictures, as each agent writes it. */
const FORMATS: Record<string, (pictures: string[]) => object> = {
  '/v1/messages': (pictures) => ({
    messages: [
      { role: 'user', content: pictures.map((data) => ({ type: 'image', source: { type: 'base64', data } })) },
    ],
  }),
  '/v1/responses': (pictures) => ({
    input: [
      {
        role: 'user',
        content: pictures.map((data) => ({ type: 'input_image', image_url: `data:image/png;base64,${data}` })),
      },
    ],
  }),
  '/v1/chat/completions': (pictures) => ({
    messages: [
      {
        role: 'user',
        content: pictures.map((data) => ({ type: 'image_url', image_url: { url: `data:image/png;base64,${data}` } })),
      },
    ],
  }),
}

it.each([
  ['small ones', [png(2_000), png(8_000)], 200, ''],
  ['a WebP', [Buffer.from('RIFF0000WEBP').toString('base64')], 400, 'Unsupported image format: image/webp'],
  ['a heavy one', ['A'.repeat(5_300_000)], 400, 'image exceeds 5 MB maximum: 5300000 bytes > 5242880 bytes'],
  ['a wide one', [png(8_001)], 400, 'dimensions exceed max allowed size: 8000 pixels'],
  ['many, of which one is wide', Array(21).fill(png(2_001)), 400, 'for many-image requests: 2000 pixels'],
  ['too much in all', Array(2).fill('A'.repeat(4_000_000)), 413, /maximum size|Too Large/],
])('the service takes and refuses pictures as the vendors do: %s', async (_name, pictures, status, message) => {
  for (const [path, write] of Object.entries(FORMATS)) {
    const body = JSON.stringify({ model: 'sample', ...write(pictures) })
    // A connection that waits for long on a busy machine would be closed as the next request begins.
    const response = await fetch(`${model.url}${path}`, { method: 'POST', body, headers: { connection: 'close' } })
    // The path stands on both sides so that a failed comparison shows which format it was.
    expect([path, response.status]).toEqual([path, status])
    const answer = await response.text()
    if (status !== 200) expect(JSON.parse(answer).error.message).toMatch(message)
  }
})
