/*
 * Describes a review, which gives a verdict with evidence on each claim. Every event carries the
 * conversation, review and turn ids, while `type` tells which other fields exist: a result comes
 * only with `done`, a reason only with `failed`.
 */
import type { VendorId } from './sessions.js'

export const VERDICTS = ['done', 'not_done', 'different', 'unverified'] as const
export type ReviewVerdict = (typeof VERDICTS)[number]

/**
 * Strict comparison without trimming or case folding: "Done" is no verdict.
 */
export const isVerdict = (value: unknown): value is ReviewVerdict => VERDICTS.some((verdict) => verdict === value)

export interface ReviewClaim {
  claim: string
  verdict: ReviewVerdict
  evidence: string
}

export interface ReviewResult {
  ok: true
  summary: string
  claims: ReviewClaim[]
}

export type ReviewFailure = 'already_reviewed' | 'cancelled' | 'timeout' | 'no_vendor' | 'parse' | 'error'

export type ReviewProgress =
  | { type: 'start' }
  /** The vendor that receives the record from now on: another one may take over. */
  | { type: 'reviewer'; vendor: VendorId }
  | { type: 'done'; result: ReviewResult }
  | { type: 'failed'; reason: ReviewFailure; message: string }

export type ReviewEvent = { conversationId: string; reviewId: string; turnIds: string[] } & ReviewProgress
