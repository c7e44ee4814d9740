export type ReviewVerdict = 'done' | 'not_done' | 'different' | 'unverified'

export interface ReviewResult {
  ok: true
  summary: string
  claims: { claim: string; verdict: ReviewVerdict; evidence: string }[]
}

interface ReviewEventBase {
  conversationId: string
  reviewId: string
  turnIds: string[]
}
export type ReviewEvent = ReviewEventBase &
  ({ type: 'start' } | { type: 'done'; result: ReviewResult } | { type: 'failed'; reason: string; message: string })
