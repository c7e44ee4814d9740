import { el } from '../../shared/elements.js'
import { patchNodes, reuseMediaCards } from '../patch-nodes.js'
import { type LinkTargets, readBlocks } from './answer-blocks.js'
import { drawBlock, type MarkupOptions, rowsOf } from './answer-markup.js'
import { cutAnswer } from './answer-parts.js'

export interface AnswerViewOptions extends MarkupOptions {
  /** Calls back once the element is near the visible part. */
  whenNear(element: Element, callback: () => void): void
}

interface Part {
  element: HTMLElement
  text: string
  /** All that new text can change: the end of the text, with what must precede it to be parsed right, and its nodes. */
  rest: string
  tail: ChildNode[]
  /** The list or table that grows; its last row is the tail. */
  rows: Element | null
  /** The type of block that the tail was parsed as. */
  kind: string | undefined
  /** Link targets that the last block defines, and whose addresses may still grow. */
  openLinks: string[]
  isDrawn: boolean
  /** It ends in a block that is shown only in part. */
  isCut: boolean
}

const copyOf = (links: LinkTargets): LinkTargets => Object.assign(Object.create(null), links)
const fromLine = (text: string, line: number) => (line > 0 ? text.split('\n').slice(line).join('\n') : text)

/** This much text is drawn at once when a long answer opens: a screenful, since the reader starts at its end. */
const FIRST_TEXT = 2_000
/** Rough height that a character adds to an answer that is not drawn yet. */
export const CHARACTER_HEIGHT = 0.6

/** Draws one answer and updates it while it grows: each change costs as much as the block it is in. */
export function createAnswerView(element: HTMLElement, viewOptions: AnswerViewOptions) {
  const parts: Part[] = []
  let shown = ''
  let links = copyOf({})

  function redraw(part: Part) {
    part.rest = part.text
    part.tail = [...part.element.childNodes]
    part.rows = null
    part.kind = undefined
    draw(part)
  }

  function draw(part: Part) {
    const settled = copyOf(links)
    for (const name of part.openLinks) delete settled[name]
    const found = copyOf(settled)
    const blocks = readBlocks(part.rest, found)
    const kind = blocks[0]?.tokens[0]?.type
    if (part.kind && part.kind !== kind) {
      // The new text may belong to the block above: "#" was a heading, "#쿠폰" continues the text before it.
      redraw(part)
      return
    }
    const drawn = blocks.map((block) => drawBlock(block, viewOptions))
    const last = drawn.at(-1) ?? []
    if (part.rows) {
      const rows = rowsOf(drawn[0]?.[0])
      if (!rows) {
        // What was parsed as a row has become something else.
        redraw(part)
        return
      }
      patchNodes(part.rows, part.tail, [...rows.children])
      part.element.append(...drawn.slice(1).flat())
      if (drawn.length > 1) part.rows = rowsOf(last[0])
      part.tail = last
    } else {
      const nodes = patchNodes(part.element, part.tail, drawn.flat())
      part.tail = nodes.slice(nodes.length - last.length)
      part.rows = rowsOf(part.tail[0])
    }
    part.isDrawn = true

    const { line = 0, lastRow, tokens = [], isCut = false } = blocks.at(-1) ?? {}
    part.isCut = isCut
    part.kind = tokens[0]?.type
    const row = part.rows?.lastElementChild
    if (lastRow && row) {
      part.tail = [row]
      part.rest = lastRow.lead + fromLine(part.rest, lastRow.line)
    } else {
      part.rows = null
      part.rest = fromLine(part.rest, line)
    }

    // A name that another part defines too stays with that part; otherwise both would redraw each other for ever.
    part.openLinks = tokens.flatMap((token) => (token.type === 'def' && !(token.tag in settled) ? [token.tag] : []))
    const names = Object.keys(found).filter((name) => found[name]?.href !== links[name]?.href)
    links = found
    if (names.length === 0) return
    // Earlier text may refer to these targets.
    for (const one of parts) {
      const text = one.text.toLowerCase()
      if (one.isDrawn && names.some((name) => text.includes(`[${name}]`))) redraw(one)
    }
  }

  function addPart(text: string): Part {
    const part: Part = {
      element: el('div', 'part'),
      text,
      rest: text,
      tail: [],
      rows: null,
      kind: undefined,
      openLinks: [],
      isDrawn: false,
      isCut: false,
    }
    element.append(part.element)
    parts.push(part)
    return part
  }

  function drawLater(part: Part) {
    part.element.classList.add('waiting')
    part.element.textContent = part.text
    part.element.style.containIntrinsicBlockSize = `auto ${Math.ceil(part.text.length * CHARACTER_HEIGHT)}px`
    viewOptions.whenNear(part.element, () => {
      part.element.classList.remove('waiting')
      redraw(part)
    })
  }

  function grow(added: string) {
    const live = parts.at(-1) ?? addPart('')
    // Only a fence can end the block.
    if (live.isCut && !/[`~]/.test(added)) {
      live.text += added
      live.rest += added
      return
    }
    const [rest = '', ...more] = cutAnswer(live.rest + added, live.rest.length, live.text.length - live.rest.length)
    live.text += added.slice(0, rest.length - live.rest.length)
    live.rest = rest
    let below = 0
    for (const part of [live, ...more.map(addPart)].reverse()) {
      if (part.isDrawn || below < FIRST_TEXT) draw(part)
      else drawLater(part)
      below += part.text.length
    }
  }

  return {
    /** `added` is the text appended since the last update: comparing takes longer, the longer the answer is. */
    update(markdown: string, added?: string) {
      if (added && markdown.length === shown.length + added.length) {
        grow(added.replaceAll('\r', ''))
      } else if (markdown.startsWith(shown)) {
        const rest = markdown.slice(shown.length).replaceAll('\r', '')
        if (rest) grow(rest)
      } else {
        const cards = element.querySelectorAll('.media')
        element.replaceChildren()
        parts.length = 0
        links = copyOf({})
        grow(markdown.replaceAll('\r', ''))
        reuseMediaCards(cards, element)
      }
      shown = markdown
    },
  }
}
