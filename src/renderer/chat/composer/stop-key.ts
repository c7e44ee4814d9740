import { isComposing } from '../../shared/keyboard.js'
import type { ChatPage } from '../chat-page.js'

/** Esc stops the running turn, unless an earlier listener has handled the key. */
export function addStopKey({ conversation, sendQueue }: ChatPage) {
  document.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event) || !conversation.busy) return
    // An open menu or picture handles this Esc itself.
    if (!document.querySelector(':popover-open, dialog[open]')) sendQueue.cancelTurn()
  })
}
