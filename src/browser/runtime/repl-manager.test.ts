/*
 * Runs cells through the real manager, the real host and real worker processes; only the tabs
 * behind the host are fake. The worker is bundled once into a temporary folder, and `start` gives
 * a test its own host and manager, which are disposed when the test finishes. The tests then check
 * outcomes, and look from outside at what must survive or die: process IDs, the host's tab list
 * and variables read by later cells.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { createFakeTab, createGate } from '../../../test/support/fake-tab.js'
import { createBrowserHost } from './host.js'
import { createBrowserRepl } from './repl-manager.js'
import type { ProcessEffects } from './repl-process.js'

vi.setConfig({ testTimeout: 30_000 })
const folder = mkdtempSync(join(tmpdir(), 'repl-'))
const workerPath = join(folder, 'worker.mjs')
beforeAll(() => {
  const entryPoints = [join(import.meta.dirname, 'repl-worker.ts')]
  // The worker awaits its evaluator at the top level, which needs the ES module format.
  buildSync({ entryPoints, outfile: workerPath, bundle: true, platform: 'node', format: 'esm' })
})
afterAll(() => rmSync(folder, { recursive: true }))

function start(options: { workerPath?: string; startupTimeoutMs?: number } = {}, effects?: ProcessEffects) {
  // Tests replace `load` after the host exists. The arrow below looks it up at each call, so the
  // replacement takes effect.
  const world = { load: (_url: string): unknown => null }
  const host = createBrowserHost({ createTab: () => createFakeTab(undefined, (url) => world.load(url)) })
  const repl = createBrowserRepl({ host, workerPath, ...options }, effects)
  // `allSettled` because `repl.dispose()` rejects after a failed cleanup, which the last test
  // brings about on purpose.
  onTestFinished(async () => void (await Promise.allSettled([repl.dispose(), host.dispose()])))
  const run = (code: string, more = {}) => repl.run({ code, commandId: randomUUID(), ...more })
  const value = async (code: string) => (await run(code)).data?.value
  return { host, repl, world, run, value }
}

function isAlive(pid: unknown) {
  try {
    // Signal 0 delivers nothing: the call returns true if the process exists and throws if it
    // doesn't.
    return process.kill(Number(pid), 0)
  } catch {
    return false
  }
}

test('cells share their variables and tabs, and report values and errors', async () => {
  vi.stubEnv('SHOP_KEY', 'made-up')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { host, world, run } = start()
  // Only a reload fails, so that a later row can check that its unknown outcome outranks the
  // cell's own `throw 1`.
  world.load = (action) => action === 'reload' && Promise.reject(new Error('gone'))
  const text = (written: string) => ({ type: 'text', text: written })
  const good = (value: unknown, output: unknown[] = []) => ({ status: 'succeeded', data: { value, output } })
  const bad = (code: string, status = 'failed') => ({ status, code, data: { stateReset: false } })
  const cells: [string, object][] = [
    ['let count = await 4; const tab = await browser.open("https://a.test/"); count', good('4')],
    ['count += 2; nodeRepl.write(count); console.log("a", 1); tab.id.length', good('40', [text('6'), text('a 1')])],
    ['let count = 1; count', good('1')],
    ['const count = 2; count', good('2')],
    ['var count = 2; count', good('2')],
    ['const fixed = 1; fixed', good('1')],
    ['let fixed = 2', { ...bad('evaluation_error'), message: expect.stringContaining('앞 셀에서 이미 선언한') }],
    ['({ [Symbol.for("nodejs.util.inspect.custom")]() { throw 1 } })', bad('evaluation_error')],
    ['tab', good(expect.stringMatching(/^BrowserTab\(tab_.+\)$/))],
    ['{ a: 1, b: [2n] }', good('{ a: 1, b: [ 2n ] }')],
    ['[process.env.SHOP_KEY, require("path").basename("/a/b")]', good("[ undefined, 'b' ]")],
    ['(await import("node:os")).EOL.length > 0', good('true')],
    ['setTimeout(() => browser.open("https://late.test/"), 1); 0', good('0')],
    ['await new Promise((resolve) => setTimeout(resolve, 20))', good('undefined')],
    ['nodeRepl.image(await tab.screenshot())', good('undefined', [{ type: 'image', mimeType: 'image/png' }])],
    ['for (const _ of [1, 2, 3]) nodeRepl.image(await tab.screenshot())', bad('output_limit')],
    ['nodeRepl.image("bm8=")', bad('invalid_image')],
    ['nodeRepl.write("x".repeat(2 ** 21))', bad('output_limit')],
    ['throw new Error("앗")', { ...bad('evaluation_error'), message: 'JavaScript 실행 오류: 앗' }],
    ['if (', bad('evaluation_error')],
    ['await new Promise(() => setTimeout(() => null.field))', bad('evaluation_error')],
    ['await browser.getTab("gone").back().catch(() => {})', bad('tab_not_found')],
    ['await browser.getTab("gone").back().catch(() => {}); tab.reload(); throw 1', bad('browser_error', 'unknown')],
    ['count', good('2')],
  ]
  // The rows depend on their order. `count` is 4, then 6, then declared again as 1 and 2, and the
  // last row still reads 2 after many failed cells.
  for (const [code, expected] of cells) expect(await run(code), code).toMatchObject(expected)
  // The second `open` sits in a timer of a cell that has ended, so it adds no tab.
  expect(host.list()).toHaveLength(1)
})

test('a cell is evaluated once; variables outlive a turn but not a reset', async () => {
  const { host, repl, run, value } = start()
  const cell = { commandId: 'c' }
  const first = await run('var runs = (runs ?? 0) + 1; process.pid', cell)
  host.cancel()
  await repl.cancel()
  // The refusal comes from the host's ended execution: `repl.cancel()` has already settled when
  // this cell is handed in.
  expect((await run('1')).status).toBe('canceled')
  host.begin()
  // `toBe` compares identity: the same ID with the same code gets the recorded outcome, and `runs`
  // isn't raised to 2.
  expect(await run('var runs = (runs ?? 0) + 1; process.pid', cell)).toBe(first)
  expect((await run('runs', cell)).code).toBe('command_conflict')
  expect(await value('runs')).toBe('1')

  // `reset()` has to be called first. It marks the old worker as closed before it returns its
  // promise, so the cell after it is given a new worker, which waits for the old one to exit.
  const [, fresh] = await Promise.all([repl.reset(), value('typeof runs')])
  expect([fresh, isAlive(first.data?.value)]).toEqual(['undefined', false])
  // The rows are blank code, a lone surrogate, code that is too long and an empty `replId`. `가`
  // takes 3 bytes in UTF-8, so 30,000 of them make 90,000 bytes, over the limit of 65,536.
  for (const [code, more] of [[' '], ['"\ud800"'], ['가'.repeat(30_000)], ['1', { replId: '' }]] as const) {
    expect((await run(code, more)).code).toBe('invalid_arguments')
  }
})

test.each([
  ['for (;;);', { timeoutMs: 30 }, 'evaluation_timeout'],
  ['process.exit(3)', {}, 'worker_exited'],
  ['for (;;) await browser.tabs()', {}, 'protocol_error'],
])('%s costs the worker and its children, and not the tabs', async (code, limit, reason) => {
  const { host, run, value } = start()
  // The child process shows whether the kill reaches the worker's descendants as well as the
  // worker.
  const { data } = await run(`await browser.open("https://a.test/")
    const child = child_process.spawn(process.execPath, ["-e", "setInterval(() => {}, 1e3)"], { stdio: "ignore" })
    child.pid`)
  expect(isAlive(data?.value)).toBe(true)
  expect(await run(code, limit)).toMatchObject({ status: 'unknown', code: reason, data: { stateReset: true } })
  expect((await run('1', { replId: data?.replId })).code).toBe('repl_lost')
  expect([await value('typeof child'), host.list().length]).toEqual(['undefined', 1])
  // The outcome waits for the worker's exit, not for the child's, so the child's end is polled.
  await vi.waitFor(() => expect(isAlive(data?.value)).toBe(false), 10_000)
})

test('a cancel ends the running cell as unknown, and the waiting one never runs', async () => {
  const { host, repl, world, run } = start()
  const gate = createGate()
  world.load = () => gate.opened
  const cells = [run('await browser.open("https://a.test/")'), run('await browser.open("https://b.test/")')]
  // The cancel must find the first cell inside the host. Sent earlier, it could catch that cell
  // before its evaluation, and both would end as `canceled`.
  await vi.waitFor(() => expect(host.list()).toHaveLength(1), 10_000)
  await repl.cancel()
  // Opened only now, so the cancel has to settle while the page is still loading.
  gate.open()
  expect((await Promise.all(cells)).map(({ status }) => status)).toEqual(['unknown', 'canceled'])
  expect(host.list()).toHaveLength(1)
})

test.each([
  ['setInterval(() => {}, 1e3)', 200, 'worker_start_timeout'],
  ['process.exit(2)', 20_000, 'worker_exited_before_ready'],
])('a worker that does %s never takes a cell', async (program, startupTimeoutMs, code) => {
  const path = join(folder, `${code}.js`)
  writeFileSync(path, program)
  const { repl, run } = start({ workerPath: path, startupTimeoutMs })
  expect(await run('1')).toMatchObject({ status: 'failed', code, data: { startup: { phase: 'spawned' } } })
  // `run` is called before `cancel`, so the cell is already accepted and its new worker is still
  // starting when the cancel arrives.
  const [waiting] = await Promise.all([run('2'), repl.cancel()])
  expect(waiting.status).toBe('canceled')
})

test('once a worker could not be killed, every cell is refused', async () => {
  const asked: number[] = []
  // Really kills the worker, so no process is left behind, and then throws as if the system had
  // refused.
  const kill = (pid: number) => {
    asked.push(pid)
    process.kill(pid, 'SIGKILL')
    throw Object.assign(new Error('refused'), { code: 'EPERM' })
  }
  // With `win32` the kill gets the plain process ID instead of a negated one, so `asked` can be
  // compared with `pid`.
  const { repl, run, value } = start({}, { platform: 'win32', kill })
  const pid = Number(await value('process.pid'))
  expect((await run('for (;;);', { timeoutMs: 10 })).code).toBe('worker_cleanup_failed')
  // A single entry in `asked` shows that the refused cell neither tried the kill again nor started
  // another worker.
  expect([(await run('1')).code, asked]).toEqual(['worker_cleanup_failed', [pid]])
  await expect(repl.reset()).rejects.toMatchObject({ code: 'worker_cleanup_failed' })
})
