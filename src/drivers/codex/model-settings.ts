/*
 * Keeps a session's choice of model, reasoning effort and fast mode, and builds the options from
 * what the chosen model's record supports. listModels fetches the records, createModelSettings
 * holds the choice in its closure, and buildCodexConfigOptions makes the list for display from
 * that state on each call. A change of model also adjusts the other two values, so that what is
 * shown and what forTurn sends stay in step.
 */
import { choiceOf } from '../../sessions/session-options.js'
import type { ConfigOption } from '../../shared/sessions.js'
import type { CodexRpcChannel } from './codex-rpc.js'
import type { CodexModelRecord, ModelPage } from './protocol.js'

const PAGE_SIZE = 100
const MODEL_LIST_LIMIT = 500
const FAST_ON = 'on'
const FAST_OFF = 'off'
const FAST_TIER = 'fast'
/** Newer versions list the fast tier under its own name, and accept the old one. */
const FAST_TIER_IDS: readonly unknown[] = [FAST_TIER, 'priority']

const effortsOf = (model: CodexModelRecord | undefined): string[] =>
  (model?.supportedReasoningEfforts ?? []).flatMap(({ reasoningEffort }) => (reasoningEffort ? [reasoningEffort] : []))

const defaultEffort = (model: CodexModelRecord | undefined): string | null =>
  model?.defaultReasoningEffort || effortsOf(model)[0] || null

const supportsFast = (model: CodexModelRecord | undefined): boolean =>
  model?.serviceTiers?.some(({ id }) => FAST_TIER_IDS.includes(id)) ||
  model?.additionalSpeedTiers?.includes(FAST_TIER) ||
  false

/** The settings that the user can change between turns. */
export function buildCodexConfigOptions(
  models: readonly CodexModelRecord[],
  current: string | null,
  effort: string | null,
  fastMode: boolean,
): ConfigOption[] {
  // A current model without a record leaves this undefined, and then neither the effort nor the
  // fast-mode option is added.
  const model = models.find(({ id }) => id === current)
  const choices = models
    .filter(({ hidden }) => !hidden)
    .map(({ id, displayName, description }) => choiceOf(id, displayName || id, description || null))
  // A current model that is hidden or not in the list still needs a choice to match currentValue,
  // so it goes first: gone with a and b gives gone, a, b.
  if (current && !choices.some(({ value }) => value === current)) choices.unshift(choiceOf(current, current))

  const options: ConfigOption[] = [
    {
      id: 'model',
      name: 'Model',
      description: 'Model Codex uses for the session',
      category: 'model',
      type: 'select',
      currentValue: current,
      options: choices,
    },
  ]
  const efforts = effortsOf(model)
  if (efforts.length > 0) {
    options.push({
      id: 'reasoning_effort',
      name: 'Reasoning effort',
      description: 'How much reasoning effort the model should use',
      category: 'thought_level',
      type: 'select',
      currentValue: effort && efforts.includes(effort) ? effort : defaultEffort(model),
      options: efforts.map((value) => choiceOf(value)),
    })
  }
  if (supportsFast(model)) {
    options.push({
      id: 'fast-mode',
      name: 'Fast mode',
      description: '1.5x speed, increased usage',
      category: 'model_config',
      type: 'select',
      currentValue: fastMode ? FAST_ON : FAST_OFF,
      options: [choiceOf(FAST_ON), choiceOf(FAST_OFF)],
    })
  }
  return options
}

export async function listModels(rpc: Pick<CodexRpcChannel, 'request'>): Promise<CodexModelRecord[]> {
  const models: CodexModelRecord[] = []
  let cursor: string | null | undefined
  do {
    const page: ModelPage = await rpc.request('model/list', { ...(cursor && { cursor }), limit: PAGE_SIZE })
    models.push(...(page.data ?? []))
    // Reading ends when no cursor comes back or the limit is reached. The limit is tested between
    // pages and cuts nothing off: at 450 records another page of 100 is read, and 550 are
    // returned.
    cursor = page.nextCursor
  } while (cursor && models.length < MODEL_LIST_LIMIT)
  return models
}

/** The model, effort and fast mode of a session. They are sent with each turn. */
export function createModelSettings(
  models: readonly CodexModelRecord[] = [],
  thread: { model?: string | null; reasoningEffort?: string | null } = {},
) {
  // The thread's own model wins, even if it isn't in the list; then the one marked as default,
  // then the first, and null for an empty list.
  let current = thread.model || (models.find(({ isDefault }) => isDefault) ?? models[0])?.id || null
  let fastMode = false
  // Looked up on each call because current changes; a stored record would go stale after a change
  // of model.
  const record = () => models.find(({ id }) => id === current)
  const offered = (effort: string | null | undefined) =>
    effort && effortsOf(record()).includes(effort) ? effort : null
  // A model that lists no efforts starts with null, even if its record names a default, so forTurn
  // leaves the effort out.
  let effort = offered(thread.reasoningEffort) ?? (effortsOf(record()).length > 0 ? defaultEffort(record()) : null)

  const setters = new Map<string, (value: string) => void>([
    [
      'model',
      (value) => {
        if (!models.some(({ id }) => id === value)) throw new Error('선택할 수 없는 모델이에요.')
        // current must change first, because offered and record below read it. With medium chosen,
        // a move to a model that lists only high and xhigh takes that model's default.
        current = value
        effort = offered(effort) ?? defaultEffort(record())
        // Fast mode can be switched off here but never on: going back to a model with a fast tier
        // leaves it off.
        fastMode &&= supportsFast(record())
      },
    ],
    [
      'reasoning_effort',
      (value) => {
        if (!offered(value)) throw new Error('이 모델이 지원하지 않는 추론 강도예요.')
        effort = value
      },
    ],
    [
      'fast-mode',
      (value) => {
        if (value !== FAST_ON && value !== FAST_OFF) throw new Error('모르는 값이에요.')
        fastMode = value === FAST_ON
      },
    ],
  ])

  return {
    get model() {
      return current
    },
    options: () => buildCodexConfigOptions(models, current, effort, fastMode),
    set(id: string, value: string) {
      const set = setters.get(id)
      if (!set) throw new Error('모르는 설정이에요.')
      set(value)
    },
    /** The fields for the next turn. Codex keeps a tier until it is changed, so the normal one is sent, too. */
    forTurn: () => ({
      ...(current && { model: current }),
      ...(effort && { effort }),
      serviceTier: fastMode ? FAST_TIER : null,
    }),
  }
}
