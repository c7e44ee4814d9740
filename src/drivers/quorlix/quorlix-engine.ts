import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { APP_ROOT } from '../../sessions/executables/vendor-binary.js'
import { messageOf } from '../../shared/message-of.js'
import type { ConfigOption } from '../../shared/sessions.js'

/** The free engine is presented as one product with one model, whichever engine model answers. */

/** The engine's models that users see, under the brand's own names. */
export const MODEL_NAMES: Readonly<Record<string, string>> = { 'big-pickle': 'Tavoni' }
export const MODELS: readonly string[] = Object.keys(MODEL_NAMES)
export const MODEL = 'big-pickle'
/** Retry a request that failed before anything was shown. Never shown or offered as a choice. */
export const FALLBACK_MODELS: readonly string[] = ['mimo-v2.5-free']
export const ENGINE_MODELS: readonly string[] = [...MODELS, ...FALLBACK_MODELS]

const PROVIDER_PREFIX = 'opencode/'
/** Returns a model's id in the engine's options and requests. */
export const modelValue = (id: string): string => `${PROVIDER_PREFIX}${id}`
/** Returns the model of such a value if it is in the list; null otherwise. */
export const modelIdOf = (value: unknown, models: readonly string[]): string | null =>
  models.find((id) => modelValue(id) === value) ?? null

const { resourcesPath } = process as { resourcesPath?: string }

/**
 * Returns the path of the engine's program: within the packaged app, or where the release tooling puts it in a
 * checkout.
 */
export function enginePath({ resources = resourcesPath, appRoot = APP_ROOT } = {}): string {
  const packaged = resources && join(resources, 'quorlix-engine', 'opencode-engine')
  return packaged && existsSync(packaged) ? packaged : join(appRoot, 'vendor', 'opencode', 'opencode-engine')
}

/** The engine is built for Apple Silicon only. */
export const supported = (platform: string = process.platform, arch: string = process.arch): boolean =>
  platform === 'darwin' && arch === 'arm64'

export const UNSUPPORTED_COMPUTER = 'Quorlix Tavoni는 Apple Silicon Mac에서 사용할 수 있어요.'

/** Throws the message for the user when the free engine may not be used. */
export function assertQuorlixAccess(onboarding: { hasQuorlixConsent(): boolean }, isSupported = supported()): void {
  if (!isSupported) throw new Error(UNSUPPORTED_COMPUTER)
  if (!onboarding.hasQuorlixConsent()) throw new Error('설정에서 Quorlix Tavoni의 데이터 사용에 동의해 주세요.')
}

/** The state of a session, as the engine's service reports it. */
export interface EngineStatus {
  type?: string
  message?: string
  action?: { reason?: string }
}

const LIMIT = /429|rate.?limit|free usage exceeded/i
const UNAVAILABLE = /endpoint is unavailable|service unavailable/i

/**
 * The engine would retry even after a reached limit or during an outage. Returns the error for those, and null for a
 * temporary failure.
 */
export function providerRetryError(status: EngineStatus | null | undefined): Error | null {
  if (status?.type !== 'retry') return null
  const message = String(status.message ?? '')
  if (status.action?.reason === 'free_tier_limit' || LIMIT.test(message) || /FreeUsageLimit/i.test(message)) {
    return new Error('무료 모델 사용 한도 초과 (429)')
  }
  if (!UNAVAILABLE.test(message)) return null
  const error = new Error('모델 제공 서버를 일시적으로 사용할 수 없어요.')
  return Object.assign(error, { code: 'PROVIDER_UNAVAILABLE' })
}

/** True if another model may succeed after this failure. */
export function canRetryWithAnotherModel(error: unknown): boolean {
  if ((error as { code?: unknown } | null)?.code === 'PROVIDER_UNAVAILABLE') return true
  const message = messageOf(error)
  return LIMIT.test(message) || UNAVAILABLE.test(message) || /timeout|timed out|응답 시간 초과/i.test(message)
}

const DESCRIPTIONS: [RegExp, string][] = [
  [
    /429|FreeUsageLimit|rate.?limit/i,
    '무료 모델의 사용 한도에 도달했어요. 잠시 후 다시 시도하거나 다른 에이전트를 선택해 주세요.',
  ],
  [
    /endpoint is unavailable|service unavailable|모델 제공 서버/i,
    '모델 제공 서버에 일시적인 문제가 있어요. 다른 모델을 선택하거나 잠시 후 다시 시도해 주세요.',
  ],
  [/timeout|timed out|시간 초과/i, '무료 모델의 응답이 늦어 요청을 중지했어요. 잠시 후 다시 시도해 주세요.'],
]

/** Returns the message for the user. It contains nothing of the engine's own text, which may name a model. */
export function describeQuorlixError(message: unknown): string {
  const text = messageOf(message)
  const found = DESCRIPTIONS.find(([pattern]) => pattern.test(text))
  return found?.[1] ?? 'Quorlix Tavoni에 연결하지 못했어요. 잠시 후 다시 시도해 주세요.'
}

/** Returns the engine's options as users see them: one model under its brand name, and no effort setting. */
export function publicOptions(options: readonly ConfigOption[] | null | undefined): ConfigOption[] {
  const shown = (options ?? []).filter(
    ({ id, category }) => category !== 'mode' && category !== 'thought_level' && id !== 'effort',
  )
  return shown.map((option) => {
    if (option.id !== 'model') return option
    const models = MODELS.flatMap((id) => {
      const choice = option.options?.find(({ value }) => value === modelValue(id))
      return choice ? [{ ...choice, name: MODEL_NAMES[id]! }] : []
    })
    return { ...option, currentValue: modelValue(MODEL), options: models }
  })
}
