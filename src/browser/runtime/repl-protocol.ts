/** The messages between the script supervisor and its worker. Each is sent with `v: 1`. */
import type { BrowserOutcome } from '../../shared/browser.js'

/** The largest message in either direction, in bytes of JSON text. */
export const MAX_FRAME = 8 * 1024 * 1024

export const jsonBytes = (value: unknown) => Buffer.byteLength(JSON.stringify(value))

export type OutputItem = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: 'image/png' }

export type ToWorker =
  | { type: 'run'; evalId: string; code: string }
  | { type: 'rpc_result'; evalId: string; requestId: number; outcome: BrowserOutcome }

export type FromWorker =
  | { type: 'ready' }
  | { type: 'rpc'; evalId: string; requestId: number; tool: string; args: object }
  | {
      type: 'result'
      evalId: string
      status: 'succeeded' | 'failed' | 'unknown'
      code?: string
      message?: string
      value: string
      output: OutputItem[]
    }
