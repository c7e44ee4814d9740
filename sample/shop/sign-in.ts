/*
 * Turns a password login or an outside provider's login into a session cookie, and switches the
 * shop that this cookie opens. The server asks routeOf first; a request without a route here goes
 * on to the shop's own handler, which uses accountOf and chooseShop with a session already
 * checked. The provider login takes two requests, tied together by a short-lived state cookie.
 * talvern.ts logs devices in with the same memberIdOf.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { HttpError, readCookies, readJson, redirect, sendJson } from '../shared/http.js'
import type { Account } from './data/records.js'
import { MEMBERS, type Shops } from './data/shops.js'
import type { LoginProvider } from './provider.js'
import type { Session, Sessions } from './session.js'

const STATE_COOKIE = 'wrenfield-login-state'

interface SignInDependencies {
  shops: Shops
  sessions: Sessions
  /**
   * A function, because the server starts the provider only after it has created this object.
   */
  provider: () => LoginProvider
  password: string
}

/**
 * timingSafeEqual throws when the lengths differ, so the byte lengths are compared first.
 */
const isSame = (one: string, other: string) => {
  const [first, second] = [Buffer.from(one), Buffer.from(other)]
  return first.length === second.length && timingSafeEqual(first, second)
}

/** Signing in and out, and the choice of the shop. */
export function createSignIn({ shops, sessions, provider, password }: SignInDependencies) {
  function start(response: ServerResponse, memberId: string) {
    // A login opens the member's first shop, so each member needs at least one.
    sessions.start(response, memberId, shops.shopsOf(memberId)[0]!.id)
  }

  function memberIdOf(email: unknown, given: unknown) {
    const address = String(email ?? '')
      .trim()
      .toLowerCase()
    const member = MEMBERS.find((entry) => entry.email === address)
    // The password is compared before the member counts, so an unknown address takes the same
    // comparison.
    return isSame(String(given ?? ''), password) && member ? member.id : null
  }

  const routes: Record<string, (request: IncomingMessage, response: ServerResponse, url: URL) => unknown> = {
    'GET /api/auth/members': (_request, response) =>
      sendJson(response, 200, {
        password,
        members: MEMBERS.map(({ id, name, role, email }) => {
          return { id, name, role, email, shops: shops.shopsOf(id).map(({ koreanName }) => koreanName) }
        }),
      }),

    async 'POST /api/auth/sign-in'(request, response) {
      const input = await readJson(request)
      const memberId = typeof input.memberId === 'string' ? input.memberId : memberIdOf(input.email, input.password)
      const member = shops.member(memberId ?? '')
      if (!member) throw new HttpError(403, 'wrong_login', '이메일 또는 비밀번호가 맞지 않아요.')
      start(response, member.id)
      sendJson(response, 200, { memberId: member.id })
    },

    'POST /api/auth/sign-out'(_request, response) {
      sessions.end(response)
      sendJson(response, 200, {})
    },

    'POST /api/auth/provider'(_request, response) {
      const state = randomBytes(16).toString('base64url')
      response.appendHeader(
        'set-cookie',
        `${STATE_COOKIE}=${state}; Path=/api/auth; HttpOnly; SameSite=Lax; Max-Age=600`,
      )
      // The same state goes into the cookie and the provider's address; the callback compares the
      // two.
      sendJson(response, 200, { url: provider().authorizeUrl(state) })
    },

    'GET /api/auth/callback'(request, response, url) {
      const expected = readCookies(request).get(STATE_COOKIE)
      // Cleared before the check, so a failed callback uses the state up too. The path must equal
      // the one it was set with, or the browser keeps the cookie.
      response.appendHeader('set-cookie', `${STATE_COOKIE}=; Path=/api/auth; HttpOnly; SameSite=Lax; Max-Age=0`)
      const isOurs = Boolean(expected) && isSame(url.searchParams.get('state') ?? '', expected!)
      // The code is redeemed only when the state matches; otherwise email is null and the login
      // page reports the failure.
      const email = isOurs ? provider().redeem(url.searchParams.get('code') ?? '') : null
      const member = MEMBERS.find((entry) => entry.email === email)
      if (!member) return redirect(response, '/login?failed=provider')
      start(response, member.id)
      redirect(response, '/dashboard')
    },
  }

  return {
    /** The handler for a request, when it is about signing in. */
    routeOf: (request: IncomingMessage, url: URL) => routes[`${request.method} ${url.pathname}`],

    memberIdOf,

    /** Who is signed in, and which shop is open. */
    accountOf(session: Session): Account {
      // Both lookups rely on the caller having opened this session's shop for this member.
      const { id, name, role, email } = shops.member(session.memberId)!
      const all = shops.shopsOf(id)
      const { id: tenantId, koreanName, englishName } = all.find((shop) => shop.id === session.shopId)!
      return { memberId: id, name, role, email, tenant: { tenantId, koreanName, englishName }, shops: all }
    },

    async chooseShop(request: IncomingMessage, response: ServerResponse, session: Session) {
      const shopId = String((await readJson(request)).shopId)
      if (!shops.open(session.memberId, shopId)) {
        throw new HttpError(403, 'no_right', '이 쇼핑몰을 볼 권한이 없어요.')
      }
      // The open shop is part of the signed cookie, so a switch needs a new one.
      sessions.start(response, session.memberId, shopId)
      sendJson(response, 200, { shopId })
    },
  }
}
