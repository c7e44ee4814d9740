import DOMPurify from 'dompurify'
import { normalizeSource } from '../../../shared/media-rules.js'

/**
 * What an answer may be made of. Its text is written by a model that reads web pages, so it gets no way to look like the
 * app's own controls, to reach them (`for`, `popovertarget`), to take their place (`style`, `class`) or their keys.
 */
const ANSWER = {
  IN_PLACE: true,
  // biome-ignore format: a list of words
  ALLOWED_TAGS: [
    'a', 'abbr', 'audio', 'b', 'bdi', 'bdo', 'blockquote', 'br', 'caption', 'center', 'cite', 'code', 'col', 'colgroup',
    'dd', 'del', 'details', 'dfn', 'div', 'dl', 'dt', 'em', 'figcaption', 'figure', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6',
    'hr', 'i', 'img', 'ins', 'kbd', 'li', 'mark', 'ol', 'p', 'pre', 'q', 'rp', 'rt', 'ruby', 's', 'samp', 'section',
    'small', 'span', 'strike', 'strong', 'sub', 'summary', 'sup', 'table', 'tbody', 'td', 'tfoot', 'th', 'thead', 'time',
    'tr', 'tt', 'u', 'ul', 'var', 'video', 'wbr', '#text',
  ],
  // biome-ignore format: a list of words
  ALLOWED_ATTR: [
    'align', 'alt', 'class', 'colspan', 'datetime', 'dir', 'href', 'lang', 'open', 'reversed', 'rowspan', 'src', 'start',
    'title', 'value',
  ],
  ALLOW_ARIA_ATTR: false,
  ALLOW_DATA_ATTR: false,
}
const purifier = DOMPurify(window)
purifier.setConfig(ANSWER)
purifier.addHook('uponSanitizeAttribute', (_node, attribute) => {
  // The name of a code block's language is the only class that says something.
  if (attribute.attrName === 'class') attribute.keepAttr = /^language-\S+$/.test(attribute.attrValue)
  // The purifier would drop file addresses and drive paths. The next hook takes every source off its element.
  if (attribute.attrName === 'src') attribute.forceKeepAttr = true
})
// Pictures and players come back as cards.
purifier.addHook('afterSanitizeAttributes', (node) => {
  const src = node.getAttribute('src')
  if (src === null) return
  node.removeAttribute('src')
  node.setAttribute('data-source', normalizeSource(src) ?? '')
})
/**
 * A document in which nothing loads or runs. Each search of the purifier slows it down until memory is next cleaned up, so
 * another takes its place now and then.
 */
let inert = document.implementation.createHTMLDocument()
let uses = 0

/** Parses HTML that a model wrote. What comes back holds nothing that runs, loads or poses as a part of the app. */
export function safeElements(html: string): HTMLElement {
  uses = (uses + 1) % 20
  if (uses === 0) inert = document.implementation.createHTMLDocument()
  const root = inert.createElement('div')
  root.innerHTML = html
  purifier.sanitize(root)
  return root
}
