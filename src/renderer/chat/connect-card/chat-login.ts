/*
 * Runs a Claude login inside the connect card. Starting an attempt stores a fresh id, takes over
 * the card's texts and asks the agent to log in; progress events then show the link, ask for a
 * code or end the attempt. The stored id ties this together: events and late answers with another
 * id are dropped, and the card asks isRunning before it redraws, so a new state doesn't wipe the
 * login off the screen.
 */
import { answerOf } from '../../shared/answer-of.js'
import { byId } from '../../shared/elements.js'
import { isComposing } from '../../shared/keyboard.js'
import { newLoginAttemptId } from '../../shared/login-attempt-id.js'
import { CODE_REFUSED, CODE_WANTED, LOGIN_UNCONFIRMED, setCodeChecking } from '../../shared/login-code.js'
import type { ChatPage } from '../chat-page.js'
import { createLoginLink } from './login-link.js'

interface Card {
  show(title: string, body: string): void
  hide(): void
  /** Draws the card for the latest state again. */
  redraw(): void
}

/** Turns the connect card into a Claude login. Only events of the login that it started count. */
export function createChatLogin({ agent, notice }: Pick<ChatPage, 'agent' | 'notice'>, card: Card) {
  const action = byId('connectBtn')
  const cancel = byId('loginCancel')
  const codeRow = byId('loginCodeRow')
  const code = byId('loginCode', HTMLInputElement)
  const submit = byId('loginSubmit', HTMLButtonElement)
  const showLink = createLoginLink(byId('loginLink'), agent)
  // The id of the login under way, or null. Set it through setLogin, which also swaps the card's
  // normal buttons for the login area.
  let chatLogin: string | null = null

  function setLogin(id: string | null) {
    chatLogin = id
    byId('connectActions').hidden = id !== null
    byId('loginArea').hidden = id === null
  }

  function endChatLogin(warning?: string) {
    // Read before setLogin hides the area, because a hidden element can't keep the focus.
    const hadFocus = byId('loginArea').contains(document.activeElement)
    setLogin(null)
    // Has to follow setLogin(null): the card's redraw returns at once while a login is running.
    card.redraw()
    if (hadFocus) action.focus()
    if (warning) notice(warning, true)
  }

  async function startChatLogin() {
    const id = newLoginAttemptId()
    setLogin(id)
    card.show('브라우저에서 Claude에 로그인해 주세요', '로그인을 마치면 자동으로 이어져요.')
    showLink(null)
    codeRow.hidden = true
    code.value = ''
    code.placeholder = CODE_WANTED
    setCodeChecking(submit, false)
    cancel.focus()
    const answer = await answerOf(agent.claudeLogin(id))
    // The user may have cancelled or started again during the wait, so a refusal counts only for
    // the attempt that is still current.
    if (chatLogin === id && !answer.ok) endChatLogin(answer.error || '로그인을 시작하지 못했어요.')
  }

  agent.onLoginProgress(({ loginId, phase, url, error }) => {
    if (!chatLogin || loginId !== chatLogin) return
    switch (phase) {
      case 'url':
        return showLink(url)
      case 'waiting_code':
        codeRow.hidden = false
        setCodeChecking(submit, false)
        return code.focus()
      case 'done':
        // The latest state still reports the expired login: drawing it would bring that card back.
        setLogin(null)
        card.hide()
        return notice('Claude에 다시 로그인됐어요. 준비되면 방금 질문을 다시 보내 주세요.')
      case 'cancelled':
        return endChatLogin()
      case 'failed':
        return endChatLogin(error || LOGIN_UNCONFIRMED)
    }
  })

  submit.addEventListener('click', async () => {
    const typed = code.value
    code.value = ''
    // Set before the request is answered: the login tool may ask for a code again sooner than that.
    setCodeChecking(submit, true)
    // An accepted code leaves the button in its checking state; the next progress event decides
    // how it goes on.
    if ((await answerOf(agent.submitLoginCode(typed))).ok) return
    code.placeholder = CODE_REFUSED
    setCodeChecking(submit, false)
    code.focus()
  })
  code.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && !isComposing(event)) submit.click()
  })
  cancel.addEventListener('click', () => {
    // The id is cleared before the agent is told, so a 'cancelled' event that comes back finds no
    // login and is ignored.
    endChatLogin()
    void answerOf(agent.cancelLogin())
  })

  return { startChatLogin, isRunning: () => chatLogin !== null }
}
