import { requestOnce } from '../../base/request-once.js'
import type { ShellCookies } from '../../shell/shell.js'
import { readCookieHeader } from './desktop-token.js'
import { readIdentityResponse } from './member-identity.js'

/**
 * Sends a request with a web login to the web app's server, which refuses requests that look like a browser's.
 */
export async function requestWithLogin(
  cookies: Pick<ShellCookies, 'get'>,
  url: URL,
  { method, signal }: { method: string; signal: AbortSignal },
) {
  const cookie = await readCookieHeader(cookies, url.origin)
  return requestOnce(url, { method, headers: { 'x-wrenfield-desktop': '1', ...(cookie && { cookie }) }, signal })
}

export const ACCOUNT_PATH = '/api/session/accounts/me'
const REQUEST_MS = 15_000

/** Returns the member whose login a cookie store holds; null when the server doesn't accept it. */
export async function memberOfLogin(cookies: Pick<ShellCookies, 'get'>, wrenfieldUrl: string): Promise<string | null> {
  const signal = AbortSignal.timeout(REQUEST_MS)
  const response = await requestWithLogin(cookies, new URL(ACCOUNT_PATH, wrenfieldUrl), { method: 'GET', signal })
  const { memberId } = (await readIdentityResponse(response)) ?? {}
  return memberId ? String(memberId) : null
}
