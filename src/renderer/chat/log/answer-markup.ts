import DOMPurify from 'dompurify'
import { Lexer, Marked, type Token } from 'marked'
import { el } from '../../shared/elements.js'
import { chartFromJson } from './chart-card.js'
import { preprocessMarkdown } from './markdown-source.js'

const marked = new Marked({
  gfm: true,
  breaks: true,
  renderer: { checkbox: ({ checked }) => (checked ? '☑ ' : '☐ ') },
})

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
})
// Pictures and players come back as cards.
purifier.addHook('afterSanitizeAttributes', (node) => {
  const source = node.getAttribute('src')
  if (source === null) return
  node.removeAttribute('src')
  node.setAttribute('data-source', source)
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

/** Block of an answer: what is drawn again as a whole when any of it changes. */
export interface AnswerBlock {
  tokens: Token[]
  /** Line of the text at which it starts. */
  line: number
}

export type LinkTargets = Lexer['tokens']['links']

const VOID = /^(?:area|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/i

/** How many elements a piece of markup leaves open. */
function openElements(html: string): number {
  let open = 0
  for (const [, closing, name = '', end] of html.matchAll(/<(\/?)([a-z][\w-]*)[^<>]*?(\/?)>/gi)) {
    if (!VOID.test(name) && !end) open += closing ? -1 : 1
  }
  return open
}

/**
 * Reads an answer's text. `links` are the targets that `[text][name]` may refer to; those that the text defines are added,
 * for they count in the whole answer.
 */
export function readBlocks(text: string, links: LinkTargets): AnswerBlock[] {
  const lexer = new Lexer(marked.defaults)
  lexer.tokens.links = links
  const blocks: AnswerBlock[] = []
  let line = 0
  let open = 0
  for (const token of lexer.lex(preprocessMarkdown(text))) {
    const last = blocks.at(-1)
    // Text between two tags belongs inside their element.
    if (last && (token.type === 'space' || open > 0)) last.tokens.push(token)
    else blocks.push({ tokens: [token], line })
    if (token.type === 'html') open = Math.max(0, open + openElements(token.raw))
    line += token.raw.split('\n').length - 1
  }
  return blocks
}

export interface MarkupParts {
  /** The card of a picture, video or sound; null when its source may not be shown. */
  mediaCard(source: string | null, alt: string, kind?: 'video' | 'audio'): HTMLElement | null
  chartWidth(): number
}

const CODE_TITLES = new Map([
  ['chart', '차트 데이터'],
  ['video-card', '영상 카드 데이터'],
])
const LINES_TOGETHER = 100

/** Long code is laid out piece by piece. */
function splitCode(code: Element) {
  const lines = (code.textContent ?? '').split(/(?<=\n)/)
  if (lines.length <= 2 * LINES_TOGETHER) return
  const pieces: HTMLElement[] = []
  for (let first = 0; first < lines.length; first += LINES_TOGETHER) {
    pieces.push(el('span', 'lines', lines.slice(first, first + LINES_TOGETHER).join('')))
  }
  code.replaceChildren(...pieces)
}

function finishCode(pre: HTMLPreElement, chartWidth: () => number) {
  const code = pre.querySelector('code')
  const language = code?.className.replace('language-', '') ?? ''
  const chart = language === 'chart' ? chartFromJson(code?.textContent, { width: chartWidth() }) : null
  if (chart) {
    pre.replaceWith(DOMPurify.sanitize(chart, { RETURN_DOM_FRAGMENT: true }) ?? '')
    return
  }
  if (code) splitCode(code)
  const head = el('div', 'code-head')
  head.append(
    el('span', null, CODE_TITLES.get(language) ?? (language || '코드')),
    el('button', 'button ghost code-copy', '복사'),
  )
  pre.prepend(head)
}

/** Turns a block into elements that are safe to show. */
export function drawBlock({ tokens }: AnswerBlock, { mediaCard, chartWidth }: MarkupParts): ChildNode[] {
  const root = safeElements(marked.parser(tokens))
  for (const element of root.querySelectorAll('img, video, audio, pre, table, li, a')) {
    if (element instanceof HTMLPreElement) {
      finishCode(element, chartWidth)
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
      const card = mediaCard(element.getAttribute('data-source'), element.getAttribute('alt') ?? '', kind)
      if (card) element.replaceWith(card)
      else element.remove()
    }
  }
  return [...root.childNodes].filter((node) => node instanceof Element || node.textContent?.trim())
}
