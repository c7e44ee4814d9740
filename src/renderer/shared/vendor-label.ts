import { isVendorId, VENDORS } from '../../shared/sessions.js'

/** An agent vendor's name; the id of an unknown one. Stored tasks may name "openrouter". */
export const vendorLabel = (vendor: string): string =>
  isVendorId(vendor) ? VENDORS[vendor].label : vendor === 'openrouter' ? 'OpenRouter' : vendor
