import type { ToolResult } from '../../shared/tools.js'
import { failResult, McpInputError } from '../server/tool-results.js'

/** The longest that a batch may take from its first step to its last. */
export const BATCH_TIMEOUT_MS = 30_000
export const BATCH_TIMED_OUT = '배치 실행 시간이 너무 길어요. 일부만 완료했어요.'

export const listSchema = (items: object) => ({ type: 'array', minItems: 1, maxItems: 20, items })
export const isBatchList = (list: unknown): list is unknown[] =>
  Array.isArray(list) && list.length >= 1 && list.length <= 20

export const schemaOf = (type: string, description?: string) => ({ type, ...(description && { description }) })

export function requireText(value: unknown, message: string) {
  if (typeof value !== 'string') throw new McpInputError(message)
  return value
}

/** A failure that reports partial work; unlike a plain refusal it is flagged as an error. */
export const batchFailure = (reason: string): ToolResult => Object.assign(failResult(reason), { isError: true })
