import { createServer, type ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { messageOf } from '../../src/shared/message-of.js'
import { closeServer, listen, sendJson } from '../shared/http.js'
import { chatFormat } from './chat-format.js'
import { messagesFormat } from './messages-format.js'
import type { ModelRequest } from './request.js'
import { responsesFormat } from './responses-format.js'
import { type Scenario, type Step, stepsOfAnswer, type Turn } from './scenarios/scenario.js'
import { SCENARIOS } from './scenarios/scenarios.js'
import { LARGEST_REQUEST, picturesOf, sizeRefusal } from './size-limits.js'
import { wireCalls } from './tools.js'
import { answerVendorApi } from './vendor-api.js'
import { refusalOf } from './vendor-rules.js'
import type { AnswerWriter, WireFormat } from './wire-format.js'

const FORMATS = [messagesFormat, responsesFormat, chatFormat]
const PIECE = 6
/** In letters. A model of 200,000 tokens holds less, in any language. */
const LONGEST_TEXT = 1_000_000

export interface SampleModel {
  url: string
  /** All model requests, newest last, unless they aren't kept. */
  requests: ModelRequest[]
  /** The newest one of a turn, as the agent wrote it. */
  readonly newestBody: unknown
  /** The newest secondary request, likewise. */
  readonly newestAside: unknown
  close(): Promise<void>
}

async function stream(
  text: string,
  { every = 0, by = PIECE }: { every?: number; by?: number },
  write: (piece: string) => void,
  signal: AbortSignal,
) {
  const letters = Array.from(text)
  for (let at = 0; at < letters.length; at += by) {
    if (at && every) await pause(every, undefined, { signal })
    write(letters.slice(at, at + by).join(''))
  }
}

/** The response to a secondary request: the unchanged text for a request to simplify an answer, otherwise a title. */
const answerAside = ({ prompt, request }: Turn) =>
  /<draft>\n([\s\S]*)\n<\/draft>/.exec(prompt)?.[1] ?? (request.slice(0, 40) || '새 대화')

/** Plays the steps of one response. Returns false when it was refused or broke off. */
async function play(
  steps: Step[],
  request: ModelRequest,
  writer: () => AnswerWriter,
  format: WireFormat,
  response: ServerResponse,
  signal: AbortSignal,
  limitMs: number,
): Promise<boolean> {
  for (const step of steps) {
    if ('say' in step)
      await stream(
        typeof step.say === 'string' ? step.say : step.say(request.turn),
        step,
        (piece) => writer().say(piece),
        signal,
      )
    else if ('think' in step) await stream(step.think, step, (piece) => writer().think(piece), signal)
    else if ('call' in step) {
      const uses = typeof step.call === 'function' ? step.call(request.turn) : step.call
      writer().call(wireCalls(uses, request))
      if (step.drop === undefined) continue
      await pause(step.drop, undefined, { signal })
      response.destroy()
      return false
    } else if ('fills' in step) writer().fill()
    else if ('wait' in step) await pause(step.wait, undefined, { signal })
    else if ('until' in step) await step.until
    else if ('fail' in step) {
      format.fail(response, step.fail, new Date(Date.now() + limitMs))
      return false
    } else if ('drop' in step) {
      response.destroy()
      return false
    } else if ('finish' in step) {
      writer().end(step.finish)
      return true
    } else {
      writer()
      return true
    }
  }
  writer().end()
  return true
}

/** Plays a model for Claude Code, Codex and OpenCode on loopback, according to the scenarios. */
export async function startSampleModel({
  port = 0,
  scenarios = SCENARIOS,
  /** How long a usage limit lasts. */
  limitMs = 3_000,
  /** Each request holds its whole conversation: after days of use they would fill the memory. */
  keepsRequests = true,
  /** In bytes. The service refuses larger ones. */
  largestRequest = LARGEST_REQUEST,
}: {
  port?: number
  largestRequest?: number
  keepsRequests?: boolean
  scenarios?: Scenario[]
  limitMs?: number
} = {}): Promise<SampleModel> {
  const requests: ModelRequest[] = []
  let newestBody: unknown
  let newestAside: unknown
  /** How often each response was refused or broke off, until it is given. */
  const tries = new Map<string, number>()
  const server = createServer(async (request, response) => {
    if (answerVendorApi(request, response)) return
    const path = request.url ?? '/'
    const format = FORMATS.find((candidate) => candidate.matches(path))
    if (request.method !== 'POST' || !format) {
      if (path.includes('count_tokens')) sendJson(response, 200, { input_tokens: 100 })
      else if (path.split('?')[0]!.endsWith('/models'))
        sendJson(response, 200, { object: 'list', data: [], models: [] })
      else sendJson(response, 404, { error: { message: 'not found' } })
      return
    }
    const gone = new AbortController()
    response.once('close', () => gone.abort())
    try {
      const bytes = await buffer(request)
      const body: unknown = JSON.parse(bytes.toString())
      const refusal = refusalOf(body)
      if (refusal) return sendJson(response, 400, refusal)
      const isAnthropic = format === messagesFormat
      const tooLarge = sizeRefusal(body, { bytes: bytes.length, largest: largestRequest, isAnthropic })
      if (tooLarge) return sendJson(response, tooLarge.status, tooLarge.body)
      const pictures = picturesOf(body).reduce((sum, { base64 }) => sum + base64.length, 0)
      if (bytes.toString().length - pictures > LONGEST_TEXT) return format.fail(response, 'too-long', new Date())
      const asked = format.read(body)
      if (asked.aside) newestAside = body
      else newestBody = body
      if (keepsRequests) requests.push(asked)
      let writer: AnswerWriter | null = null
      const write = () => (writer ??= format.answer(response, asked))
      const scenario = scenarios.find(({ when }) => when.test(asked.turn.request)) ?? scenarios.at(-1)!
      const { prompt, history } = asked.turn
      const key = JSON.stringify([prompt, history.length, asked.answersBefore])
      const triesBefore = tries.get(key) ?? 0
      const isAside = asked.aside || asked.summary !== null
      const steps = isAside
        ? [{ say: asked.summary ?? answerAside(asked.turn), by: 2_000 }]
        : typeof scenario.steps === 'function'
          ? scenario.steps(asked.turn, triesBefore)
          : scenario.steps
      const answer = asked.runningScript
        ? [{ call: [{ tool: 'wait', input: { cell_id: asked.runningScript } }] }]
        : stepsOfAnswer(steps, isAside ? 0 : asked.answersBefore)
      const isGiven = await play(
        // The text before a call was sent before the tool search.
        asked.searches > 0 && !isAside ? answer.filter((step) => 'call' in step) : answer,
        asked,
        write,
        format,
        response,
        gone.signal,
        limitMs,
      )
      if (isGiven) tries.delete(key)
      else tries.set(key, triesBefore + 1)
    } catch (error) {
      if (gone.signal.aborted) return
      if (response.headersSent) response.destroy()
      else sendJson(response, 400, { error: { message: messageOf(error) } })
    }
  })
  return {
    url: `http://127.0.0.1:${await listen(server, port)}`,
    requests,
    get newestBody() {
      return newestBody
    },
    get newestAside() {
      return newestAside
    },
    close: () => closeServer(server),
  }
}
