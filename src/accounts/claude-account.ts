import type { ClaudeAccount } from '../shared/accounts.js'
import { cutText, fieldsOf } from '../shared/read-value.js'

const LONGEST = { email: 254, organization: 100, subscriptionType: 40, apiProvider: 40, apiKeySource: 40 }
/** Any other source may be the path of a file with a key. */
const KEY_SOURCES = [
  'ANTHROPIC_API_KEY',
  'apiKeyHelper',
  '/login managed key',
  'none',
  'user',
  'project',
  'org',
  'temporary',
  'oauth',
]

/** Returns the fields that may be shown and recorded of the account that a Claude session reports. */
export function publicClaudeAccount(account: unknown): ClaudeAccount | null {
  const kept = Object.entries(LONGEST).flatMap(([field, longest]) => {
    const text = cutText(fieldsOf(account)[field], longest)
    return text && (field !== 'apiKeySource' || KEY_SOURCES.includes(text)) ? [[field, text]] : []
  })
  return kept.length ? Object.fromEntries(kept) : null
}
