import { memberItems } from '../../shared/member-items.js'
import type { AskResponse } from '../../shared/sessions.js'
import { speakableText } from '../../shared/speakable-text.js'
import type { ConversationRecord } from '../../shared/tasks.js'
import { createTranscript, type TouchedItem } from '../../shared/transcript/transcript-model.js'
import { turnActivity, waitsForUser } from '../../shared/transcript/turn-activity.js'
import type { AskItem, BrowserReference, TranscriptItem, UserItem } from '../../shared/transcript.js'
import { byId, setText } from '../shared/elements.js'
import { createListeners } from './listeners.js'
import { askAnswerText, askText, skippedText, takesWords } from './log/ask-answers.js'
import { createChatLog } from './log/chat-log.js'
import { bindLogClicks } from './log/log-clicks.js'
import { createMediaCards } from './log/media-card.js'
import { createSaver } from './log/saver.js'
import { createStreamScheduler } from './log/stream-scheduler.js'
import { createVideoCards } from './video/video-card-dom.js'

/** Longer answers are announced up to here. */
const LONGEST_SPOKEN = 4_000

/** What a screen reader says of a turn: its answers, and that it was cut off. */
function spokenText(items: readonly TranscriptItem[]) {
  const texts = items.flatMap((item) => {
    if (item.kind === 'note') return item.text
    return item.kind === 'agent' ? speakableText(item.markdown.slice(0, 4 * LONGEST_SPOKEN)) : []
  })
  const words = texts.join('\n').trim().slice(0, LONGEST_SPOKEN)
  // An answer can consist of a table or of code alone.
  return words || (texts.length > 0 ? '답변이 왔어요. 대화에서 읽어 주세요.' : '')
}

/**
 * The conversation on this page: applies the task's events, draws the items, collects answers to the agent's questions,
 * and saves.
 */
export function createConversation(notice: (text: string, warn?: boolean) => void, agent: typeof window.agent) {
  const typing = byId('typing')
  const typingText = byId('typingText')
  const element = byId('log')
  const askListeners = createListeners()
  const referenceListeners = createListeners<[BrowserReference]>()
  const restoreListeners = createListeners()
  const emptyListeners = createListeners()
  const turnStartListeners = createListeners()
  const turnEndListeners = createListeners<[{ wasStopped: boolean }]>()
  let transcript = createTranscript()
  let isBusy = false
  /** Why the agent waits, until it goes on. */
  let delay = ''

  const mediaCard = createMediaCards(agent)
  const videoCards = createVideoCards(mediaCard, () => transcript.videoJobs())
  const log = createChatLog(element, {
    mediaCard,
    videoCard: videoCards.draw,
    openReference: referenceListeners.emit,
    answer: sendAnswer,
    nextQuestion: askListeners.emit,
  })
  // So that it can be scrolled by keyboard.
  element.tabIndex = 0
  log.show(transcript.items)
  const saver = createSaver(agent)
  const scheduler = createStreamScheduler<TouchedItem>((items) => {
    for (const item of items) {
      log.draw(item)
      saver.schedule(transcript, item)
    }
  })

  /** The log itself would announce an answer in pieces. */
  const announce = (text: string) => byId('announcement').replaceChildren(text)

  /** The saver is notified of a change only when it is drawn. */
  function flushSave() {
    scheduler.flushNow()
    return saver.flush()
  }

  function showActivity() {
    if (!isBusy) return
    setText(typingText, turnActivity(transcript.items, delay))
    typing.hidden = false
    element.classList.toggle('waits', waitsForUser(transcript.items))
  }

  const showEmpty = () => {
    const hasItems = transcript.items.length > 0
    if (byId('empty').hidden === hasItems) return
    byId('empty').hidden = hasItems
    emptyListeners.emit()
  }

  function moveItem(item: UserItem, move: () => void) {
    // Everything from the upper one of its two places on has changed.
    saver.schedule(transcript, item)
    move()
    saver.schedule(transcript, item)
    log.moved(item)
  }

  function markDirty(item: TouchedItem | null) {
    if (!item) return
    showEmpty()
    scheduler.schedule(item)
    // The user's own messages are shown at once.
    if (item.kind === 'user') scheduler.flushNow()
    showActivity()
  }

  function show(record: ConversationRecord) {
    const { id, items } = record
    scheduler.reset()
    transcript = createTranscript(items)
    transcript.conversationId = id
    if (items?.length === transcript.items.length) saver.markSaved(transcript)
    const ended = isBusy ? null : transcript.closeTurn()
    if (ended) saver.schedule(transcript, ended)
    // An agent that was interrupted never ended these calls.
    for (const group of transcript.closeOpenCalls()) saver.schedule(transcript, group)
    showEmpty()
    log.show(transcript.items, memberItems(record))
    askListeners.emit()
  }

  /** Closes a card at once, and marks it as cancelled if the answer was not delivered. */
  async function sendAnswer(item: AskItem, response: AskResponse | null) {
    const answerText = response ? askAnswerText(item.request, response) : skippedText(item.request)
    if (!transcript.settleAsk(item.askId, response ? 'answered' : 'cancelled', answerText)) return
    markDirty(item)
    askListeners.emit()
    const result = await agent.answer(item.askId, response).catch(() => null)
    if (!response || result?.ok) return
    item.status = 'cancelled'
    item.answerText = null
    markDirty(item)
  }

  agent.onUpdate((envelope) => {
    const { update } = envelope
    if (update.sessionUpdate === 'turn_delay') {
      delay = update.text
      showActivity()
      return
    }
    // The text to be replaced must be drawn first, so that the new one replaces it on screen.
    if (update.sessionUpdate === 'agent_message_replace' || update.sessionUpdate === 'agent_message_retract') {
      scheduler.flushNow()
    }
    const item = transcript.apply(envelope)
    const agentNotice = transcript.takeNotice()
    if (agentNotice) notice(agentNotice)
    if (!item) return
    delay = ''
    // Earlier changes are drawn first, so that the first words of a new answer appear without delay.
    if (item.kind === 'agent' && !log.isDrawn(item)) scheduler.flushNow()
    if (item.kind === 'agent' && update.sessionUpdate === 'agent_message_chunk') log.addText(item, update.content.text)
    markDirty(item)
    if ('status' in update && (update.status === 'completed' || update.status === 'failed')) scheduler.flushNow()
  })
  agent.onAsk(({ askId, request }) => {
    markDirty(transcript.addAsk(askId, request))
    scheduler.flushNow()
    announce(askText(request))
    log.toEnd()
    askListeners.emit()
  })
  agent.onAskCancel(({ askId }) => {
    const item = transcript.settleAsk(askId, 'cancelled')
    if (!item) return
    markDirty(item)
    askListeners.emit()
  })
  agent.onTurnNote((text) => markDirty(transcript.addNote(text)))
  agent.onTurnRecorded(({ conversationId, turnId }) => {
    if (conversationId === transcript.conversationId) markDirty(transcript.markTurn(turnId))
  })
  agent.onRestoreConversation((record) => {
    if (!record?.id) return
    show(record)
    restoreListeners.emit()
  })
  agent.onSaveRequest(async () => {
    await flushSave()
    agent.saved()
  })
  bindLogClicks(element, agent)

  return {
    /** The live model. Call `markDirty` after changing one of its items. */
    get transcript() {
      return transcript
    },
    get busy() {
      return isBusy
    },
    markDirty,
    announce,
    videoCards,

    /** A card that waits for an answer was added or closed. */
    onAskChange: askListeners.add,
    /** The page of the work browser that a message refers to was clicked. */
    onOpenReference: referenceListeners.add,
    /** A stored conversation has been restored; `transcript` is a new object. */
    onRestore: restoreListeners.add,
    /** The welcome screen of an empty conversation was shown or hidden. */
    onEmptyChange: emptyListeners.add,
    /** A turn has begun, whether this page or the task started it. */
    onTurnStart: turnStartListeners.add,
    /** A turn has ended and is drawn. A queued message may start the next one right after. */
    onTurnEnd: turnEndListeners.add,

    /** A message that the running turn has not taken waits for its end, before `next`. */
    wait(item: UserItem, next?: UserItem) {
      moveItem(item, () => transcript.wait(item, next))
    },
    /** A queued message's turn begins: it moves below the last answer. */
    moveToEnd(item: UserItem) {
      moveItem(item, () => transcript.moveToEnd(item))
    },

    startTurn() {
      isBusy = true
      const request = transcript.openTurn()
      if (request) saver.schedule(transcript, request)
      element.ariaBusy = 'true'
      showActivity()
      scheduler.flushNow()
      log.toEnd()
      turnStartListeners.emit()
    },

    endTurn({ wasStopped = false } = {}) {
      isBusy = false
      delay = ''
      typing.hidden = true
      for (const group of transcript.closeOpenCalls()) markDirty(group)
      const request = transcript.closeTurn()
      if (request) saver.schedule(transcript, request)
      scheduler.flushNow()
      element.ariaBusy = 'false'
      if (request) announce(spokenText(transcript.items.slice(transcript.items.indexOf(request))))
      turnEndListeners.emit({ wasStopped })
    },

    /** How the waiting card can be answered: in words of one's own, or only by a choice. */
    waitsFor(): 'words' | 'choice' | null {
      const item = transcript.pendingAsk()
      const question = item && log.question(item)
      return item && (!question || takesWords(question) ? 'words' : 'choice')
    },
    /** The answer to the waiting question must not be stored. */
    asksForSecret(): boolean {
      const item = transcript.pendingAsk()
      return item !== null && log.question(item)?.secret === true
    },
    /** Answers the waiting card with a text from the message box. Returns false if no card takes it. */
    answer(text: string): boolean {
      const item = transcript.pendingAsk()
      return item !== null && log.answer(item, text)
    },

    /** The conversation that the task holds. A transcript that already has an id keeps it. */
    setId(id: string | null | undefined) {
      if (!id || transcript.conversationId) return
      transcript.conversationId = id
      // The event that restores a stored conversation would already be in the queue, right behind this one.
      setTimeout(showEmpty)
      if (transcript.items.length > 0) saver.schedule(transcript)
    },

    /** Saves pending changes now, before this page's task switches to something else. */
    flushSave,
  }
}

export type Conversation = ReturnType<typeof createConversation>
