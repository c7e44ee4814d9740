import { firstCharacters } from '../shared/cut-text.js'
import { fieldsOf, listOf } from '../shared/read-value.js'
import type { VendorId } from '../shared/sessions.js'
import type { ConversationRecord } from '../shared/tasks.js'
import type { TranscriptItem } from '../shared/transcript.js'

/**
 * Only the spoken messages are copied: tool calls, thoughts and attachments belong to the device where they happened.
 */
export { messagesOf as toVexlyMessages } from '../shared/transcript/spoken-messages.js'

const LONGEST_TITLE = 70

/** A conversation that is copied back and forth must not collect labels. */
export const withoutVexlyLabel = (title: string) => title.replace(/^벡슬리:\s*/, '')

/** Creates a conversation from Vexly's messages; null when none of them is the user's. */
export function fromVexlyRecord({
  id,
  title = '',
  messages,
  vendor = null,
  now = Date.now(),
}: {
  id: string
  title?: string
  messages: unknown
  vendor?: VendorId | null
  now?: number
}): ConversationRecord | null {
  const items: TranscriptItem[] = []
  for (const { role, text } of listOf(messages).map(fieldsOf)) {
    if (typeof text !== 'string' || !text.trim()) continue
    const itemId = `n${items.length + 1}`
    if (role === 'user') items.push({ kind: 'user', id: itemId, text })
    if (role === 'assistant') items.push({ kind: 'agent', id: itemId, markdown: text, turnId: itemId })
  }
  if (!items.some(({ kind }) => kind === 'user')) return null
  const name = firstCharacters(title.replace(/\s+/g, ' ').trim(), LONGEST_TITLE)
  const label = `벡슬리: ${name || '이어 받은 일'}`
  return {
    id,
    vendor,
    model: null,
    modelName: null,
    sessionId: null,
    projectId: null,
    projectPath: null,
    pinned: false,
    createdAt: now,
    updatedAt: now,
    // As a title that the user set: the next save would name it after its first message.
    customTitle: label,
    title: label,
    items,
  }
}
