/*
 * Draws a vendor's mark: looks up its path and colour, and has `lineDrawing` build the element.
 */
import { lineDrawing } from './icons.js'

const MARKS: Record<string, { colour: string; line: string }> = {
  claude: { colour: '#d97757', line: 'M8 2.2v11.6M2.98 5.1l10.04 5.8M2.98 10.9 13.02 5.1' },
  codex: { colour: '#10a37f', line: 'm3.4 4.6 3.6 3.4-3.6 3.4M8.6 11.6h4.2' },
  opencode: { colour: '#5b8def', line: 'M5.6 3.2H3v9.6h2.6M10.4 3.2H13v9.6h-2.6' },
}

/** Creates a vendor's logo; a ring for an unknown vendor. */
export function vendorMark(vendor: string): SVGSVGElement {
  // `hasOwn` keeps inherited names such as "constructor" out of the lookup, so they get the ring
  // as well.
  const { colour, line } = (Object.hasOwn(MARKS, vendor) && MARKS[vendor]) || {
    colour: 'currentColor',
    line: 'M3 8a5 5 0 1 0 10 0a5 5 0 1 0-10 0',
  }
  const mark = lineDrawing('vmark', line)
  mark.setAttribute('stroke', colour)
  return mark
}
