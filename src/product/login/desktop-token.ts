import { nonEmptyOr } from '../../shared/read-value.js'
import type { ShellCookie, ShellCookies } from '../../shell/shell.js'

export interface DesktopToken {
  accessToken: string
  /** Milliseconds since the epoch. */
  expiresAt: number
}

/** The shop's server refused a token, with a message for the user. */
export interface DesktopTokenError extends Error {
  name: 'DesktopTokenError'
  status: number
}

const RESERVE_MS = 60_000

export const desktopTokenError = (message: string, status: number): DesktopTokenError =>
  Object.assign(new Error(message), { name: 'DesktopTokenError' as const, status })

/** Returns the `cookie` header for a request with a task's web login; empty when there is none. */
export const buildCookieHeader = (
  cookies: readonly (Partial<Pick<ShellCookie, 'name' | 'value'>> | null)[] | null = [],
) => (cookies ?? []).flatMap((cookie) => (cookie?.name ? `${cookie.name}=${cookie.value ?? ''}` : [])).join('; ')

/** A store's `cookie` header in UTF-8 bytes, as a browser sends it: Node refuses other characters in a header. */
export async function readCookieHeader(cookies: Pick<ShellCookies, 'get'>, url: string) {
  return Buffer.from(buildCookieHeader(await cookies.get({ url }))).toString('latin1')
}

/** Returns null when this login gives no token, so that the caller tries another one. Other refusals are thrown. */
export async function readDesktopTokenResponse(
  response: Pick<Response, 'status' | 'ok' | 'json'>,
  now: number,
): Promise<DesktopToken | null> {
  const { status, ok } = response
  if (status === 401 || status === 404) return null
  if (!ok) {
    const body = await response.json().catch(() => null)
    const { error, message } = (body ?? {}) as { error?: unknown; message?: unknown }
    // Members without a shop, such as the maker's own staff.
    if (status === 403 && error === 'tenant_required') return null
    throw desktopTokenError(nonEmptyOr(message, `렌필드 세션 토큰 발급 실패(HTTP ${status})`), status)
  }
  const reply = (await response.json().catch(() => null)) as { access_token?: unknown; expires_in?: number } | null
  if (typeof reply?.access_token !== 'string' || reply.access_token === '') {
    throw desktopTokenError('렌필드 세션 토큰 응답이 올바르지 않습니다.', 502)
  }
  return { accessToken: reply.access_token, expiresAt: now + (reply.expires_in || 3600) * 1000 }
}

/** Requests a token. The duration of the request counts as part of the token's life. */
export async function fetchDesktopToken(fetchResponse: () => Promise<Response>) {
  const startedAt = Date.now()
  return readDesktopTokenResponse(await fetchResponse(), startedAt)
}

/** Exchanges a task's web login for tokens, and caches each until shortly before it expires. */
export function createWebTokenMint({
  fetchToken,
  canConnect,
  now = Date.now,
}: {
  fetchToken: () => Promise<DesktopToken | null>
  canConnect: () => boolean
  now?: () => number
}) {
  let generation = 0
  let cached: DesktopToken | null = null

  return {
    async get(): Promise<DesktopToken | null> {
      while (canConnect()) {
        if (cached && now() < cached.expiresAt - RESERVE_MS) return cached
        const started = generation
        const token = await fetchToken()
        if (!canConnect()) return null
        // The login has changed meanwhile: the token may belong to another member.
        if (generation !== started) continue
        cached = token
        return token
      }
      return null
    },

    invalidate() {
      generation++
      cached = null
    },
  }
}
