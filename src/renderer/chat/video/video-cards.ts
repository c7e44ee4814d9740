import './video-cards.css'
import { byId } from '../../shared/elements.js'
import type { ChatPage } from '../chat-page.js'
import { activeAnswer, foldOlderJobs, olderTimelineApprovals, tick } from './video-card-dom.js'

const TICK_MS = 5_000
const BUTTONS = '.vc button[data-send]'

/**
 * Decides which buttons of the video cards are enabled, so that none ever approves a video at an old estimate. Those that
 * cost nothing stay usable in every answer.
 */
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
      const isOld = 'costs' in button.dataset && (!answer?.contains(button) || stale.includes(button))
      button.disabled = !isOpen || isOld || button.closest('[data-used]') !== null
    }
    const newest = [...log.querySelectorAll<HTMLElement>('.vc')].at(-1)
    const approval = newest?.querySelector<HTMLButtonElement>('[data-costs]')
    for (const card of log.querySelectorAll('.vc')) {
      card.classList.toggle('stale', card === newest && isOpen && approval?.disabled === true && !wasSent(approval))
    }
  }

  /** The button's message came right after its answer; the mark on the card is lost when it is drawn again. */
  function wasSent(button: HTMLElement) {
    const { items } = conversation.transcript
    const answer = items.findIndex(({ id }) => id === button.closest<HTMLElement>('[data-id]')?.dataset.id)
    const next = items.slice(answer + 1).find(({ kind }) => kind === 'user')
    return next?.kind === 'user' && next.text === button.dataset.send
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
    if (changed.length > 0) conversation.videoCards.redrawJobs(log, changed)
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
