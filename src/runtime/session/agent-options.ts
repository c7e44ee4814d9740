import { withTimeout } from '../../base/with-timeout.js'
import {
  dropOffPlanPreference,
  filterCatalogOptions,
  isOwnModel,
  pickAvailableModel,
  planPrefix,
} from '../../drivers/opencode/opencode-plans.js'
import { MODELS, modelIdOf } from '../../drivers/quorlix/quorlix-engine.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import type { OptionPreferences } from '../../sessions/agent-session-options.js'
import { isConfigurableOption, pickModelOption } from '../../sessions/session-options.js'
import type { OnboardingState } from '../../setup/onboarding-store.js'
import type { SessionOption } from '../../shared/app-state.js'
import { messageOf } from '../../shared/message-of.js'
import { OPENROUTER_PREFIX } from '../../shared/openrouter.js'
import type { Result } from '../../shared/result.js'
import { refuse } from '../../shared/result.js'
import { type ConfigOption, isVendorId, VENDOR_IDS, type VendorId } from '../../shared/sessions.js'
import type { ConversationRecord } from '../../shared/tasks.js'
import type { TaskContext } from '../task-context.js'

const CHANGE_MS = 10_000

const toSessionOption = ({ id, name, category, currentValue, options }: ConfigOption): SessionOption => ({
  id,
  name: name || id,
  category: category ?? null,
  current: currentValue || null,
  options: options.map(({ value, name, description }) => ({ value, name, description: description ?? null })),
})

/** Holds the settings that each vendor's sessions offer, and the user's choices. */
export function createAgentOptions(
  { state }: Pick<TaskContext, 'state'>,
  onboarding: Pick<OnboardingState, 'prefs' | 'setOption'>,
  record: Pick<ConversationRecord, 'vendor' | 'model'> | null,
) {
  const optionPreferences = Object.fromEntries(
    VENDOR_IDS.map((vendor) => [vendor, onboarding.prefs(vendor)]),
  ) as Record<VendorId, OptionPreferences>
  // A conversation keeps its model, but none of the free ones with which earlier versions began unasked.
  if (record?.vendor && record.model && !/^opencode(\/big-pickle|-go\/.*-free)$/.test(record.model))
    optionPreferences[record.vendor] = { ...optionPreferences[record.vendor], model: record.model }
  /** No entry: the vendor's options have not been read yet. An empty list: it offers none. */
  const optionCatalog: Partial<Record<VendorId, SessionOption[]>> = {}
  /** The task's newest session, which may still start or be over. */
  let newest: AgentSessionBase | null = null

  const opencodePrefix = () => planPrefix(state.get().opencode.plan)
  const sessionOf = (vendor: VendorId) =>
    newest && !newest.disposed && !newest.exited && newest.opts.vendor === vendor ? newest : null

  const vendorPrefs = (vendor: VendorId): OptionPreferences =>
    vendor === 'opencode'
      ? dropOffPlanPreference(optionPreferences.opencode, opencodePrefix())
      : optionPreferences[vendor]

  function shownOptions(vendor: VendorId): SessionOption[] {
    const catalog = optionCatalog[vendor] ?? []
    const shown = vendor === 'opencode' ? filterCatalogOptions(catalog, opencodePrefix()) : catalog
    const live = sessionOf(vendor)?.configOptions
    return (shown as SessionOption[]).map((option) => {
      const inForce = live?.find(({ id }) => id === option.id)
      return {
        ...option,
        current: inForce ? inForce.currentValue || null : optionPreferences[vendor][option.id] || option.current,
      }
    })
  }

  function refreshOptions() {
    const sessionOptions = Object.fromEntries(VENDOR_IDS.map((vendor) => [vendor, shownOptions(vendor)]))
    const models = Object.fromEntries(
      VENDOR_IDS.map((vendor) => {
        const model = pickModelOption(sessionOptions[vendor])
        // An OpenRouter model is chosen without a catalog, and every change of keys drops that.
        const saved = optionPreferences[vendor].model
        const current = model?.current ?? (saved?.startsWith(OPENROUTER_PREFIX) ? saved : null)
        return [vendor, { current, options: model?.options ?? [] }]
      }),
    )
    state.set({ sessionOptions, models })
  }

  function rememberOptions(vendor: VendorId, configOptions: ConfigOption[]) {
    const offered = configOptions.filter(isConfigurableOption)
    // An answer without options doesn't replace a known list.
    if (offered.length > 0 || !optionCatalog[vendor]?.length) optionCatalog[vendor] = offered.map(toSessionOption)
  }

  function captureOptions(vendor: VendorId, configOptions: ConfigOption[]) {
    rememberOptions(vendor, configOptions)
    refreshOptions()
  }

  /** Returns why the value can't be chosen; null when it can. */
  function refusalOf(vendor: VendorId, id: string, value: string | null): string | null {
    if (vendor === 'quorlix') {
      if (state.get().turn.running) return '답변이 끝난 뒤 모델이나 추론 강도를 바꿔 주세요.'
      if (id === 'model' && value && !modelIdOf(value, MODELS)) return '선택할 수 없는 모델이에요.'
    }
    const option = shownOptions(vendor).find((shown) => shown.id === id)
    if (!option) return optionCatalog[vendor] ? '모르는 설정이에요.' : null
    if (!value || option.options.some((choice) => choice.value === value)) return null
    // The many models of OpenRouter are in no list.
    return vendor === 'opencode' && value.startsWith(OPENROUTER_PREFIX) ? null : '모르는 값이에요.'
  }

  return {
    vendorPrefs,
    refreshOptions,

    /** Sends the user's later choices to this session. */
    follow(session: AgentSessionBase) {
      newest = session
    },

    /** Shows a session's options in the pickers. */
    captureSessionOptions: (session: AgentSessionBase) =>
      captureOptions(session.opts.vendor as VendorId, session.configOptions),
    captureOptions,
    hasCatalog: (vendor: VendorId) => optionCatalog[vendor] !== undefined,

    /** Drops a vendor's options until its next session or check reports them again. */
    forgetOptions(vendor: VendorId) {
      delete optionCatalog[vendor]
      refreshOptions()
    },

    /** Changes a new OpenCode session from the user's own default to a model of the plan. */
    async applyOpencodeModel(session: AgentSessionBase) {
      const prefix = opencodePrefix()
      const model = pickModelOption<ConfigOption>(session.configOptions)
      if (!model || model.currentValue?.startsWith(OPENROUTER_PREFIX)) return
      const values = model.options.map(({ value }) => value).filter((value) => value.startsWith(prefix))
      const saved = vendorPrefs('opencode').model
      // A session that started before its plan was known didn't get the saved model.
      const isMissed = values.some((value) => value === saved) && saved !== session.opts.options?.model
      // Zen bills each use, and a model of the user's own settings may run on her computer.
      if (!isMissed && prefix === planPrefix('zen') && isOwnModel(model.currentValue)) return
      const target = pickAvailableModel(isMissed ? null : model.currentValue, saved, values)
      if (!target) return
      // Without a limit an agent that doesn't answer would keep every later session waiting.
      await withTimeout(session.setConfigOption(model.id, target), CHANGE_MS, '모델 변경 응답이 없어요.')
    },

    /** Changes a setting: first in the running session, and for later ones only if that accepts it. */
    async setOption(vendor: unknown, id: unknown, value: unknown): Promise<Result> {
      if (!isVendorId(vendor)) return refuse('알 수 없는 벤더')
      if (typeof id !== 'string' || !id) return refuse('알 수 없는 설정')
      /** null: the agent's own default. */
      const next = typeof value === 'string' && value ? value : null
      const refusal = refusalOf(vendor, id, next)
      if (refusal) return refuse(refusal)

      const session = sessionOf(vendor)
      if (next && session?.configOptions.some((option) => option.id === id)) {
        try {
          await withTimeout(session.setConfigOption(id, next), CHANGE_MS, '설정 변경 응답이 없어요.')
        } catch (error) {
          refreshOptions()
          return refuse(messageOf(error))
        }
        if (sessionOf(vendor) === session) rememberOptions(vendor, session.configOptions)
      }
      optionPreferences[vendor] = { ...optionPreferences[vendor], [id]: next }
      // A session that is still starting applies them at the end.
      if (session) session.opts.options = vendorPrefs(vendor)
      refreshOptions()
      try {
        onboarding.setOption(vendor, id, next)
      } catch (error) {
        console.warn('[options] 선택을 저장하지 못했어요:', messageOf(error))
      }
      return { ok: true }
    },
  }
}

export type AgentOptions = ReturnType<typeof createAgentOptions>
