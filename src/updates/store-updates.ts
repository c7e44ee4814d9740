import type { UpdateStatus } from '../shared/app-state.js'
import { STORE_CATALOG_URL } from '../shared/product-constants.js'
import type { UpdateController } from './auto-update.js'
import { compareVersions, describe, fullText } from './update-text.js'

export interface StoreOptions {
  onStatus(status: UpdateStatus): void
  log?(line: string): void
  currentVersion?: string
  fetchStoreVersion?(): Promise<string | null>
  openStore?(): Promise<void>
}

const PACKAGE_VERSION = /"PackageFullName"\s*:\s*"[^"_]+_(\d+(?:\.\d+){1,3})_/g

/** The highest version that the Store's public catalog lists for a product; null when it lists none. */
export async function fetchStoreVersion(productId: string, { fetchImpl = fetch, timeoutMs = 10_000 } = {}) {
  const query = `bigIds=${encodeURIComponent(productId)}&market=KR&languages=ko-KR`
  const signal = AbortSignal.timeout(timeoutMs)
  const response = await fetchImpl(`${STORE_CATALOG_URL}/v7.0/products?${query}`, { signal })
  if (!response.ok) throw new Error(`Store catalog HTTP ${response.status}`)
  const versions = [...(await response.text()).matchAll(PACKAGE_VERSION)].map(([, version]) => version!)
  const highest = versions.sort(compareVersions).at(-1)
  // The fourth part belongs to the Store.
  return highest?.replace(/^(\d+\.\d+\.\d+)\.0$/, '$1') ?? null
}

/** The Store updates its packages by itself: this only compares versions, and opens the product page. */
export function createStoreUpdates(options: StoreOptions): UpdateController {
  const { onStatus, log, currentVersion = '0.0.0' } = options
  let status: UpdateStatus = { available: false, store: true }
  let lastCheck = 0

  async function look(silent: boolean): Promise<UpdateStatus | null> {
    try {
      const version = await options.fetchStoreVersion?.()
      if (!version) return {}
      const isNewer = compareVersions(version, currentVersion) > 0
      return isNewer ? { available: true, version, phase: 'available' } : { latest: version }
    } catch (error) {
      log?.(`Store 버전 확인 오류: ${fullText(error)}`)
      return silent ? null : { error: describe(error) }
    }
  }

  return {
    async check({ silent = false } = {}) {
      const number = ++lastCheck
      const found = await look(silent)
      if (found && number === lastCheck) {
        // Lists every field, since the app state keeps omitted ones.
        const cleared = { version: undefined, phase: undefined, latest: undefined, error: undefined }
        status = { available: false, store: true, ...cleared, ...found }
        onStatus(status)
      }
      return status
    },
    async install() {
      await options.openStore?.()
      return status
    },
    get status() {
      return status
    },
  }
}
