import { randomUUID } from 'node:crypto'
import type { SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'
import type { PromptBlock } from '../../shared/sessions.js'

type Part = Exclude<SDKUserMessage['message']['content'], string>[number]
type Read = IteratorResult<SDKUserMessage, undefined>

/** The input stream of a query: the user's messages of all its turns. */
export class MessageQueue implements AsyncIterableIterator<SDKUserMessage, undefined> {
  readonly #messages: SDKUserMessage[] = []
  readonly #reads: ((read: Read) => void)[] = []
  #closed = false

  push(message: SDKUserMessage) {
    if (this.#closed) return
    const read = this.#reads.shift()
    if (read) read({ value: message, done: false })
    else this.#messages.push(message)
  }

  /** Accepts no more messages. Queued ones are still delivered. */
  end() {
    this.#closed = true
    for (const read of this.#reads.splice(0)) read({ value: undefined, done: true })
  }

  async next(): Promise<Read> {
    const message = this.#messages.shift()
    if (message) return { value: message, done: false }
    if (this.#closed) return { value: undefined, done: true }
    return new Promise((resolve) => this.#reads.push(resolve))
  }

  async return(): Promise<Read> {
    this.end()
    return { value: undefined, done: true }
  }

  [Symbol.asyncIterator]() {
    return this
  }
}

/**
 * Claude Code attaches each file that a message names with "@", without asking. A pasted table or a page may name one,
 * too. An invisible joiner behind the sign prevents it for files outside the folder. Other names stay as they are: the
 * joiner would break a package's name in a command, or an import.
 */
const withoutMentions = (text: string) => text.replace(/(^|\s)@(?=["'~/\\]|[A-Za-z]:|\S*\.\.[/\\])/g, '$1@\u2060')

function toPart(block: PromptBlock | null | undefined): Part[] {
  switch (block?.type) {
    case 'text':
      return [{ type: 'text', text: withoutMentions(block.text ?? '') }]
    case 'image': {
      const mediaType = block.mimeType as 'image/png'
      return [{ type: 'image', source: { type: 'base64', media_type: mediaType, data: block.data } }]
    }
    case 'resource_link':
      return [{ type: 'text', text: `[@${block.name || block.uri}](${block.uri})` }]
    default:
      return []
  }
}

/** Claude Code would take a message that begins with "/" for one of its commands, such as "/clear". */
function withoutCommand([first, ...others]: Part[]): Part[] {
  if (first?.type !== 'text') return first ? [first, ...others] : []
  const text = first.text.trimStart().startsWith('/') ? `사용자가 덧붙인 말:\n${first.text}` : first.text
  return [{ ...first, text }, ...others]
}

/** Converts a prompt to the SDK's form. Frames that answer it carry its id. */
export function toUserMessage(
  blocks: readonly PromptBlock[],
  extra: Partial<SDKUserMessage> = {},
): SDKUserMessage & { uuid: string } {
  return {
    type: 'user',
    message: { role: 'user', content: withoutCommand(blocks.flatMap(toPart)) },
    parent_tool_use_id: null,
    uuid: randomUUID(),
    origin: { kind: 'human' },
    ...extra,
  } as SDKUserMessage & { uuid: string }
}
