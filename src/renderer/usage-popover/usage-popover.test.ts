import { expect, test } from 'vitest'
import { usePageBench } from '../../../test/support/page-bench.js'

const bench = usePageBench()

test('the card draws each limit and reports its size with the shadow around it', async () => {
  const { page, send, called } = await bench.open('usage-popover', { theme: 'dark' })
  const row = (label: string, percent: number) => ({ label, percent, resetsAt: null, remaining: 100 - percent })
  const item = { vendor: 'codex', label: 'Codex · 업무', status: '', rows: [row('5시간', 49.6), row('주간', 80)] }
  await send('usagePopover.onShow', item)
  const [, size] = await called('usagePopover.resize')
  expect((await page.locator('.rows').innerText()).split(/\s+/)).toEqual([
    '5시간',
    '50%',
    '사용',
    '주간',
    '80%',
    '사용',
  ])
  const fills = page.locator('.fill')
  expect(await fills.evaluateAll((all) => all.map((fill) => [fill.className, fill.style.width]))).toEqual([
    ['fill ok', '49.6%'],
    ['fill danger', '80%'],
  ])

  await send('usagePopover.onShow', { ...item, rows: [], status: '사용량 확인 중…' })
  const [, smaller] = await called('usagePopover.resize')
  expect(await page.locator('#content').innerText()).toBe('Codex · 업무\n\n사용량 확인 중…')
  expect([size, smaller]).toEqual([
    { width: 320, height: expect.any(Number) },
    { width: 320, height: expect.any(Number) },
  ])
  expect((size as { height: number }).height).toBeGreaterThan((smaller as { height: number }).height)
})
