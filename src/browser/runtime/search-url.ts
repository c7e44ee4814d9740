import { SEARCH_ORIGIN } from '../../shared/product-constants.js'
import { browserError } from './browser-error.js'

const NOT_A_WEB_ADDRESS = 'HTTP(S) 주소를 입력해 주세요.'

/** Validates every address that a tab loads: http or https, without login data. Returns it normalised. */
export function browserUrl(value: string): string {
  if (!URL.canParse(value)) throw browserError('invalid_url', NOT_A_WEB_ADDRESS)
  const url = new URL(value)
  if ((url.protocol !== 'http:' && url.protocol !== 'https:') || url.username || url.password) {
    throw browserError('invalid_url', '로그인 정보가 없는 HTTP(S) 주소만 열 수 있어요.')
  }
  return url.href
}

/** The address bar's rule: a web address is opened, another scheme is refused, and any other text is searched for. */
export function resolveSearchUrl(input: unknown, searchOrigin = SEARCH_ORIGIN): string {
  const text = String(input ?? '').trim()
  if (!text) throw browserError('invalid_url', '검색어 또는 열 주소를 입력해 주세요.')
  if (/^https?:\/\//i.test(text)) return browserUrl(text)
  if (/^[a-z][a-z0-9+.-]*:/i.test(text)) throw browserError('invalid_url', NOT_A_WEB_ADDRESS)
  // For half a surrogate pair, encodeURIComponent would throw.
  return `${searchOrigin}/search?q=${encodeURIComponent(text.toWellFormed())}&hl=ko`
}
