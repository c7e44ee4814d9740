import type { DiagnosisCopy, LoginProgress } from '../../shared/diagnosis.js'
import type { VendorId } from '../../shared/sessions.js'
import { answerOf } from '../shared/answer-of.js'
import { newLoginAttemptId } from '../shared/login-attempt-id.js'
import { CODE_REFUSED, CODE_WANTED, LOGIN_UNCONFIRMED, setCodeChecking } from '../shared/login-code.js'
import { banner, button, buttons, field, group } from './controls.js'

/** A cancelled login command is killed after two seconds. */
const EXIT_WAIT_MS = 3000

/** The area of the page in which a login is shown. */
export interface LoginHost {
  show(area: HTMLElement): void
  /** The login was finished, cancelled or replaced by another. */
  ended(): void
  failed(copy: Omit<DiagnosisCopy, 'code'>): void
}
export type AgentLogins = ReturnType<typeof createAgentLogins>

function createLoginArea() {
  let url = ''
  const link = button('브라우저가 열리지 않았나요? 링크 열기', '', () => window.setup.openExternal(url))
  const submit = button('', 'primary', async () => {
    if (!input.value.trim()) return input.focus()
    setCodeChecking(submit, true)
    const answer = await answerOf(window.setup.submitLoginCode(input.value))
    if (!answer.ok) askForCode()
  })
  const input = field(CODE_WANTED, { submit })
  const codeBox = group('div', 'fields', input, submit)
  link.hidden = true
  codeBox.hidden = true

  function askForCode() {
    if (!codeBox.hidden) input.placeholder = CODE_REFUSED
    codeBox.hidden = false
    setCodeChecking(submit, false)
    input.value = ''
    input.focus()
  }

  return {
    element: group(
      'div',
      'stack',
      banner('ok', '브라우저에서 로그인해 주세요', '로그인을 마치면 자동으로 이어져요.'),
      buttons(
        link,
        button('취소', 'ghost', () => window.setup.cancelLogin()),
      ),
      codeBox,
    ),
    askForCode,
    showLink(address: string) {
      url = address
      link.hidden = false
    },
  }
}

/** Runs a vendor's browser login, one at a time on the whole page. */
export function createAgentLogins(onEnded: () => void) {
  interface Login {
    vendor: VendorId
    loginId: string
    area: ReturnType<typeof createLoginArea>
    /** Null once its box shows something else; the command may still run. */
    host: LoginHost | null
    exited?: () => void
  }
  let running: Login | null = null
  let replacing = false

  window.setup.onLoginProgress(({ vendor, loginId, phase, url, error }: LoginProgress) => {
    const login = running
    if (!login || vendor !== login.vendor || (loginId && loginId !== login.loginId) || phase === 'started') return
    if (phase === 'url') return url && login.area.showLink(url)
    if (phase === 'waiting_code') return login.area.askForCode()
    running = null
    if (login.exited) return login.exited()
    if (phase === 'failed') {
      return login.host?.failed({
        title: '로그인이 끝나지 않았어요',
        detail: error || LOGIN_UNCONFIRMED,
        actions: ['login', 'prompt'],
      })
    }
    login.host?.ended()
    onEnded()
  })

  /** The main process refuses a second login until the first one's command has exited. */
  async function cancel(login: Login) {
    const { host } = login
    login.host = null
    host?.ended()
    const exited = new Promise<void>((resolve) => {
      login.exited = resolve
      setTimeout(resolve, EXIT_WAIT_MS)
    })
    replacing = true
    await Promise.all([answerOf(window.setup.cancelLogin()), exited])
    replacing = false
  }

  return {
    async start(vendor: VendorId, method: string, host: LoginHost) {
      if (replacing) return
      if (running) await cancel(running)
      const login: Login = { vendor, loginId: newLoginAttemptId(), area: createLoginArea(), host }
      running = login
      host.show(login.area.element)
      const answer = await answerOf(window.setup.login(vendor, method, login.loginId))
      if (answer.ok || running !== login) return
      running = null
      login.exited?.()
      login.host?.failed({
        title: '로그인을 시작할 수 없어요',
        detail: answer.error ?? '',
        actions: ['recheck', 'prompt'],
      })
    },
    /** Shows the vendor's running login in another place. Returns whether there is one. */
    resume(vendor: VendorId, host: LoginHost): boolean {
      if (replacing || running?.vendor !== vendor) return false
      running.host = host
      host.show(running.area.element)
      return true
    },
    /** Stops reporting to a host that now shows something else. The user may still finish the login in the browser. */
    detach(host: LoginHost | null) {
      if (running && running.host === host) running.host = null
    },
  }
}
