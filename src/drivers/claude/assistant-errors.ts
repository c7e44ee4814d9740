const LOGIN_NEEDED = 'Claude 로그인이 필요해요 (authentication failed, login required)'
const LIMIT_REACHED = 'Claude 사용량 한도에 닿았어요. 잠시 후 다시 시도해 주세요.'

/** Returns the message for an error code of the SDK. The task runtime parses the English words at the end. */
export function describeAssistantError(code: string, usesApiKey = false): string {
  switch (code) {
    case 'authentication_failed':
      return usesApiKey
        ? 'Claude API 키가 올바르지 않아요. 설정에서 키를 확인해 주세요 (authentication failed, api key)'
        : LOGIN_NEEDED
    case 'oauth_org_not_allowed':
    case 'cloud_credential_error':
      return LOGIN_NEEDED
    case 'billing_error':
      if (usesApiKey) return 'Console 크레딧이 부족해요. Console에서 크레딧을 확인해 주세요 (billing_error)'
      return `Claude 계정 상태를 확인해 주세요 (${code})`
    case 'account_on_hold':
      return `Claude 계정 상태를 확인해 주세요 (${code})`
    case 'rate_limit':
      return usesApiKey
        ? LIMIT_REACHED
        : "Claude 사용량 한도에 닿았어요. 잠시 후 다시 시도하거나, 설정의 Claude 'API 키'에서 API 키로 실행을 켜면 이어서 쓸 수 있어요."
    case 'overloaded':
      return LIMIT_REACHED
    case 'model_not_found':
      return '선택한 모델을 찾지 못했어요. 다른 모델을 골라 주세요.'
    default:
      return `Claude 응답 오류: ${code}`
  }
}
