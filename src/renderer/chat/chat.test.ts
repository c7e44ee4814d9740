import { expect, test } from 'vitest'
import { usePageBench } from '../../../test/page-bench.js'
import type { AppState } from '../../shared/app-state.js'
import { agentStatusText } from '../shared/agent-status.js'

const bench = usePageBench()

test('the agent is described in one line', () => {
  const words = (status: string, more = {}) =>
    agentStatusText({
      vendor: 'claude',
      vendorLabel: 'Claude',
      agent: { status, account: { email: 'jimin@shop.example' } },
      ...more,
    } as AppState)
  expect([
    words('ready'),
    words('ready', { vendor: 'codex', vendorLabel: 'Codex' }),
    words('failed', { vendor: 'quorlix', vendorLabel: 'Quorlix' }),
    words('consent_required'),
    words('idle', { onboardingCompleted: false }),
  ]).toEqual(['Claude 준비됨 · jimin@shop.example', 'Codex 준비됨', 'Quorlix 설정 필요', 'Claude 대기', '설정 진행 중'])
})

test('the panel is dragged with the main button, until release or lost focus', async () => {
  const { page, calls, called } = await bench.open('chat', { viewport: { width: 400, height: 600 } })
  const drags = () => calls.filter(([name]) => name === 'agent.resizeDrawer').map(([, phase]) => phase)
  await page.mouse.move(2, 300)
  await page.mouse.down({ button: 'right' })
  await page.mouse.up({ button: 'right' })
  await page.mouse.down()
  await called('agent.resizeDrawer')
  await page.mouse.move(200, 300)
  await page.mouse.up()
  await called('agent.resizeDrawer')
  await page.mouse.move(2, 300)
  await page.mouse.down()
  await called('agent.resizeDrawer')
  await page.evaluate(() => window.dispatchEvent(new Event('blur')))
  await called('agent.resizeDrawer')
  await page.mouse.up()
  expect(drags()).toEqual(['start', 'end', 'start', 'end'])
})
