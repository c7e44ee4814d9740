import { clockTime } from '../../../shared/clock-time.js'
import { VENDORS } from '../../../shared/sessions.js'
import { byId } from '../../shared/elements.js'
import { whileBusy } from '../../shared/while-busy.js'
import { checkAgent, createConnectionPanel, selfHealPrompt } from '../agents/connection-panel.js'
import { copyOnClick } from '../controls.js'
import { type SetupPage, sessionTime } from '../setup-page.js'

/** Tests the current agent's connection and offers the texts to copy for support. */
export function createTroubleshootingTab(page: SetupPage) {
  const panel = createConnectionPanel(page, byId('settingsDiagBox'))
  const result = byId('testResult')
  const runTest = byId('runTest', HTMLButtonElement)

  runTest.addEventListener('click', async () => {
    const { vendor } = page.state()
    const { label } = VENDORS[vendor]
    result.textContent = `${label} 연결 테스트 중…`
    await whileBusy(runTest, () => panel.runDiagnosis(vendor))
    const handshake = page.handshake[vendor]
    // The title of a check that passed must not be shown for a test that failed.
    const problem = (handshake ?? page.diag[vendor])?.copy?.title ?? '실패'
    result.textContent = `마지막 테스트 ${clockTime(new Date())} · ${handshake?.ok ? `${label} ${sessionTime(handshake)}` : problem}`
  })

  copyOnClick(byId('copyPrompt', HTMLButtonElement), async () => {
    const { vendor } = page.state()
    page.diag[vendor] ??= await checkAgent(vendor)
    return selfHealPrompt(page, vendor)
  })
  byId('openUserData').addEventListener('click', () => window.setup.openUserData())

  return { sync: panel.sync }
}
