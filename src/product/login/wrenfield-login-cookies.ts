import { cookieDetails, cookieUrl } from '../../base/cookie-details.js'
import { messageOf } from '../../shared/message-of.js'
import { parseAddress } from '../../shared/web-rules.js'
import type { ShellCookie, ShellCookies } from '../../shell/shell.js'

/** The shop's rotating refresh token: the one cookie that open tasks of the same member share. */
const REFRESH_TOKEN = 'refreshToken'

const SESSION_COOKIES = ['next-auth.session-token', 'authjs.session-token'].flatMap((name) => [
  name,
  `__Secure-${name}`,
  `__Host-${name}`,
])

export type CookieStore = Pick<ShellCookies, 'get' | 'set' | 'remove' | 'flushStore'>

/** Reads a token's member and its time of issue. Only for comparing tokens: the server alone validates them. */
function readClaims(token: string): { sub: string; iat: number } | null {
  try {
    const { sub, iat } = JSON.parse(Buffer.from(token.split('.')[1]!, 'base64url').toString('utf8'))
    return sub === undefined || !Number.isFinite(iat) ? null : { sub: String(sub), iat }
  } catch {
    return null
  }
}

/** Whether a token is a newer one of the same member. Without readable claims it counts as that. */
function mayReplace(value: string, current: string) {
  const [incoming, held] = [readClaims(value), readClaims(current)]
  if (!incoming || !held) return true
  if (incoming.sub !== held.sub) return false
  // Two tokens of the same second: comparing their texts gives the same result in whichever order they arrive.
  return incoming.iat > held.iat || (incoming.iat === held.iat && value > current)
}

/** Whether a cookie belongs to the web app's host or a domain above it. */
export function isProductCookie({ domain = '' }: Pick<ShellCookie, 'domain'>, wrenfieldUrl: string) {
  const name = domain.replace(/^\./, '').toLowerCase()
  const host = parseAddress(wrenfieldUrl)?.hostname ?? ''
  return name !== '' && (host === name || host.endsWith(`.${name}`))
}

/** Whether a cookie carries the login of the web app. */
export function isWrenfieldSessionCookie(
  cookie: Pick<ShellCookie, 'name' | 'domain'> | null | undefined,
  wrenfieldOrigin: string,
) {
  return !!cookie && SESSION_COOKIES.includes(cookie.name) && isProductCookie(cookie, wrenfieldOrigin)
}

let warned = false
function warnOnce(error: unknown) {
  if (!warned) console.warn('[tasks] 로그인 쿠키를 나누지 못했어요:', messageOf(error))
  warned = true
}

/** Writes a cookie into another store, as the browser got it. */
async function writeCookie(cookie: ShellCookie, target: CookieStore) {
  const { session, expirationDate } = cookie
  const lasting = !session && expirationDate !== undefined
  await target.set({ ...cookieDetails(cookie), ...(lasting && { expirationDate }) })
  // The platform writes cookies to disk only now and then; a crash before that would lose the login.
  if (lasting) await target.flushStore()
}

/**
 * Replaces the login of a store by that of another one, with the shop that is open there. The cookies of two members
 * never mix. Returns false, and changes nothing, when no member is signed in there.
 */
export async function copyLogin(source: CookieStore, target: CookieStore, wrenfieldUrl: string): Promise<boolean> {
  const [wanted, held] = await Promise.all([source, target].map((store) => store.get({ url: wrenfieldUrl })))
  if (!wanted!.some((cookie) => isWrenfieldSessionCookie(cookie, wrenfieldUrl))) return false
  const keyOf = ({ name, domain, path }: ShellCookie) => JSON.stringify([name, domain, path])
  const values = (cookies: ShellCookie[]) => new Map(cookies.map((cookie) => [keyOf(cookie), cookie.value]))
  const [next, before] = [values(wanted!), values(held!)]
  for (const cookie of held!) if (!next.has(keyOf(cookie))) await target.remove(cookieUrl(cookie), cookie.name)
  for (const cookie of wanted!) if (before.get(keyOf(cookie)) !== cookie.value) await writeCookie(cookie, target)
  return true
}

/** Signs a store out, whatever the server thinks of its login. */
export async function removeLogin(store: CookieStore, wrenfieldUrl: string) {
  for (const cookie of await store.get({ url: wrenfieldUrl })) await store.remove(cookieUrl(cookie), cookie.name)
  await store.flushStore()
}

/**
 * Passes a renewed token on to the other stores of the same member: the server no longer accepts the old one. Skipping
 * equal values is what ends the copying, since each write makes its store emit another change event.
 */
export async function shareRefreshToken(cookie: ShellCookie, stores: readonly CookieStore[]) {
  if (cookie.name !== REFRESH_TOKEN) return
  const share = async (store: CookieStore) => {
    const [held] = await store.get({ url: cookieUrl(cookie), name: REFRESH_TOKEN })
    if (held && held.value !== cookie.value && mayReplace(cookie.value, held.value)) await writeCookie(cookie, store)
  }
  await Promise.all(stores.map((store) => share(store).catch(warnOnce)))
}

/**
 * Signs a task's web app in. One that is signed in keeps its member and shop, and only gets a token that was renewed
 * elsewhere. Any other one gets the first login that is found. Returns false when there is none.
 */
export async function seedLoginCookies(
  target: CookieStore,
  { sources, others, wrenfieldUrl }: { sources: CookieStore[]; others: CookieStore[]; wrenfieldUrl: string },
): Promise<boolean> {
  const held = await target.get({ url: wrenfieldUrl })
  if (held.some((cookie) => isWrenfieldSessionCookie(cookie, wrenfieldUrl))) {
    for (const store of others) {
      const [token] = await store.get({ url: wrenfieldUrl, name: REFRESH_TOKEN })
      if (token) await shareRefreshToken(token, [target])
    }
    return true
  }
  for (const source of sources) if (await copyLogin(source, target, wrenfieldUrl)) return true
  return held.some(({ name }) => name === REFRESH_TOKEN)
}
