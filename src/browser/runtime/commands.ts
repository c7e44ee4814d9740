import { createHash } from 'node:crypto'
import { createRequire } from 'node:module'
import type { BrowserOutcome } from '../../shared/browser.js'
import { onDemand } from '../../shared/on-demand.js'
import { contract } from './contract.js'
import type { ActArguments, SnapshotOptions } from './tab-driver.js'

type Change = { commandId: string }
type OnTab = { tabId: string }

/** A call of one of the host's tools, as the contract has accepted it. */
export type ToolCall =
  | { tool: 'browser_tabs'; args: object }
  | { tool: 'browser_open'; args: Change & { url: string } }
  | { tool: 'browser_snapshot'; args: OnTab & SnapshotOptions }
  | { tool: 'browser_act'; args: OnTab & Change & (ActArguments | { action: 'navigate'; url: string }) }
  | { tool: 'browser_screenshot'; args: OnTab }
  | { tool: 'browser_close'; args: OnTab & Change }

export const CHANGES = ['browser_open', 'browser_act', 'browser_close']
export const HOST_TOOLS = [...CHANGES, 'browser_tabs', 'browser_snapshot', 'browser_screenshot']
export const EXECUTION_ENDED = '브라우저 실행이 끝났어요.'

// Loaded by the first command, and synchronously: commands must enter their queue in the order of their calls.
const ajv = onDemand(() => {
  const { Ajv }: typeof import('ajv') = createRequire(import.meta.url)('ajv')
  // Not strict: the conditional branches require properties that the top level defines.
  return new Ajv({ strict: false, validateSchema: false })
})

export function fitsContract(tool: string, args: unknown) {
  const entry = contract.tools.find(({ name }) => name === tool)
  // Each schema is compiled only once.
  return entry !== undefined && ajv().compile(entry.inputSchema)(args)
}

export const isToolCall = (call: { tool: string; args: unknown }): call is ToolCall =>
  HOST_TOOLS.includes(call.tool) && fitsContract(call.tool, call.args)

export const ok = (data: Record<string, unknown>): BrowserOutcome => ({ status: 'succeeded', data })

export const failure = (
  code: string,
  message: string,
  status: BrowserOutcome['status'] = 'failed',
  data?: Record<string, unknown>,
): BrowserOutcome => ({ status, code, message, ...(data && { data }) })

export const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

const LEDGER_SIZE = 1024

/** Remembers how each change ended, so that a repeated request is answered and never carried out again. */
export function createLedger(refusals: { conflict: string; limit: string }) {
  const entries = new Map<string, { fingerprint: string; outcome: Promise<BrowserOutcome> }>()
  return {
    /** The stored outcome or a refusal; null for a new request that may run. */
    lookUp(key: string, fingerprint: string): Promise<BrowserOutcome> | null {
      const entry = entries.get(key)
      if (entry?.fingerprint === fingerprint) return entry.outcome
      if (entry) return Promise.resolve(failure('command_conflict', refusals.conflict))
      return entries.size >= LEDGER_SIZE ? Promise.resolve(failure('command_limit', refusals.limit)) : null
    },
    record(key: string, fingerprint: string, outcome: Promise<BrowserOutcome>) {
      entries.set(key, { fingerprint, outcome })
    },
    clear: () => entries.clear(),
  }
}
