/*
 * Reads chat completions requests and streams the answers as server-sent events. A request's
 * messages are first put into the shared message form, where quoted conversations are unpacked and
 * texts that OpenCode adds are dropped, and then go to readTurn together with the tools. Answering
 * sends the headers and an opening chunk at once and hands back writers that share the finish
 * reason and the token counts. So end has to come last: it reports them and closes the response.
 * Failures go out either as a JSON error or as an event in the stream.
 */
import { sendJson } from '../shared/http.js'
import { type Message, readTurn, withoutReminders } from './request.js'
import { NEARLY_FULL_TOKENS, newId, STREAM_HEADERS, USUAL_TOKENS, type WireFormat } from './wire-format.js'

interface Body {
  model: string
  messages: {
    role: string
    content?: string | { text?: string }[] | null
    tool_calls?: { function: { name: string } }[]
  }[]
  tools?: { function: { name: string } }[]
}

/**
 * Missing or null content becomes empty text. A part without text, such as a picture, still adds
 * its line break.
 */
const textOf = (content: Body['messages'][number]['content']) =>
  typeof content === 'string' ? content : (content ?? []).map(({ text }) => text ?? '').join('\n')

/**
 * What OpenCode says in the user's name: a tool's message can't hold pictures here, so they follow it, and after a
 * summary the model has to go on.
 */
const isNote = (text: string) =>
  /^(?:Attached (media|image\(s\)) from tool result:|Continue if you have next steps|The previous request exceeded)/.test(
    text,
  )

/** OpenCode puts an attached file's text beside the user's, after a note about the call that read it. */
const isFileText = (text = '') => /^(?:Called the Read tool with |<path>)/.test(text)

/** For a summary, OpenCode sends the conversation in one text, after the summary of what was before it. */
function quotedIn(request: string): Message[] {
  const [, earlier] = /<prior-summary>\n([\s\S]*)\n<\/prior-summary>/.exec(request) ?? []
  const [, conversation = ''] = /<conversation>\n([\s\S]*)\n<\/conversation>/.exec(request) ?? []
  // An entry runs to the next label at a line's start or to the end of the text. That end is
  // written as a lookahead because $ with the m flag would already match at the end of an entry's
  // first line.
  const lines = conversation.matchAll(
    /^\[(User|Assistant|Assistant tool call|Tool result|Tool error)\]: ([\s\S]*?)(?=\n+\[[A-Z][a-z ]+\]: |(?![\s\S]))/gm,
  )
  const quoted = Array.from(lines).flatMap(([, speaker, text = '']): Message[] => {
    if (speaker === 'User') return isNote(text) ? [] : [{ from: 'user', text }]
    if (speaker === 'Assistant') return [{ from: 'model', text }]
    // The tool's name is what stands before the first bracket: "read({...})" becomes "read".
    if (speaker === 'Assistant tool call') return [{ from: 'model', text: '', calls: [text.split('(')[0]!] }]
    return [{ from: 'tool', text }]
  })
  // The earlier summary covers what came before the quoted lines, so it goes first, as something
  // the model said.
  return earlier ? [{ from: 'model', text: earlier }, ...quoted] : quoted
}

function readMessages({ messages }: Body): Message[] {
  return messages.flatMap(({ role, content, tool_calls: calls = [] }): Message[] => {
    if (role === 'tool') return [{ from: 'tool', text: textOf(content) }]
    if (role === 'assistant')
      return [{ from: 'model', text: textOf(content), calls: calls.map((call) => call.function.name) }]
    // File texts have to go before the parts are joined, since the test looks at the start of a
    // single part.
    const typed = Array.isArray(content) ? content.filter(({ text }) => !isFileText(text)) : content
    const text = withoutReminders(textOf(typed))
    // An ordinary message quotes nothing and yields itself. A request for a summary yields the
    // quoted conversation first and then itself. Other roles, such as system, fall away here.
    return role === 'user' && !isNote(text) ? [...quotedIn(text), { from: 'user', text }] : []
  })
}

/**
 * Status 200 marks the failure that is reported inside the stream; the others are sent as JSON
 * with their status.
 */
const ERRORS = {
  'usage-limit': [429, 'rate_limit_exceeded', 'Rate limit exceeded. Please try again later.'],
  authentication: [401, 'invalid_api_key', 'Incorrect API key provided.'],
  overloaded: [503, 'overloaded', 'Overloaded'],
  rejected: [400, 'invalid_request_error', 'The request was rejected.'],
  'server-error': [200, 'server_error', 'Internal server error'],
  'no-plan': [401, 'CreditsError', 'No payment method. Add a payment method here: https://opencode.ai/billing'],
  safeguards: [400, 'content_filter', "The prompt triggered the service's content management policy."],
  'too-large': [413, 'invalid_request_error', 'Request Entity Too Large'],
  'too-long': [
    400,
    'context_length_exceeded',
    "This model's maximum context length is 200000 tokens. However, your messages resulted in 213462 tokens.",
  ],
  'disabled-model': [401, 'ModelError', 'Model sample is disabled'],
} as const

const FINISHES = { length: 'length', filter: 'content_filter', unknown: 'malformed_function_call', missing: null }

/** The chat completions API, which OpenCode uses for custom providers. */
export const chatFormat: WireFormat = {
  matches: (path) => path.split('?')[0]!.endsWith('/chat/completions'),
  read(body) {
    const { model, tools = [] } = body as Body
    return {
      model,
      ...readTurn(
        readMessages(body as Body),
        tools.map((tool) => tool.function),
      ),
    }
  },
  answer(response, { model }) {
    response.writeHead(200, STREAM_HEADERS)
    const id = newId('chatcmpl')
    let finish = 'stop'
    let written = 0
    let read = USUAL_TOKENS
    const send = (choice: object, more: object = {}) =>
      response.write(
        `data: ${JSON.stringify({ id, object: 'chat.completion.chunk', created: 1, model, choices: [{ index: 0, ...choice }], ...more })}\n\n`,
      )
    send({ delta: { role: 'assistant', content: '' } })
    return {
      think: (piece) => void send({ delta: { reasoning_content: piece } }),
      say(piece) {
        written += piece.length
        send({ delta: { content: piece } })
      },
      call(calls) {
        // Makes end report tool calls as the reason, unless the answer is cut.
        finish = 'tool_calls'
        calls.forEach(({ name, input }, index) => {
          send({
            delta: {
              tool_calls: [
                { index, id: newId('call'), type: 'function', function: { name, arguments: JSON.stringify(input) } },
              ],
            },
          })
        })
      },
      fill() {
        read = NEARLY_FULL_TOKENS
      },
      end(cut) {
        // Counts two characters as a token and adds one, so an empty answer still has output: 10
        // characters give 6. Thinking and calls don't count.
        const output = Math.ceil(written / 2) + 1
        send(
          { delta: {}, finish_reason: cut ? FINISHES[cut] : finish },
          { usage: { prompt_tokens: read, completion_tokens: output, total_tokens: read + output } },
        )
        response.end('data: [DONE]\n\n')
      },
    }
  },
  fail(response, failure, resetsAt) {
    const [status, code, message] = ERRORS[failure]
    if (status === 200) {
      // If the answer has already begun, its headers are out, and writing them again would throw.
      if (!response.headersSent) response.writeHead(200, STREAM_HEADERS)
      response.end(`data: ${JSON.stringify({ error: { type: code, code, message } })}\n\n`)
      return
    }
    // A reset that has passed or is less than half a second away still gives 1, so the client
    // isn't told to wait zero or negative seconds.
    const seconds = Math.max(1, Math.round((resetsAt.getTime() - Date.now()) / 1000))
    sendJson(
      response,
      status,
      { error: { type: code, code, message } },
      failure === 'usage-limit' ? { 'retry-after': `${seconds}` } : {},
    )
  },
}
