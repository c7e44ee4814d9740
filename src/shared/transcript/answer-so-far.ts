import type { AgentUpdate } from '../sessions.js'

/** Returns an agent's answer after one more update. */
export function answerAfter(answer: string, { sessionUpdate, ...update }: AgentUpdate): string {
  const { text } = (update as { content?: { text?: unknown } }).content ?? {}
  if (typeof text !== 'string') return answer
  if (sessionUpdate === 'agent_message_chunk') return answer + text
  const isTakenBack = sessionUpdate === 'agent_message_retract' && text !== '' && answer.endsWith(text)
  return isTakenBack ? answer.slice(0, -text.length) : answer
}
