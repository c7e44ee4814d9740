import { createHash } from 'node:crypto'
import { executedTool } from '../shared/executed-tool.js'
import { fieldsOf, isRecord } from '../shared/read-value.js'

/** Fields that change with every call, even if the call is otherwise the same. */
export const VOLATILE_KEYS: ReadonlySet<string> = new Set([
  'commandId',
  'command_id',
  'requestId',
  'request_id',
  'requestKey',
  'request_key',
  'idempotencyKey',
  'idempotency_key',
  'nonce',
  'timestamp',
])

/** Parts of the names of tools that change or run something. */
export const MUTATING_RE =
  /browser_run|browser_act|repl|bash|powershell|execute|edit|write|update|create|delete|remove|send|invoke|upload|click|fill|select|run_|set_|apply|confirm|schedule|add_|change|move|copy|drag|press|key|type|navigate/i

/** False for tools that only read or wait: those may be repeated without limit. */
export const isWatchableTool = (name: string | null | undefined, kind?: string | null): boolean =>
  kind === 'execute' || kind === 'edit' || MUTATING_RE.test(name ?? '')

function canonicalText(input: unknown): string {
  try {
    return JSON.stringify(input ?? null, (_key, value) => {
      if (typeof value !== 'object' || value === null || Array.isArray(value)) return value
      const entries = Object.entries(value).filter(([key]) => !VOLATILE_KEYS.has(key))
      return Object.fromEntries(entries.sort(([a], [b]) => (a < b ? -1 : 1)))
    })
  } catch {
    return String(input)
  }
}

/** Equal for two calls of one tool with the same input, whatever the order of its keys. */
export const toolSignature = (name: string, rawInput: unknown): string =>
  `${name}:${createHash('sha256').update(canonicalText(rawInput)).digest('hex').slice(0, 16)}`

/** So many failures in a row bring a hint, and the end of the turn. */
const STEER_AFTER = 3
const ABORT_AFTER = 6

export interface RepeatedFailure {
  name: string
  kind: string | undefined
  count: number
  signature: string
}

interface WatchedCall {
  name: string
  kind: string | undefined
  rawInput: unknown
  scriptRun: unknown
  ended: boolean
}

/**
 * Detects an agent that keeps failing with the same call during one turn. Any success resets the count. A script that
 * repeats a call doesn't count: it may wait for something.
 */
export function createLoopGuard({
  onSteer = () => {},
  onAbort = () => {},
}: {
  onSteer?(failure: RepeatedFailure): void
  onAbort?(failure: RepeatedFailure): void
} = {}) {
  const calls = new Map<string, WatchedCall>()
  const failures = new Map<string, number>()
  /** How often each call has failed in each run of a script. */
  const scriptFailures = new Map<string, number>()
  let steered = false
  let aborted = false

  function notify(callback: (failure: RepeatedFailure) => void, failure: RepeatedFailure) {
    try {
      callback(failure)
    } catch (error) {
      console.error('[loop-guard] callback failed:', error instanceof Error ? error.name : typeof error)
    }
  }

  function forget() {
    failures.clear()
    scriptFailures.clear()
  }

  /** What a failure adds to the count. The second one in a run shows that the script repeats the call. */
  function weightOf({ scriptRun }: WatchedCall, signature: string) {
    if (scriptRun === undefined) return 1
    const run = `${scriptRun} ${signature}`
    const times = (scriptFailures.get(run) ?? 0) + 1
    scriptFailures.set(run, times)
    return [1, -1][times - 1] ?? 0
  }

  function settle(call: WatchedCall, status: unknown) {
    const { name, kind, rawInput } = call
    // Not when the call begins: the input that names the executed tool may come later.
    if (!isWatchableTool(executedTool(name, rawInput) ?? name, kind)) return
    if (status === 'completed') {
      call.ended = true
      forget()
    }
    if (status !== 'failed' || call.ended) return
    call.ended = true
    const signature = toolSignature(name, rawInput)
    const count = (failures.get(signature) ?? 0) + weightOf(call, signature)
    failures.set(signature, count)
    if (!steered && count >= STEER_AFTER) {
      steered = true
      notify(onSteer, { name, kind, count, signature })
    }
    if (!aborted && count >= ABORT_AFTER) {
      aborted = true
      notify(onAbort, { name, kind, count, signature })
    }
  }

  return {
    /** Handles a session update, with or without its envelope. */
    observe(params: unknown) {
      const update = fieldsOf(params).update ?? params
      if (aborted || !isRecord(update)) return
      const sort = update.sessionUpdate ?? update.type
      const id = update.toolCallId as string
      const call = calls.get(id)
      if (sort === 'tool_call_update' && call) {
        // Some agents report a call before its input is complete.
        call.rawInput = update.rawInput ?? call.rawInput
        settle(call, update.status)
      }
      if (sort !== 'tool_call' || !id || call) return

      const name = String(update.title || update.name || '')
      const kind = update.kind as string | undefined
      const announced = { name, kind, rawInput: update.rawInput, scriptRun: update.scriptRun, ended: false }
      calls.set(id, announced)
      settle(announced, update.status)
    },

    state: () => ({ steered, aborted, failures: Object.fromEntries(failures) }),
  }
}
