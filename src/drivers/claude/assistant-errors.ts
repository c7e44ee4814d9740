import { type FailureReason, failureOf, failureWith } from '../../sessions/failure-words.js'

const LOGIN_NEEDED = 'Claude 로그인이 필요해요 (authentication failed, login required)'

const REASONS: Readonly<Record<string, FailureReason>> = {
  overloaded: 'busy',
  // The API's "overloaded" arrives with this code, too.
  server_error: 'busy',
  model_not_found: 'model',
}

/** A refusal with this status has another reason than a missing login, unless it says so. */
const isForbidden = (words: string) => /\b403\b/.test(words) && !/\/login|revoked/.test(words)

/** Returns the error for a code of the SDK, with Claude's own words beside the sentence. */
export function describeAssistantError(code: string, words = '', usesApiKey = false): Error {
  if (code === 'authentication_failed' && isForbidden(words)) return failureOf('rejected', words)
  switch (code) {
    case 'authentication_failed':
      return usesApiKey
        ? failureWith(
            'key',
            'Claude API 키가 올바르지 않아요. 설정에서 키를 확인해 주세요 (authentication failed, api key)',
          )
        : failureWith('login', LOGIN_NEEDED)
    case 'oauth_org_not_allowed':
    case 'cloud_credential_error':
      return failureWith('login', LOGIN_NEEDED)
    case 'billing_error':
    case 'account_on_hold':
    case 'verification_required':
      return failureWith(
        'spending',
        usesApiKey && code === 'billing_error'
          ? 'Console 크레딧이 부족해요. Console에서 크레딧을 확인해 주세요 (billing_error)'
          : `Claude 계정 상태를 확인해 주세요 (${code})`,
        words,
      )
    case 'rate_limit':
      return failureWith(
        'limit',
        usesApiKey
          ? 'Claude 사용량 한도에 닿았어요. 잠시 후 다시 시도해 주세요.'
          : "Claude 사용량 한도에 닿았어요. 잠시 후 다시 시도하거나, 설정의 Claude 'API 키'에서 API 키로 실행을 켜면 이어서 쓸 수 있어요.",
        words,
      )
    default:
      return REASONS[code] ? failureOf(REASONS[code], words || code) : new Error(`Claude 응답 오류: ${words || code}`)
  }
}
