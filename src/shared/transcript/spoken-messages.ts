import { fieldsOf } from '../read-value.js'

export interface SpokenMessage {
  role: 'user' | 'assistant'
  text: string
}

/** The messages of the user and the agent in a stored conversation, without tools, thoughts and plans. */
export const messagesOf = (items: unknown): SpokenMessage[] =>
  (Array.isArray(items) ? items.map(fieldsOf) : []).flatMap(({ kind, text, markdown }): SpokenMessage[] => {
    const content = kind === 'user' ? text : kind === 'agent' ? markdown : null
    return typeof content === 'string' && content.trim()
      ? [{ role: kind === 'user' ? 'user' : 'assistant', text: content }]
      : []
  })
