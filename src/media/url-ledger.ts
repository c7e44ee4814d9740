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
    /** Adds every address in a text or a record. */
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
 * A tool's results in an update, for the ledger; null when there are none. Titles, inputs and locations are written by
 * the agent: with them, it could approve its own addresses.
 */
export function ledgerTextOf(event: SessionUpdate | AgentUpdate | null | undefined): unknown[] | null {
  const update = event && 'update' in event ? event.update : event
  if (update?.sessionUpdate !== 'tool_call' && update?.sessionUpdate !== 'tool_call_update') return null
  const parts = [update.content, update.rawOutput].filter((part) => part !== undefined && part !== null)
  return parts.length > 0 ? parts : null
}
