import { expect, test } from 'vitest'
import { usePageBench } from '../../../test/support/page-bench.js'

const bench = usePageBench()

test('a page starts in its theme and follows a change at once', async () => {
  const { page, send } = await bench.open('chat', { theme: 'dark' })
  const colours = () => page.evaluate('[getComputedStyle(document.body).backgroundColor]')
  expect(await colours()).toEqual(['rgb(24, 24, 29)'])
  await send('appearance.onChanged', { controlsResolved: 'light', wrenfieldResolved: 'dark' })
  expect(await colours()).toEqual(['rgb(255, 255, 255)'])
})
