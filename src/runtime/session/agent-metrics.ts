import { appendFileSync, renameSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { AgentMetricsRecord } from '../../shared/sessions.js'

const LARGEST_FILE = 2 * 1024 * 1024

/** Logs how long starts and prompts take. At most two files are kept. */
export function createMetricsLog(userDataDir: string) {
  const path = join(userDataDir, 'agent-metrics.jsonl')
  return (record: AgentMetricsRecord) => {
    const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0
    if (size > LARGEST_FILE) renameSync(path, `${path}.1`)
    appendFileSync(path, `${JSON.stringify({ at: new Date().toISOString(), ...record })}\n`, { mode: 0o600 })
  }
}
