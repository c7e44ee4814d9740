import { sendJson } from '../shared/http.js'
import { type Message, readTurn, withoutReminders } from './request.js'
import { eventWriter, NEARLY_FULL_TOKENS, newId, USUAL_TOKENS, type WireFormat } from './wire-format.js'

interface Block {
  type: string
  text?: string
  name?: string
  input?: { file_path?: string }
  content?: string | Block[]
}
interface Body {
  model: string
  messages: { role: string; content: string | Block[] }[]
  tools?: { name: string }[]
}

/** What Claude Code adds after a tool search, and for each picture. */
const isNote = (text = '') => text.trim() === 'Tool loaded.' || text.startsWith('[Image: source:')

/** Claude Code wraps messages that the user sends during a tool call in a note. */
const withoutNote = (text: string) =>
  /^The user sent a new message while you were working:\n([\s\S]*?)\n\nThis is how/.exec(text)?.[1] ?? text

/** Tried only at the start of a word: from every letter of an encoded picture it would take seconds. */
const PLAN_FILE = /(?<![^\s"])[^\s"]+\/plans\/[^\s"/]+\.md/g

const callName = ({ name, input }: Block) =>
  name === 'Write' && input?.file_path?.match(PLAN_FILE) ? 'WritePlan' : (name ?? '')

const textOf = (content: string | Block[] | undefined): string =>
  typeof content === 'string' ? content : (content ?? []).map((block) => block.text ?? '').join('\n')

/** A tool result's text, without pictures and without Claude Code's additions. */
function resultText({ content = [] }: Block) {
  if (typeof content === 'string') return withoutReminders(content)
  return withoutReminders(textOf(content.filter(({ type, text }) => type === 'text' && !isNote(text))))
}

/** Claude Code sends a request that got no answer again, in one message with the next; each but the last ends a line. */
function requestsIn(texts: string[]): string[] {
  const requests = ['']
  texts.forEach((text, index) => {
    requests[requests.length - 1] += `${requests.at(-1) && '\n'}${text}`
    if (text.endsWith('\n') && index < texts.length - 1) requests.push('')
  })
  return requests.map(withoutReminders).filter(Boolean)
}

function readMessages({ messages }: Body): Message[] {
  return messages.flatMap(({ role, content }): Message[] => {
    const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : content
    const spoken = blocks.filter(({ type, text }) => type === 'text' && !isNote(text))
    const texts = spoken.map((block) => withoutNote(block.text ?? ''))
    if (role === 'assistant') {
      const text = withoutReminders(texts.join('\n'))
      return [{ from: 'model', text, calls: blocks.filter(({ type }) => type === 'tool_use').map(callName) }]
    }
    if (role !== 'user') return []
    const results = blocks.filter(({ type }) => type === 'tool_result').map(resultText)
    return [
      ...results.map((result): Message => ({ from: 'tool', text: result })),
      ...requestsIn(texts).map((text): Message => ({ from: 'user', text })),
    ]
  })
}

const ERRORS = {
  'usage-limit': [
    429,
    'rate_limit_error',
    "This request would exceed your account's rate limit. Please try again later.",
  ],
  authentication: [401, 'authentication_error', 'invalid x-api-key'],
  overloaded: [529, 'overloaded_error', 'Overloaded'],
  rejected: [400, 'invalid_request_error', 'The request was rejected.'],
  'server-error': [500, 'api_error', 'Internal server error'],
  'no-plan': [403, 'permission_error', 'OAuth authentication is currently not allowed for this organization.'],
  'too-large': [413, 'request_too_large', 'Request exceeds the maximum size'],
  'too-long': [400, 'invalid_request_error', 'prompt is too long: 213462 tokens > 200000 maximum'],
  'disabled-model': [404, 'not_found_error', 'model: sample'],
} as const

const STOP_REASONS = { length: 'max_tokens', filter: 'refusal', unknown: 'sensitive', missing: null }

/** The messages API, which Claude Code uses. */
export const messagesFormat: WireFormat = {
  matches: (path) => path.startsWith('/v1/messages') && !path.includes('count_tokens'),
  read(body) {
    const { model, tools = [] } = body as Body
    const written = JSON.stringify((body as Body).messages)
    const planFile = written.match(PLAN_FILE)?.at(-1)
    const announced = [...new Set(written.match(/mcp__[\w-]+/g))]
    return { model, planFile, announced, ...readTurn(readMessages(body as Body), tools) }
  },
  answer(response, { model }) {
    const send = eventWriter(response)
    let index = -1
    let open: 'text' | 'thinking' | null = null
    let stopReason = 'end_turn'
    let written = 0
    let read = USUAL_TOKENS
    const close = () => {
      if (open === 'thinking')
        send('content_block_delta', { index, delta: { type: 'signature_delta', signature: 'c2FtcGxl' } })
      if (open) send('content_block_stop', { index })
      open = null
    }
    const start = (kind: 'text' | 'thinking') => {
      if (open === kind) return
      close()
      open = kind
      send('content_block_start', {
        index: ++index,
        content_block: kind === 'text' ? { type: 'text', text: '' } : { type: 'thinking', thinking: '', signature: '' },
      })
    }
    send('message_start', {
      message: {
        id: newId('msg'),
        type: 'message',
        role: 'assistant',
        model,
        content: [],
        stop_reason: null,
        stop_sequence: null,
        usage: { input_tokens: read, output_tokens: 1 },
      },
    })
    return {
      think(piece) {
        start('thinking')
        send('content_block_delta', { index, delta: { type: 'thinking_delta', thinking: piece } })
      },
      say(piece) {
        start('text')
        written += piece.length
        send('content_block_delta', { index, delta: { type: 'text_delta', text: piece } })
      },
      call(calls) {
        close()
        stopReason = 'tool_use'
        for (const { name, input } of calls) {
          send('content_block_start', {
            index: ++index,
            content_block: { type: 'tool_use', id: newId('toolu'), name, input: {} },
          })
          send('content_block_delta', {
            index,
            delta: { type: 'input_json_delta', partial_json: JSON.stringify(input) },
          })
          send('content_block_stop', { index })
        }
      },
      fill() {
        read = NEARLY_FULL_TOKENS
      },
      end(finish) {
        close()
        send('message_delta', {
          delta: { stop_reason: finish ? STOP_REASONS[finish] : stopReason, stop_sequence: null },
          usage: { input_tokens: read, output_tokens: Math.ceil(written / 2) + 1 },
        })
        send('message_stop', {})
        response.end()
      },
    }
  },
  fail(response, failure, resetsAt) {
    if (failure === 'safeguards') return messagesFormat.answer(response, { model: 'sample' }).end('filter')
    const [status, type, message] = ERRORS[failure]
    const reset = `${Math.round(resetsAt.getTime() / 1000)}`
    const headers: Record<string, string> =
      failure === 'usage-limit'
        ? {
            'anthropic-ratelimit-unified-status': 'rejected',
            'anthropic-ratelimit-unified-reset': reset,
            'anthropic-ratelimit-unified-representative-claim': 'five_hour',
            'anthropic-ratelimit-unified-5h-status': 'rejected',
            'anthropic-ratelimit-unified-5h-reset': reset,
            'anthropic-ratelimit-unified-5h-utilization': '1',
            'retry-after': `${Math.max(1, Math.round((resetsAt.getTime() - Date.now()) / 1000))}`,
            'x-should-retry': 'false',
          }
        : { 'x-should-retry': 'false' }
    sendJson(response, status, { type: 'error', error: { type, message } }, headers)
  },
}
