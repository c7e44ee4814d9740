import { EventEmitter } from 'node:events'
import { isIP } from 'node:net'
import type { ShellCookie, ShellCookies } from '../../shell.js'
import { shellEvent } from '../shell-event.js'
import type { KeptRecords } from './kept-records.js'

/** A cookie in the DevTools protocol. */
export interface BrowserCookie {
  name: string
  value: string
  domain: string
  path: string
  /** Seconds; -1 for a cookie that ends with the session. */
  expires: number
  httpOnly: boolean
  secure: boolean
  session: boolean
  sameSite?: 'Strict' | 'Lax' | 'None'
  priority?: string
  sourceScheme?: string
  sourcePort?: number
  partitionKey?: object
}
type CookieChange = Partial<BrowserCookie> & { name: string; value: string }
type Call = <Result>(method: string, parameters: object) => Promise<Result>

/** The protocol has no event for cookie changes, so they are polled. */
const POLL_MS = 1_000

const SAME_SITE = { Strict: 'strict', Lax: 'lax', None: 'no_restriction' } as const
const sameSiteOf = { unspecified: undefined, no_restriction: 'None', lax: 'Lax', strict: 'Strict' } as const

const keyOf = ({ domain, path, name, partitionKey }: BrowserCookie) =>
  JSON.stringify([domain, path, name, ...(partitionKey ? [partitionKey] : [])])
const isExpired = ({ session, expires }: BrowserCookie) => !session && expires * 1_000 <= Date.now()

const toShell = ({
  name,
  value,
  domain,
  path,
  secure,
  httpOnly,
  session,
  expires,
  sameSite,
}: BrowserCookie): ShellCookie => ({
  name,
  value,
  domain,
  hostOnly: !domain.startsWith('.'),
  path,
  secure,
  httpOnly,
  session,
  ...(session ? {} : { expirationDate: expires }),
  sameSite: sameSite ? SAME_SITE[sameSite] : 'unspecified',
})

function isUnder(host: string, domain: string) {
  const bare = domain.replace(/^\./, '')
  return host === bare || host.endsWith(`.${bare}`)
}

/** Returns true if a request to the address would send the cookie. */
function goesTo(address: string, { domain, path, secure }: BrowserCookie) {
  const { hostname, pathname, protocol } = new URL(address)
  const isHere = domain.startsWith('.') ? isUnder(hostname, domain) : hostname === domain
  const isSafe = protocol === 'https:' || protocol === 'wss:' || /^(localhost|127\.0\.0\.1|\[::1\])$/.test(hostname)
  const isBelow = pathname === path || pathname.startsWith(path.endsWith('/') ? path : `${path}/`)
  return isHere && isBelow && (isSafe || !secure)
}

/** The cookies of one partition. Persistent ones are stored in `kept`, unless that is null. */
export function createCookies(
  call: Call,
  createContext: () => Promise<string>,
  kept: KeptRecords<BrowserCookie> | null,
) {
  const events = new EventEmitter().setMaxListeners(0)
  let known = new Map<string, BrowserCookie>()
  let refreshing: Promise<void> | null = null
  let refreshAgain = false

  const write = async (cookies: CookieChange[], browserContextId: string) => {
    await call('Storage.setCookies', { cookies, browserContextId })
  }
  const contextId = createContext().then(async (id) => {
    const cookies = [...(kept?.read().values() ?? [])].filter((cookie) => !isExpired(cookie))
    known = new Map(cookies.map((cookie) => [keyOf(cookie), cookie]))
    // One cookie that the browser rejects must not cost the others.
    if (cookies.length > 0) {
      await write(cookies, id).catch(() => Promise.allSettled(cookies.map((cookie) => write([cookie], id))))
    }
    return id
  })
  contextId.catch(() => {})

  async function readAll() {
    const { cookies } = await call<{ cookies: BrowserCookie[] }>('Storage.getCookies', {
      browserContextId: await contextId,
    })
    return cookies
  }

  const emitChange = (cookie: BrowserCookie, cause: string, removed: boolean) =>
    events.emit('changed', shellEvent(), toShell(cookie), cause, removed)

  function compare(cookies: BrowserCookie[]) {
    const before = known
    known = new Map(cookies.map((cookie) => [keyOf(cookie), cookie]))
    for (const [key, cookie] of before) {
      if (known.has(key)) continue
      kept?.set(key, undefined)
      emitChange(cookie, isExpired(cookie) ? 'expired' : 'explicit', true)
    }
    for (const [key, cookie] of known) {
      const old = before.get(key)
      if (old && JSON.stringify(old) === JSON.stringify(cookie)) continue
      if (!cookie.session) kept?.set(key, cookie)
      else if (old && !old.session) kept?.set(key, undefined)
      if (old) emitChange(old, 'overwrite', true)
      emitChange(cookie, 'inserted', false)
    }
  }

  /** Reads the cookies and emits an event for each change. A call during a refresh starts another one after it. */
  async function refresh(): Promise<void> {
    if (refreshing) {
      refreshAgain = true
      return refreshing
    }
    refreshing = (async () => {
      do {
        refreshAgain = false
        compare(await readAll())
      } while (refreshAgain)
    })().finally(() => {
      refreshing = null
    })
    return refreshing
  }
  let pages = 0
  let timer: NodeJS.Timeout | undefined
  const stop = () => clearInterval(timer)
  /** Polls while a page is open: nothing else changes cookies without the app. Returns a function for its end. */
  function watch() {
    if (pages++ === 0) timer = setInterval(() => void refresh().catch(stop), POLL_MS).unref()
    return () => {
      if (--pages === 0) stop()
    }
  }

  async function change(cookies: CookieChange[]) {
    await write(cookies, await contextId)
    await refresh()
  }

  const cookies: ShellCookies = {
    async get({ url, name, domain }) {
      // As in Electron, a change can be read before its event arrives.
      return (await readAll())
        .filter((cookie) => name === undefined || cookie.name === name)
        .filter((cookie) => domain === undefined || isUnder(cookie.domain.replace(/^\./, ''), domain))
        .filter((cookie) => url === undefined || goesTo(url, cookie))
        .map(toShell)
    },
    async set({ url, name = '', value = '', domain, path, secure = false, httpOnly, expirationDate, sameSite }) {
      const { hostname, pathname } = new URL(url)
      // A domain includes its subdomains, with or without a leading dot.
      const host = domain?.replace(/^\./, '')
      const wide = host && host !== 'localhost' && !isIP(host)
      const same = () => [...known.values()].find((cookie) => cookie.name === name && goesTo(url, cookie))
      const before = same()
      await change([
        {
          name,
          value,
          domain: wide ? `.${host}` : hostname,
          path: path ?? (pathname.slice(0, pathname.lastIndexOf('/')) || '/'),
          secure,
          httpOnly,
          sameSite: sameSiteOf[sameSite ?? 'unspecified'],
          ...(expirationDate === undefined ? {} : { expires: expirationDate }),
        },
      ])
      const after = same()
      // Reported too, as in Electron.
      if (after && JSON.stringify(before) === JSON.stringify(after)) {
        emitChange(after, 'inserted-no-change-overwrite', false)
      }
    },
    async remove(url, name) {
      const gone = (await readAll()).filter((cookie) => cookie.name === name && goesTo(url, cookie))
      if (gone.length > 0) await change(gone.map((cookie) => ({ ...cookie, expires: 1 })))
    },
    async flushStore() {
      await refresh()
      kept?.flush()
    },
    on: events.on.bind(events),
    removeListener: events.removeListener.bind(events),
  }

  return {
    cookies,
    /** Resolves with the browser context once the stored cookies are restored in it. */
    contextId,
    refresh: () => void refresh().catch(() => {}),
    watch,
    dispose: stop,
  }
}
