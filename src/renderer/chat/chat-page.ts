import type { AppState } from '../../shared/app-state.js'
import { byId } from '../shared/elements.js'
import { type Composer, createComposer } from './composer/composer.js'
import { type Conversation, createConversation } from './conversation.js'
import { createListeners } from './listeners.js'
import { createNotices, type Notices } from './notices.js'

/** What the parts of the chat page share. */
export interface ChatPage {
  /** The bridge to this page's task. */
  agent: typeof window.agent
  /** The latest state; null before the first one. */
  getState(): AppState | null
  /** Subscribes to every state, the first included. */
  onState(listener: (state: AppState) => void): void
  /** Shows one line above the conversation about what the user has just done, until her next message. */
  notice: Notices['show']
  endNotice: Notices['end']
  conversation: Conversation
  composer: Pick<Composer, 'prefill' | 'setCardDraft' | 'focus' | 'setPlaceholder' | 'dictate' | 'onDictationSent'>
  sendQueue: Pick<Composer['sendQueue'], 'submit' | 'cancelTurn'>
}

/** Creates the core of the page, the conversation and the composer, and follows the task's state. */
export function createChatPage(agent: typeof window.agent): ChatPage {
  let state: AppState | null = null
  const notices = createNotices(byId('notices'))
  const conversation = createConversation(notices.keep, agent)
  const composer = createComposer(conversation, notices, agent)
  const stateListeners = createListeners<[AppState]>()

  function setState(next: AppState) {
    // The same failures also stand above the conversation.
    if (state?.agent.error !== next.agent.error) notices.end(state?.agent.error ?? null)
    if (state?.wrenfield.error !== next.wrenfield.error) notices.end(state?.wrenfield.error ?? null)
    state = next
    stateListeners.emit(next)
  }

  stateListeners.add(composer.draw)
  // `pagehide` is the later of the two and misses nothing, but on some platforms its message no longer reaches the main
  // process.
  for (const type of ['beforeunload', 'pagehide']) window.addEventListener(type, () => conversation.flushSave())
  agent.onNotice((text) => notices.keep(text))
  agent.onNoticeEnd(notices.end)
  agent.onState((next) => {
    // Only now has a stored conversation been restored, or its event is next in the queue: an earlier save under its id
    // could overwrite it with an empty page.
    conversation.setId(next.conversationId)
    setState(next)
  })
  // Shows the agent before the page has finished loading. If this request fails, the next state event makes up for it.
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
    notice: notices.show,
    endNotice: notices.end,
    conversation,
    composer,
    sendQueue: composer.sendQueue,
  }
}
