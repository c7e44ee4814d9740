/*
 * Runs the settings object against three models: a has efforts and a fast tier, b has efforts
 * only, and c is hidden. The first two tests change settings and compare both the options on
 * display and the fields for the next turn; the last drives listModels with a fake request.
 */
import { expect, it } from 'vitest'
import { createModelSettings, listModels } from './model-settings.js'
import type { CodexModelRecord } from './protocol.js'

const efforts = (...names: string[]) => names.map((reasoningEffort) => ({ reasoningEffort }))
const MODELS: CodexModelRecord[] = [
  {
    id: 'a',
    isDefault: true,
    supportedReasoningEfforts: efforts('low', 'medium'),
    defaultReasoningEffort: 'medium',
    serviceTiers: [{ id: 'priority' }],
  },
  { id: 'b', supportedReasoningEfforts: efforts('high', 'xhigh'), defaultReasoningEffort: 'high' },
  { id: 'c', hidden: true },
]
/**
 * Reduces each option to its id, value and comma-joined choice names, so that a setting that is
 * not offered shows as a missing row.
 */
const shown = (settings: ReturnType<typeof createModelSettings>) =>
  settings.options().map(({ id, currentValue, options }) => [id, currentValue, options.map(({ name }) => name).join()])

it('offers what the model can do, and takes the rest back when the model changes', () => {
  const settings = createModelSettings(MODELS)
  settings.set('fast-mode', 'on')
  settings.set('reasoning_effort', 'low')
  expect(shown(settings)).toEqual([
    ['model', 'a', 'a,b'],
    ['reasoning_effort', 'low', 'Low,Medium'],
    ['fast-mode', 'on', 'On,Off'],
  ])
  expect(settings.forTurn()).toEqual({ model: 'a', effort: 'low', serviceTier: 'fast' })

  // b lists neither low nor a fast tier, so the effort becomes its default, high, and the
  // fast-mode row disappears.
  settings.set('model', 'b')
  expect(shown(settings)).toEqual([
    ['model', 'b', 'a,b'],
    ['reasoning_effort', 'high', 'High,Xhigh'],
  ])
  // Codex would keep the fast tier if the field were omitted.
  expect(settings.forTurn()).toEqual({ model: 'b', effort: 'high', serviceTier: null })
})

it('refuses what it does not offer, and shows a model that it does not know', () => {
  // No record matches gone, so its efforts are unknown: low is discarded and forTurn omits the
  // effort.
  const settings = createModelSettings(MODELS, { model: 'gone', reasoningEffort: 'low' })
  expect(shown(settings)).toEqual([['model', 'gone', 'gone,a,b']])
  expect(settings.forTurn()).toEqual({ model: 'gone', serviceTier: null })
  expect(() => settings.set('model', 'other')).toThrow('선택할 수 없는 모델이에요.')
  expect(() => settings.set('reasoning_effort', 'low')).toThrow('이 모델이 지원하지 않는 추론 강도예요.')
  expect(() => settings.set('fast-mode', 'true')).toThrow('모르는 값이에요.')
  expect(() => settings.set('mode', 'plan')).toThrow('모르는 설정이에요.')
})

it('reads the list of models page by page, but not forever', async () => {
  const asked: unknown[] = []
  // Each page holds 200 records whatever limit was asked for, so the total goes 200, 400, 600, and
  // reading stops at the first total of 500 or more although a cursor is still given.
  const data = Array.from({ length: 200 }, (_, index) => ({ id: `${index}` }))
  const request = async <Answer>(_method: string, params?: object) => {
    asked.push(params)
    return { data, nextCursor: `${asked.length}` } as Answer
  }
  expect(await listModels({ request })).toHaveLength(600)
  expect(asked).toEqual([{ limit: 100 }, { cursor: '1', limit: 100 }, { cursor: '2', limit: 100 }])
})
