import { isRecord } from '../shared/is-record.js'

const SECRET_WORDS =
  'token|secret|password|passwd|authorization|credential|session|cookie|signature|otp|jwt|private|api[_-]?key'
const SECRET_KEY_RE = new RegExp(`${SECRET_WORDS}|(?<![a-z])(?:pw|sig|pin)$`, 'i')
/** Escapes count too: they can hide a key's name, and a phone number or an address from `redactPii`. */
const NEEDS_PARSING_RE = new RegExp(`${SECRET_WORDS}|pw|sig|pin|\\\\u`, 'i')
const SECRET_QUERY_RE = /token|key|secret|password|code|state|sig|otp|session/i
const MOBILE_RE = /(?<!\d)(01[016-9]|\+?82[-.\s]?1[016-9])[-.\s]?\d{3,4}[-.\s]?(\d{4})(?!\d)/g
/** Anchored at the start of a word, which keeps the search linear in long runs of letters. */
const EMAIL_RE = /(?<![\w.%+-])([\w.%+-])[\w.%+-]*(@[a-z\d.-]+\.[a-z]{2,})/gi

/** Masks Korean mobile numbers and e-mail addresses. */
export const redactPii = (text: string) => text.replace(MOBILE_RE, '$1-****-$2').replace(EMAIL_RE, '$1***$2')

/** Undefined when the text is not JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\ufeff/, ''))
  } catch {
    return undefined
  }
}

/** Masks the values of secret-named keys. Call it before `redactPii`, which can break the JSON. */
export function maskSecretBody(text: string) {
  const value = NEEDS_PARSING_RE.test(text) ? parseJson(text) : undefined
  if (typeof value !== 'object' || value === null) return text
  return JSON.stringify(value, (key, member) => (SECRET_KEY_RE.test(key) ? '***' : member))
}

export function stripSecretQuery(pathAndQuery: string) {
  const [path = '', query] = pathAndQuery.split('?')
  const kept = query ? query.split('&').filter((pair) => !SECRET_QUERY_RE.test(pair.split('=')[0]!)) : []
  return kept.length > 0 ? `${path}?${kept.join('&')}` : path
}

/** A captured path as the agent sees it. A search for a customer has the number or address in its query. */
export const shownPath = (pathAndQuery: string) => redactPii(stripSecretQuery(pathAndQuery).replaceAll('%40', '@'))

/** Keys and paths come from the page: a line break in one must not start a line of its own in the index. */
export const oneLine = (text: string) =>
  text
    .replace(/[\s\p{Cc}\p{Cf}]+/gu, ' ')
    .trim()
    .slice(0, 40)

export function summarizeKeys(body: string) {
  const keysOf = (value: unknown) => (isRecord(value) ? Object.keys(value).slice(0, 8).map(oneLine) : [])
  const value = parseJson(body)
  return Array.isArray(value) ? [`array[${value.length}]`, ...keysOf(value[0])] : keysOf(value)
}

export const formatBytes = (count: number) => (count < 1024 ? `${count}B` : `${Math.round(count / 1024)}KB`)
