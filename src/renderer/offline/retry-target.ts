import { WRENFIELD_URL } from '../../shared/product-constants.js'
import { isWebAddress } from '../../shared/web-rules.js'

/**
 * The address that could not be loaded: of the user's own shop, too. Only the app writes the fragment, and the view lets
 * the page go nowhere else than to that shop.
 */
export function retryTarget(fragment: string): string {
  try {
    const target = new URL(decodeURIComponent(fragment.slice(1)))
    if (isWebAddress(target)) return target.href
  } catch {
    // No address, or a damaged one.
  }
  return WRENFIELD_URL
}
