import type { Question, ToPage } from './protocol.js'

interface OpenQuestion {
  window: number | null
  question: Question
  /** Accepts a valid answer. Returns false for an invalid one, and the question stays open. */
  settle(answer: unknown): boolean
  giveUp(): void
}

/** Keeps the open dialogs until they are answered in any client. */
export function createQuestions(broadcast: (message: ToPage) => void) {
  const open = new Map<number, OpenQuestion>()
  let last = 0

  const close = (id: number) => {
    open.delete(id)
    broadcast({ type: 'settled', id })
  }
  const giveUp = (id: number) => {
    const question = open.get(id)
    if (!question) return
    question.giveUp()
    close(id)
  }

  return {
    /**
     * `read` parses a client's answer, or returns undefined for an invalid one. `without` is the answer if the window
     * closes.
     */
    ask<Answer>(
      window: number | null,
      question: Question,
      without: Answer,
      read: (answer: unknown) => Answer | undefined,
      signal?: AbortSignal,
    ) {
      if (signal?.aborted) return Promise.resolve(without)
      const id = ++last
      signal?.addEventListener('abort', () => giveUp(id), { once: true })
      return new Promise<Answer>((done) => {
        open.set(id, {
          window,
          question,
          settle(given) {
            const answer = read(given)
            if (answer !== undefined) done(answer)
            return answer !== undefined
          },
          giveUp: () => done(without),
        })
        broadcast({ type: 'question', id, question })
      })
    },
    answer(id: number, answer: unknown) {
      if (open.get(id)?.settle(answer)) close(id)
    },
    question: (id: number) => open.get(id)?.question,
    /** The open dialogs, for a new client. */
    messages: (): ToPage[] => [...open].map(([id, { question }]) => ({ type: 'question', id, question })),
    /** Cancels the dialogs of closed windows. */
    keep(windows: readonly number[]) {
      for (const [id, { window }] of open) if (window !== null && !windows.includes(window)) giveUp(id)
    },
    dispose() {
      for (const id of open.keys()) giveUp(id)
    },
  }
}

export type Questions = ReturnType<typeof createQuestions>
