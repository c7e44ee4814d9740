/*
 * Checks that each preference is resolved on its own: only `system` follows the system's setting.
 * `shown` lists the controls first, then wrenfield, and the preferences themselves must come back
 * unchanged.
 */
import { expect, test } from 'vitest'
import { resolveThemes } from './theme.js'

test.each([
  { controls: 'dark', wrenfield: 'system', systemDark: false, shown: ['dark', 'light'] },
  { controls: 'dark', wrenfield: 'system', systemDark: true, shown: ['dark', 'dark'] },
  { controls: 'system', wrenfield: 'light', systemDark: true, shown: ['dark', 'light'] },
  { controls: 'system', wrenfield: 'light', systemDark: false, shown: ['light', 'light'] },
] as const)('$controls and $wrenfield on a system with dark $systemDark', ({ systemDark, shown, ...preferences }) => {
  const state = resolveThemes(preferences, systemDark)
  expect(state).toEqual({ ...preferences, controlsResolved: shown[0], wrenfieldResolved: shown[1] })
})
