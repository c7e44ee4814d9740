import { isVendorId, VENDORS } from '../../shared/sessions.js'

/** What an agent's maker is called; an unknown one goes by its own id. Stored tasks may name "openrouter". */
export const vendorLabel = (vendor: string): string =>
  isVendorId(vendor) ? VENDORS[vendor].label : vendor === 'openrouter' ? 'OpenRouter' : vendor
