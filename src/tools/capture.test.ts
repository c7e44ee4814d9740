import { expect, test, vi } from 'vitest'
import { capturePage } from './capture.js'

const commands: unknown[] = []
const tool = { sendCommand: async (_method: string, { enabled }: { enabled: boolean }) => void commands.push(enabled) }
const pageWith = (capture: () => Promise<unknown>) =>
  ({ capturePage: capture, debugger: tool }) as unknown as Parameters<typeof capturePage>[0]

test('lets a view that has painted nothing paint, and tries again', async () => {
  const image = { isEmpty: () => false }
  const capture = vi
    .fn()
    .mockRejectedValueOnce(new Error('no frame'))
    .mockResolvedValueOnce({ isEmpty: () => true })
    .mockResolvedValue(image)
  expect(await capturePage(pageWith(capture), 60_000)).toBe(image)
  expect(commands).toEqual([true, false])
})

test.each([
  ['hangs', () => new Promise<never>(() => {})],
  ['fails', () => Promise.reject(new Error('no frame'))],
])('gives up at the deadline when the capture %s', async (_, attempt) => {
  await expect(capturePage(pageWith(attempt), 20)).rejects.toMatchObject({ code: 'capture_unavailable' })
})
