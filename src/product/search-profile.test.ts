/*
 * Checks that the vendor alone decides the query part: an existing one is dropped before the
 * profile is added.
 */
import { expect, it } from 'vitest'
import { profiledUrl } from './search-profile.js'

const FULL = 'http://127.0.0.1:7/mcp'
const REDUCED = `${FULL}?profile=vint`

it("gives a reviewer its own vendor's list, whatever the agent of the conversation has", () => {
  for (const url of [FULL, REDUCED]) {
    expect([profiledUrl('opencode', url), profiledUrl('claude', url)]).toEqual([REDUCED, FULL])
  }
})
