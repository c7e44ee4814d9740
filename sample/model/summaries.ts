import type { Message } from './request.js'

/** How agents have a conversation summarised that fills the model's memory. */
const REQUEST =
  /^(?:CRITICAL: Respond with TEXT ONLY|You are performing a CONTEXT CHECKPOINT|Here is the conversation so far:)/
const SUMMARY = /^지금까지의 대화: (\[.*\])$/m

/** The conversation with what its newest summary stands for. */
export function withoutSummaries(messages: Message[]): Message[] {
  const at = messages.findLastIndex(({ text }) => SUMMARY.test(text))
  if (at < 0) return messages
  const earlier: Message[] = JSON.parse(SUMMARY.exec(messages[at]!.text)![1]!)
  const later = messages.slice(at + 1)
  // Claude Code repeats the newest messages after the summary.
  const repeated = later.findLastIndex((_, index) => {
    const end = later.slice(0, index + 1)
    return JSON.stringify(earlier.slice(-end.length)) === JSON.stringify(end)
  })
  return [...earlier, ...later.slice(repeated + 1)]
}

/**
 * The response to a request for a summary: the conversation itself, so that the model knows afterwards where it was. Null
 * for any other request.
 */
export function summaryFor(messages: Message[]): string | null {
  const { from, text = '' } = messages.at(-1) ?? {}
  if (from !== 'user' || !REQUEST.test(text)) return null
  // Claude Code looks for the tags.
  return `<summary>\n지금까지의 대화: ${JSON.stringify(withoutSummaries(messages.slice(0, -1)))}\n</summary>`
}
