/*
 * Starts a worker process with a message channel and reduces its life to a `ready` promise,
 * incoming messages and an exit. `ready` settles with null or with a start failure and doesn't
 * reject. A start timeout, an oversized message and the caller's `stop` all lead to the same
 * single kill. `closed` turns true as soon as that kill begins, so later messages are ignored
 * while the process is still ending.
 */
import { randomUUID } from 'node:crypto'
import { childProcesses } from '../../base/child-processes.js'
import { scriptEnvironment } from '../../base/script-environment.js'
import { fieldsOf, isRecord } from '../../shared/read-value.js'
import { jsonBytes, MAX_FRAME, type ToWorker } from './repl-protocol.js'

export interface StartFailure {
  code: string
  message: string
  startup: { phase: 'spawning' | 'spawned'; elapsedMs: number; exitCode: number | null; signal: string | null }
}

export interface ProcessEffects {
  platform: NodeJS.Platform
  kill(pid: number, signal: 'SIGKILL'): void
}

/** One script worker as a process: its start, its messages and its end. */
export function startReplProcess(
  {
    workerPath,
    startupTimeoutMs,
    onMessage,
    onExit,
    onCleanupFailure,
  }: {
    workerPath: string
    startupTimeoutMs: number
    onMessage(message: Record<string, unknown>): void
    onExit(): void
    onCleanupFailure(): void
  },
  { platform, kill }: ProcessEffects,
) {
  const startedAt = Date.now()
  const child = childProcesses.start(process.execPath, ['--max-old-space-size=128', workerPath], {
    env: scriptEnvironment(),
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  let phase: StartFailure['startup']['phase'] = 'spawning'
  let prepared = false
  let closed = false
  let stopping: Promise<boolean> | null = null

  let settleReady: (failure: StartFailure | null) => void
  const ready = new Promise<StartFailure | null>((resolve) => {
    settleReady = resolve
  })
  const failStart = (code: string, message: string) => {
    const { exitCode, signalCode: signal } = child
    // Only the first call to settle `ready` counts, so the `close` handler can report a failed
    // start even when the worker had long been prepared.
    settleReady({ code, message, startup: { phase, elapsedMs: Date.now() - startedAt, exitCode, signal } })
  }
  const budget = setTimeout(() => {
    failStart('worker_start_timeout', '워커 시작 제한 시간을 넘었어요.')
    void stop()
  }, startupTimeoutMs)

  child.once('spawn', () => {
    phase = 'spawned'
  })
  child.on('error', () => failStart('worker_spawn_failed', '실행 워커를 시작하지 못했어요.'))
  const exited = new Promise<void>((resolve) => {
    child.once('close', () => {
      closed = true
      clearTimeout(budget)
      failStart('worker_exited_before_ready', '실행 워커가 준비 전에 종료됐어요.')
      resolve()
      onExit()
    })
  })
  child.on('message', (message) => {
    if (closed || !isRecord(message) || message.v !== 1) return
    if (jsonBytes(message) > MAX_FRAME) return void stop()
    if (message.type !== 'ready') return onMessage(message)
    clearTimeout(budget)
    prepared = true
    settleReady(null)
  })

  async function killAndWait() {
    // Set before the signal is sent, so no new cell is given to a dying worker.
    closed = true
    try {
      // If the worker has exited by itself, the launcher kills what is left in its group.
      if (child.pid !== undefined && child.exitCode === null && child.signalCode === null) {
        // A negative ID signals the whole process group: 500 becomes -500, and the worker's
        // children get the signal too. Windows has no such groups.
        kill(platform === 'win32' ? child.pid : -child.pid, 'SIGKILL')
      }
    } catch (error) {
      // `ESRCH` means that the process has already gone, so its `close` event is awaited as usual.
      // After another error that event may never come, so this returns without waiting.
      if (fieldsOf(error).code !== 'ESRCH') {
        onCleanupFailure()
        failStart('worker_start_failed', '실행 워커를 시작하지 못했어요.')
        return false
      }
    }
    await exited
    return true
  }

  /** A script that never yields reads no message, so a worker is never asked to end. False: it couldn't be killed. */
  function stop() {
    stopping ??= killAndWait()
    return stopping
  }

  return {
    replId: `repl_${randomUUID()}`,
    /** Resolves null once the worker accepts cells. */
    ready,
    isPrepared: () => prepared,
    isClosed: () => closed,
    send(message: ToWorker, onFailure: () => void) {
      // The spread comes second, but no `ToWorker` message has a `v`, so the version stays 1.
      child.send({ v: 1, ...message }, (error) => error && onFailure())
    },
    stop,
  }
}

export type ReplProcess = ReturnType<typeof startReplProcess>
