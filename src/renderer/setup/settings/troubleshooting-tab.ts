import { VENDORS } from '../../../shared/sessions.js'
import { byId } from '../../shared/elements.js'
import { checkAgent, createConnectionPanel, selfHealPrompt } from '../agents/connection-panel.js'
import { copyOnClick, whileBusy } from '../controls.js'
import { type SetupPage, sessionTime } from '../setup-page.js'

/** Written out here: the runtime's own Korean texts say "AM" with some locale data. */
function timeOfDay(now = new Date()) {
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  return `${now.getHours() < 12 ? '오전' : '오후'} ${twoDigits(now.getHours() % 12 || 12)}:${twoDigits(now.getMinutes())}`
}

/** Tests the current agent's connection and hands out what is needed to get help. */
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
    // A check that passed must not lend its title to a test that failed.
    const problem = (handshake ?? page.diag[vendor])?.copy?.title ?? '실패'
    result.textContent = `마지막 테스트 ${timeOfDay()} · ${handshake?.ok ? `${label} ${sessionTime(handshake)}` : problem}`
  })

  copyOnClick(byId('copyPrompt', HTMLButtonElement), async () => {
    const { vendor } = page.state()
    page.diag[vendor] ??= await checkAgent(vendor)
    return selfHealPrompt(page, vendor)
  })
  byId('openUserData').addEventListener('click', () => window.setup.openUserData())

  return { sync: panel.sync }
}
