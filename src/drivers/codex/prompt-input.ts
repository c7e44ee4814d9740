/*
 * Turns a chat prompt into input items: a string becomes one text item, and a list of blocks is
 * converted one by one in order.
 */
import type { PromptBlock } from '../../shared/sessions.js'
import type { InputItem } from './protocol.js'

const textItem = (text: string): InputItem => ({ type: 'text', text, text_elements: [] })

function toItem(block: PromptBlock | null | undefined): InputItem[] {
  switch (block?.type) {
    case 'text':
      return [textItem(block.text ?? '')]
    case 'image':
      return [{ type: 'image', url: `data:${block.mimeType};base64,${block.data}` }]
    case 'resource_link':
      return [textItem(`[@${block.name || block.uri}](${block.uri})`)]
    // An unknown or missing block yields an empty list, which flatMap drops without leaving a gap.
    default:
      return []
  }
}

/** Converts a prompt to the app server's form. */
export const toCodexInput = (input: string | readonly PromptBlock[]): InputItem[] =>
  typeof input === 'string' ? [textItem(input)] : input.flatMap(toItem)
