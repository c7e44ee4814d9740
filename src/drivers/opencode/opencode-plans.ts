import type { OptionPreferences } from '../../sessions/agent-session-options.js'
import { OPENROUTER_PREFIX } from '../../shared/openrouter.js'
import { OPENCODE_KEY_PREFIX } from '../../shared/product-constants.js'
import { textOr } from '../../shared/read-value.js'
import type { ConfigOption } from '../../shared/sessions.js'
import type { AccountStatus } from './opencode-config.js'

export type OpencodePlan = 'go' | 'zen'

const PLAN_PREFIX: Readonly<Record<OpencodePlan, string>> = { go: 'opencode-go/', zen: 'opencode/' }
const DEFAULT_PLAN: OpencodePlan = 'go'

const isPlan = (value: unknown): value is OpencodePlan => value === 'go' || value === 'zen'
const beginsWith = (value: unknown, prefixes: readonly string[]) =>
  typeof value === 'string' && prefixes.some((prefix) => value.startsWith(prefix))
/** Whether a model belongs to another login that the user has given OpenCode, or runs on her computer. */
export const isOwnModel = (value: unknown) => !beginsWith(value, [...Object.values(PLAN_PREFIX), OPENROUTER_PREFIX])
/** OpenRouter's models have a separate key, and are available whatever the plan. */
const isUsable = (choice: unknown, prefix: string) =>
  beginsWith((choice as { value?: unknown } | null)?.value, [prefix, OPENROUTER_PREFIX])

export const normalizePlan = (plan: unknown): OpencodePlan => (isPlan(plan) ? plan : DEFAULT_PLAN)

/** Returns the prefix of a plan's model ids. */
export const planPrefix = (plan: unknown): string => PLAN_PREFIX[normalizePlan(plan)]

/** Filters the model choices to those that the plan includes, or without any to those of the user's other logins. */
export function filterCatalogOptions(list: unknown, prefix: string): ConfigOption[] {
  if (!Array.isArray(list)) return []
  return (list as ConfigOption[]).map((option) => {
    if (option?.id !== 'model' || !Array.isArray(option.options)) return option
    const planned = option.options.filter((choice) => isUsable(choice, prefix))
    return { ...option, options: planned.length ? planned : option.options.filter(({ value }) => isOwnModel(value)) }
  })
}

/** False if a key or plan has no models, which is checked at the start of a session instead of its first request. */
export function hasPlanModels(configOptions: unknown, prefix: unknown): boolean {
  if (typeof prefix !== 'string' || !prefix || !Array.isArray(configOptions)) return false
  const options = configOptions as (ConfigOption | null)[]
  const model = options.find((option) => option?.category === 'model' || option?.id === 'model')
  return Array.isArray(model?.options) && model.options.some((choice) => isUsable(choice, prefix))
}

/** Removes a preferred model that the plan doesn't include. */
export function dropOffPlanPreference(
  preferences: OptionPreferences | null | undefined,
  prefix: string,
): OptionPreferences {
  if (typeof preferences !== 'object' || preferences === null) return {}
  const { model, ...others } = preferences
  return !model || isOwnModel(model) || beginsWith(model, [prefix, OPENROUTER_PREFIX]) ? preferences : others
}

/** OpenCode's own free models may learn from what they are told, and so may its cheap ones for "contributors". */
export const MAY_LEARN = /^opencode(-go)?\/(big-pickle|.*-(free|contributor))$/

/** Returns the model that a session must change to; null if it can keep its own, or there is no other. */
export function pickAvailableModel(current: unknown, saved: unknown, values: readonly string[]): string | null {
  if (values.some((value) => value === current)) return null
  // Sorted, Go's flat plan precedes Zen, which bills each use. The cheap models of both are named "flash".
  const paid = values.filter((value) => /^opencode(-go)?\//.test(value) && !MAY_LEARN.test(value)).sort()
  return values.find((value) => value === saved) ?? paid.find((value) => value.includes('flash')) ?? paid[0] ?? null
}

/** Returns a warning about a key that doesn't have the current format. It is saved all the same. */
export function keyFormatWarning(value: unknown, prefix = OPENCODE_KEY_PREFIX): string | null {
  const key = textOr(value, '').trim()
  if (!key || (prefix && key.startsWith(prefix))) return null
  if (/^sk[-_]/.test(key)) {
    const wanted = prefix ? `새 ${prefix} 키` : '새 키'
    return `예전 형식 키로 보여요. OpenCode Console → Settings → Service accounts에서 ${wanted}를 발급해 주세요.`
  }
  if (!prefix) return null
  return `OpenCode Go Service Account 키(${prefix}...) 형식이 아니에요. 콘솔에서 새 키를 발급해 주세요.`
}

const ERRORS: { status: AccountStatus; pattern: RegExp; withAccount: string; withoutAccount?: string }[] = [
  {
    status: 'expired',
    pattern: /key.*expired|expired.*key/i,
    withAccount: `OpenCode 계정 키가 만료됐어요. 설정 → OpenCode에서 새 Service Account 키(${OPENCODE_KEY_PREFIX}...)를 등록해 주세요.`,
    withoutAccount: 'OpenCode 키가 만료됐어요. 설정 → OpenCode에서 새 키를 등록해 주세요.',
  },
  {
    status: 'model',
    pattern: /model not found|unknown model|invalid model/i,
    withAccount:
      '선택한 모델이 지금 OpenCode CLI에 없어요. 설정 → OpenCode에서 opencode-go/... 모델을 다시 골라 주세요.',
  },
  {
    status: 'auth',
    pattern: /authentication required|unauthorized|invalid api key|\b(401|403)\b/i,
    withAccount:
      'OpenCode 계정 키로 인증하지 못했어요. 키가 Go Service Account 키인지, OPENCODE_PLAN=zen이나 Zen 모델이 선택돼 있지 않은지 확인해 주세요.',
    withoutAccount:
      'OpenCode 로그인이 필요해요. 설정 창에서 계정을 등록하거나 터미널에서 opencode auth login을 실행해 주세요.',
  },
]

/** Returns the problem with the current key that a failed request reports; null if the error has another reason. */
export function classifyOpencodeError(
  value: unknown,
  { hasAccount = false } = {},
): { status: AccountStatus; message: string } | null {
  const text = String(value ?? '')
  const found = ERRORS.find(({ pattern }) => pattern.test(text))
  if (!found) return null
  const { status, withAccount, withoutAccount = withAccount } = found
  return { status, message: hasAccount ? withAccount : withoutAccount }
}

/** Returns the plan in use: that of `OPENCODE_PLAN`, else the only one in the terminal's login. "OpenCode" is Zen. */
export function choosePlan(value: unknown, providers: readonly { provider: string }[] | null): OpencodePlan {
  if (isPlan(value)) return value
  const names = (providers ?? []).map(({ provider }) => provider).join(' ')
  return /opencode/i.test(names) && !/opencode\s*go/i.test(names) ? 'zen' : DEFAULT_PLAN
}

/** Returns where the plan in use comes from. `value` is the variable `OPENCODE_PLAN`. */
export function planSource(value: unknown, { hasAccount = false } = {}): 'env' | 'account' | 'login' {
  if (isPlan(value)) return 'env'
  return hasAccount ? 'account' : 'login'
}
