/**
 * Makes the HTML and SVG elements of the pages from a tag, attributes and children, so that views
 * can be written as nested calls. `el` and `svg` create the node and leave the rest to `fill`;
 * `icon` builds on `svg`. Children may be false, null or undefined and are then skipped, which
 * lets a view write a condition in place of a child.
 */
type Child = Node | string | number | false | null | undefined
type Value = string | number | boolean | null | undefined | ((event: Event) => void)

/**
 * True becomes an attribute without a value, as `novalidate` needs; false, null and undefined
 * leave it out. Zero and the empty string are written, so `tabindex: 0` and `value: ''` work.
 */
function fill(node: Element, attributes: Record<string, Value>, children: Child[]) {
  for (const [name, value] of Object.entries(attributes)) {
    if (typeof value === 'function') node.addEventListener(name, value)
    else if (value === true) node.setAttribute(name, '')
    else if (value !== false && value !== null && value !== undefined) node.setAttribute(name, String(value))
  }
  for (const child of children) {
    // Compares with each skipped value instead of testing for truth, so the number 0 is still
    // shown. What isn't a node is appended as text and not parsed as markup.
    if (child !== false && child !== null && child !== undefined)
      node.append(child instanceof Node ? child : String(child))
  }
}

/** Makes an element. Text stays text, whatever it contains; a function is a listener for the event it is named after. */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Record<string, Value> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const node = document.createElement(tag)
  fill(node, attributes, children)
  return node
}

export function svg(tag: string, attributes: Record<string, Value> = {}, ...children: Child[]) {
  // The namespace is needed: `createElement` would give an unknown HTML element that draws
  // nothing.
  const node = document.createElementNS('http://www.w3.org/2000/svg', tag)
  fill(node, attributes, children)
  return node
}

/**
 * Path data for a box of 24 by 24, which `icon` sets as its `viewBox`. The keys become `IconName`,
 * so a misspelt icon is a type error.
 */
const ICONS = {
  home: 'M4 11 12 4l8 7v8a1 1 0 0 1-1 1h-4v-6H9v6H5a1 1 0 0 1-1-1z',
  order: 'M5 8h14l-1 12H6zM9 11V7a3 3 0 0 1 6 0v4',
  campaign: 'M4 10v4h3l9 5V5l-9 5H4zM19 9.500a4 4 0 0 1 0 5M8 14.500l1 5h2.500l-.8-3.500',
  coupon: 'M4 6h16v4a2 2 0 0 0 0 4v4H4v-4a2 2 0 0 0 0-4zM14 6v2.500M14 10.800v2.400M14 15.500V18',
  message: 'M4 5h16v11H10l-4.500 3.500V16H4zM8.500 9.200h7M8.500 12h4.500',
  ads: 'M4 19V5M4 19h16M8 15l3.500-4 3 2.500L20 7',
  report: 'M6 3.500h8.500L19 8v12.500H6zM14 3.500V8.500h5M9 12.500h7M9 16h7',
  picture: 'M4 5h16v14H4zM4 16l5-5 4 4 3-2.500 4 3.500M15.500 9v.2',
  video: 'M4 6h16v12H4zM10.500 9.500v5l4-2.500z',
  calendar: 'M5 6h14v13.500H5zM5 10h14M9 3.500V7M15 3.500V7',
  more: 'M6 9l6 6 6-6',
  plus: 'M12 5v14M5 12h14',
  check: 'M5 12.500l4.500 4.500L19 7.500',
  back: 'M14.500 6l-6 6 6 6',
  next: 'M9.500 6l6 6-6 6',
  download: 'M12 4v11M7.500 11l4.500 4.500 4.500-4.500M5 20h14',
  edit: 'M5 19l1-4L16 5l3 3L9 18z',
  alert: 'M12 4 21 19.500H3zM12 10v4.500M12 16.800v.2',
  moon: 'M19 14.500A7.500 7.500 0 0 1 9.500 5a7.500 7.500 0 1 0 9.500 9.500z',
  leave: 'M10 5H5v14h5M14 8l4 4-4 4M9 12h9',
}
export type IconName = keyof typeof ICONS

/**
 * Hidden from screen readers, so a button with nothing but an icon needs an `aria-label`, as the
 * calendar button has.
 */
export const icon = (name: IconName) =>
  svg('svg', { class: 'icon', viewBox: '0 0 24 24', 'aria-hidden': 'true' }, svg('path', { d: ICONS[name] }))
