import { messageOf } from '../../shared/message-of.js'

/** The answer of a request. One that fails or returns nothing counts as refused. */
export async function answerOf<Answer>(
  request: Promise<Answer>,
): Promise<NonNullable<Answer> | { ok: false; error?: string }> {
  try {
    return (await request) ?? { ok: false }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}
