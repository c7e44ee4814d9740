import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder, writeFiles } from '../../test/support/git-fixture.js'
import { listProcesses } from '../base/process-tree.js'
import { createOutputFlow } from './output-flow.js'
import { ensureSpawnHelper, spawnPseudoTerminal } from './pseudo-terminal.js'
import { createTerminal, defaultShell, REPLAY_LIMIT, terminalEnv } from './terminal-session.js'

vi.setConfig({ testTimeout: 60_000 })
const onUnix = test.skipIf(process.platform === 'win32')

function setUp() {
  const cwd = temporaryFolder()
  // `HOME` is an empty folder, so the login shell finds no personal profile. `NODE_OPTIONS` is set
  // only to show that `terminalEnv` removes it.
  const env = { PATH: process.env.PATH, HOME: cwd, SHELL: '/bin/bash', LANG: 'C.UTF-8', NODE_OPTIONS: '-x' }
  const seen = { text: '', exits: [] as (number | null)[] }
  const terminal = createTerminal({
    spawn: spawnPseudoTerminal,
    shell: defaultShell(env),
    env: terminalEnv({ ...env, ELECTRON_RUN_AS_NODE: '1' }),
    onData: (text) => (seen.text += text),
    onExit: (code) => seen.exits.push(code),
  })
  onTestFinished(terminal.kill)
  async function run(command: string, pattern: RegExp) {
    terminal.write(`${command}\r`)
    return vi.waitUntil(() => pattern.exec(seen.text), 30_000)
  }
  return { cwd, terminal, seen, run }
}

onUnix('a shell has its size and environment, is reused with its last output, and reports its end', async () => {
  const { cwd, terminal, seen, run } = setUp()
  // A failed start leaves no shell behind, so the next call starts one and isn't told `reused`.
  expect(terminal.open({ cwd: join(cwd, 'gone') })).toMatchObject({ error: expect.stringMatching(/^터미널을 열지/) })
  // Both sizes are outside 2 to 1,000 and fall back to 80 columns and 24 rows. `stty size` prints
  // the rows first.
  expect(terminal.open({ cwd, cols: 0, rows: 99_999 })).toEqual({ ok: true, cwd, reused: false, replay: '' })
  await run('echo "$(stty size) $TERM [$NODE_OPTIONS$ELECTRON_RUN_AS_NODE]"', /24 80 xterm-256color \[\]/)
  terminal.resize(120, 40)
  // The numbers make over 528,000 characters, more than the 409,600 at which the stored output is
  // cut, so the replay below comes from a shortened text.
  await run('seq 90000; stty size', /40 120/)
  expect(terminal.open({ cwd: '/' })).toEqual({ ok: true, cwd, reused: true, replay: seen.text.slice(-REPLAY_LIMIT) })
  terminal.write('exit 3\r')
  await vi.waitUntil(() => !terminal.running, 30_000)
  expect([seen.exits, terminal.write('x'), terminal.resize(9, 9)]).toEqual([[3], false, false])
})

onUnix('ending a shell ends the jobs that ignore a hang-up, and reports nothing', async () => {
  const { cwd, terminal, seen, run } = setUp()
  terminal.open({ cwd })
  // An ignored signal stays ignored after `exec`, which also keeps the process id, so the printed
  // id is that of `sleep`. The dot keeps a half-received number from matching.
  const [, pid] = await run(`sh -c 'trap "" HUP; echo job=$$.; exec sleep 600' &`, /job=(\d+)\./)
  terminal.kill()
  await vi.waitUntil(() => !listProcesses().some((one) => one.pid === Number(pid)), 30_000)
  expect(seen.exits).toEqual([])
})

test('a shell that ends with its first output is resized without an error', async () => {
  const listeners: ((text: string) => void)[] = []
  let isReady = false
  // Until `isReady`, a resize is put off to the next output, where its error would escape from the
  // listener.
  const resize = vi.fn(() => {
    const run = () => {
      throw new Error('Cannot resize a pty that has already exited')
    }
    if (isReady) run()
    else listeners.push(run)
  })
  const nothing = () => {}
  const child = { onExit: nothing, write: nothing, pause: nothing, resume: nothing, kill: nothing }
  const terminal = createTerminal({
    spawn: () => ({ ...child, resize, onData: (listener) => listeners.push(listener) }),
    onData: nothing,
    onExit: nothing,
  })
  terminal.open({ cwd: '/' })
  terminal.resize(120, 40)
  // The loop also reaches listeners added meanwhile, so a resize made too early would throw here.
  // The terminal waits for a promise, whose callbacks run only after `isReady` is set, and catches
  // the error.
  for (const listener of listeners) listener('bye')
  isReady = true
  await vi.waitUntil(() => resize.mock.calls.length > 0)
})

onUnix('a shell that has been removed is replaced', () => {
  expect(defaultShell({ SHELL: '/bin/bash' }).file).toBe('/bin/bash')
  expect(existsSync(defaultShell({ SHELL: '/no/such/fish' }).file)).toBe(true)
})

onUnix('the spawn helper is made executable', () => {
  const folder = temporaryFolder()
  const helper = 'prebuilds/darwin-arm64/spawn-helper'
  writeFiles(folder, { [helper]: '' }, 0o644)
  const resolve = () => join(folder, 'lib/index.js')
  // The helper is looked up from the package's entry file. There is none for x64, hence `false`.
  expect(ensureSpawnHelper({ platform: 'darwin', arch: 'x64', resolve })).toBe(false)
  expect(ensureSpawnHelper({ platform: 'darwin', arch: 'arm64', resolve })).toBe(true)
  expect(statSync(join(folder, helper)).mode & 0o777).toBe(0o755)
})

test('the shell waits for a page that is far behind, and goes on for a new page', () => {
  const sent: number[] = []
  let paused = false
  const flow = createOutputFlow({
    send: (text) => sent.push(text.length),
    pause: () => (paused = true),
    resume: () => (paused = false),
  })
  // That is 1,200,000 characters, of which the page then confirms 4,000. The rest still counts as
  // not drawn, so the shell stays paused until `reset`.
  for (let count = 0; count < 300; count++) flow.push('x'.repeat(4_000))
  flow.flush()
  flow.drawn(4_000)
  expect([sent, paused]).toEqual([[1_200_000], true])
  flow.reset()
  expect(paused).toBe(false)
})
