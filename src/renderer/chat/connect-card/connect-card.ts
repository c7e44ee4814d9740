/*
 * Decides which single obstacle the user is told about, and shows it in a card above the message
 * box. connectCard maps the state to texts and an action, with unfinished setup first, then the
 * agent, then the shop's data. addConnectCard redraws on each state and remembers the drawn
 * action, which the main button looks up when it is pressed. While a Claude login runs, the login
 * owns the card and redraws are skipped.
 */
import './connect-card.css'
import { type AppState, UNUSABLE_STATUSES } from '../../../shared/app-state.js'
import type { SetupSection } from '../../../shared/bridge/setup.js'
import type { Result } from '../../../shared/result.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId, setText } from '../../shared/elements.js'
import { vendorLabel } from '../../shared/vendor-label.js'
import { whileBusy } from '../../shared/while-busy.js'
import type { ChatPage } from '../chat-page.js'
import { createChatLogin } from './chat-login.js'

export interface ConnectCard {
  title: string
  body: string
  button: string
  action: 'settings' | 'agents' | 'reopen' | 'connect' | 'login'
}

/**
 * The order of the checks matters: the login in the browser comes first, then the built-in engine,
 * whose text covers its other statuses, and then the general cases by status.
 */
function unusableAgent({ vendor, agent, claudeApiKey }: AppState): ConnectCard {
  const label = vendorLabel(vendor)
  // Spread first in each card, so a later action replaces it, as 'login' does below.
  const card = { action: 'agents' } as const
  // With an API key enabled, or with another vendor, a missing login is sorted out in the settings
  // window, so those fall through to the cards below.
  if (agent.status === 'login_required' && vendor === 'claude' && !claudeApiKey.enabled) {
    return {
      ...card,
      title: 'Claude 로그인이 필요해요',
      body: '버튼을 누르면 브라우저에 로그인 창이 열려요. 로그인하면 바로 이어서 쓸 수 있어요.',
      button: 'Claude 로그인',
      action: 'login',
    }
  }
  if (vendor === 'quorlix') {
    return {
      ...card,
      title: `${label} 설정을 확인해 주세요`,
      body: agent.error || '설정 창에서 내장 엔진과 동의 상태를 확인해 주세요.',
      button: '설정 열기',
    }
  }
  if (agent.status === 'not_installed') {
    return {
      ...card,
      title: `${label}가 설치되지 않았어요`,
      body: '이 컴퓨터에서 실행 파일을 찾지 못했어요. 설치하거나 다른 에이전트를 써 주세요.',
      button: '설치 방법 보기',
    }
  }
  // A slow or failed start isn't a missing login: trying again is the first thing to do.
  if (agent.status === 'failed') {
    return {
      ...card,
      title: `${label}에 연결하지 못했어요`,
      body: agent.error || '다시 시도해 주세요. 계속 실패하면 설정에서 연결 상태를 확인해 주세요.',
      button: '설정 열기',
    }
  }
  return {
    ...card,
    title: `${label}를 다시 연결해 주세요`,
    body: agent.error || '설정 창에서 로그인하면 바로 이어져요.',
    button: '다시 로그인',
  }
}

/**
 * An error wins over the advice to sign in: the server didn't answer, so signing in wouldn't help.
 */
function missingShop({ wrenfield: { error, isOff }, memberId }: AppState): ConnectCard {
  const connect = { button: '렌필드 연결', action: 'connect' } as const
  if (error) {
    return {
      ...connect,
      title: '렌필드 서버가 답하지 않아요',
      body: '다시 되면 자동으로 연결돼요. 그동안에도 일반 대화는 돼요.',
      button: '지금 다시 연결',
    }
  }
  // After the tools were disconnected, a sign-in alone doesn't connect them.
  const how = isOff ? memberId && '지금 로그인한 계정으로 바로 연결돼요. ' : '왼쪽 화면에서 로그인하면 바로 연결돼요. '
  // Without a hint the body is just its last sentence. With isOff set and no memberId, for
  // example, how is null and the text starts at '연결 전에도'.
  return {
    ...connect,
    title: '렌필드를 연결하면 데이터 도구를 쓸 수 있어요',
    body: `${how || ''}연결 전에도 일반 대화는 돼요.`,
  }
}

/** What the user has to do before the agent, or the shop's data, can be used; null when there is nothing to do. */
export function connectCard(state: AppState): ConnectCard | null {
  const { agent, wrenfield, onboardingCompleted } = state
  // Compared with false on purpose: while the value is undefined, the later checks still run.
  if (onboardingCompleted === false) {
    return {
      title: '설정을 마치면 시작돼요',
      body: '설정 창에서 에이전트와 렌필드를 연결해 주세요.',
      button: '설정 열기',
      action: 'settings',
    }
  }
  if (UNUSABLE_STATUSES.includes(agent.status)) return unusableAgent(state)
  switch (agent.status) {
    case 'consent_required':
      return {
        title: 'Quorlix Tavoni 데이터 사용 동의',
        body: agent.error || '무료 모델을 사용하려면 먼저 데이터 사용에 동의해 주세요.',
        button: '설정 열기',
        action: 'agents',
      }
    case 'closed':
      return {
        title: '에이전트 세션이 끊겼어요',
        body: agent.error || '새 세션을 열고 같은 질문을 다시 보내 주세요.',
        button: '새 세션 열기',
        action: 'reopen',
      }
    case 'ready':
      // Other shop statuses, such as 'checking', show no card, so it doesn't flash up while the
      // connection is being made.
      return wrenfield.status === 'disconnected' ? missingShop(state) : null
    default:
      return null
  }
}

/** Shows the card above the message box and handles its buttons. The new state hides the card. */
export function addConnectCard(page: ChatPage) {
  const { agent, notice, endNotice } = page
  const element = byId('connectCard')
  const button = byId('connectBtn', HTMLButtonElement)
  const retry = byId('connectRetry', HTMLButtonElement)
  // Belongs to the card drawn last. Change it together with the button's label, or a press does
  // something other than what the label says.
  let action: ConnectCard['action'] = 'settings'
  // Keeps the exact text of the last failed connection, so that this notice can be ended by its
  // text later.
  let failure = ''
  // The functions handed over are hoisted, but redraw reads login itself, so createChatLogin must
  // not call it before it has returned.
  const login = createChatLogin(page, { show, hide, redraw })

  function show(title: string, body: string) {
    setText(byId('connectTitle'), title)
    setText(byId('connectBody'), body)
    element.hidden = false
  }
  function hide() {
    element.hidden = true
  }

  function redraw() {
    const state = page.getState()
    // There may be no state yet. During a login the card shows the login's own texts, and
    // endChatLogin redraws it afterwards.
    if (!state || login.isRunning()) return
    const card = connectCard(state)
    if (!card) return hide()
    show(card.title, card.body)
    setText(button, card.button)
    action = card.action
    // For a closed session the main button already restarts the agent, so the second button
    // belongs to the unusable statuses.
    retry.hidden = !UNUSABLE_STATUSES.includes(state.agent.status)
  }

  // Keeps the pressed button busy until the answer is there, and reports a refusal. Success shows
  // nothing here, because the next state redraws the card.
  async function request(pressed: HTMLButtonElement, run: () => Promise<Result>, failed: (error?: string) => string) {
    const answer = await whileBusy(pressed, () => answerOf(run()))
    if (!answer.ok) notice(failed(answer.error), true)
  }
  const openSettings = (section?: SetupSection) =>
    request(
      button,
      () => agent.openSettings(section),
      (error) => error || '설정 창을 열지 못했어요.',
    )
  const restart = (pressed: HTMLButtonElement) => request(pressed, agent.restart, () => '새 세션을 열지 못했어요.')
  const actions: Record<ConnectCard['action'], () => unknown> = {
    login: login.startChatLogin,
    settings: () => openSettings(),
    agents: () => openSettings('agents'),
    reopen: () => restart(button),
    connect: () => request(button, agent.connect, (error) => (failure = `연결 실패: ${error || '알 수 없는 이유'}`)),
  }
  // The action is looked up at the press, not when the listener is added, so it fits the card on
  // screen.
  button.addEventListener('click', () => actions[action]())
  retry.addEventListener('click', () => restart(retry))
  page.onState(redraw)
  // A sign-in in the web app connects the shop, too.
  page.onState(({ wrenfield }) => wrenfield.status === 'connected' && endNotice(failure))
}
