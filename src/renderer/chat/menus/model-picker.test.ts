/*
 * Opens the picker with Claude in use and checks when the page asks whether another agent is
 * installed.
 */
import { expect, test } from 'vitest'
import { stateWith } from '../../../../test/support/blank-state.js'
import { usePageBench } from '../../../../test/support/page-bench.js'

const bench = usePageBench()

test('the menu says before a change that the other agent cannot be used', async () => {
  // Only Codex passes the check; OpenCode is reported as not installed.
  const { page, send, calls } = await bench.open('chat', {
    answers: { 'setup.checkAgent': (vendor: string) => ({ code: vendor === 'codex' ? 'ok' : 'binary_missing' }) },
  })
  await send('agent.onState', stateWith({ vendor: 'claude', agent: { status: 'ready' } }))
  await page.locator('#modelBtn').click()
  await page.getByRole('tab', { name: 'Codex' }).click()
  await page.getByRole('tab', { name: 'OpenCode' }).click()
  await page.getByText('이 컴퓨터에 설치되지 않았어요').waitFor()
  await page.getByRole('tab', { name: 'Codex' }).click()
  expect(await page.locator('#modelMenu .head').innerText()).not.toContain('설치되지 않았어요')
  // Claude is in use and reported ready, so it must not be checked at all.
  expect(calls.filter(([name]) => name === 'setup.checkAgent').map(([, vendor]) => vendor)).not.toContain('claude')
})
