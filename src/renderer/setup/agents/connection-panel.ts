import type { AccountVendor } from '../../../shared/accounts.js'
import type { AgentDiagnosis, DiagnosisCopy, HandshakeResult } from '../../../shared/diagnosis.js'
import { messageOf } from '../../../shared/message-of.js'
import { onDemand } from '../../../shared/on-demand.js'
import { VENDORS, type VendorId } from '../../../shared/sessions.js'
import { answerOf } from '../../shared/answer-of.js'
import { el } from '../../shared/elements.js'
import type { LoginHost } from '../agent-logins.js'
import { banner, button, buttons, copyOnClick, group, hint, redraw, statusRow } from '../controls.js'
import { type SetupPage, sessionTime } from '../setup-page.js'
import { type ConsentButton, consentCard } from './consent-card.js'
import { createOpencodeForm } from './opencode-form.js'

type Copy = Omit<DiagnosisCopy, 'code'>

const LOGIN_BUTTONS: Record<'claude' | 'codex', { text: string; method: string; look: string }[]> = {
  claude: [
    { text: 'Claude 계정으로 로그인', method: 'claudeai', look: 'primary' },
    { text: '콘솔(API 과금)로 로그인', method: 'console', look: '' },
  ],
  codex: [{ text: 'ChatGPT 계정으로 로그인', method: 'default', look: 'primary' }],
}
/** For a request that failed or was refused before the main process could describe it. */
const UNKNOWN_PROBLEM: Copy = {
  title: '알 수 없는 문제가 있어요',
  detail: '다시 확인하고, 계속 실패하면 문제 해결 프롬프트를 복사해 주세요.',
  actions: ['recheck', 'prompt'],
}

export const checkAgent = (vendor: VendorId): Promise<AgentDiagnosis> =>
  window.setup.checkAgent(vendor).catch((error) => ({ code: 'unknown', error: messageOf(error) }))

/** Opening a session calls no model: only the first request shows whether a key is valid. */
export const hasUnprovenKey = ({ diag, state }: SetupPage, vendor: VendorId) =>
  diag[vendor]?.code === 'ok' &&
  (vendor === 'claude' ? state().claudeApiKey.enabled : diag[vendor]?.auth?.verified === false)

export const selfHealPrompt = ({ diag, handshake }: SetupPage, vendor: VendorId) =>
  window.setup.selfHealPrompt({ vendor, diagnosis: diag[vendor], handshake: handshake[vendor] ?? null })

export const loginText = ({ auth }: AgentDiagnosis, state = '로그인됨') =>
  auth?.method ? [state, auth.method, auth.email].filter(Boolean).join(' · ') : '로그인됨'

interface PanelOptions {
  onStart?(): void
  onChecked?(diagnosis: AgentDiagnosis): void
  /** Returns true when the page now continues by itself. */
  onConnected?(): boolean
  /** Replaces the new diagnosis that follows a login. */
  onLoginEnded?(): void
  consentButton?: ConsentButton
}

/** Checks an agent in a box (executable, login, connection test) and offers a solution for each problem. */
export function createConnectionPanel(page: SetupPage, box: HTMLElement, options: PanelOptions = {}) {
  /** Only the latest run draws. */
  let run = 0
  let loginHost: LoginHost | null = null
  const problem = el('div', 'stack')
  const opencodeForm = onDemand(() =>
    createOpencodeForm(page, { diagnose: () => runDiagnosis('opencode'), onWarning: openOpencodeForm }),
  )
  let formShown = false

  /** Replaces whatever the box shows, and invalidates the run that drew it. */
  function show(...content: HTMLElement[]) {
    run++
    page.logins.detach(loginHost)
    redraw(box, ...content)
    showBelow()
    box.scrollIntoView({ block: 'nearest' })
  }
  function showBelow(...content: HTMLElement[]) {
    formShown = false
    redraw(problem, ...content)
    if (content.length) problem.scrollIntoView({ block: 'nearest' })
  }
  function showOpencodeForm() {
    opencodeForm().sync()
    showBelow(opencodeForm().element)
    formShown = true
  }
  /** Without the rows of an earlier check. */
  function openOpencodeForm() {
    show(problem)
    showOpencodeForm()
  }

  function hostLogin(vendor: AccountVendor): LoginHost {
    const mine = run
    const host: LoginHost = {
      show(area) {
        if (mine !== run) return page.logins.detach(host)
        loginHost = host
        showBelow(area)
      },
      ended: () => (options.onLoginEnded ? options.onLoginEnded() : void runDiagnosis(vendor)),
      failed: (copy) => showProblem(vendor, copy),
    }
    return host
  }
  const loginButtons = (vendor: AccountVendor) =>
    vendor === 'opencode'
      ? [button('키 등록', 'primary', showOpencodeForm)]
      : LOGIN_BUTTONS[vendor].map(({ text, method, look }) =>
          button(text, look, () => page.logins.start(vendor, method, hostLogin(vendor))),
        )

  function showProblem(vendor: AccountVendor, copy: Copy = UNKNOWN_PROBLEM, error?: string | null) {
    const actions = {
      recheck: () => [button('다시 확인', 'primary', () => runDiagnosis(vendor))],
      login: () => loginButtons(vendor),
      prompt: () => [
        copyOnClick(el('button', 'button', '문제 해결 프롬프트 복사'), () => selfHealPrompt(page, vendor)),
      ],
      install: () => [copyOnClick(el('button', 'button', '설치 명령 복사'), () => window.setup.installCommand(vendor))],
    }
    const problemBanner = banner('danger', copy.title, copy.detail, error)
    if (copy.actions.includes('install')) {
      void answerOf(window.setup.installCommand(vendor)).then((command) => {
        if (typeof command === 'string') problemBanner.append(el('code', null, command))
      })
    }
    showBelow(
      problemBanner,
      buttons(...copy.actions.flatMap((action) => actions[action]())),
      hint('프롬프트를 복사해 내 Claude나 Codex에 붙여 넣으면 해결 방법을 안내받을 수 있어요.'),
    )
  }
  function showLogin(vendor: AccountVendor, copy?: Copy) {
    if (vendor === 'opencode') return showOpencodeForm()
    // The browser's code fits only the login that has asked for it.
    if (page.logins.resume(vendor, hostLogin(vendor))) return
    showBelow(
      banner('warn', copy?.title ?? '로그인이 필요해요', copy?.detail),
      buttons(...loginButtons(vendor)),
      hint('브라우저가 열려요. 로그인을 마치면 자동으로 이어져요. 앱은 비밀번호를 받지 않아요.'),
    )
  }

  async function diagnoseProgram(vendor: AccountVendor) {
    const [program, login, test] = [statusRow('실행 파일'), statusRow('로그인'), statusRow('연결 테스트')]
    program.set('spin', '확인하는 중…')
    show(group('div', 'card lines', program.element, login.element, test.element), problem)
    const mine = run

    const check = await checkAgent(vendor)
    if (mine !== run) return
    page.diag[vendor] = check
    page.handshake[vendor] = null
    options.onChecked?.(check)
    if (!check.binary?.ok) {
      program.set('danger', '찾을 수 없어요')
      login.set('muted', '확인 못 함')
      test.set('muted', '건너뜀')
      return showProblem(vendor, check.copy, check.error)
    }
    program.set('ok', ['label' in check.binary && check.binary.label, check.version].filter(Boolean).join(' '))
    if (check.code === 'login_required') {
      login.set('warn', '로그인이 필요해요')
      test.set('muted', '로그인 후 진행')
      return showLogin(vendor, check.copy)
    }
    if (check.code !== 'ok') {
      login.set('danger', check.error || '확인 실패')
      test.set('muted', '건너뜀')
      return showProblem(vendor, check.copy, check.error)
    }
    login.set('ok', loginText(check))

    test.set('spin', '에이전트를 띄우는 중…')
    const handshake: HandshakeResult = await answerOf(window.setup.testHandshake(vendor))
    if (mine !== run) return
    page.handshake[vendor] = handshake
    if (!handshake.ok) {
      test.set('danger', handshake.error || '실패')
      return showProblem(vendor, handshake.copy, handshake.error || check.error)
    }
    test.set('ok', sessionTime(handshake))
    // A terminal login opens a session, even when it offers no model.
    if (vendor === 'opencode' && !page.state().models.opencode?.options.length) {
      test.set('warn', '모델 없음')
      return showOpencodeForm()
    }
    if (hasUnprovenKey(page, vendor)) {
      return showBelow(
        banner(
          'warn',
          '키를 등록했어요',
          'API 키와 사용 권한은 첫 요청에서 확인돼요. 그래서 자동으로 다음 단계로 넘어가지 않아요.',
        ),
      )
    }
    const detail = options.onConnected?.()
      ? '잠시 뒤 다음 단계로 넘어가요.'
      : `${VENDORS[vendor].label} 준비가 끝났어요.`
    showBelow(banner('ok', '연결됐어요', detail))
  }

  async function diagnoseFreeEngine() {
    const card = el('p', 'card', '확인하는 중…')
    card.role = 'status'
    show(card, problem)
    const mine = run

    const check = await checkAgent('quorlix')
    if (mine !== run) return
    page.diag.quorlix = check
    page.handshake.quorlix = null
    if (check.code !== 'ok') {
      card.textContent = check.error || 'Apple Silicon Mac에서 사용할 수 있어요.'
      return
    }
    if (check.consented === false) {
      return redraw(
        box,
        consentCard(() => mine === run && runDiagnosis('quorlix'), options.consentButton),
      )
    }
    card.textContent = 'Quorlix Tavoni에 연결하는 중이에요…'
    const handshake: HandshakeResult = await answerOf(window.setup.testHandshake('quorlix'))
    if (mine !== run) return
    page.handshake.quorlix = handshake
    if (handshake.ok) {
      card.textContent = '연결됐어요. 이제 Quorlix Tavoni를 사용할 수 있어요.'
      options.onConnected?.()
    } else {
      card.textContent = handshake.error || '연결하지 못했어요. 다시 시도해 주세요.'
      showBelow(buttons(button('다시 확인', 'primary', () => runDiagnosis('quorlix'))))
    }
  }

  /** Resolves when the box shows the result of the check, or a newer check has replaced it. */
  function runDiagnosis(vendor: VendorId): Promise<void> {
    options.onStart?.()
    return vendor === 'quorlix' ? diagnoseFreeEngine() : diagnoseProgram(vendor)
  }

  return {
    runDiagnosis,
    show,
    showOpencodeForm: openOpencodeForm,
    sync() {
      if (formShown) opencodeForm().sync()
    },
  }
}
