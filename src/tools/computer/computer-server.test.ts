/*
 * Checks the holder that starts a computer server on demand, using a fake server whose listen
 * settles only when a test says so. Fake timers let the start limit run out without a real wait.
 * One test covers starts that overlap, and the table covers what can go wrong between the start
 * and the end of listen.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createComputerServerHolder } from './computer-server.js'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function slowServer() {
  const calls: string[] = []
  const listen = { succeed() {}, fail(_error: Error) {} }
  // Made once for each fake server, so a test can settle it before or after listen is called. Only
  // the first outcome counts: in the failing case the later succeed does nothing.
  const listening = new Promise<{ url: string; secret: string }>((resolve, reject) => {
    listen.succeed = () => resolve({ url: '', secret: '' })
    listen.fail = reject
  })
  return {
    ...listen,
    calls,
    listen: () => listening,
    close: async () => void calls.push('close'),
    rotateSecret: () => String(calls.push('rotate')),
    cancelPending() {},
  }
}

function open() {
  const servers: ReturnType<typeof slowServer>[] = []
  const setting = { isOn: true }
  // push returns the new length, so one less is the index of the server just added. The setting is
  // read at each call, which lets a test turn it off during a start.
  const holder = createComputerServerHolder(
    () => servers[servers.push(slowServer()) - 1]!,
    () => setting.isOn,
  )
  return { ...holder, servers, setting }
}

test('a server is made only when it is wanted, and all starts share it', async () => {
  const { ensureComputerMcp, servers, setting } = open()
  setting.isOn = false
  expect([await ensureComputerMcp(), servers]).toEqual([null, []])
  setting.isOn = true
  const starts = [ensureComputerMcp(), ensureComputerMcp()]
  servers[0]!.succeed()
  expect([...(await Promise.all(starts)), await ensureComputerMcp()]).toEqual([servers[0], servers[0], servers[0]])
  expect(servers).toHaveLength(1)
})

// The last column holds the calls seen before the test lets listen succeed. Closing waits for
// listen to settle, so 'close' is early only where listen has already failed. Turning the setting
// off calls nothing by itself; the holder notices it when listen ends.
test.each<[string, (holder: ReturnType<typeof open>) => unknown, string | null, string[]]>([
  ['is closed', (holder) => holder.closeComputerMcp(), null, ['rotate']],
  ['stalls', () => vi.advanceTimersByTime(5_000), '컴퓨터 도구 시작 시간 초과', ['rotate']],
  ['fails', ({ servers }) => servers[0]!.fail(new Error('EMFILE')), 'EMFILE', ['rotate', 'close']],
  ['is no longer wanted', ({ setting }) => Object.assign(setting, { isOn: false }), null, []],
])(
  'a server that %s while it starts is closed once, after its listen, and replaced',
  async (_, upset, outcome, early) => {
    const holder = open()
    const { ensureComputerMcp, servers, setting } = holder
    const start = ensureComputerMcp().catch((error) => error.message)
    upset(holder)
    // Moving the clock by 0 ms still lets the waiting promise callbacks run.
    await vi.advanceTimersByTimeAsync(0)
    expect(servers[0]!.calls).toEqual(early)
    servers[0]!.succeed()
    await vi.advanceTimersByTimeAsync(0)
    expect([await start, servers[0]!.calls]).toEqual([outcome, ['rotate', 'close']])

    setting.isOn = true
    const next = ensureComputerMcp()
    servers[1]!.succeed()
    expect(await next).toBe(servers[1])
  },
)
