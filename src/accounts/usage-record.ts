import type { UsageRecord, UsageWindow } from '../shared/accounts.js'

export const REQUEST_TIMEOUT_MS = 10_000
/** Returned instead of a record for an account that can't be read at the moment. */
export const USAGE_DEFERRED = Symbol('usage deferred')
export type UsageEntry = readonly [id: string, record: UsageRecord | typeof USAGE_DEFERRED]

export const emptyUsage = (status: UsageRecord['status']): UsageRecord => ({
  status,
  windows: [],
  checkedAt: Date.now(),
})

export const usageOf = (windows: UsageWindow[]): UsageRecord => ({
  ...emptyUsage(windows.length ? 'ok' : 'unavailable'),
  windows,
})

/** Returns one vendor's records after a refresh: a deferred account keeps its last record, a removed one loses it. */
export function mergeAccountUsage(
  previous: Record<string, UsageRecord> | undefined,
  entries: readonly UsageEntry[],
  existingIds: ReadonlySet<string>,
): Record<string, UsageRecord> {
  return Object.fromEntries(
    entries.flatMap(([id, read]) => {
      const record = read === USAGE_DEFERRED ? previous?.[id] : read
      return record && existingIds.has(id) ? [[id, record]] : []
    }),
  )
}
