/*
 * Keeps the model, effort and fast mode chosen for a running Claude, and builds the list of
 * options from them. A change goes to the query first, and the local value follows once that call
 * has succeeded. Changing the model can also reset the other two, so the options should be read
 * again after each change.
 */
import type { ModelInfo } from '@anthropic-ai/claude-agent-sdk'
import { choiceOf } from '../../sessions/session-options.js'
import type { ConfigOption } from '../../shared/sessions.js'
import type { ClaudeQuery } from './sdk.js'

/** Leaves the choice to Claude Code, for the model and for the effort. */
export const DEFAULT_VALUE = 'default'

type Model = Partial<ModelInfo> & { value: string }
type Effort = NonNullable<Parameters<ClaudeQuery['applyFlagSettings']>[0]['effortLevel']>

/**
 * Gives an empty list for an unknown model, for one without effort support and for one that names
 * no levels, so callers needn't tell these apart.
 */
const effortLevels = (model: Model | undefined): string[] =>
  (model?.supportsEffort === true && model.supportedEffortLevels) || []

/** The settings that the user can change while Claude runs. */
export function buildClaudeConfigOptions(
  models: readonly Model[],
  current: string,
  effort: string,
  fast: boolean,
): ConfigOption[] {
  // If `current` isn't among the models, this is undefined and only the model option is built.
  const model = models.find(({ value }) => value === current)
  const options: ConfigOption[] = [
    {
      id: 'model',
      name: 'Model',
      description: 'AI model to use',
      category: 'model',
      type: 'select',
      currentValue: current,
      options: models.map(({ value, displayName, description, resolvedModel }) =>
        choiceOf(value, displayName || value, (value === DEFAULT_VALUE && resolvedModel) || description || null),
      ),
    },
  ]
  const levels = effortLevels(model)
  if (levels.length) {
    options.push({
      id: 'effort',
      name: 'Effort',
      description: 'Available effort levels for this model',
      category: 'thought_level',
      type: 'select',
      currentValue: levels.includes(effort) ? effort : DEFAULT_VALUE,
      options: [DEFAULT_VALUE, ...levels].map((level) => choiceOf(level)),
    })
  }
  // Without support the option is left out entirely, rather than shown as "off".
  if (model?.supportsFastMode) {
    options.push({
      id: 'fast',
      name: 'Fast mode',
      description: 'Faster output, increased usage',
      category: 'model_config',
      type: 'select',
      currentValue: fast ? 'on' : 'off',
      options: [choiceOf('on'), choiceOf('off')],
    })
  }
  return options
}

/** The model, effort and fast mode that a running Claude is set to. */
export function createModelSettings({ models, fast }: { models: readonly Model[]; fast: boolean }) {
  let model = DEFAULT_VALUE
  let effort = DEFAULT_VALUE

  async function setModel(query: ClaudeQuery, value: string) {
    const chosen = models.find((candidate) => candidate.value === value)
    // Checked before the query is touched, so an unknown model changes nothing.
    if (!chosen) throw new Error('선택할 수 없는 모델이에요.')
    // The SDK gets undefined for the default, because "default" stands for leaving the choice to
    // Claude Code.
    await query.setModel(value === DEFAULT_VALUE ? undefined : value)
    model = value
    // A setting that the new model doesn't support is reset to its default.
    if (effort !== DEFAULT_VALUE && !effortLevels(chosen).includes(effort)) {
      // For example, effort "low" is reset on a model that offers "medium" and "high", while
      // "high" would be kept.
      effort = DEFAULT_VALUE
      await query.applyFlagSettings({ effortLevel: null })
    }
    if (fast && !chosen.supportsFastMode) {
      fast = false
      await query.applyFlagSettings({ fastMode: false })
    }
  }

  return {
    // A getter, because `model` is reassigned: a plain property would keep the value from
    // creation.
    get model() {
      return model
    },
    options: () => buildClaudeConfigOptions(models, model, effort, fast),
    async set(query: ClaudeQuery, id: string, value: string) {
      if (id === 'model') {
        await setModel(query, value)
      } else if (id === 'effort') {
        // Null clears the effort level, just as the reset in `setModel` does.
        await query.applyFlagSettings({ effortLevel: value === DEFAULT_VALUE ? null : (value as Effort) })
        effort = value
      } else if (id === 'fast') {
        await query.applyFlagSettings({ fastMode: value === 'on' })
        fast = value === 'on'
      } else {
        throw new Error('모르는 설정이에요.')
      }
    },
  }
}
