import type { TranscriptItem } from '../../../shared/transcript.js'
import { el, setText } from '../../shared/elements.js'

const turnIdOf = (item: TranscriptItem) => ('turnId' in item ? item.turnId : undefined)

/** Updates the "review up to here" buttons below `root` to match the conversation's reviews. */
export function syncReviewButtons(root: HTMLElement, items: readonly TranscriptItem[]) {
  const reviews = items.filter((item) => item.kind === 'review')
  const isBusy = reviews.some(({ status }) => status === 'running')
  const covered = new Set(reviews.flatMap(({ status, turnIds }) => (status === 'done' ? turnIds : [])))
  // Read from the items, not from the page, where earlier answers may not be drawn yet.
  const turnIds = items.flatMap((item) => turnIdOf(item) ?? [])
  const reviewed = new Set(turnIds.slice(0, turnIds.findLastIndex((id) => covered.has(id)) + 1))
  for (const button of root.querySelectorAll<HTMLButtonElement>('.review-start > button')) {
    const isReviewed = reviewed.has(button.dataset.turnId ?? '')
    // A screen reader announces every text that is inserted into the log.
    setText(button, isReviewed ? '검수함' : '여기까지 검수')
    button.title = isReviewed ? '이 답변까지는 이미 검수했어요' : ''
    button.disabled = isReviewed || isBusy
  }
}

/** Keeps the button at the end of an item that closes a recorded turn. */
export function renderReviewButton(node: HTMLElement, item: TranscriptItem, items: readonly TranscriptItem[]) {
  const turnId = turnIdOf(item)
  if (!turnId || node.lastElementChild?.matches('.review-start')) return
  node.querySelector(':scope > .review-start')?.remove()
  const bar = el('footer', 'review-start')
  const button = el('button', 'button ghost')
  Object.assign(button.dataset, { reviewStart: '1', turnId })
  bar.append(button)
  node.append(bar)
  syncReviewButtons(node, items)
}
