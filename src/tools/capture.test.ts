import { expect, test, vi } from 'vitest'
import { capturePage } from './capture.js'

test('retries while the view has painted nothing', async () => {
  const image = { isEmpty: () => false }
  const capture = vi
    .fn()
    .mockRejectedValueOnce(new Error('no frame'))
    .mockResolvedValueOnce({ isEmpty: () => true })
    .mockResolvedValue(image)
  expect(await capturePage({ capturePage: capture }, 60_000)).toBe(image)
})

test.each([
  ['hangs', () => new Promise<never>(() => {})],
  ['fails', () => Promise.reject(new Error('no frame'))],
])('gives up at the deadline when the capture %s', async (_, attempt) => {
  await expect(capturePage({ capturePage: attempt }, 20)).rejects.toMatchObject({ code: 'capture_unavailable' })
})
