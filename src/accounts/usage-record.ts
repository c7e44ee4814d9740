import type { UsageRecord, UsageWindow } from '../shared/accounts.js'

export const REQUEST_TIMEOUT_MS = 10_000
/** Stands in for the record of an account that can't be read right now. */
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

/** One vendor's records after a pass: a deferred account keeps its last one, and removed accounts go. */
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
