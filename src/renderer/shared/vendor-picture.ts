import { el } from './elements.js'
import { vendorMark } from './vendor-marks.js'

/** A new small picture of an agent's maker. The app's own engine carries the app's mark. */
export function vendorPicture(vendor: string): Element {
  if (vendor !== 'quorlix') return vendorMark(vendor)
  const picture = el('img', 'vmark')
  picture.src = '../icons/brand.png'
  picture.alt = ''
  return picture
}
