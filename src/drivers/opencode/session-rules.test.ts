/*
 * Checks the rules derived from a user's own for normal sessions and for reviews, in order, since
 * the last match applies.
 */
import { expect, it } from 'vitest'
import { askingRules, type Rule, reviewRules } from './session-rules.js'

const rules = (...lines: string[]) =>
  lines.map((line) => {
    const [permission, pattern, action] = line.split('|')
    return { permission, pattern, action } as Rule
  })
/**
 * "ba*" matches `bash` only by its wildcard, and comes out narrowed to that name.
 */
const own = rules('*|*|allow', 'read|*.env|deny', 'ba*|npm publish*|deny', 'edit|*|deny', 'my.server_*|*|deny')

it('asks about what would run unasked, and keeps what the user forbids', () => {
  expect(askingRules(own)).toEqual(rules('bash|*|ask', 'bash|npm publish*|deny', 'edit|*|ask', 'edit|*|deny'))
})

it('denies a review everything first, and lets it read only what the user allows', () => {
  const review = reviewRules(own, ['wrenfield'])
  // The filter leaves out `glob`, `list` and others, which "*" allows as well.
  expect(review.filter(({ permission }) => /\*|read|bash|edit/.test(permission))).toEqual(
    rules('*|*|deny', 'read|*|allow', 'read|*.env|deny', 'wrenfield_*|*|allow'),
  )
})
