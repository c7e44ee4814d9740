/*
 * Draws the app's version and one update line, and runs the requests that check for an update and
 * install it. What is shown there is derived in sync() from the page's state and a few local
 * variables, so the handlers change those variables and call sync() again. The onboarding reset
 * stands apart: it opens a question and sends its request only on confirmation.
 */
import { changeDetector } from '../../../shared/change-detector.js'
import { PLATFORM_LABEL } from '../../../shared/platform-label.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId, setText } from '../../shared/elements.js'
import { whileBusy } from '../../shared/while-busy.js'
import type { SetupPage } from '../setup-page.js'
import { type UpdateLine, updateLine } from './update-line.js'

/** The app's version, its updates, and the way back to onboarding. */
export function createAboutTab(page: SetupPage) {
  const check = byId('checkUpdate', HTMLButtonElement)
  const install = byId('installUpdate', HTMLButtonElement)
  const updateChanged = changeDetector()
  // The phase at the previous sync, needed to notice the step from 'confirming' back to 'ready'.
  let phase: string | undefined
  // The promise also serves as the identity of the current request, by which late answers are
  // recognized.
  let installing: Promise<unknown> | null = null
  /** Errors of this page's own requests are shown until the update's status changes. */
  let checkFailure = ''
  let installFailure = ''

  function currentLine(): UpdateLine {
    // whileBusy() disables the button during a check, so this doubles as the running flag and
    // outranks an older failure.
    if (check.disabled) return { text: '업데이트를 확인하는 중이에요…' }
    if (checkFailure) return { text: `업데이트 확인 실패 · ${checkFailure}` }
    return updateLine(page.state().update, page.state().appVersion)
  }

  function sync() {
    const { appVersion, platform, arch, update } = page.state()
    setText(byId('version'), `Wrenfield Desktop ${appVersion} · ${PLATFORM_LABEL[platform] ?? platform} ${arch}`)
    // The user declined the install question, whose request may stay unanswered for long.
    if (phase === 'confirming' && update?.phase === 'ready') installing = null
    phase = update?.phase
    // Must come before currentLine(), which would otherwise still show the old check failure.
    if (updateChanged(update)) {
      checkFailure = ''
      installFailure = ''
    }
    const { text, action } = currentLine()
    byId('updateLine').hidden = !text
    setText(byId('updateText'), text)
    setText(byId('installFailure'), installFailure)
    setText(check, check.disabled ? '확인 중…' : '업데이트 확인')
    install.hidden = !action
    install.disabled = installing !== null
    setText(install, (installing ? action?.busy : action?.label) ?? '')
  }

  install.addEventListener('click', async () => {
    // Read before the request, because by the time it is answered the update may offer another
    // action or none.
    const failure = currentLine().action?.failure ?? ''
    const request = answerOf(window.setup.installUpdate())
    installing = request
    installFailure = ''
    sync()
    const answer = await request
    // After a declined question the user may have started a new request; the answer of the old one
    // must not end it.
    if (installing !== request) return
    installing = null
    // An answer with an `ok` field counts as a failed request. Any other, such as an update
    // status, leaves no message.
    if ('ok' in answer) installFailure = failure
    sync()
  })

  check.addEventListener('click', async () => {
    installFailure = ''
    const answer = await whileBusy(check, () => {
      // Called inside whileBusy() so that the button is already disabled and the line reads as
      // checking.
      sync()
      return answerOf(window.setup.checkUpdate())
    })
    checkFailure = 'ok' in answer ? answer.error || '업데이트를 확인하지 못했어요.' : ''
    sync()
  })

  function askForReset(isOpen: boolean) {
    byId('resetQuestion').hidden = !isOpen
    // Opening the question puts the focus on cancel, and cancelling returns it to the button that
    // opened it.
    byId(isOpen ? 'resetCancel' : 'resetOnboarding').focus()
  }
  byId('resetOnboarding').addEventListener('click', () => askForReset(true))
  byId('resetCancel').addEventListener('click', () => askForReset(false))
  byId('resetConfirm').addEventListener('click', () => {
    byId('resetQuestion').hidden = true
    void window.setup.resetOnboarding()
  })

  return { sync }
}
