import { isRecord, parseJson } from '../../shared/read-value.js'

const SECRET_WORDS =
  'token|secret|password|passwd|authorization|credential|session|cookie|signature|otp|jwt|private|api[_-]?key'
const SECRET_KEY_RE = new RegExp(`${SECRET_WORDS}|(?<![a-z])(?:pw|sig|pin)$`, 'i')
/** Escapes count too: they can hide a key's name, and a phone number or an address from `redactPii`. */
const NEEDS_PARSING_RE = new RegExp(`${SECRET_WORDS}|pw|sig|pin|\\\\u`, 'i')
const SECRET_QUERY_RE = /token|key|secret|password|code|state|sig|otp|session/i
/** In an address the gaps of a number, the at sign and the characters before them are percent-encoded. */
const GAP = String.raw`(?:[-.\s+]|%2[0d])?`
const MOBILE_RE = new RegExp(
  String.raw`(?:(?<!\d)|(?<=%[\da-f]{2}))(01[016-9]|\+?82${GAP}1[016-9])${GAP}\d{3,4}${GAP}(\d{4})(?!\d)`,
  'gi',
)
/** Anchored at the start of a word, which keeps the search linear in long runs of letters. */
const EMAIL_RE = /(?<![\w.%+-])([\w.%+-])[\w.%+-]*((?:@|%40)[a-z\d.-]+\.[a-z]{2,})/gi
const ADDRESS_RE = /[^\s"'<>]+/g
const FILE_ADDRESS_RE =
  /^[^?#]*\.(?:png|jpe?g|gif|webp|avif|svg|heic|mp4|webm|mov|pdf|docx?|xlsx?|pptx?|hwpx?|csv|txt|zip)\?/i
const PARAMETER_RE = /(?<=[?&#])([\w.[\]-]+)=[^?&#]+/g

/** Masks Korean mobile numbers and e-mail addresses. */
export const redactPii = (text: string) => text.replace(MOBILE_RE, '$1-****-$2').replace(EMAIL_RE, '$1***$2')

/** Some servers put a byte-order mark in front. */
export const parseBody = (body: string) => parseJson(body.replace(/^\ufeff/, ''))

/** A link to the next page carries its account's token as a parameter. A file's signature opens only that file. */
const maskParameters = (text: string) =>
  text.replace(ADDRESS_RE, (address) =>
    FILE_ADDRESS_RE.test(address)
      ? address
      : address.replace(PARAMETER_RE, (pair, name) => (SECRET_KEY_RE.test(name) ? `${name}=***` : pair)),
  )

/** Undefined when the text is no JSON object or array. A text inside it may be one again. */
function maskJson(text: string): string | undefined {
  const value = /^\s*[[{]/.test(text) ? parseBody(text) : undefined
  return JSON.stringify(value, (key, member) => {
    if (SECRET_KEY_RE.test(key)) return '***'
    return typeof member === 'string' ? maskSecretBody(member) : member
  })
}

/** Masks the values of secret-named keys and parameters. Call it before `redactPii`, which can break the JSON. */
export function maskSecretBody(text: string) {
  if (!NEEDS_PARSING_RE.test(text)) return text
  // A stream has one JSON value per line.
  return maskJson(text) ?? text.replace(/.+/g, (line) => maskJson(line) ?? maskParameters(line))
}

export function stripSecretQuery(pathAndQuery: string) {
  const [path = '', query] = pathAndQuery.split('?')
  const kept = query ? query.split('&').filter((pair) => !SECRET_QUERY_RE.test(pair.split('=')[0]!)) : []
  return kept.length > 0 ? `${path}?${kept.join('&')}` : path
}

/** A captured path as it is shown to the agent. A search for a customer has the number or address in its query. */
export const shownPath = (pathAndQuery: string) => redactPii(maskParameters(stripSecretQuery(pathAndQuery)))

/** Keys and paths come from the page: a line break in one must not start a line of its own in the index. */
export const oneLine = (text: string) =>
  text
    .replace(/[\s\p{Cc}\p{Cf}]+/gu, ' ')
    .trim()
    .slice(0, 40)

export function summarizeKeys(body: string) {
  const keysOf = (value: unknown) => (isRecord(value) ? Object.keys(value).slice(0, 8).map(oneLine) : [])
  const value = parseBody(body)
  return Array.isArray(value) ? [`array[${value.length}]`, ...keysOf(value[0])] : keysOf(value)
}

export const formatBytes = (count: number) => (count < 1024 ? `${count}B` : `${Math.round(count / 1024)}KB`)
