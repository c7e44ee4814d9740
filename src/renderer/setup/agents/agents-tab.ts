import { changeDetector } from '../../../shared/change-detector.js'
import { answerOf } from '../../shared/answer-of.js'
import { byId, el } from '../../shared/elements.js'
import { busyButton, button, buttons, group, pill, redraw, statusLine } from '../controls.js'
import type { SetupPage } from '../setup-page.js'
import { consentCard } from './consent-card.js'
import { createOpenRouterPanel } from './openrouter-panel.js'
import { createSessionChoices } from './session-choices.js'
import { createVendorPanel } from './vendor-panel.js'

/** The free engine needs no login, only the consent. `reveal` shows the tab when another window requests the consent. */
function createFreeEngineLine(page: SetupPage, reveal: () => void) {
  let note = ''
  const consentChanged = changeDetector()
  const defaultMark = pill('기본', 'brand')
  const line = statusLine('div', el('b', null, 'Quorlix Tavoni'), pill('무료 제공', 'ok'), defaultMark)
  const choices = createSessionChoices(page, 'quorlix', report)
  const consentArea = el('div', 'box')

  function report(text: string) {
    note = text
    sync()
  }
  async function select() {
    const answer = await answerOf(window.setup.selectVendor('quorlix'))
    report(answer.ok ? '' : answer.error || '연결하지 못했어요. 다시 시도해 주세요.')
  }
  function askForConsent() {
    if (!consentArea.hasChildNodes()) consentArea.append(consentCard(select))
    consentArea.scrollIntoView({ block: 'nearest' })
  }
  const connect = button('연결', '', askForConsent)
  const makeDefault = busyButton('기본으로', '', select)
  line.element.append(buttons(choices.modelSelect, connect, makeDefault))

  function sync() {
    const { appVersion, defaultVendor, quorlix } = page.state()
    const { supported, consented, requestConsent = false } = quorlix
    line.set(consented ? 'ok' : '', note || (appVersion ? `앱 v${appVersion} · Apple Silicon` : 'Apple Silicon 전용'))
    defaultMark.hidden = defaultVendor !== 'quorlix'
    connect.hidden = !supported || consented
    makeDefault.hidden = !supported || !consented || defaultVendor === 'quorlix'
    choices.sync(supported && consented)
    if (!consentChanged(consented, requestConsent)) return
    if (consented) redraw(consentArea)
    else if (requestConsent) {
      reveal()
      askForConsent()
    }
  }

  return {
    element: group('div', 'free-engine', line.element, choices.optionLine, consentArea),
    sync,
    reveal() {
      const { supported, consented } = page.state().quorlix
      if (supported && !consented) askForConsent()
    },
  }
}

/** The settings tab with all agents, their accounts, keys and defaults. */
export function createAgentsTab(page: SetupPage, reveal: () => void) {
  const vendors = (['claude', 'codex', 'opencode'] as const).map((vendor) => createVendorPanel(page, vendor))
  const freeEngine = createFreeEngineLine(page, reveal)
  const rows = [...vendors, createOpenRouterPanel(page), freeEngine]
  byId('agentRows').append(...rows.map(({ element }) => element))

  return {
    /** Checks every vendor again, in parallel. */
    inspect() {
      for (const vendor of vendors) void vendor.inspect()
    },
    /** Shows what keeps the agent in use from working. */
    revealCurrent() {
      const panel = vendors.find(({ vendor }) => vendor === page.state().vendor) ?? freeEngine
      return panel.reveal()
    },
    sync() {
      for (const row of rows) row.sync()
    },
  }
}
