/** Chromium's error codes for page loads, by their names in the DevTools protocol. */
const CODES: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_INVALID_ARGUMENT: -4,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_ACCESS_DENIED: -10,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_NETWORK_CHANGED: -21,
  ERR_BLOCKED_BY_RESPONSE: -27,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_ABORTED: -103,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_INVALID: -108,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_SSL_VERSION_OR_CIPHER_MISMATCH: -113,
  ERR_TUNNEL_CONNECTION_FAILED: -111,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_PROXY_CONNECTION_FAILED: -130,
  ERR_NAME_RESOLUTION_FAILED: -137,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_CERT_REVOKED: -206,
  ERR_CERT_INVALID: -207,
  ERR_INVALID_URL: -300,
  ERR_DISALLOWED_URL_SCHEME: -301,
  ERR_UNKNOWN_URL_SCHEME: -302,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_UNSAFE_REDIRECT: -311,
  ERR_UNSAFE_PORT: -312,
  ERR_INVALID_RESPONSE: -320,
  ERR_EMPTY_RESPONSE: -324,
  ERR_RESPONSE_HEADERS_TOO_BIG: -325,
  ERR_HTTP2_PROTOCOL_ERROR: -337,
  ERR_CACHE_MISS: -400,
}

/** The error reasons of the Fetch domain, which are coarser. "Failed" covers all others. */
const REASONS: Record<string, string> = {
  Aborted: 'ERR_ABORTED',
  TimedOut: 'ERR_TIMED_OUT',
  AccessDenied: 'ERR_ACCESS_DENIED',
  ConnectionClosed: 'ERR_CONNECTION_CLOSED',
  ConnectionReset: 'ERR_CONNECTION_RESET',
  ConnectionRefused: 'ERR_CONNECTION_REFUSED',
  ConnectionAborted: 'ERR_CONNECTION_ABORTED',
  ConnectionFailed: 'ERR_CONNECTION_FAILED',
  NameNotResolved: 'ERR_NAME_NOT_RESOLVED',
  InternetDisconnected: 'ERR_INTERNET_DISCONNECTED',
  AddressUnreachable: 'ERR_ADDRESS_UNREACHABLE',
  BlockedByClient: 'ERR_BLOCKED_BY_CLIENT',
  BlockedByResponse: 'ERR_BLOCKED_BY_RESPONSE',
}

/**
 * `description` is the error name without the `net::` prefix, and `code` is its negative number.
 * The two can disagree: a name that the table lacks is kept, but with the code of ERR_FAILED.
 */
export interface LoadFailure {
  code: number
  description: string
}

/** Takes "net::ERR_TIMED_OUT" as well as "ERR_TIMED_OUT". */
export function failureNamed(name: string): LoadFailure {
  const description = name.replace(/^net::/, '')
  // An unlisted name falls back to -2 and keeps its own text: 'net::ERR_FOO' gives code -2 with
  // description 'ERR_FOO'. Callers that compare codes therefore can't tell it from a plain
  // ERR_FAILED.
  return { code: CODES[description] ?? CODES.ERR_FAILED!, description }
}

/** Returns null for an unspecific reason. */
export function failureOfReason(reason: string): LoadFailure | null {
  // "Failed" is absent from the table on purpose of the null result: `mayLoad` then lets the
  // request continue, and the exact name is read later from the browser's error page.
  const name = REASONS[reason]
  return name ? failureNamed(name) : null
}

/** The error with which `loadURL` rejects. */
export function pageLoadError({ code, description }: LoadFailure, url: string) {
  // The meaning of `code` changes here: on the error it is the name, while the number moves to
  // `errno`. A failure with code -7 gives the message "ERR_TIMED_OUT (-7) loading '...'", with
  // `code` 'ERR_TIMED_OUT' and `errno` -7.
  return Object.assign(new Error(`${description} (${code}) loading '${url}'`), { code: description, errno: code, url })
}
