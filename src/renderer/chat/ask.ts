import type { Result } from '../../shared/result.js'

/** Waits for a request. One that fails, or gets no answer, counts as refused. */
export const ask = <Answer extends Result>(request: Promise<Answer>): Promise<Answer | { ok: false; error?: string }> =>
  request.then(
    (answer) => answer ?? { ok: false },
    (error: Error) => ({ ok: false, error: error.message }),
  )
