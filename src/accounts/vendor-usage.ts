import { homedir, userInfo } from 'node:os'
import { join } from 'node:path'
import { readJsonFile } from '../base/atomic-file.js'
import { runProgram } from '../base/run-program.js'
import type { UsageRecord, UsageWindow } from '../shared/accounts.js'
import { ANTHROPIC_API_URL, OPENCODE_URL } from '../shared/product-constants.js'
import { fieldsOf, isRecord } from '../shared/read-value.js'
import { emptyUsage, REQUEST_TIMEOUT_MS, usageOf } from './usage-record.js'

/** Reads the usage of the vendors that report it over HTTP. A record never contains their texts or a credential. */

const KEYCHAIN_TIMEOUT_MS = 5_000
const MOST_CLAUDE_WINDOWS = 4
const LONGEST_MODEL_NAME = 40

type Credential = Record<string, unknown>
interface Source {
  origin?: string
  fetchImpl?: typeof fetch
}

const runForOutput = async (command: string, values: string[]) =>
  (await runProgram(command, values, { timeoutMs: KEYCHAIN_TIMEOUT_MS })).stdout

function credentialIn(stored: unknown): Credential | null {
  const { claudeAiOauth } = fieldsOf(stored)
  return isRecord(claudeAiOauth) ? claudeAiOauth : null
}

/** Reads this computer's Claude Code login. It is never renewed here: that is up to Claude Code. */
export async function readClaudeCredential({
  useKeychain = process.platform === 'darwin',
  home = homedir(),
  run = runForOutput,
} = {}): Promise<Credential | null> {
  for (const byUser of useKeychain ? [true, false] : []) {
    try {
      const item = ['-s', 'Claude Code-credentials', ...(byUser ? ['-a', userInfo().username] : [])]
      const credential = credentialIn(
        JSON.parse(await run('/usr/bin/security', ['find-generic-password', ...item, '-w'])),
      )
      if (credential?.accessToken) return credential
    } catch {
      // No such item, or the user denied access: the next source may have it.
    }
  }
  const file = readJsonFile(join(home, '.claude', '.credentials.json'))
  return file.state === 'read' ? credentialIn(file.value) : null
}

/** Returns status 0 when there is no usable response. */
async function getJson(fetchImpl: typeof fetch, url: string, headers: Record<string, string>) {
  try {
    const response = await fetchImpl(url, { headers, signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) })
    if (!response.ok) await response.body?.cancel()
    return { status: response.status, body: fieldsOf(response.ok ? await response.json() : null) }
  } catch {
    return { status: 0, body: fieldsOf(null) }
  }
}

function percentWindow(label: string, percent: unknown, resetsAt: unknown): UsageWindow[] {
  if (typeof percent !== 'number' || !Number.isFinite(percent) || percent < 0) return []
  const time = typeof resetsAt === 'string' ? Date.parse(resetsAt) : Number.NaN
  return [
    {
      limitId: label,
      limitName: label,
      durationMinutes: null,
      usedPercent: Math.min(100, Math.round(percent)),
      resetsAt: time > 0 ? Math.floor(time / 1_000) : null,
    },
  ]
}

export async function readClaudeUsage({
  credential,
  appVersion,
  origin = ANTHROPIC_API_URL,
  fetchImpl = fetch,
}: Source & { credential: Credential | null; appVersion: string }): Promise<UsageRecord> {
  const { accessToken, expiresAt } = credential ?? {}
  const isExpired = typeof expiresAt === 'number' && expiresAt <= Date.now()
  if (!accessToken || isExpired) return emptyUsage('login-required')
  const { status, body } = await getJson(fetchImpl, `${origin}/api/oauth/usage`, {
    Authorization: `Bearer ${accessToken}`,
    'anthropic-beta': 'oauth-2025-04-20',
    'anthropic-version': '2023-06-01',
    'User-Agent': `Wrenfield/${appVersion}`,
  })
  return status === 401 ? emptyUsage('login-required') : claudeUsageOf(body)
}

/** Converts the figures of Claude's service, which a Claude session passes on as they are. */
export function claudeUsageOf(figures: unknown): UsageRecord {
  const body = fieldsOf(figures)
  const period = (label: string, value: unknown) =>
    percentWindow(label, fieldsOf(value).utilization, fieldsOf(value).resets_at)
  const perModel = (Array.isArray(body.limits) ? body.limits : []).map(fieldsOf).flatMap((limit) => {
    const name = fieldsOf(fieldsOf(limit.scope).model).display_name
    if (limit.kind !== 'weekly_scoped' || typeof name !== 'string' || !name) return []
    return percentWindow(name.slice(0, LONGEST_MODEL_NAME), limit.percent, limit.resets_at)
  })
  const windows = [...period('5시간', body.five_hour), ...period('주간', body.seven_day), ...perModel]
  return usageOf(windows.slice(0, MOST_CLAUDE_WINDOWS))
}

export async function readOpenCodeUsage({
  key,
  origin = OPENCODE_URL,
  fetchImpl = fetch,
}: Source & { key: string }): Promise<UsageRecord> {
  if (!key.trim()) return emptyUsage('login-required')
  const { status, body } = await getJson(fetchImpl, `${origin}/zen/go/v1/usage`, {
    Authorization: `Bearer ${key.trim()}`,
  })
  if (status === 401 || status === 403) return emptyUsage('login-required')
  const { rolling, weekly, monthly } = fieldsOf(body.usage)
  const period = (label: string, value: unknown) =>
    percentWindow(label, fieldsOf(value).percent, fieldsOf(value).resetsAt)
  return usageOf([...period('5시간', rolling), ...period('주간', weekly), ...period('월간', monthly)])
}
