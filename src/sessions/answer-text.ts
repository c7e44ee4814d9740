import type { AgentUpdate } from '../shared/sessions.js'

type TextUpdate = Extract<AgentUpdate, { sessionUpdate: 'agent_message_chunk' }>

const OUTPUT: AgentUpdate['sessionUpdate'][] = ['agent_message_chunk', 'agent_thought_chunk', 'tool_call']

/**
 * Joins an agent's messages to the answer in the chat: each is a paragraph of its own, and one that broke off can be taken
 * back before the agent writes it again.
 */
export function createAnswerText() {
  /** The message of the last text in the chat; null after anything else. */
  let lastId: string | null = null
  /** What `lastId` was before the unfinished text, and that text as the chat has it. */
  let idBefore: string | null = null
  let unfinished = ''
  /** Removes the text that the agent is about to write again. */
  let retraction: AgentUpdate | null = null

  /** Returns the update that removes the unfinished text; null if there is none. */
  function takeBack(): AgentUpdate | null {
    if (!unfinished) return null
    const text = unfinished
    unfinished = ''
    lastId = idBefore
    return { sessionUpdate: 'agent_message_retract', content: { type: 'text', text } }
  }

  return {
    takeBack,
    /** Something else than text follows in the chat. */
    interrupt() {
      lastId = null
      unfinished = ''
    },
    /** Returns the update that adds a piece of a message. */
    add(messageId: string, words: string): TextUpdate {
      const isNext = lastId !== null && lastId !== messageId
      const text = isNext ? `\n\n${words}` : words
      if (lastId !== messageId) unfinished = ''
      if (unfinished === '') idBefore = lastId
      unfinished += text
      lastId = messageId
      return {
        sessionUpdate: 'agent_message_chunk',
        content: { type: 'text', text },
        ...(isNext && { startsMessage: true }),
      }
    },
    /** The agent keeps the text so far, whatever happens to its connection. */
    keep() {
      unfinished = ''
    },
    /** The agent will write the unfinished text again. It stays in the chat until something takes its place. */
    breakOff() {
      retraction ??= takeBack()
    },
    /** Returns the update that removes the text in whose place this one comes. */
    replacedBy({ sessionUpdate }: AgentUpdate): AgentUpdate | null {
      if (!OUTPUT.includes(sessionUpdate)) return null
      const replaced = retraction
      retraction = null
      return replaced
    },
    /** No other answer comes, so the text stays. */
    settle() {
      retraction = null
    },
  }
}
