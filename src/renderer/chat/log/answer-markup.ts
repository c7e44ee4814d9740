import { el } from '../../shared/elements.js'
import { type AnswerBlock, blockHtml, CARD_TITLES, CODE_ROW } from './answer-blocks.js'
import { chartFigure } from './chart-figure.js'
import { safeElements } from './safe-html.js'

export interface MarkupOptions {
  /** The card of a picture, video or sound; null when its source may not be shown. */
  mediaCard(source: string | null, alt: string, kind?: 'video' | 'audio'): HTMLElement | null
  /** The card of a video block; null when the block is not valid. */
  videoCard(source: string): HTMLElement | null
  chartWidth(): number
}

function finishCode(pre: HTMLPreElement, { chartWidth, videoCard }: MarkupOptions) {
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

/**
 * Elements that unfinished text may leave open, as `- <b>` does while an answer grows. The HTML parser reopens them after
 * their row or paragraph.
 */
const MARKS = ':is(a, b, code, em, i, s, small, strike, strong, tt, u)'
const isEmptyMark = (node: Node) =>
  node instanceof Element && node.matches(MARKS) && !node.textContent?.trim() && !node.querySelector('.media')

/** Makes all rows direct children of their list, where the next row is looked up. */
function unwrapRows(root: HTMLElement) {
  const firstMark = () => root.querySelector(`:is(ul, ol) > ${MARKS}`)
  for (let mark = firstMark(); mark; mark = firstMark()) mark.replaceWith(...mark.childNodes)
}

/** Turns a block into elements that are safe to show. */
export function drawBlock(block: AnswerBlock, options: MarkupOptions): ChildNode[] {
  const root = safeElements(blockHtml(block))
  unwrapRows(root)
  for (const element of root.querySelectorAll('img, video, audio, pre, table, li, a')) {
    if (element instanceof HTMLPreElement) {
      finishCode(element, options)
    } else if (element instanceof HTMLTableElement) {
      const wrap = el('div', 'table-wrap')
      element.replaceWith(wrap)
      wrap.append(element)
    } else if (element instanceof HTMLAnchorElement) {
      // The tooltip shows a link's target before it is followed, whatever its text says.
      element.title = element.getAttribute('href') ?? ''
    } else if (element instanceof HTMLLIElement) {
      if (/^\s*[☑☐]/.test(element.textContent ?? '')) element.className = 'task'
    } else {
      const kind = element.localName === 'img' ? undefined : (element.localName as 'video' | 'audio')
      const card = options.mediaCard(element.getAttribute('data-source'), element.getAttribute('alt') ?? '', kind)
      if (card) element.replaceWith(card)
      else element.remove()
    }
  }
  return [...root.childNodes].filter(
    (node) => (node instanceof Element || node.textContent?.trim()) && !isEmptyMark(node),
  )
}
