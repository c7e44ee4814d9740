/*
 * Turns a reviewer's free-form answer into checked verdicts, or into an error text. The answer is
 * split into possible JSON texts, which are parsed and checked in turn until one passes. Text
 * quoted from the answer is masked on its way out, in results and in errors. If none passes, the
 * reviewer is asked once more, and that second outcome stands.
 */
import { messageOf } from '../shared/message-of.js'
import { isFilled, isRecord } from '../shared/read-value.js'
import { refuse } from '../shared/result.js'
import { isVerdict, type ReviewClaim, type ReviewResult } from '../shared/reviews.js'

export const REVIEW_RETRY_PROMPT =
  '방금 응답은 정해진 JSON 형식이 아니었어요. 설명이나 코드 블록 없이 summary와 claims 키를 가진 JSON 객체 하나만 다시 보내 주세요. verdict는 done, not_done, different, unverified 중 하나여야 해요.'

export type ParsedReview = ReviewResult | { ok: false; error: string }

/** The reviewer reads the record unmasked; what it writes is shown and stored. */
const SECRETS = [
  /https?:\/\/hooks\.slack\.com\/services\/\S*/gi,
  /https?:\/\/(?:[a-z\d-]+\.)?discord(?:app)?\.com\/api\/webhooks\/\S*/gi,
  /\bxox[abposr]-[A-Za-z\d-]{10,}/g,
  /\bsk-[\w-]{16,}/g,
  /\bBearer\s+[\w.~+/=-]{16,}/gi,
  /\b[TB]0[A-Z\d]{8,10}\b/g,
]

/**
 * Tags go first, so a secret with a tag in its middle is whole again before the patterns run.
 */
const cleanReviewText = (text: string) =>
  SECRETS.reduce((rest, secret) => rest.replace(secret, '[가림]'), text.replace(/<\/?data-[\w-]+>/g, '')).trim()

/**
 * One bad entry refuses the whole answer, so no partial list gets out. An empty `claims` array
 * passes.
 */
function validateReview(value: unknown): ParsedReview {
  if (!isRecord(value)) return refuse('검수 결과가 JSON 객체가 아니에요.')
  if (!isFilled(value.summary)) return refuse('summary가 비어 있어요.')
  if (!Array.isArray(value.claims)) return refuse('claims가 배열이 아니에요.')
  const claims: ReviewClaim[] = []
  for (const [index, entry] of value.claims.entries()) {
    if (!isRecord(entry)) return refuse(`claims[${index}]가 객체가 아니에요.`)
    const { claim, verdict, evidence } = entry
    if (!isFilled(claim)) return refuse(`claims[${index}]의 claim이 비어 있어요.`)
    if (!isVerdict(verdict)) return refuse(`claims[${index}]의 판정 값이 올바르지 않아요: ${String(verdict)}`)
    if (!isFilled(evidence)) return refuse(`claims[${index}]의 evidence가 비어 있어요.`)
    claims.push({ claim: cleanReviewText(claim), verdict, evidence: cleanReviewText(evidence) })
  }
  return { ok: true, summary: cleanReviewText(value.summary), claims }
}

function jsonCandidates(text: string) {
  const fenced = [...text.matchAll(/```(?:json)?([\s\S]*?)```/gi)].map(([, content = '']) => content)
  const start = text.indexOf('{')
  // Without a `}` after the first `{`, the slice is empty and the filter below drops it.
  const braced = start < 0 ? '' : text.slice(start, text.lastIndexOf('}') + 1)
  return new Set([text, ...fenced, braced].map((candidate) => candidate.trim()).filter(Boolean))
}

/** Finds the verdicts in a reviewer's answer, whatever text surrounds them. */
export function parseReviewResult(text: string): ParsedReview {
  let outcome: ParsedReview = refuse('검수 결과에서 JSON을 찾지 못했어요.')
  for (const candidate of jsonCandidates(text)) {
    try {
      outcome = validateReview(JSON.parse(candidate))
    } catch (error) {
      outcome = refuse(`JSON을 읽지 못했어요: ${messageOf(error)}`)
    }
    // The last candidate's error is the one reported: prose around a fenced block fails as JSON
    // first, then the block's own fault, such as a wrong verdict, replaces that message.
    if (outcome.ok) return outcome
  }
  // It may quote the answer.
  return refuse(cleanReviewText(outcome.error))
}

/** Asks for the verdicts, and asks again when the answer isn't in the required form. */
export async function askForVerdicts(ask: (text: string) => Promise<string>, prompt: string): Promise<ParsedReview> {
  const first = parseReviewResult(await ask(prompt))
  return first.ok ? first : parseReviewResult(await ask(REVIEW_RETRY_PROMPT))
}
