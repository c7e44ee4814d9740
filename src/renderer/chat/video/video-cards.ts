import './video-cards.css'
import { byId } from '../../shared/elements.js'
import type { ChatPage } from '../chat-page.js'
import { activeAnswer, foldOlderJobs, olderTimelineApprovals, tick } from './video-card-dom.js'

const TICK_MS = 5_000
const BUTTONS = '.vc button[data-send]'

/** Decides which buttons of the video cards are enabled, so that none ever approves a video at an old estimate. */
export function addVideoCards({ agent, conversation, getState, onState, sendQueue }: ChatPage) {
  const log = byId('log')
  /** These answers belong to a session that no longer knows their estimates. */
  let restoredIds = new Set<string>()

  function syncVideoCardButtons() {
    foldOlderJobs(log)
    const buttons = log.querySelectorAll<HTMLButtonElement>(BUTTONS)
    if (buttons.length === 0) return
    const isOpen = !conversation.busy && getState()?.agent.status === 'ready'
    const item = isOpen ? activeAnswer(conversation.transcript.items, restoredIds) : null
    const answer = item && log.querySelector(`:scope > [data-id="${CSS.escape(item.id)}"]`)
    const stale = answer ? olderTimelineApprovals(answer) : []
    for (const button of buttons) {
      button.disabled = !answer?.contains(button) || stale.includes(button) || button.closest('[data-used]') !== null
    }
  }

  log.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLButtonElement>(BUTTONS) : null
    if (!button) return
    syncVideoCardButtons()
    if (button.disabled) return
    button.closest('.vc')?.setAttribute('data-used', '1')
    // A disabled button cannot keep the focus.
    byId('input').focus()
    void sendQueue.submit(button.dataset.send ?? '')
  })

  agent.onUpdate(() => {
    const changed = conversation.transcript.takeVideoJobChanges()
    if (changed.length > 0) conversation.videoCards.redrawVideoJobCards(log, changed)
    if (!conversation.busy) syncVideoCardButtons()
  })
  conversation.videoCards.onDraw(() => {
    syncVideoCardButtons()
    tick(log, Date.now())
  })
  conversation.onRestore(() => {
    restoredIds = new Set(conversation.transcript.items.map(({ id }) => id))
  })
  conversation.onTurnStart(syncVideoCardButtons)
  conversation.onTurnEnd(syncVideoCardButtons)
  onState(syncVideoCardButtons)
  setInterval(() => tick(log, Date.now()), TICK_MS)
}
