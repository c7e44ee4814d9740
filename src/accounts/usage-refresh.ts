import { ACCOUNT_VENDORS, type AccountUsage, type AccountVendor } from '../shared/accounts.js'
import { messageOf } from '../shared/message-of.js'
import { type Result, refuse } from '../shared/result.js'
import { mergeAccountUsage, type UsageEntry } from './usage-record.js'

export interface UsageSource {
  /** Returns the vendor's current accounts. */
  ids(): string[]
  read(id: string): Promise<UsageEntry[1]>
}

/** Holds the usage of all accounts. Of overlapping refreshes of one vendor, only the newest stores its result. */
export function createUsageRefresh(
  sources: Record<AccountVendor, UsageSource>,
  onChange: (usage: AccountUsage) => void,
) {
  let accountUsage: AccountUsage = { codex: {}, claude: {}, opencode: {} }
  const usageGeneration = { codex: 0, claude: 0, opencode: 0 }

  function store(vendor: AccountVendor, records: AccountUsage[AccountVendor]) {
    accountUsage = { ...accountUsage, [vendor]: records }
    onChange(accountUsage)
  }

  /** Never fails. */
  async function refreshAccountUsage(name: unknown): Promise<Result> {
    const vendor = ACCOUNT_VENDORS.find((known) => known === name)
    if (!vendor) return refuse('지원하지 않는 공급자예요.')
    const generation = ++usageGeneration[vendor]
    const { ids, read } = sources[vendor]
    try {
      const entries = await Promise.all(ids().map(async (id): Promise<UsageEntry> => [id, await read(id)]))
      if (generation === usageGeneration[vendor]) {
        store(vendor, mergeAccountUsage(accountUsage[vendor], entries, new Set(ids())))
      }
      return { ok: true }
    } catch (error) {
      console.warn('[usage] 사용량을 확인하지 못했어요:', messageOf(error))
      return refuse('사용량을 확인하지 못했어요.')
    }
  }

  return {
    get: () => accountUsage,
    refreshAccountUsage,
    async refreshAllUsage() {
      await Promise.all(ACCOUNT_VENDORS.map(refreshAccountUsage))
    },
    /** Called after a login or logout: removes the account's record, and drops the result of a running refresh. */
    invalidateCodexUsage(id: string) {
      usageGeneration.codex++
      const { [id]: _, ...others } = accountUsage.codex
      store('codex', others)
    },
  }
}
