import { createHmac, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { readCookies } from './http.js'

const COOKIE = 'authjs.session-token'
const LIFE_MS = 30 * 86_400_000
const RENEW_MS = 10 * 60_000

export interface Session {
  memberId: string
  shopId: string
  issuedAt: number
}

/**
 * Signed session cookies. The cookie itself says who is signed in and which shop is open, so that several desktop tasks
 * can start from one login and then look at different shops.
 */
export function createSessions(key: string, now: () => number) {
  const signatureOf = (content: string) => createHmac('sha256', key).update(content).digest()

  function write(memberId: string, shopId: string) {
    const session: Session = { memberId, shopId, issuedAt: now() }
    const content = Buffer.from(JSON.stringify(session)).toString('base64url')
    return `${content}.${signatureOf(content).toString('base64url')}`
  }

  function read(token: string): Session | null {
    const [content = '', signature = ''] = token.split('.')
    const given = Buffer.from(signature, 'base64url')
    const right = signatureOf(content)
    if (given.length !== right.length || !timingSafeEqual(given, right)) return null
    const session = JSON.parse(Buffer.from(content, 'base64url').toString()) as Session
    return now() - session.issuedAt < LIFE_MS ? session : null
  }

  const setCookie = (response: ServerResponse, value: string, life: number) =>
    response.appendHeader('set-cookie', `${COOKIE}=${value}; Path=/; HttpOnly; SameSite=Lax; Max-Age=${life / 1000}`)

  return {
    of: (request: IncomingMessage) => read(readCookies(request).get(COOKIE) ?? ''),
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
