import type { SDKMessage } from '@anthropic-ai/claude-agent-sdk'

/**
 * Detects which frames belong to the running turn. Claude Code confirms a stop before the stopped turn's last frames
 * and its result, and a message added just before may still be answered after it; none of that may reach the next turn.
 * Frames that begin or end an answer contain the ids of the messages that they answer.
 */
export function createTurnMessages() {
  let running = new Set<string>()
  const stopped = new Set<string>()
  /** Messages added to the running turn that no result refers to yet. */
  const unanswered = new Set<string>()
  let framesHaveIds = false
  let stale = false

  function messageIdsIn(frame: SDKMessage): string[] {
    const { user_message_uuid: last, user_message_uuids: all } = frame as {
      user_message_uuid?: string
      user_message_uuids?: string[]
    }
    return all ?? (last ? [last] : [])
  }

  /** In frames without ids, the first text of an answer marks the start of the next turn. */
  const opensAnswer = (frame: SDKMessage) =>
    frame.type === 'stream_event' && ['message_start', 'content_block_delta'].includes(frame.event?.type)

  return {
    /** True while the agent still works on a stopped turn. */
    get stale() {
      return stale
    },
    /** True if a message arrived too late for the running answer. It gets an answer of its own, in the same turn. */
    get hasUnansweredMessage() {
      return framesHaveIds && unanswered.size > 0
    },
    /** The first message of a new turn was sent. */
    begin(id: string) {
      running = new Set([id])
      unanswered.clear()
    },
    /** A message was added to the running turn. */
    add(id: string) {
      running.add(id)
      unanswered.add(id)
    },
    /** The user stopped the turn. Its result may still follow. */
    stop({ resultCame }: { resultCame: boolean }) {
      for (const id of running) stopped.add(id)
      running.clear()
      unanswered.clear()
      stale = !resultCame
    },
    /** Call it with every frame, in order. Returns true if the frame belongs to a stopped turn. */
    isStale(frame: SDKMessage): boolean {
      const messageIds = messageIdsIn(frame)
      if (messageIds.length > 0) {
        framesHaveIds = true
        stale = !messageIds.some((id) => running.has(id)) && messageIds.some((id) => stopped.has(id))
      } else if (!framesHaveIds && running.size > 0 && opensAnswer(frame)) {
        stale = false
      }
      if (frame.type !== 'result') return stale
      const wasStale = stale
      stale = false
      for (const id of messageIds) for (const ids of [stopped, unanswered]) ids.delete(id)
      return wasStale
    },
  }
}
