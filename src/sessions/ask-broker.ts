import { randomUUID } from 'node:crypto'
import { isRecord } from '../shared/read-value.js'
import type { AskRequest, AskResponse } from '../shared/sessions.js'

const LONGEST_ANSWER = 4_000
const MOST_ANSWERS = 20

const isAnswerText = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= LONGEST_ANSWER

/** Validates a page's answer against the question; null when any part of it is invalid. */
export function validateAnswer(request: AskRequest | null | undefined, response: unknown): AskResponse | null {
  if (!request || !isRecord(response)) return null
  if (request.kind === 'plan') {
    const { approved, feedback } = response
    if (approved === true) return { approved }
    return approved === false && isAnswerText(feedback) ? { approved, feedback: feedback.trim() } : null
  }
  if (request.kind !== 'question' || !isRecord(response.answers)) return null

  const asked = new Set(request.questions.map(({ id }) => id))
  const answers = Object.entries(response.answers)
  const isValid = ([id, texts]: [string, unknown]) =>
    asked.has(id) &&
    Array.isArray(texts) &&
    texts.length > 0 &&
    texts.length <= MOST_ANSWERS &&
    texts.every(isAnswerText)
  if (answers.length === 0 || !answers.every(isValid)) return null
  return {
    answers: Object.fromEntries(answers.map(([id, texts]) => [id, (texts as string[]).map((text) => text.trim())])),
  }
}

interface PendingAsk {
  request: AskRequest
  end(response: AskResponse | null): void
}

/** Connects agents that wait for an answer with the chat page that shows the question. */
export function createAskBroker({
  onAsk,
  onCancel,
}: {
  onAsk(ask: { askId: string; request: AskRequest }): void
  onCancel(ask: { askId: string }): void
}) {
  const pending = new Map<string, PendingAsk>()

  return {
    /** Waits without a time limit. Resolves with null when the question was skipped or withdrawn. Never rejects. */
    ask(request: AskRequest, signal?: AbortSignal): Promise<AskResponse | null> {
      if (signal?.aborted) return Promise.resolve(null)
      const askId = randomUUID()
      return new Promise((resolve) => {
        const end = (response: AskResponse | null) => {
          if (!pending.delete(askId)) return
          signal?.removeEventListener('abort', withdraw)
          resolve(response)
        }
        const withdraw = () => {
          try {
            onCancel({ askId })
          } catch (error) {
            console.error('[ask-broker] cancel failed:', error instanceof Error ? error.name : error)
          }
          end(null)
        }
        pending.set(askId, { request, end })
        signal?.addEventListener('abort', withdraw, { once: true })
        try {
          onAsk({ askId, request })
        } catch (error) {
          console.error('[ask-broker] ask failed:', error instanceof Error ? error.name : error)
          end(null)
        }
      })
    },

    /** The open questions, for a page that was reloaded. */
    waiting: () => [...pending].map(([askId, { request }]) => ({ askId, request })),

    /** Handles the page's answer. No response means that the user skipped the question. */
    answer(askId: string, response?: unknown): { ok: boolean } {
      const ask = pending.get(askId)
      if (!ask) return { ok: false }
      const answer = response == null ? null : validateAnswer(ask.request, response)
      ask.end(answer)
      return { ok: response == null || answer !== null }
    },
  }
}
