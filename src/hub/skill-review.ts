import { lastUnits } from '../shared/cut-text.js'
import { fieldsOf, listOf } from '../shared/read-value.js'
import type { SpokenMessage } from '../shared/transcript/spoken-messages.js'

/** Returns the newest messages that fit into the hub's limit for a request. */
export function trimMessages(messages: readonly SpokenMessage[], { count = 400, chars = 200_000 } = {}) {
  const kept: SpokenMessage[] = []
  let total = 0
  for (const { role, text } of messages.toReversed().slice(0, count)) {
    const tail = lastUnits(text, chars)
    total += tail.length
    if (total > chars) break
    kept.push({ role, text: tail })
  }
  return kept.reverse()
}

const SKILL_FILE = /skills\/([a-z0-9][a-z0-9-]{0,63})\/SKILL\.md/g

/**
 * Returns the known skills that a conversation used. Claude Code and OpenCode have a tool for it; Codex reads the file.
 */
export function usesOf(items: readonly unknown[], known: ReadonlySet<string>): string[] {
  const candidates = items
    .map(fieldsOf)
    .flatMap(({ kind, calls }) => (kind === 'tools' ? listOf(calls) : []))
    .flatMap((call) => {
      const { skill, name, command } = fieldsOf(fieldsOf(call).rawInput)
      const read = [...[command].flat().join(' ').matchAll(SKILL_FILE)].map(([, found]) => found)
      return [skill, name, ...read]
    })
  const names = candidates.flatMap((one) => (typeof one === 'string' ? one.split(':').slice(-1) : []))
  return [...new Set(names.filter((name) => known.has(name)))]
}
