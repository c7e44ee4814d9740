import type { BrowserContext } from '../browser.js'
import type { BrowserReference } from '../transcript.js'
import { parseAddress } from '../web-rules.js'

const MAX_TITLE = 300

type Context = BrowserContext | null | undefined

/**
 * The reference that a message stores for its work browser page: never the address, which may contain names, keys and
 * searches.
 */
export function browserReference(context: Context): BrowserReference | null {
  if (typeof context?.tabId !== 'string') return null
  const address = parseAddress(context.url)
  if (!address || (!/^https?:$/.test(address.protocol) && address.href !== 'about:blank')) return null
  const { hostname, host, pathname, search, hash, href } = address
  // A tab shows its address until the page has a title.
  const forms = [context.url, href, href.replace(/^https?:\/\//, ''), host + pathname + search + hash]
  const title = context.title || '업무 페이지'
  return {
    tabId: context.tabId,
    title: (forms.includes(title) ? hostname || '새 탭' : title).slice(0, MAX_TITLE),
    hostname,
  }
}

/** The site of the page; a new tab has none yet. */
export const siteOf = ({ hostname }: BrowserReference) => hostname || '주소 입력 대기'

/** Returns whether two messages refer to the same tab, or both to none. */
export function sameBrowserContext(one: Context, other: Context): boolean {
  if (!one || !other) return !one && !other
  return (
    typeof one.tabId === 'string' &&
    Number.isInteger(one.scopeRevision) &&
    one.tabId === other.tabId &&
    one.scopeRevision === other.scopeRevision
  )
}
