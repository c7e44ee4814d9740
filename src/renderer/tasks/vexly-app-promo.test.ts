/*
 * Checks in a real page that the install banner opens a store page and that closing it lasts.
 */
import { expect, test } from 'vitest'
import { usePageBench } from '../../../test/support/page-bench.js'

const bench = usePageBench()

test('the banner leads to the stores, and stays away once it is closed', async () => {
  const { page, called } = await bench.open('tasks', { viewport: { width: 256, height: 800 } })
  const banner = page.getByRole('region', { name: '벡슬리 앱 설치 안내' })
  await banner.getByRole('button', { name: 'Android' }).click()
  expect((await called('agent.openExternal'))[1]).toContain('play.google.com')
  await banner.getByRole('button', { name: '닫기' }).click()
  expect(await banner.isVisible()).toBe(false)
  // The reload mounts the banner again, so this tests the stored flag, not the hidden element.
  await page.reload()
  expect(await banner.isVisible()).toBe(false)
})
