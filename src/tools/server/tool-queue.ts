import { appendFile } from 'node:fs/promises'
import { messageOf } from '../../shared/message-of.js'
import type { Caller, ToolDefinition, ToolResult } from '../../shared/tools.js'
import { ABORTED, failResult, resultBytes } from './tool-results.js'

export const SUPERSEDED = '이전 실행의 대기 도구는 실행하지 않아요.'

export interface ToolCallLogRecord {
  t: string
  tool: string
  /** Time in the queue is not counted. */
  ms: number
  bytes: number
  ok: boolean
  error?: string
}

/** Runs the tool calls of one server one at a time, each under a time limit, and logs them. */
export function createToolQueue(timeoutMs: number, logFile: string | null) {
  const running = new Set<AbortController>()
  let generation = 0
  let tail: Promise<unknown> = Promise.resolve()
  let lastWrite: Promise<unknown> = Promise.resolve()

  function log(tool: string, startedAt: number, outcome: Pick<ToolCallLogRecord, 'bytes' | 'ok' | 'error'>) {
    if (!logFile) return
    const record: ToolCallLogRecord = { t: new Date().toISOString(), tool, ms: Date.now() - startedAt, ...outcome }
    lastWrite = lastWrite.then(() => appendFile(logFile, `${JSON.stringify(record)}\n`)).catch(() => {})
  }

  /**
   * The caller receives a result within the limit. The queue continues only once the handler has settled, or after
   * twice the limit: the next tool must not act on the same page while a stalled one still does.
   */
  function runWithTimeout(tool: ToolDefinition, values: Record<string, unknown>, caller: Caller) {
    const controller = new AbortController()
    const abort = () => controller.abort()
    running.add(controller)
    caller.signal?.addEventListener('abort', abort)

    const outcome = Promise.resolve().then(() =>
      controller.signal.aborted ? failResult(ABORTED) : tool.handler(values, { ...caller, signal: controller.signal }),
    )
    const timers: NodeJS.Timeout[] = []
    const after = (ms: number) => new Promise((resolve) => timers.push(setTimeout(resolve, ms).unref()))
    const timedOut = after(timeoutMs).then(() => {
      abort()
      const seconds = Math.round(timeoutMs / 1000)
      return failResult(`도구 실행이 ${seconds}초 안에 끝나지 않았어요. 화면 상태를 확인하고 다시 시도하세요.`)
    })
    const drained = Promise.race([outcome.catch(() => {}), after(2 * timeoutMs)]).then(() => {
      timers.forEach(clearTimeout)
      running.delete(controller)
      caller.signal?.removeEventListener('abort', abort)
    })
    return { answer: Promise.race([timedOut, outcome]), drained }
  }

  return {
    async call(tool: ToolDefinition, values: Record<string, unknown>, caller: Caller): Promise<ToolResult> {
      const arrivedIn = generation
      let startedAt = 0
      const started = tail.then(() => {
        startedAt = Date.now()
        if (arrivedIn === generation && !caller.signal?.aborted) return runWithTimeout(tool, values, caller)
        return { answer: failResult(SUPERSEDED), drained: undefined }
      })
      tail = started.then(({ drained }) => drained)
      try {
        const result = await (await started).answer
        log(tool.name, startedAt, { bytes: resultBytes(result), ok: !result.failed })
        return result
      } catch (error) {
        log(tool.name, startedAt, { bytes: 0, ok: false, error: messageOf(error) })
        throw error
      }
    },
    /** Queued calls will not run; running ones are aborted. */
    cancelPending() {
      generation += 1
      for (const controller of running) controller.abort()
    },
    /** Resolves once every line logged so far is in the file. */
    flushLog: () => lastWrite,
  }
}
