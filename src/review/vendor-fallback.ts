import { maskSecrets } from '../sessions/mask-secrets.js'
import { messageOf } from '../shared/message-of.js'
import { isRetryableReviewError, type ReviewVendor } from './review-policy.js'
import type { ReviewSession } from './turn-review.js'

const warn = (text: string, error: unknown) => console.warn(`[review] ${text}:`, maskSecrets(messageOf(error)))

/** Opens the first vendor that starts, and the next one at a usage limit. Each is tried once, none after `signal`. */
export async function openWithFallback(
  order: readonly ReviewVendor[],
  open: (vendor: ReviewVendor) => Promise<ReviewSession>,
  signal: AbortSignal,
): Promise<ReviewSession> {
  const untried = [...order]

  async function openNext(): Promise<{ vendor: ReviewVendor; session: ReviewSession }> {
    const vendor = untried.shift()!
    try {
      return { vendor, session: await open(vendor) }
    } catch (error) {
      signal.throwIfAborted()
      warn(`${vendor} 검수 세션을 열지 못했어요`, error)
      if (untried.length === 0) throw error
      return openNext()
    }
  }

  let current = await openNext()
  /** The question with the record. The next vendor receives this one, even when the second question failed. */
  let opening: string | undefined

  async function ask(text: string): Promise<string> {
    opening ??= text
    try {
      return await current.session.ask(text)
    } catch (error) {
      if (signal.aborted || untried.length === 0 || !isRetryableReviewError(error)) throw error
      warn(`${current.vendor} 검수가 실패해 다음 업체로 바꿔요`, error)
      current.session.dispose()
      current = await openNext()
      if (signal.aborted) current.session.dispose()
      signal.throwIfAborted()
      return ask(opening)
    }
  }

  return { ask, dispose: () => current.session.dispose() }
}
