import type { VendorId } from '../shared/sessions.js'

/** Some models of these vendors accept at most 128 tools. They get a few, and a search tool for the others. */
const SEARCH_PROFILE_VENDORS: readonly VendorId[] = ['quorlix', 'opencode']
export const SEARCH_PROFILE = 'vint'

/** The proxy's address for the sessions of one vendor. */
export const profiledUrl = (vendor: VendorId, url: string) =>
  SEARCH_PROFILE_VENDORS.includes(vendor) ? `${url}?profile=${SEARCH_PROFILE}` : url

/** The same address without the reduced list, for a vendor that doesn't need it. */
export const fullListUrl = (vendor: VendorId, url: string) =>
  SEARCH_PROFILE_VENDORS.includes(vendor) ? url : url.replace(`?profile=${SEARCH_PROFILE}`, '')
