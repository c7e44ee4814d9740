import type { IncomingMessage, ServerResponse } from 'node:http'
import { readCookies } from '../shared/http.js'
import { createSigner } from '../shared/signer.js'

const COOKIE = 'authjs.session-token'
const LIFE_MS = 30 * 86_400_000
const RENEW_MS = 10 * 60_000

export interface Session {
  memberId: string
  shopId: string
  issuedAt: number
}

/**
 * Signed session cookies. The cookie itself contains the member and the open shop, so that several desktop tasks can
 * start from one login and then open different shops.
 */
export function createSessions(key: string, now: () => number) {
  const signer = createSigner(key, 'session')
  const write = (memberId: string, shopId: string) => signer.write({ memberId, shopId, issuedAt: now() })

  function read(token: string): Session | null {
    const session = signer.read<Session>(token)
    return session && now() - session.issuedAt < LIFE_MS ? session : null
  }

  const setCookie = (response: ServerResponse, value: string, life: number) =>
    response.appendHeader('set-cookie', `${COOKIE}=${value}; Path=/; HttpOnly; SameSite=Lax; Max-Age=${life / 1000}`)

  return {
    of: (request: Pick<IncomingMessage, 'headers'>) => read(readCookies(request).get(COOKIE) ?? ''),
    start: (response: ServerResponse, memberId: string, shopId: string) =>
      setCookie(response, write(memberId, shopId), LIFE_MS),
    end: (response: ServerResponse) => setCookie(response, '', 0),

    /** Keeps a session in use alive: the cookie gets a new value, the account stays. */
    renew(response: ServerResponse, session: Session) {
      if (now() - session.issuedAt > RENEW_MS) setCookie(response, write(session.memberId, session.shopId), LIFE_MS)
    },

    /** The cookie as a header, for programs that sign in without the page. */
    cookieFor: (memberId: string, shopId: string) => `${COOKIE}=${write(memberId, shopId)}`,
  }
}

export type Sessions = ReturnType<typeof createSessions>
