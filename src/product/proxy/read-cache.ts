import { fieldsOf, isRecord } from '../../shared/read-value.js'
import type { ToolResult } from './tool-result.js'

const MAX_CACHED = 50
const CACHE_TTL_MS = 10_000
/** A job that is still running: the agent asks again for its end. Matches within quoted texts as well. */
const UNFINISHED_JOB = /status\\*"\s*:\s*\\*"(queued|running)\\*"/i

const inKeyOrder = (_key: string, value: unknown) =>
  isRecord(value) ? Object.fromEntries(Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1))) : value

/** Returns the same key for the same tool and arguments, in whatever order the agent wrote their members. */
export const cacheKey = (tool: string, values: object = {}) => `${tool}:${JSON.stringify(values, inKeyOrder)}`

/**
 * Caches the answers of reading tools for some seconds: agents often repeat a lookup within one answer. An answer whose
 * stored tables were removed is dropped.
 */
export function createReadCache(isStored: (handle: string) => boolean) {
  const cached = new Map<string, { at: number; response: ToolResult }>()

  return {
    clear: () => cached.clear(),

    get(key: string, now = Date.now()): ToolResult | null {
      const entry = cached.get(key)
      if (!entry) return null
      const { handle } = fieldsOf(entry.response.structuredContent?._proxy)
      if (now - entry.at < CACHE_TTL_MS && (typeof handle !== 'string' || isStored(handle))) return entry.response
      cached.delete(key)
      return null
    },

    set(key: string, response: ToolResult, now = Date.now()) {
      cached.delete(key)
      if (UNFINISHED_JOB.test(JSON.stringify(response))) return
      for (const [oldest, { at }] of cached) {
        if (now - at < CACHE_TTL_MS && cached.size < MAX_CACHED) break
        cached.delete(oldest)
      }
      cached.set(key, { at: now, response })
    },
  }
}
