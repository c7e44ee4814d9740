/** The program of a script worker: evaluates one cell at a time, and assigns timers, requests and output to it. */
import { AsyncLocalStorage } from 'node:async_hooks'
import { format, inspect } from 'node:util'
import type { BrowserOutcome } from '../../shared/browser.js'
import { fieldsOf } from '../../shared/read-value.js'
import { browserError } from './browser-error.js'
import { createBrowserApi, type Request } from './repl-browser-api.js'
import { type Completion, createEvaluator } from './repl-evaluator.js'
import { type FromWorker, jsonBytes, MAX_FRAME, type OutputItem, type ToWorker } from './repl-protocol.js'

const MAX_TEXT = 1024 * 1024
const MAX_IMAGES = 2
const PNG_SIGNATURE = '89504e470d0a1a0a'

interface Cell {
  evalId: string
  output: OutputItem[]
  textBytes: number
  requests: Set<Promise<unknown>>
  timers: Set<NodeJS.Timeout>
  /**
   * True from the moment the cell begins to finish, while its open requests are still awaited. It
   * can then neither write nor send more.
   */
  ending: boolean
  /** A failed request counts even when the code has caught it. */
  failed: { error: unknown } | null
}

/** Available to every callback that a cell has started. */
const owner = new AsyncLocalStorage<Cell>()
const waiting = new Map<number, { evalId: string; settle(outcome: BrowserOutcome): void }>()
/**
 * Stays set until the requests of the ending cell have settled, so no other cell can start in
 * between.
 */
let current: Cell | null = null
/**
 * Not reset between cells, so an ID is never used twice in one worker.
 */
let lastRequestId = 0

const isUnknown = (error: unknown) => fieldsOf(error).status === 'unknown'
const textLimit = () => browserError('output_limit', '텍스트 출력 상한을 넘었어요.')
const render = (value: unknown) =>
  typeof value === 'string'
    ? value
    : inspect(value, { depth: 6, maxArrayLength: 200, maxStringLength: 65_536, breakLength: Infinity, compact: true })

function send(message: FromWorker) {
  const frame = { v: 1, ...message }
  if (jsonBytes(frame) > MAX_FRAME) throw browserError('output_limit', '출력 프레임이 너무 커요.')
  process.send?.(frame)
}

/** A late callback of an ended cell can neither reach the browser nor write. */
function ownCell() {
  const cell = owner.getStore()
  if (cell && cell === current && !cell.ending) return cell
  throw browserError('evaluation_ended', '이전 평가의 요청은 실행하지 않아요.')
}

const request: Request = (tool, args, pick = (data) => data) => {
  const cell = ownCell()
  const { evalId } = cell
  const requestId = ++lastRequestId
  const answer = new Promise<BrowserOutcome>((settle) => {
    // Sent before it is registered: if the frame is too large, `send` throws, the promise rejects
    // and no entry is left in `waiting`.
    send({ type: 'rpc', evalId, requestId, tool, args })
    waiting.set(requestId, { evalId, settle })
  }).then(({ status, code, message, data = {} }) => {
    if (status === 'succeeded') return pick(data)
    throw Object.assign(new Error(message || '브라우저 요청에 실패했어요.'), { code, status })
  })
  // The stored promise has its error caught, so `finish` can await them all even when some fail.
  cell.requests.add(
    answer.catch((error) => {
      // The first failure is kept, unless a later one is `unknown`, which replaces it.
      if (!cell.failed || isUnknown(error)) cell.failed = { error }
    }),
  )
  return answer
}

function write(value: unknown) {
  const cell = ownCell()
  const text = render(value)
  const textBytes = cell.textBytes + Buffer.byteLength(text)
  // Checked before anything is stored, so a refused text doesn't use up the allowance of later,
  // shorter ones.
  if (textBytes > MAX_TEXT) throw textLimit()
  cell.textBytes = textBytes
  cell.output.push({ type: 'text', text })
}

function image(png: unknown) {
  const { output } = ownCell()
  // Twelve base64 characters decode to 9 bytes, enough for the 8 bytes of the signature, so a
  // large image isn't decoded in full.
  if (typeof png !== 'string' || Buffer.from(png.slice(0, 12), 'base64').toString('hex', 0, 8) !== PNG_SIGNATURE) {
    throw browserError('invalid_image', 'PNG 이미지를 전달해 주세요.')
  }
  const item: OutputItem = { type: 'image', data: png, mimeType: 'image/png' }
  const images = output.filter(({ type }) => type === 'image').length
  // The cell's final value isn't known yet, so 1 MiB of the 8 MiB frame is held back, and the
  // output including this image may take 7 MiB.
  if (images >= MAX_IMAGES || jsonBytes([...output, item]) > MAX_FRAME - MAX_TEXT) {
    throw browserError('output_limit', '이미지 출력 상한을 넘었어요.')
  }
  output.push(item)
}

const cellTimer =
  (repeats: boolean) =>
  (callback: unknown, delay?: number, ...values: unknown[]) => {
    const cell = ownCell()
    if (typeof callback !== 'function') throw new TypeError('타이머 콜백이 필요해요.')
    const fire = () => {
      // A timeout that has fired needs no clearing. An interval stays in the set until it is
      // cleared or the cell ends.
      if (!repeats) cell.timers.delete(timer)
      try {
        callback(...values)
      } catch (error) {
        // A throwing callback ends its own cell at once, even while the cell's main code is still
        // waiting for something.
        void finish(cell, { error })
      }
    }
    const timer = repeats ? setInterval(fire, delay) : setTimeout(fire, delay)
    cell.timers.add(timer)
    return timer
  }

function clearTimer(timer: NodeJS.Timeout) {
  // Serves intervals as well, since Node lets `clearTimeout` cancel both kinds of timer.
  clearTimeout(timer)
  current?.timers.delete(timer)
}

/**
 * Combines how the code ended with what its requests reported. A cell that ran to its end still
 * fails if a request did, and an `unknown` request outranks an error thrown by the code.
 */
function resultOf(cell: Cell, completion: Completion): FromWorker {
  // A change that may have happened has priority over every other failure.
  let failed = 'error' in completion && !isUnknown(cell.failed?.error) ? completion : cell.failed
  let value = render('value' in completion ? completion.value : undefined)
  if (cell.textBytes + Buffer.byteLength(value) > MAX_TEXT) {
    // Printed text and value share one limit: 700 KiB of text and a value of 400 KiB exceed 1,024
    // KiB. The value is then dropped whole, and an `unknown` failure stays the one reported.
    value = ''
    if (!isUnknown(failed?.error)) failed = { error: textLimit() }
  }
  const result = { type: 'result', evalId: cell.evalId, value, output: cell.output } as const
  if (!failed) return { ...result, status: 'succeeded' }
  const { code, message } = fieldsOf(failed.error)
  return {
    ...result,
    status: isUnknown(failed.error) ? 'unknown' : 'failed',
    code: String(code || 'evaluation_error'),
    message: `JavaScript 실행 오류: ${String(message || render(failed.error)).slice(0, 2000)}`,
  }
}

async function finish(cell: Cell, completion: Completion) {
  // The code's end, a timer's error and an uncaught exception can all lead here; the first one
  // decides the outcome.
  if (cell.ending) return
  cell.ending = true
  for (const timer of cell.timers) clearTimeout(timer)
  // Requests that the code never awaited count too, so a `tab.reload()` left on its own can still
  // turn the result into a failure.
  await Promise.all(cell.requests)
  current = null
  let result: FromWorker
  try {
    result = resultOf(cell, completion)
  } catch (error) {
    // The value has thrown while it was printed.
    result = resultOf(cell, { error: new Error(String(fieldsOf(error).message ?? '값을 출력하지 못했어요.')) })
  }
  try {
    send(result)
  } catch {
    // The supervisor reports the lost worker.
    process.exit(1)
  }
}

const log = (...values: unknown[]) => write(format(...values))
const evaluator = await createEvaluator({
  browser: createBrowserApi(request),
  nodeRepl: Object.freeze({ write, image }),
  console: Object.freeze({ log, warn: log, error: log }),
  setTimeout: cellTimer(false),
  setInterval: cellTimer(true),
  clearTimeout: clearTimer,
  clearInterval: clearTimer,
})

function run(evalId: string, code: string) {
  const cell: Cell = {
    evalId,
    output: [],
    textBytes: 0,
    requests: new Set(),
    timers: new Set(),
    ending: false,
    failed: null,
  }
  current = cell
  // Code started inside `owner.run` keeps this cell as its store across awaits and callbacks. If
  // the evaluator itself rejects, that becomes the cell's error, so the cell still gets a result.
  void owner.run(cell, async () => finish(cell, await evaluator.evaluate(code).catch((error) => ({ error }))))
}

process.on('message', (message: ToWorker) => {
  if (message.type === 'run') {
    // One cell at a time: a message that arrives while another is current is ignored without an
    // answer, so the sender has to wait for the result first.
    if (!current) run(message.evalId, message.code)
    return
  }
  const asked = waiting.get(message.requestId)
  // Also covers a request that isn't registered, as `undefined` never equals an ID.
  if (asked?.evalId !== message.evalId) return
  waiting.delete(message.requestId)
  asked.settle(message.outcome)
})
// Without its supervisor the worker has no one to answer, and a script's open handles could keep
// it alive.
process.on('disconnect', () => process.exit(0))
// Without a handler Node would turn a forgotten rejection into an uncaught exception, and so end
// the cell. Failed requests are already noted in `failed`.
process.on('unhandledRejection', () => {})
// An error thrown by a script's callback fails its cell; the variables stay.
process.on('uncaughtException', (error) => {
  const cell = owner.getStore()
  // An error that belongs to no cell is dropped, and the worker goes on.
  if (cell) void finish(cell, { error })
})
// Comes last, when the evaluator and the message handler exist, so a cell sent in reply isn't
// lost.
send({ type: 'ready' })
