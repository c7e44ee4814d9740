import type { AgentUpdate, SessionUpdate } from '../../shared/sessions.js'
import { answerAfter } from '../../shared/transcript/answer-so-far.js'
import { isParagraphOver } from '../../shared/transcript/paragraph-end.js'

/**
 * Tracks the text of the last answer bubble on the chat page. It resets where the page opens a new bubble, and omits a
 * leading notice as the page does: a replacement must contain exactly the text that is shown.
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

    /** Handles a session update, with or without its envelope. */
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
        case 'agent_message_retract':
          text = answerAfter(text, update)
          break
        case 'agent_thought_chunk':
          cut()
          break
        case 'tool_call':
          tools.add(update.toolCallId)
          cut()
          break
        case 'tool_call_update':
          // An update of an unknown call creates one on the page.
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

    /** A question card is now below the answer. */
    cut,

    /** A user's message is now below the answer. The answer may still finish its paragraph above it. */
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
