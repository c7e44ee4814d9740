/*
 * Drives the settings through a fake query that records each call in order. The recorded calls
 * show what Claude is told, and `options()` shows what the user would see, so a mismatch between
 * the two fails the test.
 */
import { expect, it } from 'vitest'
import { createModelSettings } from './model-settings.js'
import type { ClaudeQuery } from './sdk.js'

/**
 * The three models differ in what they support: `default` has effort and fast mode, `y` has effort
 * without "low" and no fast mode, and `z` has neither.
 */
const MODELS = [
  {
    value: 'default',
    displayName: 'Default',
    description: 'x',
    resolvedModel: 'model-x',
    supportsEffort: true,
    supportedEffortLevels: ['low' as const, 'high' as const],
    supportsFastMode: true,
  },
  { value: 'y', description: '', supportsEffort: true, supportedEffortLevels: ['medium' as const, 'high' as const] },
  { value: 'z' },
]

it('changes the settings of a running Claude, and resets what a new model lacks', async () => {
  const calls: unknown[] = []
  const query = {
    setModel: async (model?: string) => void calls.push(['model', model]),
    applyFlagSettings: async (settings: object) => void calls.push(settings),
  } as unknown as ClaudeQuery
  const settings = createModelSettings({ models: MODELS, fast: false })
  const values = () => Object.fromEntries(settings.options().map(({ id, currentValue }) => [id, currentValue]))

  expect(settings.options().map(({ category, options }) => [category, options.map(({ value }) => value)])).toEqual([
    ['model', ['default', 'y', 'z']],
    ['thought_level', ['default', 'low', 'high']],
    ['model_config', ['on', 'off']],
  ])
  // The default entry shows its resolved model instead of its description "x". An empty or absent
  // description becomes null.
  expect(settings.options()[0]?.options.map(({ name, description }) => [name, description])).toEqual([
    ['Default', 'model-x'],
    ['y', null],
    ['z', null],
  ])

  await settings.set(query, 'effort', 'high')
  await settings.set(query, 'fast', 'on')
  // `y` also offers "high", so the effort stays and only fast mode is reset. Moving on to `z` then
  // resets the effort.
  await settings.set(query, 'model', 'y')
  expect(values()).toEqual({ model: 'y', effort: 'high' })
  await settings.set(query, 'model', 'z')
  await settings.set(query, 'model', 'default')
  expect(values()).toEqual({ model: 'default', effort: 'default', fast: 'off' })
  expect(calls).toEqual([
    { effortLevel: 'high' },
    { fastMode: true },
    ['model', 'y'],
    { fastMode: false },
    ['model', 'z'],
    { effortLevel: null },
    ['model', undefined],
  ])
  await expect(settings.set(query, 'model', 'unknown')).rejects.toThrow('선택할 수 없는 모델이에요.')
  await expect(settings.set(query, 'other', 'x')).rejects.toThrow('모르는 설정이에요.')
})
