import { resolve } from 'node:path'
import { setImmediate as yieldToLoop } from 'node:timers/promises'
import { waitForChildExit } from '../../base/wait-for-child-exit.js'
import { type CodexRpcChannel, LONGEST_START_MS, openConnection, spawnCodexRpc } from '../../drivers/codex/codex-rpc.js'
import { buildAgentEnv } from '../../sessions/child-environment.js'
import { findVendorBinary } from '../../sessions/executables/vendor-binary.js'
import type { UsageRecord, UsageWindow } from '../../shared/accounts.js'
import { fieldsOf, isRecord } from '../../shared/read-value.js'
import { emptyUsage, REQUEST_TIMEOUT_MS, usageOf } from '../usage-record.js'

const LONGEST_NAME = 100

const positive = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : null)
const nameOf = (value: unknown) => (typeof value === 'string' ? value.slice(0, LONGEST_NAME) : null)

/** Converts the app server's rate limits to usage windows. A missing value, or one out of range, is skipped. */
export function normalizeCodexUsage(answer: unknown): UsageRecord {
  const { rateLimitsByLimitId, rateLimits } = fieldsOf(answer)
  const byId = Object.entries(fieldsOf(rateLimitsByLimitId)).filter(([, limit]) => isRecord(limit))
  const limits = byId.length ? byId : Object.entries({ codex: rateLimits })
  return usageOf(
    limits.flatMap(([key, limit]) => {
      const { limitId, limitName, primary, secondary } = fieldsOf(limit)
      return [primary, secondary]
        .map(fieldsOf)
        .flatMap(({ usedPercent, windowDurationMins, resetsAt }): UsageWindow[] => {
          if (typeof usedPercent !== 'number' || !(usedPercent >= 0 && usedPercent <= 100)) return []
          const names = { limitId: nameOf(limitId) ?? key.slice(0, LONGEST_NAME), limitName: nameOf(limitName) }
          return [
            { ...names, durationMinutes: positive(windowDurationMins), usedPercent, resetsAt: positive(resetsAt) },
          ]
        })
    }),
  )
}

async function askForUsage(rpc: CodexRpcChannel): Promise<UsageRecord> {
  const ask = (method: string) => rpc.request<unknown>(method, {}, { timeoutMs: REQUEST_TIMEOUT_MS })
  const { account, requiresOpenaiAuth } = fieldsOf(await ask('account/read'))
  if (!account) return emptyUsage(requiresOpenaiAuth === false ? 'unavailable' : 'login-required')
  // An API key has no subscription limits.
  if (fieldsOf(account).type !== 'chatgpt') return emptyUsage('unavailable')
  return normalizeCodexUsage(await ask('account/rateLimits/read'))
}

/** Reads the limits of Codex profiles. Concurrent calls for one profile share a request. */
export function createCodexUsageReader(
  appVersion: string,
  { environment = process.env, spawnRpc = spawnCodexRpc } = {},
) {
  const inFlight = new Map<string, Promise<UsageRecord>>()
  let lastStart = Promise.resolve()

  async function askTemporaryServer(home: string): Promise<UsageRecord> {
    const env = buildAgentEnv('codex', { WRENFIELD_CODEX_HOME: home }, environment)
    const binary = await findVendorBinary('codex', { env: environment, checkEnv: env })
    if (!binary.ok) return emptyUsage('unavailable')
    // Starting a program blocks the main process, so the servers of several accounts start one by one.
    lastStart = lastStart.then(() => yieldToLoop())
    await lastStart
    const args = [...binary.args, 'app-server']
    const rpc = spawnRpc({ command: binary.command, args, env, cwd: home, requestTimeoutMs: LONGEST_START_MS })
    try {
      await openConnection(rpc, appVersion)
      return await askForUsage(rpc)
    } finally {
      // It may write the profile's login file until it has exited.
      const exited = waitForChildExit(rpc.child, 0)
      rpc.close()
      await exited
    }
  }

  return {
    /** Uses the given connection of a running session, which it never closes, or starts a server. Never fails. */
    readCodexUsage({ codexHome, rpc }: { codexHome: string; rpc?: CodexRpcChannel | null }): Promise<UsageRecord> {
      const home = resolve(codexHome)
      const reading =
        inFlight.get(home) ??
        (rpc ? askForUsage(rpc) : askTemporaryServer(home))
          // The error's text may hold paths or credentials.
          .catch(() => emptyUsage('unavailable'))
          .finally(() => inFlight.delete(home))
      inFlight.set(home, reading)
      return reading
    },
    /** Whether the profile is being read: a login or logout must wait. */
    isCodexUsageInFlight: (codexHome: string) => inFlight.has(resolve(codexHome)),
  }
}
