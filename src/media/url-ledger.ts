import { canonicalUrl } from '../shared/media-rules.js'
import { fieldsOf } from '../shared/read-value.js'
import type { SessionUpdate } from '../shared/sessions.js'

const ADDRESS = /https?:\/\/[^\s"'<>)\]}\\]+/g
const SENTENCE_END = '.,;:!?'

function withoutSentenceEnd(address: string) {
  let end = address.length
  while (SENTENCE_END.includes(address[end - 1]!)) end--
  return address.slice(0, end)
}

function asText(value: unknown): string {
  if (typeof value === 'string') return value
  try {
    return JSON.stringify(value) ?? ''
  } catch {
    return ''
  }
}

const addressesIn = (value: unknown) =>
  value ? Array.from(asText(value).matchAll(ADDRESS), ([address]) => withoutSentenceEnd(address)) : []

/**
 * Stores the web addresses that came from tools or from the user. Only those are opened for an answer: one that the
 * agent invented or extended could send the user's data to a server.
 */
export function createUrlLedger(limit = 4000) {
  /** The newest is last. */
  const addresses = new Set<string>()

  function allow(raw: string): string | null {
    const address = canonicalUrl(raw)
    if (!address) return null
    addresses.delete(address)
    addresses.add(address)
    if (addresses.size > limit) addresses.delete(addresses.values().next().value!)
    return address
  }

  return {
    /** Adds every address in a text or a record, except those that are in the `known` ones or begin one of them. */
    remember(value: unknown, known = '') {
      for (const address of addressesIn(value)) if (!known.includes(address)) allow(address)
    },
    allow,
    has(raw: string) {
      const address = canonicalUrl(raw)
      return address !== null && addresses.has(address)
    },
    clear: () => addresses.clear(),
    get size() {
      return addresses.size
    },
  }
}

export type UrlLedger = ReturnType<typeof createUrlLedger>

const MAX_CALLS = 500

/**
 * Returns a function that adds the addresses which a task's tools bring back. What the agent itself wrote doesn't count,
 * or it could approve its own addresses: neither a call's title, input and locations, nor a result that repeats the
 * input, nor the words of a subagent.
 */
export function createToolReader(ledger: UrlLedger) {
  /** The addresses in each call's input, as one text; null for a call that only returns the agent's own words. */
  const written = new Map<string, string | null>()

  return ({ update }: Pick<SessionUpdate, 'update'>) => {
    if (update.sessionUpdate !== 'tool_call' && update.sessionUpdate !== 'tool_call_update') return
    const { sessionUpdate, toolCallId: id, kind, rawInput, content, rawOutput } = update
    if (sessionUpdate === 'tool_call') written.delete(id)
    const earlier = written.get(id)
    const isOwnWords = earlier === null || kind === 'think' || Boolean(fieldsOf(rawInput).subagent_type)
    const input = isOwnWords ? null : [earlier ?? '', ...addressesIn(rawInput)].join(' ')
    written.set(id, input)
    if (written.size > MAX_CALLS) written.delete(written.keys().next().value!)
    if (input !== null) for (const part of [content, rawOutput]) ledger.remember(part, input)
  }
}
