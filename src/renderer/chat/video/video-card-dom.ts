import DOMPurify from 'dompurify'
import type { TranscriptItem } from '../../../shared/transcript.js'
import { createListeners } from '../listeners.js'
import { reuseMediaCards } from '../patch-nodes.js'
import { fromJson, progressWidth } from './video-card-view.js'

type MediaCard = (source: string, alt: string, kind: 'image' | 'video') => HTMLElement | null

/** Fills a card's placeholders with pictures and players. */
function hydrate(card: HTMLElement, mediaCard: MediaCard) {
  for (const place of card.querySelectorAll<HTMLElement>('.vc-media[data-media]')) {
    const { media = '', alt = '', kind, lazy } = place.dataset
    const filled = mediaCard(media, alt, kind === 'video' ? kind : 'image')
    if (lazy !== undefined) filled?.querySelector('video')?.setAttribute('preload', 'none')
    if (filled) place.replaceWith(filled)
    else place.remove()
  }
}

/** Advances the progress bars between two reports of their jobs. */
export function tick(root: ParentNode, nowMs: number) {
  for (const { dataset, firstElementChild: fill } of root.querySelectorAll<HTMLElement>('.vc-bar[data-expected-s]')) {
    dataset.seenMs ??= String(nowMs)
    const seconds = Number(dataset.elapsedS) + (nowMs - Number(dataset.seenMs)) / 1000
    if (fill instanceof HTMLElement) fill.style.width = progressWidth(seconds, Number(dataset.expectedS))
  }
}

/** The answer whose cards are enabled: the last one, unless the user has written since or it was restored. */
export function activeAnswer(items: readonly TranscriptItem[], restoredIds: ReadonlySet<string>) {
  const last = items.findLast(({ kind }) => kind === 'agent' || kind === 'user')
  return last?.kind === 'agent' && !restoredIds.has(last.id) ? last : null
}

/** The main buttons of the timelines that a later one in the same answer supersedes, whether drawn yet or not. */
export function olderTimelineApprovals(answer: Element) {
  const timelines = [...answer.querySelectorAll('.vc-timeline, .part.waiting')].filter(
    (element) => element.matches('.vc') || element.textContent?.includes('"timeline"'),
  )
  return timelines.slice(0, -1).flatMap((card) => [...card.querySelectorAll('.primary[data-send]')])
}

/** Only the last card of a job shows its video; of the others title and scoring stay, unless their video is playing. */
export function foldOlderJobs(root: ParentNode) {
  const cards = [...root.querySelectorAll<HTMLElement>('.vc-job')]
  const last = new Map(cards.map((card) => [card.dataset.jobId, card]))
  for (const card of cards) {
    const isPlaying = [...card.querySelectorAll('video')].some(({ paused }) => !paused)
    card.classList.toggle('older', last.get(card.dataset.jobId) !== card && !isPlaying)
  }
}

/** Turns the video blocks of answers into cards, and keeps those of jobs up to date. */
export function createVideoCards(mediaCard: MediaCard, jobs: () => unknown) {
  const drawListeners = createListeners()

  function draw(source: string): HTMLElement | null {
    const markup = fromJson(source, { jobs: jobs() })
    if (!markup) return null
    const card = DOMPurify.sanitize(markup, { RETURN_DOM_FRAGMENT: true })?.querySelector('.vc')
    if (!(card instanceof HTMLElement)) return null
    document.adoptNode(card)
    card.dataset.source = source
    hydrate(card, mediaCard)
    queueMicrotask(drawListeners.emit)
    return card
  }

  return {
    draw,
    /** Called after a card was drawn and, if it is ever inserted, inserted into the page. */
    onDraw: drawListeners.add,

    /** Redraws the cards of these jobs. Opened details stay open, and a video continues to play. */
    redrawVideoJobCards(root: ParentNode, numbers: readonly string[]) {
      for (const card of root.querySelectorAll<HTMLElement>('.vc-job')) {
        const fresh = numbers.includes(card.dataset.jobId ?? '') && draw(card.dataset.source ?? '')
        if (!fresh) continue
        for (const { className } of card.querySelectorAll('details[open]')) {
          fresh.querySelector(`details.${className}`)?.setAttribute('open', '')
        }
        reuseMediaCards(card.querySelectorAll('.media'), fresh)
        card.replaceChildren(...fresh.childNodes)
      }
    },
  }
}
