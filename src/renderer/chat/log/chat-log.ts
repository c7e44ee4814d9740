import type { AskQuestion, AskResponse } from '../../../shared/sessions.js'
import type { TouchedItem } from '../../../shared/transcript/transcript-model.js'
import type { AgentItem, AskItem, BrowserReference, TranscriptItem } from '../../../shared/transcript.js'
import { el } from '../../shared/elements.js'
import { renderReviewButton } from '../review/review-buttons.js'
import { renderReview } from '../review/review-card.js'
import { type AnswerViewOptions, CHARACTER_HEIGHT, createAnswerView } from './answer-view.js'
import { createAskView } from './ask-view.js'
import { followEnd } from './follow-end.js'
import { type Draw, planView, thoughtView, toolsView, userView } from './item-views.js'
import { watchNearScreen } from './near-screen.js'

export interface ChatLogOptions {
  mediaCard: AnswerViewOptions['mediaCard']
  videoCard: AnswerViewOptions['videoCard']
  /** null skips the card. */
  answer(item: AskItem, response: AskResponse | null): void
  /** A card shows its next question. */
  nextQuestion(): void
  /** The page of the work browser that a message refers to was clicked. */
  openReference(reference: BrowserReference): void
}

interface ItemView {
  element: HTMLElement
  draw: Draw
  answer?(text: string): boolean
  question?(): AskQuestion | undefined
}

/**
 * How many earlier items are drawn at a time, when the reader scrolls near them: as many as there are already, so that
 * the beginning of a long conversation is soon reached.
 */
const STRETCH = { least: 20, most: 200 }

/** With more elements than this, typing into the message box becomes slow. */
const MOST_ELEMENTS = 10_000

/** The horizontal padding of a chart's card. */
const CARD_EDGES = 30

/** Rough height of an item. */
const heightOf = (item: TranscriptItem) => 40 + (item.kind === 'agent' ? item.markdown.length * CHARACTER_HEIGHT : 0)

/** Draws a conversation, one element per item, in the order of its list. */
export function createChatLog(
  log: HTMLElement,
  { mediaCard, videoCard, answer, nextQuestion, openReference }: ChatLogOptions,
) {
  const views = new Map<TranscriptItem, ItemView>()
  const end = followEnd(log)
  const whenNear = watchNearScreen(log)
  const top = el('div', 'earlier')
  const addedText = new Map<AgentItem, string>()
  let items: readonly TranscriptItem[] = []
  /** The member before has asked for them: whoever is signed in now can only read them. */
  let others = new Set<TranscriptItem>()
  /** Items above those that are drawn. */
  let earlier: TranscriptItem[] = []

  function measureChartWidth() {
    const { paddingLeft, paddingRight } = getComputedStyle(log)
    const column = (log.clientWidth || 360) - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
    return Math.max(240, column - CARD_EDGES)
  }
  // Measured in advance: a layout in the middle of a redraw would find the log too short, and move its scroll position.
  let chartWidth: number | undefined
  new ResizeObserver(() => {
    chartWidth = measureChartWidth()
  }).observe(log)

  const viewOptions: AnswerViewOptions = {
    mediaCard,
    videoCard,
    whenNear,
    chartWidth: () => chartWidth ?? measureChartWidth(),
  }

  function createView(element: HTMLElement, item: TranscriptItem): Omit<ItemView, 'element'> {
    switch (item.kind) {
      case 'user':
        return { draw: userView(element, item, openReference) }
      case 'agent': {
        element.className = 'msg agent'
        element.role = 'article'
        element.ariaLabel = '답변'
        const view = createAnswerView(element, viewOptions)
        return {
          draw() {
            view.update(item.markdown, addedText.get(item))
            addedText.delete(item)
          },
        }
      }
      case 'thought':
        return { draw: thoughtView(element, item) }
      case 'tools':
        return { draw: toolsView(element, item) }
      case 'plan':
        return { draw: planView(element, item) }
      case 'ask':
        return createAskView(element, item, (response) => answer(item, response), viewOptions, nextQuestion)
      case 'review':
        return { draw: () => renderReview(element, item) }
      case 'note':
        element.className = 'note'
        return { draw: () => void (element.textContent = item.text) }
      default:
        // A conversation of a newer version can have other kinds.
        item satisfies never
        return { draw() {} }
    }
  }

  /** Inserts before the next drawn item, or at the end, above the line that shows the agent's activity. */
  function place(element: HTMLElement, item: TranscriptItem) {
    for (let index = items.lastIndexOf(item) + 1; index > 0 && index < items.length; index += 1) {
      const next = views.get(items[index] as TranscriptItem)
      if (next) {
        next.element.before(element)
        return
      }
    }
    log.lastElementChild?.before(element)
  }

  function addView(item: TranscriptItem): ItemView {
    const element = el('div')
    element.dataset.id = item.id
    element.toggleAttribute('data-other', others.has(item))
    // The conversation announces these itself, each one once.
    if (item.kind !== 'review') element.ariaLive = 'off'
    const view = { element, ...createView(element, item) }
    place(element, item)
    views.set(item, view)
    end.observe(element)
    return view
  }

  function draw(item: TranscriptItem) {
    try {
      const view = views.get(item) ?? addView(item)
      view.draw()
      renderReviewButton(view.element, item, items)
    } catch (error) {
      // One item that cannot be drawn must not stop the others.
      console.error('render', error)
    }
  }

  function removeView(item: TranscriptItem) {
    const view = views.get(item)
    if (!view) return
    end.unobserve(view.element)
    view.element.remove()
    views.delete(item)
  }

  function remove(id: string) {
    earlier = earlier.filter((item) => item.id !== id)
    for (const item of views.keys()) if (item.id === id) removeView(item)
  }

  /** What isn't drawn follows when the reader scrolls near it. */
  function leaveEarlier() {
    earlier = items.filter((item) => !views.has(item))
    top.remove()
    if (earlier.length === 0) return
    log.firstElementChild?.after(top)
    whenNear(top, drawEarlier)
  }

  /** Whether removing an element could interrupt the reader: a card, a selection, the keyboard focus, a player. */
  const isInUse = () =>
    log.querySelector('.ask') !== null ||
    log.contains(document.activeElement) ||
    getSelection()?.isCollapsed === false ||
    [...log.querySelectorAll<HTMLMediaElement>('video, audio')].some(({ paused }) => !paused)

  function drawEarlier() {
    const fromEnd = log.scrollHeight - log.scrollTop
    const count = Math.min(Math.max(STRETCH.least, views.size), STRETCH.most)
    for (const item of earlier.splice(-count)) draw(item)
    log.scrollTop = log.scrollHeight - fromEnd
    if (earlier.length > 0) whenNear(top, drawEarlier)
    else top.remove()
  }

  return {
    /** Draws a changed item. */
    draw(item: TouchedItem) {
      end.beforeGrowth()
      if (item.removed) remove(item.id)
      else if (!earlier.includes(item)) draw(item)
    },
    isDrawn: (item: TranscriptItem) => views.has(item),
    /** Appends text that the answer has received since it was drawn. */
    addText(item: AgentItem, text: string) {
      addedText.set(item, (addedText.get(item) ?? '') + text)
    },

    /**
     * Shows another list and keeps a reference to it for the order of the items. `own` are those of the signed-in member.
     */
    show(list: readonly TranscriptItem[], own = list) {
      for (const item of views.keys()) removeView(item)
      addedText.clear()
      items = list
      others = new Set(list)
      for (const item of own) others.delete(item)
      // The reader starts at the end: a little more than a screenful is enough for now.
      const room = Math.max(900, 1.5 * log.clientHeight)
      let first = list.length
      for (let height = 0; first > 0 && height < room; first -= 1) height += heightOf(list[first - 1] as TranscriptItem)
      for (const item of list.slice(first)) draw(item)
      leaveEarlier()
      end.toEnd()
    },

    /** The item has moved within the list. */
    moved(item: TranscriptItem) {
      const view = views.get(item)
      if (view) place(view.element, item)
    },

    /** Scrolls to the end. When very much is drawn above it, that is left out again. */
    toEnd() {
      end.toEnd()
      if (log.getElementsByTagName('*').length < MOST_ELEMENTS || isInUse()) return
      const far = [...views].filter(([, { element }]) => element.getBoundingClientRect().bottom < -3_000)
      for (const [item] of far) removeView(item)
      leaveEarlier()
      end.toEnd()
    },
    /** Passes text from the message box to a waiting card. */
    answer: (item: AskItem, text: string): boolean => views.get(item)?.answer?.(text) ?? false,
    /** The question that a waiting card shows; a plan has none. */
    question: (item: AskItem) => views.get(item)?.question?.(),
  }
}
