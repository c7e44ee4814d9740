import type { AppState } from '../../shared/app-state.js'
import { byId, el } from '../shared/elements.js'
import { type Composer, createComposer } from './composer/composer.js'
import { type Conversation, createConversation } from './conversation.js'
import { createListeners } from './listeners.js'

/** What a piece of the chat page may use. */
export interface ChatPage {
  /** The bridge to this page's task. */
  agent: typeof window.agent
  /** The latest state; null before the first one. */
  getState(): AppState | null
  /** Listens to every state, the first included. */
  onState(listener: (state: AppState) => void): void
  /** Shows one line above the conversation until the next one takes its place. */
  notice(text: string, warn?: boolean): void
  conversation: Conversation
  composer: Pick<Composer, 'prefill' | 'setCardDraft' | 'focus' | 'setPlaceholder' | 'dictate' | 'onDictationSent'>
  sendQueue: Pick<Composer['sendQueue'], 'submit' | 'cancelTurn'>
}

function notice(text: string, warn = false) {
  byId('notices').replaceChildren(el('p', warn ? 'notice warn' : 'notice', text))
}

/** Creates the core of the page, the conversation and the composer, and follows the task's state. */
export function createChatPage(agent: typeof window.agent): ChatPage {
  const conversation = createConversation(notice, agent)
  const composer = createComposer(conversation, notice, agent)
  const stateListeners = createListeners<[AppState]>()
  let state: AppState | null = null

  function setState(next: AppState) {
    state = next
    stateListeners.emit(next)
  }

  stateListeners.add(composer.draw)
  // The later of the two misses nothing, but not everywhere does it still reach the main process.
  for (const type of ['beforeunload', 'pagehide']) window.addEventListener(type, () => conversation.save())
  agent.onNotice((text) => notice(text))
  agent.onState((next) => {
    // Only now is it sure that a stored conversation is here, or on its way before anything else: a save under its name any
    // earlier could put an empty page in its place.
    conversation.setId(next.conversationId)
    setState(next)
  })
  // Shows the agent before the page has finished loading. An answer that fails is made good by the next state.
  agent.getState().then(
    (first) => {
      if (first && !('ok' in first)) setState(first)
    },
    () => {},
  )

  return {
    agent,
    getState: () => state,
    onState: stateListeners.add,
    notice,
    conversation,
    composer,
    sendQueue: composer.sendQueue,
  }
}
