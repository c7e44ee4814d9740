import DOMPurify from 'dompurify'
import { normalizeSource } from '../../../shared/media-rules.js'
import { el } from '../../shared/elements.js'
import { type AnswerBlock, blockHtml, CARD_TITLES, CODE_ROW } from './answer-blocks.js'
import { chartFigure } from './chart-figure.js'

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

function safeElements(html: string): HTMLElement {
  uses = (uses + 1) % 20
  if (uses === 0) inert = document.implementation.createHTMLDocument()
  const root = inert.createElement('div')
  root.innerHTML = html
  purifier.sanitize(root)
  return root
}

export interface MarkupParts {
  /** The card of a picture, video or sound; null when its source may not be shown. */
  mediaCard(source: string | null, alt: string, kind?: 'video' | 'audio'): HTMLElement | null
  /** The card of a video block; null when the block is not valid. */
  videoCard(source: string): HTMLElement | null
  chartWidth(): number
}

function finishCode(pre: HTMLPreElement, { chartWidth, videoCard }: MarkupParts) {
  const code = pre.querySelector('code')
  const language = code?.className.replace('language-', '') ?? ''
  const text = code?.textContent ?? ''
  const card = language === 'chart' ? chartFigure(text, chartWidth()) : language === 'video-card' && videoCard(text)
  if (card) {
    pre.replaceWith(card)
    return
  }
  const lines = text.split(/(?<=\n)/)
  const rows: HTMLElement[] = []
  for (let first = 0; first < lines.length; first += CODE_ROW) {
    rows.push(el('span', 'lines', lines.slice(first, first + CODE_ROW).join('')))
  }
  code?.replaceChildren(...rows)
  const head = el('div', 'code-head')
  head.append(
    el('span', null, CARD_TITLES.get(language) ?? (language || '코드')),
    el('button', 'button ghost code-copy', '복사'),
  )
  pre.prepend(head)
}

/** The element that holds the rows of a list, a table or code. */
export function rowsOf(block: ChildNode | undefined): Element | null {
  if (!(block instanceof Element)) return null
  return block.matches('ul, ol') ? block : block.querySelector(':scope > table > tbody, :scope > code')
}

/** What text may leave open, as it does with `- <b>` while an answer grows. It begins again behind its row or paragraph. */
const MARKS = ':is(a, b, code, em, i, s, small, strike, strong, tt, u)'
const isLeftOver = (node: Node) =>
  node instanceof Element && node.matches(MARKS) && !node.textContent?.trim() && !node.querySelector('.media')

/** Has all rows stand in their list directly, where the next one is looked for. */
function freeRows(root: HTMLElement) {
  const firstMark = () => root.querySelector(`:is(ul, ol) > ${MARKS}`)
  for (let mark = firstMark(); mark; mark = firstMark()) mark.replaceWith(...mark.childNodes)
}

/** Turns a block into elements that are safe to show. */
export function drawBlock(block: AnswerBlock, parts: MarkupParts): ChildNode[] {
  const root = safeElements(blockHtml(block))
  freeRows(root)
  for (const element of root.querySelectorAll('img, video, audio, pre, table, li, a')) {
    if (element instanceof HTMLPreElement) {
      finishCode(element, parts)
    } else if (element instanceof HTMLTableElement) {
      const wrap = el('div', 'table-wrap')
      element.replaceWith(wrap)
      wrap.append(element)
    } else if (element instanceof HTMLAnchorElement) {
      // Where a link leads is seen before it is followed, whatever its text says.
      element.title = element.getAttribute('href') ?? ''
    } else if (element instanceof HTMLLIElement) {
      if (/^\s*[☑☐]/.test(element.textContent ?? '')) element.className = 'task'
    } else {
      const kind = element.localName === 'img' ? undefined : (element.localName as 'video' | 'audio')
      const card = parts.mediaCard(element.getAttribute('data-source'), element.getAttribute('alt') ?? '', kind)
      if (card) element.replaceWith(card)
      else element.remove()
    }
  }
  return [...root.childNodes].filter(
    (node) => (node instanceof Element || node.textContent?.trim()) && !isLeftOver(node),
  )
}
