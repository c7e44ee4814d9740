import { WRENFIELD_URL } from '../../shared/product-constants.js'
import { isWebAddress, isWrenfieldHost } from '../../shared/web-rules.js'

/** The address that could not be loaded, if it is one of the product's; otherwise the web app's front page. */
export function retryTarget(fragment: string): string {
  try {
    const target = new URL(decodeURIComponent(fragment.slice(1)))
    if (isWebAddress(target) && isWrenfieldHost(target.hostname)) return target.href
  } catch {
    // No address, or a damaged one.
  }
  return WRENFIELD_URL
}
