import type { AgentUpdate, SessionUpdate } from '../../shared/sessions.js'
import { isParagraphOver } from '../../shared/transcript/paragraph-end.js'

/**
 * Keeps the text of the answer bubble that the chat page shows last. It cuts where the chat page opens a new bubble, and
 * leaves out a leading notice as the page does: a replacement must name exactly what stands there.
 */
export function createAnswerTracker({
  splitNotice = (text: string): { notice: string; body: string } => ({ notice: '', body: text }),
} = {}) {
  const tools = new Set<string>()
  let text = ''
  let planShown = false
  let isInterrupted = false

  const cut = () => {
    text = ''
    isInterrupted = false
  }

  return {
    /** The current answer. */
    get text() {
      return text
    },

    /** Takes a session update, with or without its envelope. */
    observe(params: SessionUpdate | AgentUpdate | null | undefined) {
      if (typeof params !== 'object' || !params) return
      const update = 'update' in params && params.update ? params.update : (params as AgentUpdate)
      switch (update.sessionUpdate) {
        case 'agent_message_chunk':
          if (update.content?.type === 'text' && typeof update.content.text === 'string') {
            if (isInterrupted && (update.startsMessage || isParagraphOver(text, update.content.text))) cut()
            text += text ? update.content.text : splitNotice(update.content.text).body
          }
          break
        case 'agent_thought_chunk':
          cut()
          break
        case 'tool_call':
          tools.add(update.toolCallId)
          cut()
          break
        case 'tool_call_update':
          // One that was never announced starts a call on the page.
          if (!tools.has(update.toolCallId)) cut()
          tools.add(update.toolCallId)
          break
        case 'plan':
        case 'plan_update':
          if (!planShown) cut()
          planShown = true
          break
        case 'plan_removed':
          planShown = false
          break
      }
    },

    /** A question card stands below the answer now. */
    cut,

    /** A message of the user stands below the answer now, which may still end its paragraph above it. */
    interrupt() {
      isInterrupted = text !== ''
    },

    /** A new turn begins. */
    reset() {
      cut()
      tools.clear()
      planShown = false
    },
  }
}
