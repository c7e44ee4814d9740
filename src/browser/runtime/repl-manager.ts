/*
 * Takes code cells, queues them on a worker process and settles each with an outcome. `run` checks
 * the arguments, the host's binding and the ledger, picks a worker and chains the cell to its
 * `tail`; `evaluate` then sends the code and passes the cell's tool requests to the host until a
 * result or an abort ends it. Cancel, reset and dispose all go through `retire`, which raises
 * `epoch` so that waiting cells give up. Once `cleanupFailed` is set it stays set, and new cells
 * are refused.
 */
import { randomUUID } from 'node:crypto'
import { fileURLToPath } from 'node:url'
import type { BrowserOutcome } from '../../shared/browser.js'
import { fieldsOf, listOf } from '../../shared/read-value.js'
import { browserError } from './browser-error.js'
import { CHANGES, createLedger, EXECUTION_ENDED, failure, fitsContract, HOST_TOOLS, sha256 } from './commands.js'
import type { BrowserHost } from './host.js'
import { type ProcessEffects, type ReplProcess, startReplProcess } from './repl-process.js'
import { jsonBytes, MAX_FRAME } from './repl-protocol.js'

const MAX_CODE_BYTES = 65_536
const MAX_REQUESTS = 256
const CLEANUP_FAILED = ['worker_cleanup_failed', '워커 프로세스 그룹의 정리를 확인하지 못했어요.'] as const
const WORKER_STOPPED = '평가 워커를 종료했어요. 브라우저 상태를 확인하고 새 변수 공간에서 이어가 주세요.'

interface CellArguments {
  code: string
  commandId: string
  replId?: string
  timeoutMs?: number
}

interface RunningCell {
  receive(message: Record<string, unknown>): void
  /** Kills the worker; resolves once the cell has its outcome. */
  abort(code: string, message?: string): Promise<void>
}

interface Worker {
  process: ReplProcess
  profileKey: string
  /** Its cells run one after another. */
  tail: Promise<unknown>
  /**
   * Set only while a cell is being evaluated; null while the worker starts or idles.
   */
  cell: RunningCell | null
}

function isCell(args: unknown): args is CellArguments {
  if (!fitsContract('browser_run', args)) return false
  const code = String(fieldsOf(args).code)
  // A lone surrogate has no UTF-8 form, so such code is refused. The limit counts bytes, not
  // characters.
  return code.trim() !== '' && code.isWellFormed() && Buffer.byteLength(code) <= MAX_CODE_BYTES
}

const canceled = (message: string) => failure('execution_canceled', message, 'canceled')

/** The worker runs the agent's code, so everything in its messages is validated. */
function outcomeOfResult({ status, code, message, value, output }: Record<string, unknown>, replId: string) {
  // A status outside the expected ones counts as `failed`. `stateReset` is false because a worker
  // that answers still has its variables.
  return {
    status: status === 'succeeded' || status === 'unknown' ? status : 'failed',
    ...(code ? { code: String(code), message: String(message).slice(0, 2000) } : {}),
    data: { replId, stateReset: false, value: String(value ?? ''), output: listOf(output) },
  } satisfies BrowserOutcome
}

/**
 * Runs the cells of `browser_run` in one worker process a profile, started by its first cell. An endless loop, a crash
 * or a cancel costs the worker and its variables, never the tabs.
 */
export function createBrowserRepl(
  {
    host,
    workerPath = fileURLToPath(new URL('./repl-worker.js', import.meta.url)),
    timeoutMs = 120_000,
    startupTimeoutMs = 15_000,
  }: {
    host: Pick<BrowserHost, 'binding' | 'execute'>
    workerPath?: string
    timeoutMs?: number
    startupTimeoutMs?: number
  },
  effects: ProcessEffects = { platform: process.platform, kill: (pid, signal) => process.kill(pid, signal) },
) {
  /** By `replId`, until their process has exited. */
  const workers = new Map<string, Worker>()
  // By profile. An entry may point at a closed worker, because an exit removes it from `workers`
  // only; `chooseWorker` then replaces it.
  const defaults = new Map<string, Worker>()
  const ledger = createLedger({
    conflict: '같은 셀 ID에 다른 코드가 들어왔어요.',
    limit: '앱 실행의 평가 기록이 가득 찼어요.',
  })
  /** Incremented by every cancel: a cell that was accepted before never runs after it. */
  let epoch = 0
  /** Resolves once the latest cancel or reset has stopped its workers: a new worker never runs beside an old one. */
  let retirement: Promise<unknown> = Promise.resolve()
  let cleanupFailed = false
  let disposed = false

  function startWorker(profileKey: string) {
    const process = startReplProcess(
      {
        workerPath,
        startupTimeoutMs,
        // Events of the child process arrive after this function has returned, so `worker` is
        // assigned by the time these callbacks read it.
        onMessage: (message) => worker.cell?.receive(message),
        onExit() {
          workers.delete(process.replId)
          void worker.cell?.abort('worker_exited', '평가 워커가 종료됐어요.')
        },
        onCleanupFailure() {
          cleanupFailed = true
        },
      },
      effects,
    )
    const worker: Worker = { process, profileKey, tail: Promise.resolve(), cell: null }
    workers.set(process.replId, worker)
    defaults.set(profileKey, worker)
    return worker
  }

  function chooseWorker(profileKey: string, replId?: string) {
    const known = replId ? workers.get(replId) : defaults.get(profileKey)
    if (known?.profileKey === profileKey && !known.process.isClosed()) return known
    // Null for a `replId` that is gone or belongs to another profile: a new worker would run the
    // code without the variables it counts on.
    return replId ? null : startWorker(profileKey)
  }

  function evaluate(worker: Worker, args: CellArguments, isBound: () => boolean, signal?: AbortSignal) {
    const { replId, send, stop } = worker.process
    const evalId = randomUUID()
    const controller = new AbortController()
    const requests: Promise<void>[] = []
    let aborting: Promise<void> | null = null

    return new Promise<BrowserOutcome>((resolve) => {
      function end(outcome: BrowserOutcome) {
        clearTimeout(timer)
        signal?.removeEventListener('abort', cancelCell)
        worker.cell = null
        resolve(outcome)
      }

      async function abort(code: string, message = WORKER_STOPPED) {
        // A cell that has ended must not kill the worker, which may be running the next one by
        // now.
        if (worker.cell !== cell) return
        // The first reason wins. After a timeout the kill makes the worker exit, and the
        // `worker_exited` abort that follows just waits for the one under way.
        aborting ??= (async () => {
          controller.abort()
          // The host's calls are awaited too, so the outcome isn't reported while one of them is
          // still at work on a tab.
          await Promise.all([stop(), ...requests])
          // Read after `stop()` has settled, since the kill itself may have set the flag.
          const [shownCode, shownMessage] = cleanupFailed ? CLEANUP_FAILED : [code, message]
          end(failure(shownCode, shownMessage, 'unknown', { replId, stateReset: true, output: [] }))
        })()
        await aborting
      }

      async function forward(requestId: number, tool: string, toolArgs: object) {
        // A change gets an ID derived from the cell's: request 3 of command `c` hashes `c:3`. It
        // is spread last, so it replaces a `commandId` that the script has passed.
        const commandId = CHANGES.includes(tool) && { commandId: sha256(`${args.commandId}:${requestId}`) }
        const outcome = await host
          .execute(tool, { ...toolArgs, ...commandId }, { signal: controller.signal })
          .catch(() => null)
        if (worker.cell !== cell || controller.signal.aborted) return
        // Not awaited here or below: the abort waits for this very request, so each would wait for
        // the other.
        if (!outcome) return void abort('browser_error')
        const answer = { type: 'rpc_result', evalId, requestId, outcome } as const
        if (jsonBytes(answer) > MAX_FRAME) return void abort('output_limit')
        send(answer, () => abort('worker_send_failed'))
      }

      function receive(message: Record<string, unknown>) {
        // Messages of another evaluation are dropped, and so are those that come after the host's
        // binding has changed. Such a cell ends by a cancel, its timeout or the worker's exit.
        if (message.evalId !== evalId || !isBound() || controller.signal.aborted) return
        if (message.type === 'result') return end(outcomeOfResult(message, replId))
        const { type, requestId, tool } = message
        const isRequest = type === 'rpc' && Number.isSafeInteger(requestId) && HOST_TOOLS.some((name) => name === tool)
        // `requests` keeps settled entries too, so the limit covers the whole cell: the 257th
        // request ends it, even if the others were answered long ago.
        if (!isRequest || requests.length >= MAX_REQUESTS) return void abort('protocol_error')
        requests.push(forward(Number(requestId), String(tool), fieldsOf(message.args)))
      }

      const cell: RunningCell = { receive, abort }
      const cancelCell = () => abort('execution_canceled')
      const timer = setTimeout(() => abort('evaluation_timeout'), args.timeoutMs ?? timeoutMs)
      worker.cell = cell
      signal?.addEventListener('abort', cancelCell)
      send({ type: 'run', evalId, code: args.code }, () => abort('worker_send_failed'))
    })
  }

  async function run(args: unknown, { signal }: { signal?: AbortSignal } = {}): Promise<BrowserOutcome> {
    if (!isCell(args)) return failure('invalid_arguments', '코드·명령 ID·제한 시간을 확인해 주세요.')
    if (cleanupFailed) return failure(...CLEANUP_FAILED, 'unknown', { stateReset: true, output: [] })
    const { profileKey, generation, active } = host.binding()
    if (!active || disposed || signal?.aborted) return canceled(EXECUTION_ENDED)

    const key = `${profileKey}:${args.commandId}`
    // The effective timeout is hashed, so leaving out `timeoutMs` and passing the default value
    // count as the same cell.
    const digest = sha256(JSON.stringify([args.code, args.replId ?? null, args.timeoutMs ?? timeoutMs]))
    // Looked up before a worker is chosen, so a repeated cell starts no process. Nothing is
    // awaited between here and `record`, so two calls with one ID can't both run.
    const known = ledger.lookUp(key, digest)
    if (known) return known
    const worker = chooseWorker(profileKey, args.replId)
    if (!worker) return failure('repl_lost', '변수 공간이 초기화됐어요. replId 없이 새 실행을 시작해 주세요.')

    const { replId, ready, stop, isClosed, isPrepared } = worker.process
    const acceptedIn = epoch
    const isBound = () => {
      const now = host.binding()
      return !disposed && !cleanupFailed && now.active && now.profileKey === profileKey && now.generation === generation
    }
    // For a cell that hasn't started. A running one is ended through its `abort` instead.
    const isWanted = () => epoch === acceptedIn && isBound() && !signal?.aborted
    // Kills a worker that is still starting, but leaves a prepared one alone, because its
    // variables are worth keeping.
    const stopStarting = () => isPrepared() || stop()

    const outcome = worker.tail.then(async () => {
      await retirement
      if (isClosed() || !isWanted()) return canceled('이전 실행의 대기 셀은 실행하지 않아요.')
      signal?.addEventListener('abort', stopStarting)
      const failed = await ready
      signal?.removeEventListener('abort', stopStarting)
      if (failed) {
        // After a start timeout the process may still be alive, and `cleanupFailed` is settled
        // only when the stop is.
        await stop()
        const data = { replId, stateReset: true, startup: failed.startup }
        if (cleanupFailed) return failure(...CLEANUP_FAILED, 'unknown', data)
        return isWanted() ? failure(failed.code, failed.message, 'failed', data) : canceled('워커 시작을 취소했어요.')
      }
      // Checked again, because a cancel or an exit may have come while the cell waited for
      // `ready`.
      if (isClosed() || !isWanted()) return canceled('평가를 시작하기 전에 실행이 끝났어요.')
      return evaluate(worker, args, isBound, signal)
    })
    // Set before `run` returns, so cells run in the order in which they were accepted.
    worker.tail = outcome
    ledger.record(key, digest, outcome)
    return outcome
  }

  /** Ends the running cells, and stops the workers that `shouldStop` picks. */
  async function retire(shouldStop: (process: ReplProcess) => boolean) {
    // Raised before the stops begin, so a cell that was waiting behind an aborted one finds itself
    // canceled when its turn comes.
    epoch += 1
    // The abort of a running cell stops its worker whatever `shouldStop` says. Asking the process
    // twice is fine, as `stop` hands out one shared promise.
    const stops = [...workers.values()].flatMap(({ cell, process }) => [
      cell?.abort('execution_canceled'),
      shouldStop(process) && process.stop(),
    ])
    // Includes the previous retirement, so a second cancel can't let a new worker start before the
    // first has finished.
    retirement = Promise.all([retirement, ...stops]).then(() => {})
    await retirement
    if (cleanupFailed) throw browserError(...CLEANUP_FAILED)
  }

  const reset = () => retire(() => true)

  return {
    run,
    /** Idle workers keep running, with their variables. */
    cancel: () => retire((process) => !process.isPrepared()),
    reset,
    async dispose() {
      // Set first, so cells handed in during the shutdown are canceled instead of starting a
      // worker.
      disposed = true
      ledger.clear()
      await reset()
    },
  }
}

export type BrowserRepl = ReturnType<typeof createBrowserRepl>
