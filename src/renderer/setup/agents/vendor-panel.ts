/*
 * Builds the foldable panel of one vendor and keeps it in step with the app state and the last
 * connection check. A check comes from `inspect` or from the connection panel through `onChecked`;
 * both end in `accept`, which stores it, publishes it in `page.diag` and redraws. `draw` works
 * from `check`, `note` and the current state, so it can run at any time, even before the first
 * answer. `sync` starts a new check when the credentials differ from those of the last one, and
 * otherwise only draws.
 */
import type { AccountVendor } from '../../../shared/accounts.js'
import type { AppState } from '../../../shared/app-state.js'
import { changeDetector } from '../../../shared/change-detector.js'
import type { AgentDiagnosis } from '../../../shared/diagnosis.js'
import { VENDORS } from '../../../shared/sessions.js'
import { accountInfo } from '../../shared/account-info.js'
import { answerOf } from '../../shared/answer-of.js'
import { el, setText } from '../../shared/elements.js'
import { busyButton, button, buttons, group, pill, statusLine } from '../controls.js'
import type { SetupPage } from '../setup-page.js'
import { createAccountOverview } from './account-overview.js'
import { createClaudeKeyForm } from './claude-key-form.js'
import { createConnectionPanel, loginText } from './connection-panel.js'
import { createSessionChoices } from './session-choices.js'

/**
 * The order matters: failed checks leave first, so everything below them may assume the code 'ok'.
 * A usable OpenCode with no models and no accounts still asks for an account; with one account it
 * falls through to the login text.
 */
function statusText(vendor: AccountVendor, check: AgentDiagnosis, state: AppState): string {
  if (check.code === 'login_required') return '로그인 필요'
  if (check.code === 'binary_missing') return '설치되지 않았어요'
  if (check.code !== 'ok') return '연결 확인 실패'
  if (vendor === 'claude' && state.claudeApiKey.enabled) return 'API 키로 실행 중 · Console 과금'
  // A terminal login opens sessions, even when it offers no model.
  if (vendor === 'opencode' && !state.models.opencode?.options.length && !state.opencode.accounts.length) {
    return '계정을 등록해 주세요'
  }
  // Only an explicit `false` marks a key as unproven; a check without `auth.verified` passes
  // '로그인됨'.
  return loginText(check, check.auth?.verified === false ? '키 등록됨' : '로그인됨')
}

/** One vendor in the agents tab. It is built once and updated in place, so it stays open and keeps what is typed. */
export function createVendorPanel(page: SetupPage, vendor: AccountVendor) {
  // Null until the first answer; `draw` then shows the waiting text and hides the actions.
  let check: AgentDiagnosis | null = null
  /** An error text that is shown in place of the status text. */
  let note = ''
  // The number of the newest check. An `inspect` whose number is no longer the newest drops its
  // answer.
  let request = 0
  const credentialsChanged = changeDetector()
  const activeAccount = () => accountInfo(page.state(), vendor).activeId
  const accountChanged = changeDetector(activeAccount())

  const defaultMark = pill('기본', 'brand')
  const summary = statusLine('summary', el('b', null, VENDORS[vendor].label), defaultMark)
  const box = el('div', 'box')
  // `onLoginEnded` is wrapped in a function because `detail` has no value yet while this call
  // runs. `accept` is a hoisted declaration and can be passed directly.
  const detail = createConnectionPanel(page, box, { onChecked: accept, onLoginEnded: () => detail.show() })
  const diagnose = () => detail.runDiagnosis(vendor)
  const overview = createAccountOverview(page, vendor, diagnose)
  const choices = createSessionChoices(page, vendor, report)
  const claudeKey = vendor === 'claude' ? createClaudeKeyForm(page) : null

  const opencodeKeys = button('계정·키', '', detail.showOpencodeForm)
  // The check is started here because a logout may leave the account count and the active id as
  // they were, and `isStale` would then notice nothing.
  const logout = busyButton('로그아웃', '', async () => {
    const answer = await answerOf(window.setup.logout(vendor))
    if (!answer.ok) return report(`로그아웃 실패 · ${answer.error || '응답이 없어요'}`)
    detail.show()
    await inspect()
  })
  const connect = button('', 'primary', diagnose)
  // Success needs no report: once the state holds the changed `claudeApiKey`, the next `sync`
  // finds the check stale, and the new check clears the note.
  const switchKeyMode = busyButton('', '', async () => {
    const answer = await answerOf(window.setup.claudeKeySave({ enabled: !page.state().claudeApiKey.enabled }))
    if (!answer.ok) report(answer.error || '전환하지 못했어요.')
  })
  const makeDefault = busyButton('기본으로', '', async () => {
    const answer = await answerOf(window.setup.selectVendor(vendor))
    report(answer.ok ? '' : answer.error || '전환하지 못했어요.')
  })
  const actions = buttons(
    choices.modelSelect,
    opencodeKeys,
    logout,
    connect,
    switchKeyMode,
    claudeKey && button('API 키', '', () => detail.show(claudeKey.element)),
    makeDefault,
  )

  function draw() {
    const state = page.state()
    const usable = check?.code === 'ok'
    const loggedOut = check?.code === 'login_required'
    const key = vendor === 'claude' ? state.claudeApiKey : undefined
    // The note replaces only the words; the tone still follows the check. After a refused logout
    // the error stands beside an 'ok' dot.
    if (check) summary.set(usable ? 'ok' : loggedOut ? 'warn' : 'danger', note || statusText(vendor, check, state))
    else summary.set('', '로그인을 확인하는 중…')
    defaultMark.hidden = state.defaultVendor !== vendor

    actions.hidden = !check
    opencodeKeys.hidden = !usable || vendor !== 'opencode'
    // The app cannot end OpenCode's terminal login, and a Claude logout would not end the key mode.
    logout.hidden = !usable || Boolean(key?.enabled) || (vendor === 'opencode' && !state.opencode.accounts.length)
    connect.hidden = usable
    setText(connect, !loggedOut ? '자세히' : vendor === 'opencode' ? '키 등록' : '로그인')
    // For vendors other than Claude `key` is undefined, which hides the switch as a missing key
    // does.
    switchKeyMode.hidden = !key?.hasKey
    setText(switchKeyMode, key?.enabled ? '구독으로 전환' : 'API 키로 전환')
    makeDefault.hidden = !usable || state.defaultVendor === vendor

    choices.sync(usable)
    overview.sync()
    claudeKey?.sync()
    detail.sync()
  }

  // The note survives later draws and goes only with the next report, so a state update does not
  // wipe an error before it is read.
  function report(text: string) {
    note = text
    draw()
  }
  function accept(diagnosis: AgentDiagnosis, text = '') {
    // Makes a running `inspect` outdated. If it began as number 1 and a diagnosis is accepted
    // meanwhile, the counter is 2 and the late answer is dropped.
    request++
    check = diagnosis
    page.diag[vendor] = diagnosis
    report(text)
  }

  /** Stores the current credentials, and returns whether the last check was made with others. */
  function isStale() {
    const state = page.state()
    const { accounts, activeId } = accountInfo(state, vendor)
    return credentialsChanged(accounts.length, activeId, vendor === 'claude' && state.claudeApiKey)
  }

  async function inspect() {
    const mine = ++request
    // Called for its side effect: it records the credentials that this check starts with. Without
    // it, the next `sync` would take them for new and check again. Credentials that change during
    // the wait start a newer check, which replaces this one.
    isStale()
    draw()
    // A rejected call becomes null and is shown as a failed check, so the panel does not stay at
    // the waiting text.
    const answer = await window.setup.checkAgent(vendor).catch(() => null)
    if (mine !== request) return
    if (answer) accept(answer)
    else accept({ code: 'unknown' }, '연결 확인에 실패했어요. 다시 시도해 주세요.')
  }

  const element = group(
    'details',
    'panel',
    summary.element,
    group('div', 'fold-body', overview.element, actions, choices.optionLine, box),
  )

  return {
    vendor,
    element,
    inspect,
    /** Opens the panel and checks the connection, with the way out of each problem. */
    async reveal() {
      // The panel opens first, because content of a closed `details` has no layout and could not
      // be scrolled to.
      element.open = true
      await diagnose()
      box.scrollIntoView({ block: 'nearest' })
    },
    sync() {
      // The box may offer the login of the account before, which would now run on this one.
      if (vendor === 'codex' && accountChanged(activeAccount())) detail.show()
      // `inspect` draws by itself before it waits, so the two branches never draw twice.
      if (isStale()) void inspect()
      else draw()
    },
  }
}
