/*
 * Covers the rules that tie models, keys and errors to an OpenCode plan. Most tests work on model
 * ids, whose prefix decides whether a model belongs to Go, to Zen, to OpenRouter or to another
 * login of the user. The rest cover the wording for bad keys and failed requests, and how the plan
 * is found when the environment doesn't name one.
 */
import { expect, it } from 'vitest'
import {
  choosePlan,
  classifyOpencodeError,
  dropOffPlanPreference,
  filterCatalogOptions,
  hasPlanModels,
  keyFormatWarning,
  pickAvailableModel,
  planPrefix,
  planSource,
} from './opencode-plans.js'

const GO = planPrefix('go')
const ZEN = planPrefix('zen')
const modelOption = (...values: string[]) => ({ id: 'model', options: values.map((value) => ({ value })) })

it('takes an unknown plan for the Go plan', () => {
  // "constructor" is inherited by plain objects, so looking it up in the prefix table unchecked
  // would give a function instead of Go's prefix.
  const plans = ['go', 'zen', 'enterprise', 'constructor', undefined]
  expect(plans.map(planPrefix)).toEqual(['opencode-go/', 'opencode/', 'opencode-go/', 'opencode-go/', 'opencode-go/'])
})

it('offers the models of the plan, and those of OpenRouter', () => {
  const effort = { id: 'effort', options: [{ value: 'none' }] }
  // The `effort` option must come through unchanged, because only the option with the id "model"
  // is filtered.
  const catalogue = [modelOption('opencode-go/a', 'opencode/b', 'nvidia/c', 'openrouter/d'), effort]
  expect(filterCatalogOptions(catalogue, GO)).toEqual([modelOption('opencode-go/a', 'openrouter/d'), effort])
  expect(filterCatalogOptions(catalogue, ZEN)).toEqual([modelOption('opencode/b', 'openrouter/d'), effort])
  // Without a plan, the user's other logins are all that she can choose from.
  expect(filterCatalogOptions([modelOption('opencode/b', 'nvidia/c')], GO)).toEqual([modelOption('nvidia/c')])
  expect(filterCatalogOptions(null, GO)).toEqual([])

  // Each string starts with an empty prefix, so '' has to be refused before the comparison or it
  // would report models for no plan.
  expect([GO, ZEN, ''].map((prefix) => hasPlanModels(catalogue, prefix))).toEqual([true, true, false])
  expect(hasPlanModels([modelOption('nvidia/c')], GO)).toBe(false)
  expect(hasPlanModels([modelOption('openrouter/d')], GO)).toBe(true)
  expect(hasPlanModels(undefined, GO)).toBe(false)
})

// With Go in use, `nvidia/c` stays as a model of another login, but `opencode/b` is Zen's and
// goes. The effort beside it is kept.
it.each([
  [
    { model: 'opencode-go/a', effort: 'high' },
    { model: 'opencode-go/a', effort: 'high' },
  ],
  [{ model: 'openrouter/d' }, { model: 'openrouter/d' }],
  [{ model: 'nvidia/c' }, { model: 'nvidia/c' }],
  [{ model: 'opencode/b', effort: 'high' }, { effort: 'high' }],
  [{}, {}],
  [null, {}],
])('forgets a preferred model outside the plan: %j', (preferences, kept) => {
  expect(dropOffPlanPreference(preferences, GO)).toEqual(kept)
})

// The columns are the current model, the saved one, the available ones and the expected move. A
// saved model wins if it is available, even `opencode/big-pickle`, which is never picked unasked.
// In the fifth row `opencode-go/` sorts before `opencode/`, because "-" precedes "/", and
// `c-flash-free` is ruled out, which leaves `d-flash` as the first "flash".
it.each([
  ['a', 'b', ['a', 'b'], null],
  ['x', 'b', ['a', 'b'], 'b'],
  ['x', 'gone', ['opencode-go/a', 'opencode-go/b'], 'opencode-go/a'],
  ['x', 'a', [], null],
  // Nobody has chosen what costs a lot, or what learns from its users.
  [
    'x',
    null,
    ['opencode/a-opus', 'opencode/b-flash', 'opencode-go/c-flash-free', 'opencode-go/d-flash'],
    'opencode-go/d-flash',
  ],
  ['x', null, ['anthropic/a', 'opencode/big-pickle', 'opencode-go/b-contributor', 'opencode-go/c-free'], null],
  ['x', 'opencode/big-pickle', ['opencode/a', 'opencode/big-pickle'], 'opencode/big-pickle'],
])('moves a session to a model that it may use: %s, %s, %j', (current, saved, values, model) => {
  expect(pickAvailableModel(current, saved, values)).toBe(model)
})

it('warns of keys that look old or foreign, as far as the present form is known', () => {
  const keys = ['ocs_1', 'sk-1', 'sk_1', 'other', ' ', null]
  // Eight characters are enough to tell the two warnings apart.
  const known = keys.map((key) => keyFormatWarning(key, 'ocs_')?.slice(0, 8) ?? null)
  expect(known).toEqual([null, '예전 형식 키로', '예전 형식 키로', 'OpenCode', null, null])
  // Without a known prefix an old key can still be recognised by its "sk-", but a foreign one
  // can't.
  expect(keyFormatWarning('sk-1', '')).toContain('에서 새 키를 발급해 주세요.')
  expect(keyFormatWarning('other', '')).toBeNull()
})

// The last two columns are parts of the message with and without an account; a missing model has
// one text for both. "key\nexpired 4010" matches nothing, as "." stops at a line break and 401
// must stand as a whole word.
it.each([
  ['This API key has expired', 'expired', '새 Service Account 키', '새 키를 등록해'],
  ['Invalid params: model not found: opencode-go/x', 'model', '모델을 다시 골라', '모델을 다시 골라'],
  ['Authentication required: provider authentication required', 'auth', 'OPENCODE_PLAN', 'opencode auth login'],
  ['status 401', 'auth', 'OPENCODE_PLAN', 'opencode auth login'],
  ['key\nexpired 4010', null, '', ''],
  [undefined, null, '', ''],
])('%j: tells what is wrong with the key in use', (error, status, withAccount, without) => {
  const found = [true, false].map((hasAccount) => classifyOpencodeError(error, { hasAccount }))
  if (status === null) return expect(found).toEqual([null, null])
  expect(found).toEqual([
    { status, message: expect.stringContaining(withAccount) },
    { status, message: expect.stringContaining(without) },
  ])
})

it('finds the plan of a terminal login', () => {
  // "OpenCode" alone means Zen, but a Go login beside it wins, and so does Go when neither is
  // there.
  const logins = [['OpenCode'], ['Anthropic', 'OpenCode Zen'], ['OpenCode', 'OpenCode Go'], ['Anthropic'], []]
  const lists = logins.map((names) => names.map((provider) => ({ provider })))
  expect(lists.map((list) => choosePlan(undefined, list))).toEqual(['zen', 'zen', 'go', 'go', 'go'])
})

it('tells where the plan comes from', () => {
  // An empty or unknown value counts as unset, so the account decides.
  const cases: [unknown, boolean][] = [
    ['zen', true],
    ['go', false],
    ['', true],
    ['enterprise', true],
    [undefined, false],
  ]
  const sources = cases.map(([value, hasAccount]) => planSource(value, { hasAccount }))
  expect(sources).toEqual(['env', 'env', 'account', 'account', 'login'])
})
