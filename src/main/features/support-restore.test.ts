import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Services } from '../../runtime/services.js'
import type { Restored } from '../../tasks/conversation-restore.js'
import type { TaskRegistry } from '../tasks/task-registry.js'
import { scheduleSupportRestore } from './support-restore.js'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('asks again until there is an answer, with the login of the task on screen', async () => {
  const cookies = (value: string) => ({ cookies: { get: async () => [{ name: 'session', value }] } })
  const page = { isDestroyed: () => false, session: cookies('task') }
  const tasks = { activeRuntime: null as object | null, runtimes: new Set(), scheduleTaskState: vi.fn() }
  const app = {
    shell: { session: { defaultSession: cookies('seed') } },
    config: { wrenfieldUrl: 'https://shop.test' },
    userDataDir: '/data',
  } as unknown as Services
  const asked: string[] = []
  const answers: Restored[] = [...Array(6).fill({ imported: 0, retry: true }), { imported: 2, retry: false }]
  const started = Date.now()
  scheduleSupportRestore(app, tasks as unknown as TaskRegistry, {
    async restore({ getCookie }) {
      asked.push(`${(Date.now() - started) / 1000} ${await getCookie()}`)
      tasks.activeRuntime = { webAppPage: page }
      return answers.shift()!
    },
  })
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(asked).toEqual(['20 session=seed', ...[80, 140, 200, 260, 320, 620].map((second) => `${second} session=task`)])
  expect(tasks.scheduleTaskState).toHaveBeenCalledOnce()
})
