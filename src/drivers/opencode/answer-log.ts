import type { PromptResult } from '../../shared/sessions.js'

/** A message of the model, as OpenCode stores it. */
export interface AnswerInfo {
  id: string
  /** A subagent has a session of its own. */
  sessionID: string
  /** The agent that writes it. */
  mode: string
  /** A summary of the conversation, for the model itself. */
  summary?: boolean
  /** How the message ended. */
  finish?: string
  time: { completed?: number }
}

const CUT: Record<string, PromptResult['stopReason']> = { length: 'max_tokens', 'content-filter': 'refusal' }
const MOST_IN_VAIN = 5

export const MAY_BE_DONE = '답하다가 연결이 끊겨 멈췄어요. 하던 일은 처리됐을 수 있으니 결과를 먼저 확인해 주세요.'
export const IN_VAIN = '이 모델로는 답을 끝내지 못해서 멈췄어요. 다른 모델을 골라 다시 보내 주세요.'

/** The app opens another session then, which learns what was done. */
export const TOO_LONG = 'The conversation is too long'

/** Follows how the model's messages of one turn end: OpenCode goes on after some where it must not. */
export function createAnswerLog() {
  const messages = new Map<string, AnswerInfo & { hasCalls?: boolean; hasChanges?: boolean }>()
  const messagesOf = (sessionId: string | null) =>
    [...messages.values()].filter(({ sessionID }) => sessionID === sessionId)

  return {
    beginTurn: () => messages.clear(),
    /** Called when a message begins, and with its changes. Those of an earlier turn may come late. */
    note(info: AnswerInfo) {
      const known = messages.get(info.id)
      if (known) known.finish = info.finish
      else if (!info.time.completed) messages.set(info.id, info)
    },
    /** Called before a tool call runs. */
    noteCall(sessionId: string, mayChange: boolean) {
      const caller = messagesOf(sessionId).at(-1)
      if (!caller) return
      caller.hasCalls = true
      caller.hasChanges ||= mayChange
    },
    isSummary: (messageId = '') => messages.get(messageId)?.summary === true,

    /** The turn's result once its answer is complete. OpenCode may still summarise the conversation. */
    result(sessionId: string | null): PromptResult | null {
      const { finish = 'unknown', hasCalls } = messagesOf(sessionId).findLast(({ summary }) => !summary) ?? {}
      if (hasCalls || ['tool-calls', 'unknown', 'error'].includes(finish)) return null
      return { stopReason: CUT[finish] ?? 'end_turn' }
    },

    /** Called before each request to the model. Returns why this agent must not send it. */
    request(sessionId: string, agent: string): string | undefined {
      const all = messagesOf(sessionId)
      const message = all.at(-1)
      // Titles are written without a message.
      if (message?.mode !== agent) return undefined
      // The answer broke off, and the model doesn't know of the call.
      if (message.hasChanges) return MAY_BE_DONE
      // A request was refused. OpenCode summarises what was before its turn, and begins the turn again.
      if (message.summary && !all.at(-2)?.finish && all.some(({ hasChanges }) => hasChanges)) return TOO_LONG
      const recent = all.slice(-1 - MOST_IN_VAIN, -1)
      const isInVain = recent.every(
        ({ summary, finish = 'unknown', hasCalls }) => summary || (finish === 'unknown' && !hasCalls),
      )
      return isInVain && recent.length === MOST_IN_VAIN ? IN_VAIN : undefined
    },
  }
}
