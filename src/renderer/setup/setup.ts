/*
 * Starts the setup window and switches it between onboarding and settings. Nothing is built until
 * a first state arrives, either as an event or as the answer to getState, whichever is earlier.
 * Until then the wanted mode and section are only remembered; afterwards events go straight to the
 * built page.
 */
import './frame.css'
import './controls.css'
import './onboarding.css'
import './settings.css'
import type { AppState } from '../../shared/app-state.js'
import type { SetupMode } from '../../shared/bridge/setup.js'
import { answerOf } from '../shared/answer-of.js'
import { byId } from '../shared/elements.js'
import { placeIcons } from '../shared/icons.js'
import { isComposing } from '../shared/keyboard.js'
import { createAgentLogins } from './agent-logins.js'
import { banner } from './controls.js'
import { createOnboarding } from './onboarding/onboarding.js'
import { createSettings } from './settings/settings.js'
import type { SetupPage } from './setup-page.js'

/** Builds the page once the first state has arrived. */
function createSetup(firstState: AppState, firstMode: SetupMode) {
  let state = firstState
  let mode = firstMode
  const page: SetupPage = {
    state: () => state,
    mode: () => mode,
    diag: {},
    handshake: {},
    logins: createAgentLogins(() => mode === 'settings' && modes.settings.inspectAgents()),
  }
  // The login callback above reads modes, so it must not run in settings mode before this
  // assignment is complete.
  const modes = { onboarding: createOnboarding(page), settings: createSettings(page) }

  function enter() {
    for (const id of ['steps', 'onboarding', 'footer']) byId(id).hidden = mode !== 'onboarding'
    for (const id of ['tabs', 'settings', 'close']) byId(id).hidden = mode !== 'settings'
    // Runs on each entry, even into onboarding itself, so onboarding is always left before a mode
    // is entered.
    modes.onboarding.leave()
    modes[mode].enter()
  }
  enter()

  return {
    setState(next: AppState) {
      state = next
      // Only the visible mode is synced; the settings catch up through the sync in their own
      // enter.
      modes[mode].sync()
    },
    setMode(next: SetupMode) {
      // Entering the same mode again would discard a login in progress.
      if (next === mode) return
      // Has to be set before enter, which reads it to choose what to show.
      mode = next
      enter()
    },
    // A section requested during onboarding is ignored.
    showSection: (section: string) => mode === 'settings' && modes.settings.showSection(section),
  }
}

placeIcons()

const close = () => window.setup.close()
byId('close').addEventListener('click', close)
byId('later').addEventListener('click', close)
document.addEventListener('keydown', (event) => {
  if (event.key !== 'Escape' || isComposing(event)) return
  // An open list and a search text handle the key first.
  const { target } = event
  // With text in a search field, Escape is left to the field; when it is empty, Escape closes the
  // window.
  if (target instanceof HTMLInputElement && target.type === 'search' && target.value) return
  if (!document.querySelector('select:open')) void close()
})

// The events for mode and section may arrive before the first state.
let setup: ReturnType<typeof createSetup> | undefined
/**
 * The address fragment names the first section, so #voice opens the settings at the voice tab,
 * while #onboarding selects the mode.
 */
let wantedSection = location.hash.slice(1)
// The element of this name would take the focus from the tabs once the page has loaded.
history.replaceState(null, '', '#')
let wantedMode: SetupMode = wantedSection === 'onboarding' ? 'onboarding' : 'settings'

function setState(state: AppState) {
  if (setup) return setup.setState(state)
  // A state can still arrive after getState has failed, and then the error banner must go.
  document.getElementById('noState')?.remove()
  setup = createSetup(state, wantedMode)
  setup.showSection(wantedSection)
}
window.setup.onState(setState)
window.setup.onMode((mode) => {
  wantedMode = mode
  setup?.setMode(mode)
})
window.setup.onSection((section) => {
  wantedSection = section
  setup?.showSection(section)
})

void answerOf(window.setup.getState()).then((answer) => {
  // Only a real state has a vendor; a refused answer has just ok and perhaps an error.
  if ('vendor' in answer) return setState(answer)
  // If an event has already delivered a state, the failed request no longer matters.
  if (setup) return
  byId('content').append(Object.assign(banner('danger', '설정을 불러오지 못했어요', answer.error), { id: 'noState' }))
  byId('close').hidden = false
})
