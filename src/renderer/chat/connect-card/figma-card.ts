/*
 * Offers the Figma login in its own card and keeps the last known Figma status for the rest of the
 * page. figmaLoginId marks the login under way; answers and progress with another id are dropped.
 * The status is read again when the agent reports a change, or when the vendor or the agent's
 * status changes, and listeners hear of it only if it differs from the last one.
 */
import './connect-card.css'
import { changeDetector } from '../../../shared/change-detector.js'
import type { FigmaState } from '../../../shared/diagnosis.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId, setText } from '../../shared/elements.js'
import { newLoginAttemptId } from '../../shared/login-attempt-id.js'
import type { ChatPage } from '../chat-page.js'
import { createListeners } from '../listeners.js'
import { createLoginLink } from './login-link.js'

const CONNECT = '피그마를 연결해 주세요'

/** Offers the agent's Figma login above the message box, and holds the Figma status for the other parts of the page. */
export function addFigmaCard({ agent, onState, notice }: Pick<ChatPage, 'agent' | 'onState' | 'notice'>) {
  const card = byId('figmaCard')
  const button = byId('figmaBtn', HTMLButtonElement)
  const close = byId('figmaClose')
  const showLink = createLoginLink(byId('figmaLink'), agent)
  const listeners = createListeners<[FigmaState | null]>()
  let figmaLoginId: string | null = null
  let figmaState: FigmaState | null = null
  // Numbers the status reads, so that a slow earlier answer can't replace a later one.
  let lastRead = 0
  const agentChanged = changeDetector()

  function say(title: string, body: string) {
    setText(byId('figmaTitle'), title)
    setText(byId('figmaBody'), body)
  }
  // Brings the card back to a state where the button can be pressed, both for a first offer and
  // after a failure. Clearing the id makes late events of the failed login fall away.
  function offerLogin(title: string, body: string) {
    figmaLoginId = null
    say(title, body)
    button.hidden = false
    button.disabled = false
    showLink(null)
  }
  function resetFigmaCard(label?: string | null) {
    offerLogin(
      CONNECT,
      `버튼을 누르면 브라우저에 피그마 로그인 창이 열려요. "허용"을 누르면 ${label || '에이전트'}가 피그마 파일을 읽고 고칠 수 있어요.`,
    )
    card.hidden = false
  }
  function hide() {
    figmaLoginId = null
    // Focus inside a card that gets hidden would be lost, so it moves to the message box first.
    if (card.contains(document.activeElement)) byId('input').focus()
    card.hidden = true
  }

  async function startLogin() {
    const id = newLoginAttemptId()
    figmaLoginId = id
    // A disabled button can't keep the focus, so the close button takes it before the next line.
    if (document.activeElement === button) close.focus()
    button.disabled = true
    say('브라우저에서 피그마에 로그인해 주세요', '로그인하고 "허용"을 누르면 자동으로 이어져요.')
    const answer = await answerOf(agent.figmaLogin(id))
    // The card was closed, or another login began, while the agent was answering.
    if (figmaLoginId !== id) return
    if (answer.ok) button.hidden = true
    else offerLogin(CONNECT, answer.error || '피그마 로그인을 시작하지 못했어요. 다시 눌러 주세요.')
  }

  async function refreshFigmaState() {
    const read = ++lastRead
    const next = await agent.figmaStatus().catch(() => null)
    // A failed read counts as null. Null after null is no change either, since both statuses are
    // undefined.
    if (read !== lastRead || next?.status === figmaState?.status) return
    figmaState = next
    // During a login the card stays: its own progress event hides it and tells the user to send
    // the request again.
    if (next?.status === 'connected' && !figmaLoginId) hide()
    listeners.emit(next)
  }

  button.addEventListener('click', startLogin)
  close.addEventListener('click', () => {
    if (figmaLoginId) void answerOf(agent.cancelFigmaLogin())
    hide()
  })
  agent.onFigmaLoginProgress(({ loginId, phase, url }) => {
    if (!figmaLoginId || loginId !== figmaLoginId) return
    if (phase === 'url') return showLink(url)
    if (phase === 'failed') {
      return offerLogin(
        '피그마 연결이 확인되지 않았어요',
        '로그인 창에서 "허용"까지 눌렀는지 확인하고 다시 시도해 주세요.',
      )
    }
    hide()
    notice('피그마가 연결됐어요. 방금 요청을 다시 보내 주세요.')
  })
  agent.onFigmaRequired(({ vendorLabel }) => {
    // The agent may ask again while a login runs; a reset would take away the link and forget the
    // id.
    if (!figmaLoginId) resetFigmaCard(vendorLabel)
  })
  agent.onFigmaChanged(refreshFigmaState)
  onState(({ vendor, agent: { status } }) => {
    if (agentChanged(vendor, status)) void refreshFigmaState()
  })

  return {
    getFigmaState: () => figmaState,
    onFigmaState: listeners.add,
    /** Shows the card and starts the login at once, unless one runs. */
    openFigmaLogin() {
      // Resetting the card here would clear the running login's id, and its end would go
      // unnoticed.
      if (figmaLoginId) return
      resetFigmaCard(figmaState?.vendorLabel)
      void startLogin()
    },
  }
}

export type FigmaCard = ReturnType<typeof addFigmaCard>
