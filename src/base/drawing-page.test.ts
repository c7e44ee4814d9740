import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { openShell } from '../../test/support/open-shell.js'
import { runInDrawingPage } from './drawing-page.js'

test('a picture is drawn to its end, however long that takes', async () => {
  // Only optimised code lets go of an object as soon as it may.
  for (const flag of ['--always-turbofan', `--turbo-filter=${runInDrawingPage.name}`, '--expose-gc']) {
    setFlagsFromString(flag)
  }
  const collectGarbage: () => void = runInNewContext('gc')
  const { shell } = await openShell(undefined, { keepsViews: false })
  const cleaning = setInterval(collectGarbage, 50)
  const drawing = runInDrawingPage(shell, `new Promise((done) => setTimeout(done, 1_000, 'drawn'))`)
  expect(await drawing.finally(() => clearInterval(cleaning))).toBe('drawn')
})
