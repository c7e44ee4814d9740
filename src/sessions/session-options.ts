import { messageOf } from '../shared/message-of.js'
import type { ConfigOption } from '../shared/sessions.js'
import type { OptionPreferences } from './agent-session-options.js'

/**
 * Permission and approval presets. Changing them would disable tools altogether or replace the task's own permission
 * policy, so they are never shown and never applied.
 */
export const HIDDEN_OPTION_CATEGORY = 'mode'

/** One choice of a setting. Without a name it gets its value's, with a capital. */
export const choiceOf = (
  value: string,
  name = value.charAt(0).toUpperCase() + value.slice(1),
  description: string | null = null,
) => ({ value, name, description })

export const isConfigurableOption = (option: Pick<ConfigOption, 'type' | 'category'> | null | undefined): boolean =>
  option?.type === 'select' && option.category !== HIDDEN_OPTION_CATEGORY

export function pickModelOption<Option extends { id: string; category?: string | null }>(
  options: readonly Option[] | null | undefined,
): Option | null {
  if (!Array.isArray(options)) return null
  const list: readonly Option[] = options
  return list.find((option) => option.category === 'model') ?? list.find((option) => option.id === 'model') ?? null
}

/**
 * Returns the model that Codex should change to when it doesn't know the current one. It offers a reasoning effort only
 * for models that it knows; turns on any other model fail on the server.
 */
export function pickKnownCodexModel(options: readonly ConfigOption[] | null | undefined): string | null {
  if (!Array.isArray(options) || options.some((option) => option.category === 'thought_level')) return null
  const model = pickModelOption<ConfigOption>(options)
  return model?.options.find(({ value }) => value && value !== model.currentValue)?.value ?? null
}

interface ConfigurableSession {
  readonly configOptions: readonly ConfigOption[]
  setConfigOption(id: string, value: string): Promise<unknown>
}

/** Applies the user's preferences to a new session. Never rejects: resolves with the errors by config id. */
export async function applyPreferredOptions(
  session: ConfigurableSession,
  preferences: OptionPreferences | null | undefined,
): Promise<Record<string, string>> {
  const errors: [string, string][] = []
  // The model comes first: changing it rebuilds the other options and may reset them.
  const wanted = Object.entries(preferences ?? {})
  wanted.sort(([a], [b]) => Number(b === 'model') - Number(a === 'model'))

  for (const [id, value] of wanted) {
    if (!value) continue
    const option = session.configOptions.find((candidate) => candidate.id === id && isConfigurableOption(candidate))
    if (!option || option.currentValue === value) continue
    if (!option.options.some((choice) => choice.value === value)) continue
    try {
      await session.setConfigOption(id, value)
    } catch (error) {
      errors.push([id, messageOf(error)])
    }
  }
  return Object.fromEntries(errors)
}
