import type { ConversationRecord } from './tasks.js'
import { DROPPED, type TranscriptItem } from './transcript.js'

/**
 * Returns the part of a conversation that belongs to its present member. What was said before another member took it
 * over is shown, but reaches neither an agent nor a server any more.
 */
export function memberItems({ items, memberFrom = 0 }: Pick<ConversationRecord, 'items' | 'memberFrom'>) {
  if (memberFrom === 0) return items
  // What no agent got may still be of the member before: the change drops the messages that wait.
  const isSent = (item: TranscriptItem) => item?.kind === 'user' && item.tag !== DROPPED
  // The page may have saved the end of the last answer after the change.
  const first = items.findIndex((item, index) => index >= memberFrom && isSent(item))
  return first < 0 ? [] : items.slice(first).filter((item) => item?.kind !== 'user' || isSent(item))
}
