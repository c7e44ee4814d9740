import type { BrowserContext } from '../browser.js'
import type { BrowserReference } from '../transcript.js'
import { parseAddress } from '../web-rules.js'

const MAX_TITLE = 300

/**
 * The reference that a message stores for its work browser page: never the address, which may contain names, keys and
 * searches.
 */
export function browserReference(context: BrowserContext | null | undefined): BrowserReference | null {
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
