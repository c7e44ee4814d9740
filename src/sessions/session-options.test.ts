/*
 * Checks how wanted settings are matched with what a session offers. A scripted session logs each
 * change and offers more effort levels after a model change, so a wrong order shows up in the log.
 * The other tests cover finding the model option, naming a replacement model for Codex and
 * filtering model ids for records.
 */
import { describe, expect, it } from 'vitest'
import type { ConfigOption } from '../shared/sessions.js'
import { metricModel } from './session-metrics.js'
import { applyPreferredOptions, pickKnownCodexModel, pickModelOption } from './session-options.js'

/**
 * The current value is also the first one offered; `others` adds the alternatives.
 */
const option = (id: string, category: string | undefined, currentValue: string, ...others: string[]): ConfigOption => ({
  id,
  name: id,
  description: null,
  category,
  type: 'select',
  currentValue,
  options: [currentValue, ...others].map((value) => ({ value, name: value, description: null })),
})

describe('preferences', () => {
  /** A session whose effort depends on its model, as those of real agents do. */
  function scriptedSession(refuses: string[] = []) {
    const changes: string[] = []
    const session = {
      changes,
      configOptions: [
        option('effort', 'thought_level', 'low', 'high'),
        option('mode', 'mode', 'default', 'bypass'),
        option('model', 'model', 'default', 'sonnet'),
        { ...option('note', undefined, 'a', 'b'), type: 'text' },
      ],
      async setConfigOption(id: string, value: string) {
        // Logged before a refusal is thrown, so failed attempts are visible too.
        changes.push(`${id}=${value}`)
        if (refuses.includes(id)) throw new Error('선택할 수 없는 모델이에요.')
        // Effort `max` exists only from here on. Applied before the model, it wouldn't be on
        // offer.
        if (id === 'model') session.configOptions[0] = option('effort', 'thought_level', 'low', 'high', 'max')
      },
    }
    return session
  }

  // Expects no change for a mode, an option that isn't a select, an unknown id, an empty value or
  // a model that is already current. In the third case `max` is dropped, since the model doesn't
  // change and so never offers it.
  it.each([
    [{ effort: 'max', model: 'sonnet' }, ['model=sonnet', 'effort=max'], {}],
    [{ mode: 'bypass', note: 'b', other: 'x', effort: 'high' }, ['effort=high'], {}],
    [{ effort: 'max', model: 'default' }, [], {}],
    [{ effort: null, model: '' }, [], {}],
    [undefined, [], {}],
  ])('are applied with the model first, as far as the session offers them: %o', async (wanted, changes, errors) => {
    const session = scriptedSession()
    expect(await applyPreferredOptions(session, wanted)).toEqual(errors)
    expect(session.changes).toEqual(changes)
  })

  it('go on after one that fails', async () => {
    const session = scriptedSession(['model'])
    // The refused model is reported under its id, and `high` is still applied because the old
    // model offers it as well.
    const errors = await applyPreferredOptions(session, { effort: 'high', model: 'sonnet' })
    expect(errors).toEqual({ model: '선택할 수 없는 모델이에요.' })
    expect(session.changes).toEqual(['model=sonnet', 'effort=high'])
  })
})

it('finds the model option by its category before its id', () => {
  // Its id says model but its category says otherwise, so it must lose to `byCategory` although it
  // comes first in the list.
  const byId = option('model', 'mode', 'a')
  const byCategory = option('engine', 'model', 'a')
  const picked = [[byId, byCategory], [option('effort', undefined, 'a'), byId], [], null].map(pickModelOption)
  expect(picked).toEqual([byCategory, byId, null, null])
})

it('names another model only where Codex does not know the current one', () => {
  // `newest` is current, so the next value offered, `known`, is expected. A list with a reasoning
  // effort option, or with no other model, gives null.
  const model = option('model', 'model', 'newest', 'known', 'older')
  const lists = [
    [model],
    [model, option('reasoning_effort', 'thought_level', 'low')],
    [option('model', 'model', 'only')],
    null,
  ]
  expect(lists.map(pickKnownCodexModel)).toEqual(['known', null, null, null])
})

it('keeps model ids and nothing else for measurements', () => {
  // 128 characters are the longest id: one letter or digit, then up to 127 more. A leading dot, a
  // space or an object gives null.
  const values = ['opencode/big-pickle', 'sonnet', 'a'.repeat(128), '', '.hidden', 'two words', {}, 'a'.repeat(129)]
  expect(values.map(metricModel)).toEqual([
    'opencode/big-pickle',
    'sonnet',
    'a'.repeat(128),
    null,
    null,
    null,
    null,
    null,
  ])
})
