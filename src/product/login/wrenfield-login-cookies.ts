import { messageOf } from '../../shared/message-of.js'
import type { ShellCookie, ShellCookies } from '../../shell/shell.js'

/** The shop's rotating refresh token: the one cookie that open tasks of the same member share. */
const REFRESH_TOKEN = 'refreshToken'

const SESSION_COOKIES = ['next-auth.session-token', 'authjs.session-token'].flatMap((name) => [
  name,
  `__Secure-${name}`,
  `__Host-${name}`,
])

type CookieStore = Pick<ShellCookies, 'get' | 'set' | 'flushStore'>

/** Reads a token's member and its time of issue. Only for comparing tokens: the server alone validates them. */
function readClaims(token: string): { sub: string; iat: number } | null {
  try {
    const { sub, iat } = JSON.parse(Buffer.from(token.split('.')[1]!, 'base64url').toString('utf8'))
    return sub === undefined || !Number.isFinite(iat) ? null : { sub: String(sub), iat }
  } catch {
    return null
  }
}

function mayReplace({ name, value }: ShellCookie, current: string, sameMember: boolean) {
  const [incoming, held] = [readClaims(value), readClaims(current)]
  if (name !== REFRESH_TOKEN || !incoming || !held) return true
  if (incoming.sub !== held.sub) return !sameMember
  // Two tokens of the same second: comparing their texts gives the same result in whichever order they arrive.
  return incoming.iat > held.iat || (incoming.iat === held.iat && value > current)
}

/** Whether a cookie belongs to the web app's host or a domain above it. */
export function isProductCookie({ domain = '' }: Pick<ShellCookie, 'domain'>, wrenfieldUrl: string) {
  const name = domain.replace(/^\./, '').toLowerCase()
  const host = URL.canParse(wrenfieldUrl) ? new URL(wrenfieldUrl).hostname : ''
  return name !== '' && (host === name || host.endsWith(`.${name}`))
}

/** Whether a cookie carries the login of the web app. */
export function isWrenfieldSessionCookie(
  cookie: Pick<ShellCookie, 'name' | 'domain'> | null | undefined,
  wrenfieldOrigin: string,
) {
  return !!cookie && SESSION_COOKIES.includes(cookie.name) && isProductCookie(cookie, wrenfieldOrigin)
}

/**
 * Writes a cookie into another store unless that one has the same or a newer one. Skipping equal values is what ends
 * the copying: each write makes its store emit another change event.
 */
async function copyCookie(cookie: ShellCookie, target: CookieStore, { keepExisting = false, sameMember = false }) {
  const { name, value, domain = '', path = '/', secure, httpOnly, sameSite } = cookie
  const url = `${secure ? 'https' : 'http'}://${domain.replace(/^\./, '')}${path}`
  const [current] = await target.get({ url, name })
  if (current && (keepExisting || current.value === value || !mayReplace(cookie, current.value, sameMember))) return
  const lasting = !cookie.session && cookie.expirationDate !== undefined
  await target.set({
    url,
    name,
    value,
    path,
    secure,
    httpOnly,
    sameSite,
    ...(cookie.hostOnly ? {} : { domain }),
    ...(lasting ? { expirationDate: cookie.expirationDate } : {}),
  })
  // The platform writes cookies to disk only now and then; a crash before that would lose the login.
  if (lasting) await target.flushStore()
}

let warned = false
function warnOnce(error: unknown) {
  if (!warned) console.warn('[tasks] 로그인 쿠키를 나누지 못했어요:', messageOf(error))
  warned = true
}

/** Signs a new task in as the last member who signed in to any task. A reopened task keeps its own cookies. */
export async function seedLoginCookies(seed: CookieStore, target: CookieStore, wrenfieldUrl: string) {
  if (seed === target) return
  for (const cookie of await seed.get({ url: wrenfieldUrl })) {
    await copyCookie(cookie, target, { sameMember: true, keepExisting: cookie.name !== REFRESH_TOKEN }).catch(warnOnce)
  }
}

/** Copies a task's new login to the seed of later tasks, and its token to the open tasks of the same member. */
export async function shareLoginCookie({
  cookie,
  removed,
  wrenfieldUrl,
  seed,
  siblings = [],
}: {
  cookie: ShellCookie
  removed: boolean
  wrenfieldUrl: string
  seed: CookieStore
  siblings?: readonly CookieStore[]
}) {
  if (removed || !isProductCookie(cookie, wrenfieldUrl)) return
  const others = cookie.name === REFRESH_TOKEN ? siblings : []
  await Promise.all([
    copyCookie(cookie, seed, {}).catch(warnOnce),
    ...others.map((store) => copyCookie(cookie, store, { sameMember: true }).catch(warnOnce)),
  ])
}
