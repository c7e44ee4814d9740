/*
 * Runs the RPC channel against real child processes, so that pipes, exit codes and signals take
 * part. A test passes the peer's script to `start`, which runs it with Node, and then compares
 * what the channel returns or reports with what the script sent or heard. Scripts may answer with
 * fixed ids because a channel counts its requests from 1. Several expectations depend on the order
 * in which lines are written, or on short timers.
 */
import { expect, it, vi } from 'vitest'
import { type CodexRpcOptions, spawnCodexRpc } from './codex-rpc.js'

/** Starts a peer that runs this script. In it, `say` writes a message and `hear` receives each line. */
function start(script: string, options: Partial<CodexRpcOptions> = {}) {
  // The doubled backslash leaves `\n` as an escape in the child's source. A real line break there
  // would split the string literal and the script wouldn't parse.
  const helpers = `
    const say = (message) => process.stdout.write(JSON.stringify(message) + '\\n')
    const hear = (take) => require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => take(JSON.parse(line)))
  `
  const onExit = vi.fn()
  const rpc = spawnCodexRpc({ command: process.execPath, args: ['-e', helpers + script], onExit, ...options })
  const ended = new Promise((resolve) => rpc.child.once('exit', (...end) => resolve(end)))
  return { rpc, onExit, ended }
}

it('brings answers back to their requests, in whatever order and pieces they come', async () => {
  // Waiting for three messages keeps both requests pending, so 2 can be answered before 1. The id
  // "1" is a string and must not settle request 1. The cut falls one byte into a three-byte
  // character, which decoding chunk by chunk would garble.
  const { rpc, ended } = start(`
    const heard = []
    hear((message) => {
      heard.push(message)
      if (heard.length < 3) return
      process.stdout.write('not JSON\\n[1]\\n{"id":"1","result":"text is no number"}\\n')
      say({ id: 2, error: { code: -32600, message: 'nope', data: 5 } })
      const answer = Buffer.from(JSON.stringify({ id: 1, result: { heard, text: '안녕' } }) + '\\n')
      const middle = answer.indexOf(Buffer.from('안녕')) + 1
      process.stdout.write(answer.subarray(0, middle))
      setTimeout(() => process.stdout.write(answer.subarray(middle)), 20)
    })`)
  const first = rpc.request('first', { a: 1 })
  // Spreading an Error copies `code` and `data` but not `message`, which isn't enumerable.
  const second = rpc.request('second').catch((error) => ({ ...error, message: error.message }))
  rpc.notify('initialized')
  expect(await second).toEqual({ message: 'nope', code: -32600, data: 5 })
  expect(await first).toEqual({
    text: '안녕',
    heard: [
      { id: 1, method: 'first', params: { a: 1 } },
      { id: 2, method: 'second', params: {} },
      { method: 'initialized', params: {} },
    ],
  })
  rpc.close()
  expect(await ended).toEqual([0, null])
})

it('sends a text that was cut within an emoji as valid JSON', async () => {
  // Returns the raw line instead of parsing it, so the replacement character is checked as it was
  // sent.
  const { rpc } = start(`process.stdin.on('data', (data) => say({ id: 1, result: String(data) }))`)
  expect(await rpc.request('a', { text: '😀'.slice(0, 1), whole: '😀' })).toContain('{"text":"\ufffd","whole":"😀"}')
  rpc.close()
})

it('answers what the server asks, and goes on when a listener fails', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const told: unknown[] = []
  // The last answer and `after` leave in one write. This shows that `onAnswer` runs before the
  // next line is read, where code after an `await` would be too late.
  const { rpc } = start(
    `
    const heard = []
    hear((message) => {
      if (!message.method) {
        heard.push(message)
        if (heard.length < 3) return
        const last = [{ id: 1, result: heard }, { method: 'after' }]
        process.stdout.write(last.map((message) => JSON.stringify(message) + '\\n').join(''))
        return
      }
      say({ method: 'news', params: { a: 1 } })
      say({ id: 7, method: 'yes' })
      say({ id: 8, method: 'nothing' })
      say({ id: 'nine', method: 'no' })
    })`,
    {
      onNotification: (method, params) => {
        told.push([method, params])
        throw new Error('a listener fails')
      },
      onRequest: async (method) => {
        if (method === 'no') throw new Error('거절')
        return method === 'yes' ? { decision: 'accept' } : undefined
      },
    },
  )
  expect(await rpc.request('begin', {}, { onAnswer: () => told.push('answered') })).toEqual([
    { id: 7, result: { decision: 'accept' } },
    { id: 8, result: {} },
    { id: 'nine', error: { code: -32603, message: '거절' } },
  ])
  expect(told).toEqual([['news', { a: 1 }], 'answered', ['after', {}]])
  expect(logged).toHaveBeenCalledWith('[codex-rpc] 알림 처리 실패:', 'a listener fails')
  logged.mockRestore()
  rpc.close()
})

it('fails what waits when the program ends, is missing, or takes too long', async () => {
  const dying = start('hear(() => process.exit(3))')
  await expect(dying.rpc.request('anything')).rejects.toThrow('Codex 프로세스가 종료됐어요 (Connection closed)')
  await expect(dying.rpc.request('later')).rejects.toThrow('Codex 연결이 닫혔어요 (Connection closed)')
  expect(dying.onExit.mock.calls).toEqual([[3, null]])

  const missing = start('', { command: '/no/such/program' })
  await expect(missing.rpc.request('anything')).rejects.toThrow(/^Codex 실행 실패: .+ \(Connection closed\)$/)
  expect(missing.onExit.mock.calls).toEqual([[null, null]])

  // `slow` gives up at 20 ms and `next` is sent then, due at about 110 ms. The late answer at 60
  // ms thus arrives while `next` is pending, and must not settle it.
  const slow = start(
    'hear(({ id, method }) => setTimeout(() => say({ id, result: method }), method === "slow" ? 60 : 90))',
  )
  await expect(slow.rpc.request('slow', {}, { timeoutMs: 20 })).rejects.toThrow('Codex 응답 시간 초과: slow')
  expect(await slow.rpc.request('next')).toBe('next')
  slow.rpc.close()
})

it('ends a program that ignores the end of its input and every polite signal', async () => {
  const { rpc, ended, onExit } = start(
    `process.on('SIGTERM', () => say({ method: 'ignored' })); setInterval(() => {}, 1000); hear(({ id }) => say({ id }))`,
    { closeGraceMs: 30, onNotification: (method) => told.push(method) },
  )
  const told: string[] = []
  // Once this is answered, the script has installed its SIGTERM handler. An earlier signal could
  // end it with SIGTERM instead.
  await rpc.request('ready')
  rpc.close()
  rpc.close()
  expect(await ended).toEqual([null, 'SIGKILL'])
  // Notifications are still delivered after `close`, and this one proves that SIGTERM came before
  // SIGKILL.
  expect(told).toEqual(['ignored'])
  expect(onExit).toHaveBeenCalledTimes(1)
})
