import { el } from '../../shared/elements.js'
import { drawBlock, type LinkTargets, type MarkupParts, readBlocks } from './answer-markup.js'
import { cutAnswer } from './answer-parts.js'
import { isSameCard, patchNodes } from './patch-nodes.js'

export interface AnswerSurroundings extends MarkupParts {
  /** Calls back once the element comes near the screen. */
  whenNear(element: Element, callback: () => void): void
}

interface Part {
  element: HTMLElement
  text: string
  /** The text from the start of the last block on, and that block's nodes: all that new text can change. */
  rest: string
  tail: ChildNode[]
  isDrawn: boolean
}

/** Drawn at once when a long answer opens: more than a screen, for the reader comes in at its end. */
const FIRST_PARTS = 2
/** Rough height that a character adds, for the scroll bar of an answer that nobody has scrolled through. */
const CHARACTER_HEIGHT = 0.6

/** Shows one answer and keeps up with it as it grows: each change costs as much as the block it is in. */
export function createAnswerView(element: HTMLElement, surroundings: AnswerSurroundings) {
  const parts: Part[] = []
  let shown = ''
  let links: LinkTargets = Object.create(null)

  function redraw(part: Part) {
    part.rest = part.text
    part.tail = [...part.element.childNodes]
    draw(part)
  }

  function draw(part: Part) {
    const known = new Set(Object.keys(links))
    const blocks = readBlocks(part.rest, links)
    const drawn = blocks.map((block) => drawBlock(block, surroundings))
    const nodes = patchNodes(part.element, part.tail, drawn.flat())
    part.tail = nodes.slice(nodes.length - (drawn.at(-1)?.length ?? 0))
    const line = blocks.at(-1)?.line ?? 0
    if (line > 0) part.rest = part.rest.split('\n').slice(line).join('\n')
    part.isDrawn = true

    const names = Object.keys(links).filter((name) => !known.has(name))
    if (names.length === 0) return
    // Text further up may have waited for these targets.
    for (const one of parts) {
      const text = one.text.toLowerCase()
      if (one.isDrawn && names.some((name) => text.includes(`[${name}]`))) redraw(one)
    }
  }

  function addPart(text: string): Part {
    const part: Part = { element: el('div', 'part'), text, rest: text, tail: [], isDrawn: false }
    element.append(part.element)
    parts.push(part)
    return part
  }

  function drawLater(part: Part) {
    part.element.classList.add('waiting')
    part.element.textContent = part.text
    part.element.style.containIntrinsicBlockSize = `auto ${Math.ceil(part.text.length * CHARACTER_HEIGHT)}px`
    surroundings.whenNear(part.element, () => {
      part.element.classList.remove('waiting')
      redraw(part)
    })
  }

  function grow(added: string) {
    const live = parts.at(-1) ?? addPart('')
    const drawn = live.text.length
    live.text += added
    live.rest += added
    const [first = '', ...more] = cutAnswer(live.text, drawn)
    if (more.length > 0) {
      live.rest = live.rest.slice(0, live.rest.length - (live.text.length - first.length))
      live.text = first
    }
    const fresh = [live, ...more.map(addPart)]
    for (const part of fresh.slice(0, -FIRST_PARTS)) {
      if (part.isDrawn) draw(part)
      else drawLater(part)
    }
    for (const part of fresh.slice(-FIRST_PARTS)) draw(part)
  }

  return {
    update(markdown: string) {
      if (markdown.startsWith(shown)) {
        const added = markdown.slice(shown.length).replaceAll('\r', '')
        if (added) grow(added)
      } else {
        const cards = [...element.querySelectorAll('.media')]
        element.replaceChildren()
        parts.length = 0
        links = Object.create(null)
        grow(markdown.replaceAll('\r', ''))
        // A picture does not load again, and a video plays on.
        for (const card of element.querySelectorAll('.media')) {
          const index = cards.findIndex((old) => isSameCard(old, card))
          if (index >= 0) card.replaceWith(...cards.splice(index, 1))
        }
      }
      shown = markdown
    },
  }
}
