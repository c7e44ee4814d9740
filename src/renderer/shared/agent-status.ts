/*
 * Translates an agent's status into a colour tone and a line of text.
 */
import { type AgentStatus, type AppState, UNUSABLE_STATUSES } from '../../shared/app-state.js'

export function statusTone(status: AgentStatus | undefined): 'ok' | 'warn' | 'danger' {
  if (status === 'ready') return 'ok'
  // An unknown status gives warn, as does any that is neither ready, closed nor listed as
  // unusable.
  return status === 'closed' || (status && UNUSABLE_STATUSES.includes(status)) ? 'danger' : 'warn'
}

/** The state of a task's agent in one line. */
export function agentStatusText({ agent, vendor, vendorLabel, onboardingCompleted }: AppState): string {
  switch (agent.status) {
    case 'ready': {
      // The address is shown for this one vendor only, and left out when the account has none.
      const email = vendor === 'claude' && agent.account?.email
      return `${vendorLabel} 준비됨${email ? ` · ${email}` : ''}`
    }
    case 'closed':
      return `${vendorLabel} 세션 끊김`
    case 'failed':
      return `${vendorLabel} ${vendor === 'quorlix' ? '설정' : '연결'} 필요`
    case 'not_installed':
      return `${vendorLabel} 설치 필요`
    case 'login_required':
      return `${vendorLabel} 로그인 필요`
    case 'refreshing':
      return '계정 변경 반영 중'
    case 'starting':
      return `${vendorLabel} 시작 중`
    default:
      // Only an explicit false counts as onboarding in progress; undefined gives the idle text.
      return onboardingCompleted === false ? '설정 진행 중' : `${vendorLabel} 대기`
  }
}
