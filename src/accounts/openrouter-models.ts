import type { OpenRouterModel } from '../shared/accounts.js'
import { OPENROUTER_URL } from '../shared/product-constants.js'
import { fieldsOf } from '../shared/read-value.js'

export const DEFAULT_OPENROUTER_MODEL = 'deepseek/deepseek-v4.1-flash-1017'
/** Known to work with the app's tools. */
export const VERIFIED_MODELS = [DEFAULT_OPENROUTER_MODEL]

const LIFETIME_MS = 24 * 60 * 60_000
const REQUEST_TIMEOUT_MS = 30_000

export interface ModelCache {
  /** When the list was fetched; 0 before the first time. */
  at: number
  list: OpenRouterModel[] | null
}

/** Fetches OpenRouter's public model list, without any key, and caches it. */
export async function fetchAllModels({
  cache,
  origin = OPENROUTER_URL,
  fetchImpl = fetch,
}: {
  cache: ModelCache
  origin?: string
  fetchImpl?: typeof fetch
}): Promise<OpenRouterModel[]> {
  if (cache.list && Date.now() - cache.at < LIFETIME_MS) return cache.list
  const response = await fetchImpl(`${origin}/api/v1/models`, {
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  }).catch((cause) => Promise.reject(new Error('모델 목록을 불러오지 못했어요.', { cause })))
  if (!response.ok) throw new Error(`models ${response.status}`)
  const { data } = fieldsOf(await response.json())
  const list = (Array.isArray(data) ? data : []).map(fieldsOf).flatMap((model): OpenRouterModel[] => {
    const { id, supported_parameters: parameters, pricing, context_length: context } = model
    if (typeof id !== 'string') return []
    const tools = Array.isArray(parameters) && parameters.includes('tools')
    return [{ id, tools, pricing, context: typeof context === 'number' ? context : null }]
  })
  Object.assign(cache, { at: Date.now(), list })
  return list
}
