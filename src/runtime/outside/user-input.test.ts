/*
 * Checks that on macOS alone the decomposed and composed spellings of one Korean path count as the
 * same place, and that attachments, the project boundary of an edit and folder comparison agree on
 * it.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { samePath } from '../../ade/real-paths.js'
import { riskOf } from '../project/dev-mode.js'
import { createUserInput } from './user-input.js'

test.each([
  ['darwin', true],
  // Two files can have the two spellings there.
  ['win32', false],
  ['linux', false],
] as const)("on %s an agent's spelling of a Korean name is the Finder's: %s", (platform, isSame) => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform)
  onTestFinished(() => void vi.restoreAllMocks())
  // NFD splits each syllable into its letters and NFC keeps it whole, so the strings differ
  // although they look alike.
  const [finder, agent] = (['NFD', 'NFC'] as const).map((form) => '/shop/크림'.normalize(form)) as [string, string]
  const input = createUserInput(null, '/task', '/attachments')
  input.attach([`${finder}.png`])
  const edit = { kind: 'edit', locations: [{ path: `${agent}/a.md` }] }
  expect([input.mayRead(`${agent}.png`), riskOf(edit, finder) === null, samePath(finder, agent)]).toEqual(
    Array(3).fill(isSame),
  )
})
