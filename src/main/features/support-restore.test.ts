import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Services } from '../../runtime/services.js'
import type { Restored } from '../../tasks/conversation-restore.js'
import { createSupportRestore } from './support-restore.js'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('asks for each member until there is an answer, once', async () => {
  const asked: string[] = []
  const answers: Restored[] = [...Array(6).fill({ imported: 0, retry: true }), { imported: 2, retry: false }]
  const started = Date.now()
  const onImported = vi.fn()
  const restore = createSupportRestore({ userDataDir: '/data' } as Services, onImported, {
    async restore({ memberId }) {
      asked.push(`${(Date.now() - started) / 1000} ${memberId}`)
      return answers.shift() ?? { imported: 0, retry: false }
    },
  })
  const begin = (id: string) => restore.begin({ id, request: async () => null })
  begin('m1')
  await vi.advanceTimersByTimeAsync(700_000)
  begin('m1')
  begin('m2')
  begin('m3').end(false)
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(asked).toEqual([...[20, 80, 140, 200, 260, 320, 620].map((second) => `${second} m1`), '720 m2'])
  expect(onImported).toHaveBeenCalledOnce()
})
