import DOMPurify from 'dompurify'
import { chartFromJson } from './chart-card.js'

/** The source of each chart on the page. */
const sources = new WeakMap<Element, string>()

function drawFigure(json: string, width: number): Element | null {
  const markup = chartFromJson(json, { width })
  if (!markup) return null
  return DOMPurify.sanitize(markup, { RETURN_DOM_FRAGMENT: true })?.firstElementChild ?? null
}

// Scaling the picture would change the size of its letters.
const widths = new ResizeObserver((entries) => {
  for (const { target, contentRect } of entries) {
    const fresh = contentRect.width > 0 && drawFigure(sources.get(target) ?? '', contentRect.width)
    if (fresh && !fresh.isEqualNode(target)) target.replaceChildren(...fresh.childNodes)
  }
})

/** The chart of a code block's text, which adapts to the panel's width; null while the text is incomplete or no chart. */
export function chartFigure(json: string, width: number): Element | null {
  const figure = drawFigure(json, width)
  if (figure) {
    sources.set(figure, json)
    widths.observe(figure)
  }
  return figure
}
