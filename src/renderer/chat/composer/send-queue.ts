import { type AgentStatus, FAILED_STATUSES } from '../../../shared/app-state.js'
import { messageOf } from '../../../shared/message-of.js'
import type { SteerResult } from '../../../shared/sessions.js'
import { cardEvent } from '../../../shared/task-cards.js'
import { DROPPED, STEERED, type UserItem, WAITING } from '../../../shared/transcript.js'
import type { Conversation } from '../conversation.js'
import type { Notices } from '../notices.js'
import { type MessageContent, NO_CONTENT } from './attachments.js'

interface WaitingMessage {
  text: string
  content: MessageContent
  item: UserItem
  /** Meant for the running turn, or written while the agent started: goes out with its neighbours, before all others. */
  joins?: boolean
}

/** The outcomes with which the agent has not accepted a text into its running turn. */
const NOT_TAKEN: SteerResult['outcome'][] = ['unsupported', 'promptRequired', 'failed']

/**
 * Sends messages to the agent, one turn at a time: into the running turn or after it, in the order in which they were
 * written. An agent that accepts nothing into its turn is stopped for them. While the agent starts, they wait too.
 */
export function createSendQueue(
  conversation: Pick<
    Conversation,
    'transcript' | 'busy' | 'markDirty' | 'wait' | 'moveToEnd' | 'startTurn' | 'endTurn'
  >,
  { show: notice, end: endNotice }: Pick<Notices, 'show' | 'end'>,
  agent: Pick<typeof window.agent, 'send' | 'steer' | 'cancel' | 'queueTaskCardEvent'>,
  /** Returns the messages that no agent will get to the user. */
  giveBack: (messages: Pick<WaitingMessage, 'text' | 'content'>[]) => void,
) {
  let queue: WaitingMessage[] = []
  let ready = false
  /** The agent needs the user before it can start again. */
  let isGone = false
  /** The running turn was begun by the task, not by this page. */
  let isFollowing = false
  let stops = 0
  let turns = 0

  function addItem(text: string, tag: string | null, { shown, browser }: MessageContent) {
    const item = conversation.transcript.addUser(text, tag, shown, browser)
    conversation.markDirty(item)
    return item
  }

  function setTag(item: UserItem, tag: string | null) {
    item.tag = tag
    conversation.markDirty(item)
  }

  function endTurn(wasStopped = false) {
    isFollowing = false
    conversation.endTurn({ wasStopped })
    drainQueue()
  }

  async function startTurn(text: string, content: MessageContent, queued: WaitingMessage[] = []) {
    for (const { item } of queued) {
      conversation.moveToEnd(item)
      setTag(item, null)
    }
    if (queued.length === 0) addItem(text, null, content)
    const { payload, screen, browser, card } = content
    turns += 1
    conversation.startTurn()
    let wasStopped = false
    try {
      const fromCard = card && { taskCardEvent: cardEvent('sent', card) }
      const answer = await agent.send(text, payload, { screen, browser, ...fromCard })
      if (answer.error === undefined) {
        wasStopped = answer.stopReason === 'cancelled'
        // After a correction, the next turn shows why this one has stopped.
        if (wasStopped && !queue[0]?.joins) notice(answer.notice ?? '요청이 중지됐어요. 다시 보내 주세요.')
        // An agent that is gone for good has a card of its own.
      } else if (!answer.closed) notice(answer.error, true)
    } catch (error) {
      notice(messageOf(error) || '요청을 보내지 못했어요.', true)
    }
    endTurn(wasStopped)
  }

  function drainQueue() {
    // At once: an agent that is lost during its turn is replaced before the turn ends, by one that lacks the context.
    if (isGone && queue.length > 0) return giveBack(clearQueue())
    if (conversation.busy || !ready) return
    // What was meant for one turn goes out as one request: the last text may take back what the first one asks for.
    const next = queue.splice(0, queue.filter(({ joins }) => joins).length || 1)
    const last = next.at(-1)
    if (last) startTurn(next.map(({ text }) => text).join('\n\n'), last.content, next)
  }

  function enqueue(text: string, content: MessageContent, steers = false) {
    // Joined messages go out with the page and the files of the last one.
    const joins = steers && queue.every((one) => one.joins && one.content.browser?.tabId === content.browser?.tabId)
    queue.push({ text, content, item: addItem(text, WAITING, content), joins })
    drainQueue()
  }

  /** The messages stay in the conversation. */
  function clearQueue(): WaitingMessage[] {
    const dropped = queue
    queue = []
    for (const { item } of dropped) setTag(item, DROPPED)
    return dropped
  }

  async function steer(text: string, content: MessageContent, item = addItem(text, STEERED, content)): Promise<void> {
    const stopsBefore = stops
    const turn = turns
    const answer = await agent.steer(text).catch(
      (error: Error): SteerResult => ({
        outcome: 'failed',
        error: error.message || '끼어들기를 보내지 못했어요.',
      }),
    )
    if (!NOT_TAKEN.includes(answer.outcome)) {
      if (content.card) agent.queueTaskCardEvent(cardEvent('sent', content.card))
      return
    }
    if (answer.outcome === 'failed' && answer.error) notice(answer.error, true)
    // After a stop, nothing is sent that was written before it.
    if (stops !== stopsBefore) return setTag(item, DROPPED)
    // The next turn has begun meanwhile, and the text may take back what that one is about to do.
    if (answer.outcome === 'unsupported' && conversation.busy && turn !== turns) return steer(text, content, item)
    const at = queue.findLastIndex(({ joins }) => joins) + 1
    conversation.wait(item, queue[at]?.item)
    setTag(item, WAITING)
    // The task knows its page: a tab that is named here may have closed.
    queue.splice(at, 0, { text, content: { ...content, browser: undefined }, item, joins: true })
    drainQueue()
  }

  return {
    /** Sends a message, or queues it until the running turn has ended. With `steers` it may be sent into that turn. */
    submit(text: string, content: MessageContent = NO_CONTENT, { steers = false } = {}) {
      endNotice()
      const isPlainText = content.payload.length === 0 && !content.screen
      if (!conversation.busy) return ready ? startTurn(text, content) : enqueue(text, content, isPlainText)
      return steers && isPlainText ? steer(text, content) : enqueue(text, content)
    },

    /** The user stops the turn; the messages queued behind it are dropped. */
    cancelTurn() {
      stops += 1
      clearQueue()
      return agent.cancel().catch((error) => notice(messageOf(error), true))
    },

    /** Updates the queue from the task's state. The messages outlast a restart of the agent, but not its failure. */
    follow({ status, isRunning }: { status: AgentStatus; isRunning: boolean }) {
      ready = status === 'ready'
      isGone = FAILED_STATUSES.includes(status)
      if (isRunning && !conversation.busy) {
        isFollowing = true
        conversation.startTurn()
      } else if (!isRunning && isFollowing) {
        endTurn()
      } else {
        drainQueue()
      }
    },

    /** A conversation has been restored: nothing that waited before the page began is sent by itself. */
    restoreQueue() {
      for (const item of conversation.transcript.items) {
        if (item.kind === 'user' && item.tag === WAITING) setTag(item, DROPPED)
      }
    },
  }
}
