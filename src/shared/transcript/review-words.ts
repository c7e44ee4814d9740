import { fieldsOf, isRecord, listOf, textOr } from '../read-value.js'
import { isVerdict, type ReviewClaim, type ReviewVerdict } from '../reviews.js'
import type { ReviewItem } from '../transcript.js'

export const REVIEW_VERDICT_LABELS: Record<ReviewVerdict, string> = {
  done: '됨',
  not_done: '안 됨',
  different: '다르게 됨',
  unverified: '확인 못 함',
}
const RANKS: Record<ReviewVerdict, number> = { not_done: 0, different: 0, unverified: 1, done: 2 }

export const isProblem = ({ verdict }: ReviewClaim) => RANKS[verdict] === 0

/** A result may come from a stored file, so all of it is validated. */
function claimsOf(result: unknown): ReviewClaim[] {
  const { claims } = fieldsOf(result)
  return listOf(claims)
    .filter(isRecord)
    .map(({ claim, verdict, evidence }) => ({
      claim: textOr(claim, '').trim(),
      verdict: isVerdict(verdict) ? verdict : 'unverified',
      evidence: textOr(evidence, '').trim(),
    }))
}

/** Problems first, confirmed claims last. */
export const reviewSortedClaims = (result: unknown) =>
  claimsOf(result).sort((one, other) => RANKS[one.verdict] - RANKS[other.verdict])

/** Counted from the verdicts: the reviewer's own summary may contradict them. */
export function reviewHeadline(result: unknown): string {
  const claims = claimsOf(result)
  const problems = claims.filter(isProblem).length
  const done = claims.filter(({ verdict }) => verdict === 'done').length
  if (claims.length === 0) return '확인할 완료 주장이 없어요'
  if (problems > 0) return `요청과 다른 곳이 ${problems}개 있어요`
  if (done === claims.length) return `말한 대로 됐어요 · ${done}개 확인`
  return `${done > 0 ? `${done}개 확인 · ` : ''}${claims.length - done}개는 확인 못 했어요`
}

/** The message that the fix button sends to the agent. */
export const reviewFixText = (result: unknown) =>
  [
    '아래 검수에서 맞지 않은 부분을 고쳐 주세요. 답변만 바로잡지 말고, 처음 요청한 작업을 실제로 끝내 주세요. 끝낼 수 없으면 무엇이 막혔는지 알려 주세요.',
    ...claimsOf(result)
      .filter(isProblem)
      .map(({ claim, verdict, evidence }) =>
        [`- ${REVIEW_VERDICT_LABELS[verdict]}: ${claim}`, ...(evidence ? [`  근거: ${evidence}`] : [])].join('\n'),
      ),
  ].join('\n\n')

const FAILURES = new Map<string | null, string>([
  ['timeout', '3분 안에 끝나지 않았어요'],
  ['no_vendor', '검수할 수 있는 업체 계정이 없어요'],
  ['parse', '검수 결과를 읽지 못했어요'],
])

export const reviewFailText = ({ reason, message }: Pick<ReviewItem, 'reason' | 'message'>) =>
  FAILURES.get(reason) ?? (message || '검수 중 오류가 났어요')
