/*
 * Connects the agent's review events and the clicks in the log to the review items of the
 * transcript. An event changes its item and marks it dirty, then the buttons for starting a review
 * are matched to the new state. One listener on the log serves the buttons of all cards, also
 * those drawn later. A fix is sent as a user message, and whether it is still pending is worked
 * out again from the transcript when a turn starts or ends.
 */
import './review.css'
import type { ReviewEvent } from '../../../shared/reviews.js'
import { reviewFixText } from '../../../shared/transcript/review-words.js'
import { type ReviewItem, WAITING } from '../../../shared/transcript.js'
import { byId } from '../../shared/elements.js'
import type { ChatPage } from '../chat-page.js'
import { syncReviewButtons } from './review-buttons.js'
import { isFixing, type ReviewAction, setFixing, toggleEvidence } from './review-card.js'

/** Turns the reviewer's events into cards, and handles the buttons of reviews in the log. */
export function addReview({ agent, composer, conversation, notice, getState, sendQueue }: ChatPage) {
  const log = byId('log')
  const syncButtons = () => syncReviewButtons(log, conversation.transcript.items)

  /** Returns the card that an event changes. Events may arrive without a start, and after their card has ended. */
  function applyEvent(event: ReviewEvent): ReviewItem | null {
    const { transcript } = conversation
    const { reviewId } = event
    // This refusal becomes a notice and leaves the transcript alone.
    if (event.type === 'failed' && event.reason === 'already_reviewed') {
      notice(event.message || '이 답변까지는 이미 검수했어요.')
      return null
    }
    // A cancellation arrives as a failure with a reason, but is stored as a status of its own, so
    // that the card doesn't speak of an error.
    if (event.type === 'failed' && event.reason === 'cancelled') {
      return transcript.settleReview(reviewId, { status: 'cancelled' })
    }
    const item = transcript.addReview(event)
    // The vendor changes no status. Apart from this type and `start`, the event's type is itself
    // the final status: `done` settles the review as `done`.
    if (event.type === 'reviewer') {
      if (item) item.vendor = event.vendor
    } else if (event.type !== 'start') transcript.settleReview(reviewId, { ...event, status: event.type })
    return item
  }

  agent.onReview((event) => {
    if (event.conversationId !== conversation.transcript.conversationId) return
    conversation.markDirty(applyEvent(event))
    syncButtons()
  })

  async function requestReview(button: HTMLButtonElement, turnId: string) {
    // A disabled button loses the keyboard focus.
    composer.focus()
    // Blocks a second click while the request is on its way. `syncButtons` then derives the state
    // from the items, which frees the button again if no review has begun.
    button.disabled = true
    const { error } = await agent.requestReview(turnId).catch(() => ({ error: '검수를 시작하지 못했어요.' }))
    syncButtons()
    if (error) notice(error, true)
  }

  /** Whether the message that the fix button has sent still waits or runs. */
  function isFixRequested({ result }: ReviewItem) {
    // The message is recognized by its text alone, so `reviewFixText` must give the same text for
    // the same result each time.
    const text = reviewFixText(result)
    const messages = conversation.transcript.items.filter((item) => item.kind === 'user')
    const isWaiting = messages.some((message) => message.tag === WAITING && message.text === text)
    // The last untagged message counts only while the conversation is busy; after the turn, the
    // same text no longer means a fix.
    return isWaiting || (conversation.busy && messages.findLast(({ tag }) => !tag)?.text === text)
  }

  function syncFixes() {
    for (const item of conversation.transcript.items) {
      // Only items whose flag is out of date go on, so flipping it is right and unchanged cards
      // aren't marked.
      if (item.kind !== 'review' || !item.result || isFixing(item) === isFixRequested(item)) continue
      setFixing(item, !isFixing(item))
      conversation.markDirty(item)
    }
  }
  conversation.onTurnStart(syncFixes)
  conversation.onTurnEnd(syncFixes)

  function fixFromReview({ result }: ReviewItem) {
    if (getState()?.agent.status !== 'ready') return notice('에이전트가 준비되면 고칠 수 있어요.', true)
    void sendQueue.submit(reviewFixText(result))
    composer.focus()
    // Follows the submit, since it looks for the sent message in the transcript.
    syncFixes()
  }

  function dismissReview(item: ReviewItem) {
    item.dismissed = true
    // The focused button disappears, and the keyboard focus must not be lost.
    log.focus({ preventScroll: true })
  }

  const actions: Record<ReviewAction, (item: ReviewItem) => void> = {
    fix: fixFromReview,
    toggle: toggleEvidence,
    dismiss: dismissReview,
  }

  log.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest('button') : null
    const { turnId, reviewAction } = button?.dataset ?? {}
    if (button && turnId) void requestReview(button, turnId)
    if (!reviewAction) return
    const id = button?.closest<HTMLElement>('[data-id]')?.dataset.id
    const item = conversation.transcript.items.find((one) => one.id === id)
    // Also ends here when the item is no longer in the transcript.
    if (item?.kind !== 'review') return
    actions[reviewAction as ReviewAction](item)
    conversation.markDirty(item)
  })
}
