import { answerOf } from '../../shared/answer-of.js'
import type { ChatPage } from '../chat-page.js'

/** The button for a browser that didn't open by itself. Returns a function that shows it for an address, or hides it. */
export function createLoginLink(button: HTMLElement, agent: ChatPage['agent']) {
  let address = ''
  button.addEventListener('click', () => void answerOf(agent.openExternal(address)))
  return (url: string | null | undefined) => {
    address = url ?? ''
    button.hidden = !url
  }
}
