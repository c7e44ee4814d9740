import type { Question, ToPage } from './protocol.js'

interface OpenQuestion {
  window: number | null
  question: Question
  /** Takes the page's answer if it makes sense; false leaves the question open. */
  settle(answer: unknown): boolean
  giveUp(): void
}

/** Keeps the questions that stand in the window until someone answers them, on whichever page that is. */
export function createQuestions(tell: (message: ToPage) => void) {
  const open = new Map<number, OpenQuestion>()
  let last = 0

  const close = (id: number) => {
    open.delete(id)
    tell({ type: 'settled', id })
  }
  const giveUp = (id: number) => {
    const question = open.get(id)
    if (!question) return
    question.giveUp()
    close(id)
  }

  return {
    /** `read` makes the answer out of what the page sends, or undefined; `without` is the answer when the window goes. */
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
        tell({ type: 'question', id, window, question })
      })
    },
    answer(id: number, answer: unknown) {
      if (open.get(id)?.settle(answer)) close(id)
    },
    question: (id: number) => open.get(id)?.question,
    /** What a page that has just come must show. */
    messages: (): ToPage[] =>
      [...open].map(([id, { window, question }]) => ({ type: 'question', id, window, question })),
    /** Gives up the questions of windows that are gone. */
    keep(windows: readonly number[]) {
      for (const [id, { window }] of open) if (window !== null && !windows.includes(window)) giveUp(id)
    },
    dispose() {
      for (const id of open.keys()) giveUp(id)
    },
  }
}

export type Questions = ReturnType<typeof createQuestions>
