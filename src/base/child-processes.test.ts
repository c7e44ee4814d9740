import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createChildProcesses } from './child-processes.js'
import { listProcesses, parseWindowsProcesses, processTreeOf } from './process-tree.js'

/** Ignores all signals that it can, and starts a copy of itself in a new session. Each prints its process id. */
const STUBBORN = `
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => {})
  setInterval(() => {}, 1000)
  console.log('number ' + process.pid)
  if (process.argv[1] !== 'last') {
    const { spawn } = require('node:child_process')
    spawn(process.execPath, ['-e', process.env.STUBBORN, 'last'], { detached: true, stdio: 'inherit' })
  }`
const env = { ...process.env, STUBBORN }

const readNumbers = (child: ChildProcess, count: number) =>
  new Promise<number[]>((resolve) => {
    let text = ''
    child.stdout!.on('data', (piece) => {
      text += piece
      const numbers = [...text.matchAll(/number (\d+)\n/g)].map((match) => Number(match[1]))
      if (numbers.length === count) resolve(numbers)
    })
  })
const living = (numbers: number[]) => listProcesses().filter(({ pid }) => numbers.includes(pid)).length

let folder: string
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'child-processes-'))
  const entry = join(import.meta.dirname, 'child-processes.ts')
  const outfile = join(folder, 'launcher.mjs')
  await build({ entryPoints: [entry], bundle: true, platform: 'node', format: 'esm', outfile })
})
afterAll(() => rmSync(folder, { recursive: true }))

test('a child that ignores signals ends with all that it has started', async () => {
  const processes = createChildProcesses()
  const child = processes.start(process.execPath, ['-e', STUBBORN], { env })
  const numbers = await readNumbers(child, 2)
  await processes.end(child, 100)
  // Killed, but the system takes a moment to remove them from its list.
  await vi.waitUntil(() => living(numbers) === 0)
  await processes.endAll()
  processes.killAll()
})

/** A shell and, in a group of its own, a job that starts another process when it should end. */
const SUPERVISOR = `set -m
sh -c 'trap "sleep 600 & echo number \\$!" TERM; echo number $$; while :; do sleep 0.05; done' &
trap "kill $!; sleep 0.5; exit" TERM
wait`

test.skipIf(process.platform === 'win32')('a job ends with what it has started after the signal', async () => {
  const processes = createChildProcesses()
  const child = processes.start('/bin/bash', ['-c', SUPERVISOR])
  const both = readNumbers(child, 2)
  await readNumbers(child, 1)
  await processes.end(child)
  const numbers = await both
  await vi.waitUntil(() => living(numbers) === 0)
  processes.killAll()
})

test('what a child has started ends with it when it breaks down at its work', async () => {
  const processes = createChildProcesses({ pollMs: 50 })
  const stopTracking = processes.trackDescendants()
  const breaks = `${STUBBORN}\nsetTimeout(() => process.exit(1), 1500)`
  const child = processes.start(process.execPath, ['-e', breaks], { env })
  const numbers = await readNumbers(child, 2)
  // The output closes when the last process that holds it has exited.
  await once(child, 'close')
  expect(living(numbers)).toBe(0)
  stopTracking()
  processes.killAll()
}, 10_000)

/** The shell that starts the server lives on for a moment, as when it waits until that responds. */
const SERVER = 'set -m; (sleep 600 & echo number $!; sleep 0.5); echo number $$; read'

test.skipIf(process.platform === 'win32')('a server that was left running outlives the child', async () => {
  const processes = createChildProcesses({ pollMs: 50 })
  const stopTracking = processes.trackDescendants()
  const child = processes.start('/bin/bash', ['-c', SERVER])
  const [server] = await readNumbers(child, 2)
  stopTracking()
  await processes.end(child)
  await pause(500)
  expect(living([server!])).toBe(1)
  process.kill(server!)
  processes.killAll()
})

test.each(['SIGKILL', 'exit'])(
  'nothing outlives an app that ends by %s',
  async (way) => {
    const program = `
    const { childProcesses } = await import(${JSON.stringify(join(folder, 'launcher.mjs'))})
    childProcesses.makeTemporaryFolder('left-', process.env.FOLDER)
    childProcesses.start(process.execPath, ['-e', process.env.STUBBORN], { stdio: 'inherit' })
    process.once('message', () => process.exit())`
    const app = spawn(process.execPath, ['--input-type=module', '-e', program], {
      env: { ...env, FOLDER: folder },
      stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
    })
    const numbers = await readNumbers(app, 2)
    const guardian = listProcesses().find(({ parent, pid }) => parent === app.pid && !numbers.includes(pid))!
    if (way === 'exit') app.send('exit')
    else app.kill('SIGKILL')
    // The output closes when the last process that holds it has exited.
    await once(app, 'close')
    expect(living(numbers)).toBe(0)
    await vi.waitUntil(() => living([guardian.pid]) === 0)
    expect(readdirSync(folder).filter((name) => name.startsWith('left-'))).toEqual([])
  },
  10_000,
)

test('on Windows a family leaves out an older process whose ended parent had the same id', () => {
  const listed = parseWindowsProcesses('4 0 1\r\n100 4 5000\r\n200 100 6000\r\n300 200 7000\r\n400 100 2000\r\n')
  expect(processTreeOf([100], listed).map(({ pid }) => pid)).toEqual([100, 200, 300])
})
