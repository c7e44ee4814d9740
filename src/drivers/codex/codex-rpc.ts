import type { ChildProcess } from 'node:child_process'
import { type ChildProcesses, childProcesses } from '../../base/child-processes.js'
import { failureOf } from '../../sessions/failure-words.js'
import { wellFormed } from '../../shared/cut-text.js'
import { messageOf } from '../../shared/message-of.js'
import { isRecord, parseJson } from '../../shared/read-value.js'
import { createLineSplitter } from '../line-splitter.js'

/** After an update Codex may first read all its records. If it is ended meanwhile, it refuses to start for 15 minutes. */
export const LONGEST_START_MS = 300_000

export type RpcFields = Record<string, unknown>

export interface CodexRpcOptions {
  command: string
  args?: readonly string[]
  env?: Record<string, string>
  cwd?: string
  onNotification?(method: string, params: RpcFields): void
  /** Handles a request of the server. An exception is returned as an error response. */
  onRequest?(method: string, params: RpcFields): unknown
  /** Called once, when the child has exited or could not be started. */
  onExit?(code: number | null, signal: string | null): void
  /** 0: no limit. */
  requestTimeoutMs?: number
  closeGraceMs?: number
}

export interface RequestSettings<Answer> {
  timeoutMs?: number
  /** Called before any following message is read. Code after an `await` may run later than that. */
  onAnswer?(answer: Answer): void
}

export interface CodexRpcChannel {
  /** Wait for its exit after `close` where two processes must not overlap. */
  readonly child: ChildProcess
  request<Answer>(method: string, params?: object, settings?: RequestSettings<Answer>): Promise<Answer>
  notify(method: string, params?: object): void
  /** Closes the child's input, terminates it a little later, and kills it when it doesn't exit. */
  close(): void
}

interface Pending {
  onAnswer?(answer: unknown): void
  resolve(answer: unknown): void
  reject(error: unknown): void
  timer?: NodeJS.Timeout
}
interface Message {
  id?: unknown
  method?: unknown
  params?: RpcFields
  result?: unknown
  error?: { message?: string; code?: number; data?: unknown }
}

function parseMessage(line: string): Message | null {
  const value = parseJson(line)
  return isRecord(value) ? value : null
}

/** Begins the exchange with an app server that has just been started. */
export async function openConnection(rpc: Pick<CodexRpcChannel, 'request' | 'notify'>, appVersion: string) {
  await rpc.request('initialize', {
    clientInfo: { name: 'wrenfield-desktop', title: 'Wrenfield Desktop', version: appVersion },
    capabilities: { experimentalApi: true },
  })
  rpc.notify('initialized')
}

/** Starts a program that speaks JSON-RPC, one message a line, and matches responses to requests. */
export function spawnCodexRpc(
  options: CodexRpcOptions,
  processes: Pick<ChildProcesses, 'start' | 'end'> = childProcesses,
): CodexRpcChannel {
  const { command, args = ['app-server'], env, cwd, requestTimeoutMs = 0, closeGraceMs = 2_000 } = options
  const child = processes.start(command, args, { env, cwd, stdio: ['pipe', 'pipe', 'pipe'] })
  const pending = new Map<unknown, Pending>()
  let lastId = 0
  let closed = false
  let exited = false
  let closeTimer: NodeJS.Timeout | undefined

  const write = (message: object) => {
    if (!closed) child.stdin!.write(`${JSON.stringify(message, wellFormed)}\n`)
  }

  /** Removes a pending request and returns it; undefined if it isn't pending any more. */
  const settle = (id: unknown) => {
    const request = pending.get(id)
    pending.delete(id)
    clearTimeout(request?.timer)
    return request
  }

  const ended = (message: string, code: number | null, signal: string | null) => {
    closed = true
    clearTimeout(closeTimer)
    for (const id of [...pending.keys()]) settle(id)?.reject(new Error(message))
    if (exited) return
    exited = true
    options.onExit?.(code, signal)
  }

  async function answer(id: unknown, method: string, params: RpcFields) {
    try {
      // Deferred, so that the lines that came with the request are read first.
      await null
      if (!options.onRequest) throw new Error(`지원하지 않는 요청: ${method}`)
      write({ id, result: (await options.onRequest(method, params)) ?? {} })
    } catch (error) {
      write({ id, error: { code: -32603, message: messageOf(error) } })
    }
  }

  function read(line: string) {
    const message = parseMessage(line)
    if (!message) return
    const { id = null, method, result, error } = message
    const params = message.params ?? {}
    if (typeof method === 'string' && method) {
      if (id !== null) return void answer(id, method, params)
      try {
        options.onNotification?.(method, params)
      } catch (failure) {
        console.error('[codex-rpc] 알림 처리 실패:', messageOf(failure))
      }
      return
    }
    const request = settle(id)
    if (!error) {
      try {
        request?.onAnswer?.(result)
        request?.resolve(result)
      } catch (failure) {
        request?.reject(failure)
      }
      return
    }
    const { code, data } = error
    request?.reject(Object.assign(new Error(error.message || 'Codex 요청이 실패했어요.'), { code, data }))
  }

  child.stdout?.on(
    'data',
    createLineSplitter(read, () => console.error('[codex-rpc] a message was too long and is left out')),
  )
  // Add a listener to get the error output. Unread, it would fill the pipe and block the child.
  child.stderr?.resume()
  // The child may exit during a write. Its exit event is handled instead.
  child.stdin?.on('error', () => {})
  child.once('error', (error) => ended(`Codex 실행 실패: ${error.message} (Connection closed)`, null, null))
  child.once('exit', (code, signal) => ended('Codex 프로세스가 종료됐어요 (Connection closed)', code, signal))

  return {
    child,
    request<Answer>(method: string, params: object = {}, settings: RequestSettings<Answer> = {}) {
      const { timeoutMs = requestTimeoutMs, onAnswer } = settings
      return new Promise<Answer>((resolve, reject) => {
        if (closed) throw new Error('Codex 연결이 닫혔어요 (Connection closed)')
        const id = ++lastId
        const request = { resolve, reject, onAnswer } as Pending
        if (timeoutMs > 0) {
          request.timer = setTimeout(
            () => settle(id)?.reject(failureOf('connection', `Codex 응답 시간 초과: ${method}`)),
            timeoutMs,
          )
        }
        pending.set(id, request)
        try {
          write({ id, method, params })
        } catch {
          settle(id)?.reject(new Error('Codex 연결에 쓰지 못했어요 (Connection closed)'))
        }
      })
    },
    notify(method, params = {}) {
      write({ method, params })
    },
    close() {
      if (closed) return
      closed = true
      child.stdin?.end()
      // Ends the child's own child processes, too.
      closeTimer = setTimeout(() => void processes.end(child, closeGraceMs), closeGraceMs)
      closeTimer.unref()
    },
  }
}
