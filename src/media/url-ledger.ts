import { canonicalUrl } from '../shared/media-rules.js'
import type { AgentUpdate, SessionUpdate } from '../shared/sessions.js'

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

/**
 * Knows the web addresses that came from outside or from the user. Only those are opened for an answer: one that the
 * agent made up, or added something to, could carry the user's data away.
 */
export function createUrlLedger(limit = 4000) {
  /** The newest at the end. */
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
    /** Takes in every address that stands in a text or a record. */
    remember(value: unknown) {
      for (const [address] of value ? asText(value).matchAll(ADDRESS) : []) allow(withoutSentenceEnd(address))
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

/**
 * What a tool brought back, for the ledger; null when an update has nothing of it. Titles, inputs and locations are the
 * agent's own words: with them an address could vouch for itself.
 */
export function ledgerTextOf(event: SessionUpdate | AgentUpdate | null | undefined): unknown[] | null {
  const update = event && 'update' in event ? event.update : event
  if (update?.sessionUpdate !== 'tool_call' && update?.sessionUpdate !== 'tool_call_update') return null
  const parts = [update.content, update.rawOutput].filter((part) => part !== undefined && part !== null)
  return parts.length > 0 ? parts : null
}
