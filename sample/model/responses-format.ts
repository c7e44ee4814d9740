/*
 * Translates between the responses API and the terms in which the model works. Reading flattens
 * the input items into plain messages and tools, and leaves it to `readTurn` to find out what the
 * turn is about. Answering returns a writer that turns each piece of thought, text or call into
 * stream events. Its methods share one open item and one running index, so a piece of another
 * kind, a call or the end first closes what is open. `end` must come last, because it ends the
 * response. Failures go out either as a plain HTTP error or as an event in a stream that began
 * well.
 */
import { sendJson } from '../shared/http.js'
import { type Message, readTurn, withoutReminders } from './request.js'
import { eventWriter, NEARLY_FULL_TOKENS, newId, USUAL_TOKENS, type WireFormat } from './wire-format.js'

interface Part {
  type?: string
  text?: string
}
/**
 * One loose shape for all kinds of items, hence every field is optional: messages have `role` and
 * `content`, calls a `name`, results an `output`.
 */
interface Item {
  type?: string
  role?: string
  content?: { text?: string; encrypted_content?: string }[] | string
  name?: string
  output?: string | Part[]
  tools?: Namespace[]
}
/** A group of tools. */
interface Namespace {
  name: string
  tools?: { name: string }[]
}
interface Body {
  model: string
  input: Item[]
}

const textOf = (content: Item['content']) =>
  typeof content === 'string' ? content : (content ?? []).map(({ text }) => text ?? '').join('\n')
/** Codex opens with notes about itself and the folder. */
const isNote = (text: string) => /^(<[a-z_]+>|# AGENTS\.md)/.test(text)
/** Agents write to each other. A new task is to a subagent what a request is to us. */
const isTask = ({ content }: Item) => textOf(content).startsWith('Message Type: NEW_TASK')
/**
 * The heading that `isTask` looks for is in the `text` of a part, but the task itself is in
 * `encrypted_content`.
 */
const taskOf = ({ content }: Item) =>
  typeof content === 'string' ? content : (content ?? []).map((part) => part.encrypted_content ?? '').join('')

/** A script's output begins with its state; what the script has written follows, each text by itself. */
const SCRIPT_STATE = /^Script (?:completed|failed|terminated|running with cell ID (\S+))/

/**
 * A missing output gives one empty text, so callers can test the first one. Parts without text are
 * dropped.
 */
const textsOf = (output: Item['output'] = '') =>
  typeof output === 'string' ? [output] : output.flatMap(({ text }) => text ?? [])

/** Merges the parallel calls of one response into one message. */
function joinCalls(messages: Message[]): Message[] {
  const joined: Message[] = []
  for (const message of messages) {
    const { calls } = joined.at(-1) ?? {}
    // Two calls in a row become one message with two names, which `readTurn` counts as one answer.
    // A result between them keeps them apart. The array that grows was made in `readMessages`, so
    // the request's body isn't changed.
    if (calls && message.calls) calls.push(...message.calls)
    else joined.push(message)
  }
  return joined
}

function readMessages({ input }: Body): Message[] {
  const messages = input.flatMap((item): Message[] => {
    // It only brings more of the script's output.
    if (item.type === 'function_call' && item.name === 'wait') return []
    if (item.type === 'function_call' || item.type === 'custom_tool_call')
      return [{ from: 'model', text: '', calls: [item.name ?? ''] }]
    // Output fetched by `wait` comes through here as well. As its call was left out above, it
    // counts as a result of the script's own call.
    if (item.type === 'function_call_output' || item.type === 'custom_tool_call_output') {
      const texts = textsOf(item.output)
      // Leaves out the state: "Script completed", "a", "b" gives two results, "a" and "b". A state
      // alone gives none, and output that isn't a script's is kept whole.
      return texts.slice(SCRIPT_STATE.test(texts[0] ?? '') ? 1 : 0).map((text) => ({ from: 'tool', text }))
    }
    if (item.type === 'agent_message') return isTask(item) ? [{ from: 'user', text: taskOf(item) }] : []
    if (item.role === 'assistant') return [{ from: 'model', text: textOf(item.content) }]
    if (item.role !== 'user') return []
    const text = withoutReminders(textOf(item.content))
    // Notes must not pass as user messages, since `readTurn` takes the last one with text for the
    // request.
    return text && !isNote(text) ? [{ from: 'user', text }] : []
  })
  return joinCalls(messages)
}

/**
 * Status, code and message for each failure. With status 200, the failure is sent as an event
 * instead of an HTTP error.
 */
const ERRORS = {
  'usage-limit': [429, 'usage_limit_reached', 'The usage limit has been reached'],
  authentication: [401, 'invalid_api_key', 'Incorrect API key provided.'],
  overloaded: [503, 'server_is_overloaded', 'Overloaded'],
  rejected: [400, 'invalid_request_error', 'The request was rejected.'],
  'server-error': [200, 'server_error', 'The server had an error while processing your request. Sorry about that!'],
  'no-plan': [429, 'usage_not_included', 'Usage not included in your plan'],
  safeguards: [
    200,
    'invalid_prompt',
    'Invalid prompt: your prompt was flagged as potentially violating our usage policy.',
  ],
  'too-large': [413, 'payload_too_large', 'Request Entity Too Large'],
  'too-long': [
    200,
    'context_length_exceeded',
    'Your input exceeds the context window of this model. Please adjust your input and try again.',
  ],
  'disabled-model': [
    400,
    'invalid_request_error',
    "The 'sample' model is not supported when using Codex with a ChatGPT account.",
  ],
} as const

const INCOMPLETE = { length: 'max_output_tokens', filter: 'content_filter', unknown: 'unknown' }

/** The responses API, which Codex uses. */
export const responsesFormat: WireFormat = {
  matches: (path) => path.split('?')[0]!.endsWith('/responses'),
  read(body) {
    const { model, input } = body as Body
    // The tools are listed in items of the input, in groups. The group's name goes along as the
    // namespace, which is needed to call the tool later.
    const tools = input
      .flatMap((item) => item.tools ?? [])
      .flatMap(({ name: namespace, tools = [] }) => tools.map(({ name }) => ({ name, namespace })))
    // Codex may add notes of its own after the output.
    const newest = input.findLast(({ role }) => role !== 'developer')
    // Only a running script has an ID to capture: "Script running with cell ID 7" gives "7", while
    // a completed one, or any other newest item, gives undefined.
    const [, runningScript] = SCRIPT_STATE.exec(textsOf(newest?.output)[0] ?? '') ?? []
    return { model, runningScript, ...readTurn(readMessages(body as Body), tools) }
  },
  answer(response) {
    const send = eventWriter(response)
    const id = newId('resp')
    // Raised before each new item, so the first one gets 0.
    let index = -1
    let open: { id: string; kind: 'message' | 'reasoning'; text: string } | null = null
    let written = 0
    let read = USUAL_TOKENS
    // The same item for both of its events: empty when it is added, with the whole text when it is
    // done. Something must be open.
    const itemOf = (done: boolean) => {
      const { id, kind, text } = open!
      return kind === 'message'
        ? {
            type: 'message',
            id,
            role: 'assistant',
            status: done ? 'completed' : 'in_progress',
            content: done ? [{ type: 'output_text', text, annotations: [] }] : [],
          }
        : { type: 'reasoning', id, summary: done ? [{ type: 'summary_text', text }] : [], encrypted_content: null }
    }
    // Does nothing if no item is open, so it can be called before every change.
    const close = () => {
      if (open) send('response.output_item.done', { output_index: index, item: itemOf(true) })
      open = null
    }
    // Returns the item to write to. Pieces of the same kind go on in the open one; another kind
    // closes it and opens a new one.
    const start = (kind: 'message' | 'reasoning') => {
      if (open?.kind === kind) return open
      close()
      open = { id: newId(kind === 'message' ? 'msg' : 'rs'), kind, text: '' }
      send('response.output_item.added', { output_index: ++index, item: itemOf(false) })
      if (kind === 'reasoning')
        send('response.reasoning_summary_part.added', {
          item_id: open.id,
          output_index: index,
          summary_index: 0,
          part: { type: 'summary_text', text: '' },
        })
      return open
    }
    send('response.created', { response: { id } })
    return {
      think(piece) {
        const item = start('reasoning')
        item.text += piece
        send('response.reasoning_summary_text.delta', {
          item_id: item.id,
          output_index: index,
          summary_index: 0,
          delta: piece,
        })
      },
      say(piece) {
        const item = start('message')
        item.text += piece
        written += piece.length
        send('response.output_text.delta', { item_id: item.id, output_index: index, content_index: 0, delta: piece })
      },
      call(calls) {
        // Has to come before the index is raised, or the open item would be closed under the
        // number of the first call.
        close()
        for (const { name, namespace, input } of calls) {
          // Text goes out as it is in a custom call; anything else becomes the JSON arguments of a
          // function call.
          const isText = typeof input === 'string'
          const item = {
            type: isText ? 'custom_tool_call' : 'function_call',
            id: newId('fc'),
            call_id: newId('call'),
            name,
            ...(namespace ? { namespace } : {}),
            ...(isText ? { input } : { arguments: JSON.stringify(input) }),
            status: 'completed',
          }
          send('response.output_item.added', {
            output_index: ++index,
            item: { ...item, ...(isText ? { input: '' } : { arguments: '' }), status: 'in_progress' },
          })
          send('response.output_item.done', { output_index: index, item })
        }
      },
      fill() {
        read = NEARLY_FULL_TOKENS
      },
      end(finish) {
        close()
        // A rough count from the characters said, without the thoughts: 100 characters give 51
        // tokens, and an empty answer still gives 1.
        const output = Math.ceil(written / 2) + 1
        const usage = { input_tokens: read, output_tokens: output, total_tokens: read + output }
        // Here the last event is the reason.
        if (!finish) send('response.completed', { response: { id, usage } })
        else if (finish !== 'missing')
          send('response.incomplete', { response: { id, usage, incomplete_details: { reason: INCOMPLETE[finish] } } })
        // Also reached with `missing`, where the stream ends without a last event.
        response.end()
      },
    }
  },
  fail(response, failure, resetsAt) {
    const [status, type, message] = ERRORS[failure]
    if (status === 200) {
      eventWriter(response)('response.failed', {
        response: { id: newId('resp'), status: 'failed', error: { code: type, message } },
      })
      response.end()
      return
    }
    // Seconds, not milliseconds; only the usage limit sends them.
    const resets = Math.round(resetsAt.getTime() / 1000)
    sendJson(response, status, {
      error: {
        type,
        code: type,
        message,
        ...(failure === 'usage-limit' ? { plan_type: 'plus', resets_at: resets } : {}),
      },
    })
  },
}
