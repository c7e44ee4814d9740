import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { CODEX_START_FAILED } from '../accounts/codex/codex-mcp-sync.js'
import { syncCodexProfile } from '../accounts/codex/codex-profiles.js'
import { singleFlight } from '../base/single-flight.js'
import { findVendorBinary, VENDOR_FILES } from '../sessions/executables/vendor-binary.js'
import { parseSemver, SKIP } from '../sessions/executables/versions.js'
import type { VendorBinary } from '../shared/diagnosis.js'
import { messageOf } from '../shared/message-of.js'
import { fieldsOf } from '../shared/read-value.js'
import { updateClaudeRuntime, updateCodexRuntime } from './runtime-updates.js'
import { copyShippedExecutable } from './shipped-executables.js'

export const RUNTIMES = {
  claude: { dirEnv: VENDOR_FILES.claude.runtimes, update: updateClaudeRuntime },
  codex: { dirEnv: VENDOR_FILES.codex.runtimes, update: updateCodexRuntime },
}
export type ManagedVendor = keyof typeof RUNTIMES
const MANAGED_VENDORS = ['claude', 'codex'] as const

/**
 * Marks a version so that it is neither chosen nor downloaded again, and removes its folder unless a session still runs
 * on it. Returns false when the folder never held that version.
 */
export function quarantineRuntime(dir: string, version: string | null, { inUse = false } = {}): boolean {
  if (!version || !parseSemver(version)) return false
  const [folder, marker] = [join(dir, version), join(dir, SKIP + version)]
  // Two tasks may fail with the same version: the second one may retry, too.
  if (!existsSync(folder)) return existsSync(marker)
  writeFileSync(marker, '')
  try {
    if (!inUse) rmSync(folder, { recursive: true, force: true })
  } catch (error) {
    console.warn(`[runtime] ${version} 폴더는 다음에 지워요:`, messageOf(error))
  }
  return true
}

/** Downloads newer versions of the agents' executables than those shipped with the app, and quarantines broken ones. */
export function createManagedExecutables(
  app: {
    userDataDir: string
    /** The versions that the open sessions run on. */
    versionsInUse(vendor: ManagedVendor): string[]
    onInstalled(vendor: ManagedVendor, version: string): void
  },
  {
    environment = process.env,
    runtimes = RUNTIMES,
    findBinary = findVendorBinary,
    sync = syncCodexProfile,
    isStorePackage = Boolean(process.windowsStore),
    copyShipped = copyShippedExecutable,
  } = {},
) {
  const dirOf = (vendor: ManagedVendor) => join(app.userDataDir, `${vendor}-runtime`)
  for (const vendor of MANAGED_VENDORS) environment[runtimes[vendor].dirEnv] = dirOf(vendor)

  /** Never fails: the app continues with the executables that it has. */
  async function eachVendor(what: string, work: (vendor: ManagedVendor) => Promise<void>) {
    for (const vendor of MANAGED_VENDORS) {
      await work(vendor).catch((error) => console.warn(`[${vendor}-runtime] ${what} 실패:`, messageOf(error)))
    }
  }
  // At once: the agents of a Store package run from here.
  const copied = isStorePackage && eachVendor('복사', copy)

  async function copy(vendor: ManagedVendor) {
    const version = await copyShipped(vendor, { dir: dirOf(vendor), keep: () => app.versionsInUse(vendor) })
    if (version) app.onInstalled(vendor, version)
  }

  function quarantineVersion(vendor: ManagedVendor, version: string | null) {
    try {
      const inUse = app.versionsInUse(vendor).some((used) => used === version)
      return quarantineRuntime(dirOf(vendor), version, { inUse })
    } catch (error) {
      console.warn(`[${vendor}-runtime] ${version} 버전을 빼 두지 못했어요:`, messageOf(error))
      return false
    }
  }

  async function update(vendor: ManagedVendor) {
    const dir = dirOf(vendor)
    // A version that was quarantined while a session ran on it can be removed by now.
    const markers = existsSync(dir) ? readdirSync(dir).filter((name) => name.startsWith(SKIP)) : []
    for (const marker of markers) quarantineVersion(vendor, marker.slice(SKIP.length))
    const binary = await findBinary(vendor, { env: environment })
    const currentVersion = binary.ok ? binary.version : null
    const keep = () => app.versionsInUse(vendor)
    const result = await runtimes[vendor].update({ dir, currentVersion, keep, env: environment })
    if (result.status === 'installed') app.onInstalled(vendor, result.version)
  }

  /** Returns true when the executable was a downloaded one and won't be chosen again. `why` is logged. */
  function quarantine(vendor: unknown, binary: VendorBinary | null, why: string) {
    const managed = MANAGED_VENDORS.find((known) => known === vendor)
    if (!managed || !binary?.ok || binary.source !== 'managed' || !quarantineVersion(managed, binary.version))
      return false
    console.warn(`[${managed}-runtime] ${binary.version} ${why}`)
    return true
  }

  /** Syncs a profile's settings, and retries with the next executable when a downloaded one doesn't start. */
  const syncProfile: typeof syncCodexProfile = async (...values) => {
    const binary = await findBinary('codex', { env: environment })
    try {
      await sync(...values)
    } catch (error) {
      const why = `로 설정 도구를 못 띄워 빼 두고 다시 해요: ${messageOf(error)}`
      if (fieldsOf(error).code !== CODEX_START_FAILED || !quarantine('codex', binary, why)) throw error
      await syncProfile(...values)
    }
  }

  return {
    quarantine,
    syncProfile,
    checkAgentRuntimes: singleFlight(async () => {
      await copied
      await eachVendor('최신화', update)
    }),
  }
}

export type ManagedExecutables = ReturnType<typeof createManagedExecutables>
