import { el } from './elements.js'
import { vendorMark } from './vendor-marks.js'

/** Creates a vendor's logo. The app's own engine has the app's logo. */
export function vendorPicture(vendor: string): Element {
  if (vendor !== 'quorlix') return vendorMark(vendor)
  const picture = el('img', 'vmark')
  picture.src = '../icons/brand.png'
  picture.alt = ''
  return picture
}
