/*
 * Checks which wording wins when an agent's setting, value or model gets its name on screen: the
 * app's own labels come first, then the agent's words, then the bare id. Models are the exception
 * and keep their own names, shortened.
 */
import { expect, it } from 'vitest'
import { headerModelName, optionLabel, optionValueLabel, shortModelName } from './option-words.js'

// The id `constructor` must not hit a member that plain objects inherit, so this row falls through
// to the agent's name.
it.each([
  [{ id: 'thinking', category: 'thought_level', name: 'Effort' }, '추론 강도'],
  [{ id: 'fast', category: 'model_config', name: 'Fast' }, '빠른 모드'],
  [{ id: 'tier', category: 'model_config' }, '모델 설정'],
  [{ id: 'constructor', category: 'new', name: 'New thing' }, 'New thing'],
  [{ id: 'solo' }, 'solo'],
  [null, ''],
])('names the option %j', (option, name) => {
  expect(optionLabel(option)).toBe(name)
})

it('names values: a known one beats the agent’s own word, models keep theirs', () => {
  const option = { id: 'effort' }
  // With the category `model`, the value `high` is not translated. Only the last bracket is
  // removed, so `(a)` stays.
  expect([
    optionValueLabel(option, { value: 'xhigh', name: 'Extra high' }),
    optionValueLabel(option, { value: 'turbo', name: 'Turbo' }),
    optionValueLabel({ category: 'model' }, { value: 'high', name: 'Opus (1M context)' }),
    optionValueLabel(option, null),
    shortModelName('Muse (a) (b)'),
  ]).toEqual(['매우 높음', 'Turbo', 'Opus', '', 'Muse (a)'])
})

// A description replaces the name only for a default entry and only if it looks like an id; "Fast
// and good." has spaces.
it.each([
  ['claude', { value: 'default', name: 'Default (recommended)', description: 'claude-opus-5-5' }, 'Claude Opus 5.5'],
  ['claude', { value: 'default', name: '기본 (권장)', description: 'claude-fable-5' }, 'Claude Fable 5'],
  // A date follows, not a second number.
  ['claude', { value: 'default', description: 'claude-opus-5-20260501' }, 'Claude Opus 5'],
  ['claude', { value: 's', name: 'Sonnet 5.5', description: 'Fast and good.' }, 'Claude Sonnet 5.5'],
  ['codex', { value: 'x', name: 'Default', description: 'gpt-5.6-sol' }, 'gpt-5.6-sol'],
  ['opencode', { value: 'x', name: 'opencode-go/Muse Ember 1.1 Free' }, 'Muse Ember 1.1 Free'],
  ['codex', null, ''],
])('heads a %s chat with the model that runs', (vendor, model, name) => {
  expect(headerModelName(vendor, model)).toBe(name)
})
