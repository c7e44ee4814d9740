/**
 * Turns path data on a 16 by 16 grid into SVG elements. `lineDrawing` builds the element from a
 * path string, `icon` looks that string up by name, and `placeIcons` runs over the page's markup
 * and puts an icon in each placeholder. Since they all end in `lineDrawing`, the grid and the
 * hiding from assistive tools are decided there alone. It sets no fill, stroke or line width, so
 * these come from the page's styles or from the caller.
 */
const SVG = 'http://www.w3.org/2000/svg'

/**
 * Starts at the leftmost point and draws two half circles by relative arcs, one to the right and
 * one back, because an arc that ends where it starts is not drawn. For example, `circle(8, 8, 6)`
 * gives `M2 8a6 6 0 1 0 12 0a6 6 0 1 0 -12 0`. The absolute `M` at its start lets it follow
 * another path in the same string.
 */
const circle = (x: number, y: number, r: number) =>
  `M${x - r} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0`

/** Line drawings on a grid of 16 by 16. */
const ICONS = {
  android: 'M1.8 12.4a6.2 6.2 0 0 1 12.4 0ZM5 7 3.6 4.4M11 7l1.4-2.6M5.6 10v.01M10.4 10v.01',
  apple:
    'M8 5.4C6.2 4 2.8 4.8 2.8 8.6c0 2.6 1.7 5.6 3.3 5.6.8 0 1.1-.4 1.9-.4s1.1.4 1.9.4c1.2 0 2.4-1.7 2.9-3.2-2-1-2.2-3.8-.2-5C11.4 4.4 9.4 4.5 8 5.4ZM8.2 3.4c.1-1 .8-1.7 1.8-1.9',
  figma: `M8 2H6a2 2 0 0 0 0 4h4a2 2 0 0 0 0-4H8v10a2 2 0 1 1-2-2h2M6 6a2 2 0 0 0 0 4${circle(10, 8, 2)}`,
  agent:
    'M4 5.4h8a1.4 1.4 0 0 1 1.4 1.4v4.4a1.4 1.4 0 0 1-1.4 1.4H4a1.4 1.4 0 0 1-1.4-1.4V6.8A1.4 1.4 0 0 1 4 5.4ZM8 5.4V2.8M6 8.4v1M10 8.4v1',
  alert: 'M8 2.6 14 13H2ZM8 6.6v3M8 11.3v.01',
  'arrow-up': 'M8 13V3.4M3.8 7.4 8 3.2l4.2 4.2',
  bell: 'M8 2.2a3.7 3.7 0 0 0-3.7 3.7c0 3.2-1.5 4.1-1.5 4.9h10.4c0-.8-1.5-1.7-1.5-4.9A3.7 3.7 0 0 0 8 2.2ZM6.6 13.1a1.5 1.5 0 0 0 2.8 0',
  branch: `${circle(4.5, 3.8, 1.5)}${circle(4.5, 12.2, 1.5)}${circle(11.5, 5.3, 1.5)}M4.5 5.3v5.4M11.5 6.8c0 2.2-1.6 2.7-3.5 3-1.5.2-2.8.4-3.3 1`,
  browser:
    'M3.5 2.8h9A1.5 1.5 0 0 1 14 4.3v7.4a1.5 1.5 0 0 1-1.5 1.5h-9A1.5 1.5 0 0 1 2 11.7V4.3a1.5 1.5 0 0 1 1.5-1.5ZM2 6.2h12M4.3 4.5v.01M6.2 4.5v.01',
  check: 'm3.2 8.4 3.2 3.2 6.4-7',
  'check-circle': `${circle(8, 8, 6)}M5.4 8.2l1.8 1.8 3.4-3.7`,
  checklist: 'm2.2 4.2 1.1 1.1 2-2.2M2.2 11.2l1.1 1.1 2-2.2M8 4.4h5.8M8 11.4h5.8',
  'chevron-down': 'm4.2 6.2 3.8 3.8 3.8-3.8',
  'chevron-right': 'm6.2 4.2 3.8 3.8-3.8 3.8',
  circle: circle(8, 8, 4),
  clip: 'm12.9 7.3-5 5a3.2 3.2 0 0 1-4.5-4.5l5.4-5.4a2.1 2.1 0 0 1 3 3L6.5 10.8a1.05 1.05 0 0 1-1.5-1.5l4.8-4.8',
  compose:
    'M8.6 3H4.2A1.4 1.4 0 0 0 2.8 4.4v7.4a1.4 1.4 0 0 0 1.4 1.4h7.4a1.4 1.4 0 0 0 1.4-1.4V7.6M6.4 9.8l.4-2.1 5-5a1.2 1.2 0 0 1 1.7 1.7l-5 5Z',
  close: 'm4.2 4.2 7.6 7.6M11.8 4.2l-7.6 7.6',
  database:
    'M3 4.2c0 1 2.2 1.9 5 1.9s5-.9 5-1.9-2.2-1.9-5-1.9-5 .9-5 1.9v7.6c0 1 2.2 1.9 5 1.9s5-.9 5-1.9V4.2M3 8c0 1 2.2 1.9 5 1.9S13 9 13 8',
  download: 'M8 2.6v7M4.9 6.7 8 9.8l3.1-3.1M3 13.2h10',
  eye: `M1.8 8S4 3.8 8 3.8 14.2 8 14.2 8 12 12.2 8 12.2 1.8 8 1.8 8Z${circle(8, 8, 1.8)}`,
  file: 'M4.5 2.2h4.6l3.1 3.2v7.1a1.2 1.2 0 0 1-1.2 1.2H4.5a1.2 1.2 0 0 1-1.2-1.2V3.4a1.2 1.2 0 0 1 1.2-1.2ZM9 2.4v3.2h3',
  folder:
    'M2 4.6a1.2 1.2 0 0 1 1.2-1.2h2.9l1.5 1.7h5.2A1.2 1.2 0 0 1 14 6.3v5.1a1.2 1.2 0 0 1-1.2 1.2H3.2A1.2 1.2 0 0 1 2 11.4Z',
  gauge: 'M3.4 12.3a6 6 0 1 1 9.2 0M8 8.6l2.6-2.7M8 8.6v.01',
  gear: `M6.7 3.5 7 2h2l.3 1.5.9.4L11.5 3 13 4.5l-.9 1.3.4.9L14 7v2l-1.5.3-.4.9.9 1.3-1.5 1.5-1.3-.9-.9.4L9 14H7l-.3-1.5-.9-.4-1.3.9L3 11.5l.9-1.3-.4-.9L2 9V7l1.5-.3.4-.9L3 4.5 4.5 3l1.3.9Z${circle(8, 8, 2)}`,
  history: 'M2.9 5.2A5.7 5.7 0 1 1 2.3 8M2.4 2.7v2.7h2.7M8 4.9V8l2.2 1.4',
  info: `${circle(8, 8, 6)}M8 7.4V11M8 5.1v.01`,
  microphone: 'M8 2a2 2 0 0 0-2 2v3.6a2 2 0 0 0 4 0V4a2 2 0 0 0-2-2ZM3.6 7.4a4.4 4.4 0 0 0 8.8 0M8 11.8V14',
  monitor:
    'M3.2 2.8h9.6A1.2 1.2 0 0 1 14 4v5.8a1.2 1.2 0 0 1-1.2 1.2H3.2A1.2 1.2 0 0 1 2 9.8V4a1.2 1.2 0 0 1 1.2-1.2ZM8 11v2.4M5.4 13.4h5.2',
  more: 'M3.6 8v.01M8 8v.01M12.4 8v.01',
  offline:
    'M2 2l12 12M2 6.3a9 9 0 0 1 2.6-1.7M7 3.8a9 9 0 0 1 7 2.5M4.2 8.9a5.6 5.6 0 0 1 3-1.5M10.2 8a5.6 5.6 0 0 1 1.6.9M8 12.3v.01',
  panel:
    'M3.5 2.8h9A1.5 1.5 0 0 1 14 4.3v7.4a1.5 1.5 0 0 1-1.5 1.5h-9A1.5 1.5 0 0 1 2 11.7V4.3a1.5 1.5 0 0 1 1.5-1.5ZM9.8 2.8v10.4',
  pin: 'M5.4 2.6h5.2M6.1 2.6v4L4.2 9.2h7.6L9.9 6.6v-4M8 9.2v4.4',
  plug: 'M6 2v3M10 2v3M4 5h8v2.4a4 4 0 0 1-8 0ZM8 11.4V14',
  plus: 'M8 3.2v9.6M3.2 8h9.6',
  reload: 'M13.3 8a5.3 5.3 0 1 1-1.6-3.8M13.3 2.3v2.9h-2.9',
  shield: 'M8 2 3 3.8V8c0 2.9 2.1 5 5 6 2.9-1 5-3.1 5-6V3.8ZM5.9 8l1.5 1.5 2.8-3',
  speaker: 'M2.4 6.2h2.2L8 3.4v9.2L4.6 9.8H2.4ZM10.4 6a2.8 2.8 0 0 1 0 4M12.2 4.2a5.4 5.4 0 0 1 0 7.6',
  square: 'M5 4h6a1 1 0 0 1 1 1v6a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1Z',
  terminal: 'm3 4.4 3.8 3.6L3 11.6M8.6 12h4.6',
  tools:
    'M13.3 4.5a3.4 3.4 0 0 1-4.5 4.3l-4.7 4.7a1.2 1.2 0 0 1-1.7-1.7l4.7-4.7a3.4 3.4 0 0 1 4.3-4.5L9.3 4.7l.4 1.6 1.6.4Z',
  trash: 'M2.8 4.3h10.4M6.2 4.3V2.8h3.6v1.5M4.2 4.3l.6 8.9h6.4l.6-8.9M6.8 7v3.6M9.2 7v3.6',
}
/**
 * Derived from the table, so a new drawing needs no second list of names, and a misspelt name in
 * code does not compile.
 */
export type IconName = keyof typeof ICONS

/** Draws a line on the icons' grid. It is hidden from assistive tools: its control has the label. */
export function lineDrawing(className: string, line: string): SVGSVGElement {
  // SVG elements need their namespace, the path below too: `createElement` would give an unknown
  // HTML element that draws nothing.
  const picture = document.createElementNS(SVG, 'svg')
  // The class is set as an attribute because an SVG element's `className` is a read-only object
  // and no string.
  picture.setAttribute('class', className)
  // Scales the grid to whatever size the styles give the element, so path data stays within 0 to
  // 16.
  picture.setAttribute('viewBox', '0 0 16 16')
  picture.setAttribute('aria-hidden', 'true')
  const path = document.createElementNS(SVG, 'path')
  path.setAttribute('d', line)
  picture.append(path)
  return picture
}

/** Creates an icon in the current text colour. */
export const icon = (name: IconName): SVGSVGElement => lineDrawing('icon', ICONS[name])

/** Inserts the icons at their placeholders in a page's markup: `<i data-icon="bell"></i>`. */
export function placeIcons(): void {
  // The query returns a fixed list, so replacing elements on the way skips none. Icons do not
  // carry `data-icon`, so another call finds only placeholders that were added since.
  for (const place of document.querySelectorAll<HTMLElement>('[data-icon]')) {
    // The compiler cannot check markup, so the attribute must hold a key of `ICONS`. The whole
    // placeholder goes, with its own classes and attributes.
    place.replaceWith(icon(place.dataset.icon as IconName))
  }
}
