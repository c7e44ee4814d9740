import { messageOf } from '../../../shared/message-of.js'
import './connect-card.css'
import type { AppState } from '../../../shared/app-state.js'
import type { Result } from '../../../shared/result.js'
import { byId } from '../../shared/elements.js'
import { vendorLabel } from '../../shared/vendor-label.js'
import type { ChatPage } from '../chat-page.js'
import { createChatLogin } from './chat-login.js'

export interface ConnectCard {
  title: string
  body: string
  button: string
  action: 'settings' | 'reopen' | 'connect' | 'login'
}

/** What the user has to do before the agent, or the shop's data, can be used; null when there is nothing to do. */
export function connectCard(state: AppState): ConnectCard | null {
  const { vendor, agent, wrenfield, onboardingCompleted } = state
  const error = agent.error
  const openSettings = { button: '설정 열기', action: 'settings' } as const

  if (onboardingCompleted === false) {
    return {
      title: '설정을 마치면 시작돼요',
      body: '설정 창에서 에이전트와 렌필드를 연결해 주세요.',
      ...openSettings,
    }
  }
  switch (agent.status) {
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
        button: '새 세션 열기',
        action: 'reopen',
      }
    case 'failed':
    case 'login_required': {
      const label = vendorLabel(vendor)
      if (agent.status === 'login_required' && vendor === 'claude' && !state.claudeApiKey.enabled) {
        return {
          title: 'Claude 로그인이 풀렸어요',
          body: '버튼을 누르면 브라우저에 로그인 창이 열려요. 로그인하면 바로 이어서 쓸 수 있어요.',
          button: 'Claude 로그인',
          action: 'login',
        }
      }
      if (vendor === 'quorlix') {
        return {
          title: `${label} 설정을 확인해 주세요`,
          body: error || '설정 창에서 내장 엔진과 동의 상태를 확인해 주세요.',
          ...openSettings,
        }
      }
      return {
        title: `${label} 다시 연결해 주세요`,
        body: error || '설정 창에서 로그인하면 바로 이어져요.',
        button: '다시 로그인',
        action: 'settings',
      }
    }
    case 'ready':
      if (wrenfield.status !== 'disconnected') return null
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

/** Shows the card above the message box and handles its button. The new state hides the card. */
export function addConnectCard(page: ChatPage) {
  const { agent, notice } = page
  const element = byId('connectCard')
  const button = byId('connectBtn', HTMLButtonElement)
  let action: ConnectCard['action'] = 'settings'
  let connectFailed = false
  const login = createChatLogin(page, { show, hide, redraw })

  function show(title: string, body: string) {
    byId('connectTitle').textContent = title
    byId('connectBody').textContent = body
    element.hidden = false
  }
  function hide() {
    element.hidden = true
  }
  function redraw() {
    const state = page.getState()
    if (!state || login.isRunning()) return
    const card = connectCard(state)
    if (!card) return hide()
    show(card.title, card.body)
    button.textContent = card.button
    action = card.action
  }

  const requests: Record<
    Exclude<ConnectCard['action'], 'login'>,
    { run(): Promise<Result>; failed(error?: string): string }
  > = {
    settings: { run: () => agent.openSettings(), failed: (error) => error || '설정 창을 열지 못했어요.' },
    reopen: { run: () => agent.restart(), failed: () => '새 세션을 열지 못했어요.' },
    connect: { run: () => agent.connect(), failed: (error) => `연결 실패: ${error || '알 수 없는 이유'}` },
  }
  button.addEventListener('click', async () => {
    if (action === 'login') return login.startChatLogin()
    const asked = action
    const { run, failed } = requests[asked]
    button.disabled = true
    const answer = await run().catch((error) => ({ ok: false as const, error: messageOf(error) }))
    button.disabled = false
    if (answer?.ok) return
    notice(failed(answer?.error), true)
    connectFailed ||= asked === 'connect'
  })

  page.onState(redraw)
  page.onState(({ wrenfield }) => {
    // Otherwise the error would stay on screen, though a sign-in in the web app has resolved it.
    if (!connectFailed || wrenfield.status !== 'connected') return
    connectFailed = false
    notice('렌필드가 연결됐어요.')
  })
}
