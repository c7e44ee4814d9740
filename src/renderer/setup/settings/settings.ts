/*
 * Builds the settings view and decides which of its tabs is visible. State flows one way: the
 * setup page calls sync, which passes it on to the tabs that follow the app state, while the voice
 * tab fetches its own status whenever it is shown. The chosen tab lives in currentTab, so leaving
 * and re-entering the settings returns to it.
 */
import { changeDetector } from '../../../shared/change-detector.js'
import { byId } from '../../shared/elements.js'
import { createAgentsTab } from '../agents/agents-tab.js'
import type { SetupPage } from '../setup-page.js'
import { createAboutTab } from './about-tab.js'
import { createFigmaRow } from './figma-row.js'
import { createGeneralTab } from './general-tab.js'
import { createTroubleshootingTab } from './troubleshooting-tab.js'
import { createVoiceTab } from './voice-tab.js'
import { createWrenfieldTab } from './wrenfield-tab.js'

/** The settings: their rail and their tabs. */
export function createSettings(page: SetupPage) {
  const railButtons = [...byId('tabs').querySelectorAll('button')]
  let currentTab = 'appearance'
  // Limits the Figma reload to syncs in which the vendor or the agent's status differs, since sync
  // runs on every state update.
  const agentChanged = changeDetector()

  const agents = createAgentsTab(page, () => showTab('agents'))
  const wrenfield = createWrenfieldTab(page)
  const figma = createFigmaRow()
  const voice = createVoiceTab()
  const tabs = [createGeneralTab(page), agents, wrenfield, createTroubleshootingTab(page), createAboutTab(page)]

  function showTab(name: string) {
    currentTab = name
    for (const section of document.querySelectorAll<HTMLElement>('.tab')) section.hidden = section.id !== name
    // Null removes the attribute, so the [aria-current] lookup in enter finds just the selected
    // button.
    for (const button of railButtons) button.ariaCurrent = button.dataset.tab === name ? 'page' : null
    byId('content').scrollTop = 0
    if (name === 'voice') void voice.refresh()
  }

  function sync() {
    for (const tab of tabs) tab.sync()
    const { vendor, agent } = page.state()
    if (agentChanged(vendor, agent.status)) figma.reload()
  }

  for (const [index, button] of railButtons.entries()) {
    button.addEventListener('click', () => showTab(button.dataset.tab ?? currentTab))
    button.addEventListener('keydown', ({ key }) => {
      const direction = key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0
      if (!direction) return
      // Wraps at both ends: ArrowUp on index 0 gives -1, which at() reads as the last button, and
      // ArrowDown on the last gives 0.
      const neighbour = railButtons.at((index + direction) % railButtons.length)
      neighbour?.focus()
      neighbour?.click()
    })
  }

  return {
    enter() {
      // Must come before the focus call, because showTab sets the aria-current that the next line
      // searches for.
      showTab(currentTab)
      byId('tabs').querySelector<HTMLElement>('[aria-current]')?.focus()
      agents.inspect()
      sync()
    },
    sync,
    inspectAgents: agents.inspect,
    showSection(section: string) {
      if (section === 'voice') showTab('voice')
      if (section === 'wrenfield-tools') {
        showTab('wrenfield')
        void wrenfield.revealTools()
      }
      if (section === 'agents') {
        showTab('agents')
        void agents.revealCurrent()
      }
    },
  }
}
