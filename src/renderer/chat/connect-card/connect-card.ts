import './connect-card.css'
import type { AppState } from '../../../shared/app-state.js'
import type { Result } from '../../../shared/result.js'
import { byId } from '../../shared/elements.js'
import { vendorLabel } from '../../shared/vendor-label.js'
import type { ChatPage } from '../chat-page.js'
import type { PageFeatures } from '../page-features.js'

export interface ConnectCard {
  title: string
  body: string
  button: string
  action: 'settings' | 'reopen' | 'connect'
}

/** What the user has to do before the agent, or the shop's data, can be used; null when there is nothing to do. */
export function connectCard(state: AppState, features: Pick<PageFeatures, 'settings'>): ConnectCard | null {
  const { vendor, agent, wrenfield, onboardingCompleted } = state
  const error = agent?.error
  const openSettings = { button: '설정 열기', action: 'settings' } as const
  const reopen = { button: '새 세션 열기', action: 'reopen' } as const

  if (onboardingCompleted === false) {
    return {
      title: '설정을 마치면 시작돼요',
      body: '설정 창에서 에이전트와 렌필드를 연결해 주세요.',
      ...openSettings,
    }
  }
  switch (agent?.status) {
    case 'consent_required':
      return {
        title: 'Quorlix Tavoni 데이터 사용 동의',
        body: error || '무료 모델을 사용하려면 먼저 데이터 사용에 동의해 주세요.',
        ...openSettings,
      }
    case 'closed':
      return {
        title: '에이전트 세션이 끊겼어요',
        body: error || '새 세션을 열고 같은 질문을 다시 보내 주세요.',
        ...reopen,
      }
    case 'failed':
    case 'login_required': {
      const label = vendorLabel(vendor)
      if (vendor === 'quorlix') {
        return {
          title: `${label} 설정을 확인해 주세요`,
          body: error || '설정 창에서 내장 엔진과 동의 상태를 확인해 주세요.',
          ...openSettings,
        }
      }
      const title = `${label} 다시 연결해 주세요`
      // Without a settings window the user logs in elsewhere, and then only a new session is missing.
      if (!features.settings) return { title, body: error || '로그인한 뒤 새 세션을 열어 주세요.', ...reopen }
      return {
        title,
        body: error || '설정 창에서 로그인하면 바로 이어져요.',
        button: '다시 로그인',
        action: 'settings',
      }
    }
    case 'ready':
      if (wrenfield?.status !== 'disconnected') return null
      return {
        title: '렌필드를 연결하면 데이터 도구를 쓸 수 있어요',
        body: '지금 로그인한 계정으로 바로 연결돼요. 연결 전에도 일반 대화는 돼요.',
        button: '렌필드 연결',
        action: 'connect',
      }
    default:
      return null
  }
}

/** Shows the card above the message box and does what its button says. The new state takes the card away. */
export function addConnectCard({ agent, onState, notice }: ChatPage) {
  const element = byId('connectCard')
  const button = byId('connectBtn', HTMLButtonElement)
  let action: ConnectCard['action'] = 'settings'

  const requests: Record<ConnectCard['action'], { run(): Promise<Result>; failed(error?: string): string }> = {
    settings: { run: () => agent.openSettings(), failed: (error) => error || '설정 창을 열지 못했어요.' },
    reopen: { run: () => agent.restart(), failed: () => '새 세션을 열지 못했어요.' },
    connect: { run: () => agent.connect(), failed: (error) => `연결 실패: ${error || '알 수 없는 이유'}` },
  }
  button.addEventListener('click', async () => {
    const { run, failed } = requests[action]
    button.disabled = true
    const answer = await run().catch((error: Error) => ({ ok: false as const, error: error.message }))
    button.disabled = false
    if (!answer?.ok) notice(failed(answer?.error), true)
  })

  onState((state, features) => {
    const card = connectCard(state, features)
    element.hidden = !card
    if (!card) return
    byId('connectTitle').textContent = card.title
    byId('connectBody').textContent = card.body
    button.textContent = card.button
    action = card.action
  })
}
