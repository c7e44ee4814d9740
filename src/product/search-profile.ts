import type { VendorId } from '../shared/sessions.js'

/** Some models of these vendors accept at most 128 tools. They get a few, and a search tool for the others. */
const SEARCH_PROFILE_VENDORS: readonly VendorId[] = ['quorlix', 'opencode']
export const SEARCH_PROFILE = 'vint'

/** The proxy's address for the sessions of one vendor. `url` may be the one for another vendor. */
export function profiledUrl(vendor: VendorId, url: string) {
  const [address = ''] = url.split('?')
  return SEARCH_PROFILE_VENDORS.includes(vendor) ? `${address}?profile=${SEARCH_PROFILE}` : address
}
