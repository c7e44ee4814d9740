/*
 * Drives a wizard over markup already in the page: one current step decides which panel shows,
 * what the footer button does and which connection work starts. go() is the one place where the
 * step changes after creation; it drops the timer and the old consent action, draws the frame,
 * then starts the work of the step entered. Results return through callbacks given to the
 * connection panel and the Wrenfield step, and may schedule a move onward. enter() restarts the
 * wizard, sync() redraws from the page's current state, and leave() cancels a pending move.
 */
import { changeDetector } from '../../../shared/change-detector.js'
import { VENDORS } from '../../../shared/sessions.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId } from '../../shared/elements.js'
import { createConnectionPanel, hasUnprovenKey } from '../agents/connection-panel.js'
import { banner, pill, redraw } from '../controls.js'
import type { SetupPage } from '../setup-page.js'
import { createVendorCards } from './vendor-cards.js'
import { createWrenfieldStep } from './wrenfield-step.js'

/**
 * The numbers double as positions among the `.step` elements and the rail buttons, so the markup
 * must keep this order.
 */
const [WELCOME, PICK, CONNECT, WRENFIELD, DONE] = [0, 1, 2, 3, 4]
/** Long enough to read that a step has succeeded. */
const ADVANCE_MS = 900
/** A click this soon after the last step came by itself was meant for the button that stood there before. */
const SETTLE_MS = 600

/** The five steps of the first start, with their rail and footer. */
export function createOnboarding(page: SetupPage) {
  const panels = [...document.querySelectorAll<HTMLElement>('.step')]
  const railButtons = [...byId('steps').querySelectorAll('button')]
  const prompts = [...byId('prompts').querySelectorAll('button')]
  const next = byId('next', HTMLButtonElement)
  let step = WELCOME
  let maxStep = WELCOME
  let advanceTimer: number | undefined
  // Minus infinity makes the time since the last automatic move infinite, so the settle check
  // passes when there was none.
  let advancedAt = Number.NEGATIVE_INFINITY
  // Set while the panel offers a consent to submit. Null keeps Next disabled as long as consent is
  // needed.
  let consentAction: (() => void) | null = null
  let completing = false
  const doneChanged = changeDetector()

  const isOn = (index: number) => page.mode() === 'onboarding' && step === index
  /** Starts or cancels the automatic move from a step to the next. Events of a step that was left change nothing. */
  function setAdvance(from: number, wanted: boolean) {
    if (!isOn(from)) return false
    // A repeated success restarts the wait, so at most one move is pending.
    clearTimeout(advanceTimer)
    if (!wanted) return false
    advanceTimer = window.setTimeout(() => {
      go(from + 1)
      advancedAt = performance.now()
    }, ADVANCE_MS)
    return true
  }

  const cards = createVendorCards(page.state())
  const agent = createConnectionPanel(page, byId('diagBox'), {
    onStart: () => setAdvance(CONNECT, false),
    onConnected: () => setAdvance(CONNECT, true),
    consentButton(submit) {
      consentAction = submit
      drawButtons()
    },
  })
  const wrenfield = createWrenfieldStep(page, (connected) => setAdvance(WRENFIELD, connected))

  // Turns false by itself once the page's state reports the consent, after which Next moves on as
  // usual.
  const needsConsent = () => step === CONNECT && cards.chosen() === 'quorlix' && !page.state().quorlix.consented

  function drawButtons() {
    next.disabled = completing || (needsConsent() && !consentAction)
    for (const prompt of prompts) prompt.disabled = completing
  }

  /** What the last step reports. `isLeft`: the user still has to do something for this connection. */
  function connections() {
    const vendor = cards.chosen()
    const { status, toolCount } = page.state().wrenfield
    // An unproven key changes the wording and the badge colour but is not work left to do. If
    // diagnosis and handshake both pass, the last step says it is ready while this badge stays a
    // warning.
    const isUnproven = hasUnprovenKey(page, vendor)
    const works = page.diag[vendor]?.code === 'ok' && Boolean(page.handshake[vendor]?.ok)
    const agentText = isUnproven ? '키 등록됨 · 첫 요청에서 확인' : works ? '연결됨' : '확인 필요'
    const hasShop = status === 'connected'
    const shopText = !hasShop ? '미연결' : toolCount ? `도구 ${toolCount}개` : '연결됨'
    return [
      { step: CONNECT, text: `${VENDORS[vendor].label} · ${agentText}`, isLeft: !works, isSure: !isUnproven },
      { step: WRENFIELD, text: `렌필드 · ${shopText}`, isLeft: !hasShop, isSure: true },
    ]
  }

  function drawSteps() {
    // A step already passed gets no done mark while its connection is open: on the last step
    // without a shop, the button at index 3 stays unmarked.
    const left = connections().flatMap((one) => (one.isLeft ? [one.step] : []))
    for (const [index, button] of railButtons.entries()) {
      button.ariaCurrent = index === step ? 'step' : null
      button.classList.toggle('done', index < step && !left.includes(index))
      // Uses the furthest step reached, not the current one, so going back leaves later visited
      // steps open to a click.
      button.disabled = index > maxStep
    }
  }

  function drawFrame() {
    for (const [index, panel] of panels.entries()) panel.hidden = index !== step
    drawSteps()
    byId('counter').textContent = `${step + 1} / ${panels.length}`
    byId('back').style.visibility = step === WELCOME ? 'hidden' : ''
    byId('later').hidden = step > PICK
    next.textContent = step === WELCOME ? '시작하기' : step === DONE ? '에이전트 열기' : '다음'
    byId('content').scrollTop = 0
    drawButtons()
  }

  function connectAgent() {
    const vendor = cards.chosen()
    byId('connectHeading').textContent = `${VENDORS[vendor].label} 연결`
    byId('connectHeading').hidden = vendor === 'quorlix'
    byId('connectLead').hidden = vendor === 'quorlix'
    void agent.runDiagnosis(vendor)
  }

  function drawDone() {
    const all = connections()
    // sync() calls this repeatedly, so the badges are rebuilt only when the detector reports a
    // difference.
    if (!doneChanged(all)) return
    const isReady = !all.some(({ isLeft }) => isLeft)
    byId('doneMark').hidden = !isReady
    byId('doneHeading').textContent = isReady ? '준비됐어요' : '아직 연결이 남았어요'
    redraw(byId('doneBadges'), ...all.map(({ text, isSure, isLeft }) => pill(text, isSure && !isLeft ? 'ok' : 'warn')))
  }

  function go(index: number) {
    clearTimeout(advanceTimer)
    // Clamps to the existing steps: go(-1) stays at 0 and go(5) ends at 4.
    step = Math.min(DONE, Math.max(WELCOME, index))
    maxStep = Math.max(maxStep, step)
    // Cleared before the frame is drawn and before connectAgent() runs. Later, it would wipe out
    // an action that the panel has just offered.
    consentAction = null
    // Sent on entry to any other step, whether or not a login was opened.
    if (step !== WRENFIELD) void answerOf(window.setup.wrenfieldCloseLogin())
    drawFrame()
    if (step === PICK) cards.probeLogins()
    if (step === CONNECT) connectAgent()
    if (step === WRENFIELD) void wrenfield.check()
    if (step === DONE) {
      byId('doneProblem').replaceChildren()
      drawDone()
    }
    // A screen reader announces the new step, and Tab moves into it.
    const start = step === WELCOME ? next : panels[step]?.querySelector<HTMLElement>('h1:not([hidden])')
    // preventScroll keeps the content at the top, where drawFrame() has just put it.
    start?.focus({ preventScroll: true })
  }

  async function complete(prompt?: string) {
    // Disables Next and the prompts so that no second request starts. After success it stays set
    // until enter() resets it.
    completing = true
    drawButtons()
    const answer = await answerOf(window.setup.complete({ vendor: cards.chosen(), prompt }))
    // On success the main process closes the window.
    if (answer.ok) return
    completing = false
    drawButtons()
    if ('consentRequired' in answer) return go(CONNECT)
    byId('doneProblem').replaceChildren(banner('warn', '시작하지 않았어요', answer.error))
    // Next was disabled during the request and may have lost the focus, so it gets it back.
    next.focus()
  }

  next.addEventListener('click', () => {
    // While consent is needed, Next submits it instead of moving on; the move follows from the
    // panel's onConnected.
    if (needsConsent()) consentAction?.()
    else if (step !== DONE) go(step + 1)
    else if (performance.now() - advancedAt > SETTLE_MS) void complete()
  })
  byId('back').addEventListener('click', () => go(step - 1))
  byId('vendorCards').addEventListener('keydown', (event) => event.key === 'Enter' && go(CONNECT))
  for (const [index, button] of railButtons.entries()) button.addEventListener('click', () => go(index))
  for (const prompt of prompts) prompt.addEventListener('click', () => complete(prompt.textContent?.trim()))

  return {
    enter() {
      maxStep = WELCOME
      completing = false
      go(WELCOME)
    },
    leave: () => clearTimeout(advanceTimer),
    sync() {
      drawButtons()
      agent.sync()
      // Drawn only while its step is open, as draw() could otherwise report for a step the user
      // has left.
      if (isOn(WRENFIELD)) wrenfield.draw(page.state().wrenfield)
      if (isOn(DONE)) drawDone()
      drawSteps()
    },
  }
}
