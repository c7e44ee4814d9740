import DOMPurify from 'dompurify'
import { normalizeSource } from '../../../shared/media-rules.js'

/**
 * The allowed elements and attributes of an answer. A model that reads web pages writes its text, so it must not be able
 * to imitate the app's own controls, to trigger them (`for`, `popovertarget`), to cover them (`style`, `class`) or to
 * take their keys.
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
  // The name of a code block's language is the only class with a meaning.
  if (attribute.attrName === 'class') attribute.keepAttr = /^language-\S+$/.test(attribute.attrValue)
  // DOMPurify would drop file URLs and drive paths. The next hook removes every `src` from its element.
  if (attribute.attrName === 'src') attribute.forceKeepAttr = true
})
// Pictures and players are replaced by cards, which read `data-source`.
purifier.addHook('afterSanitizeAttributes', (node) => {
  const src = node.getAttribute('src')
  if (src === null) return
  node.removeAttribute('src')
  node.setAttribute('data-source', normalizeSource(src) ?? '')
})
/**
 * A document in which nothing loads or runs. Each DOMPurify run slows it down until the next garbage collection, so it is
 * replaced now and then.
 */
let inert = document.implementation.createHTMLDocument()
let uses = 0

/** Parses HTML that a model wrote. The result holds nothing that runs, loads or poses as a part of the app. */
export function safeElements(html: string): HTMLElement {
  uses = (uses + 1) % 20
  if (uses === 0) inert = document.implementation.createHTMLDocument()
  const root = inert.createElement('div')
  root.innerHTML = html
  purifier.sanitize(root)
  return root
}
