import { messageOf } from '../shared/message-of.js'

/** The server takes records from a client without a login only when their texts are no longer than this. */
const MAX_TEXT = 200
const MAIN_ERROR_LIMIT = 5

export type FailureRecord = Record<string, string | number | boolean | null>

/** Names the place in the code that failed, without any folder: folders can hold the user's name. */
export function errorSite(error: unknown): string | null {
  const stack = (error as Error | null | undefined)?.stack
  if (typeof stack !== 'string') return null
  for (const line of stack.split('\n').slice(1)) {
    if (line.includes('node:')) continue
    const site = /([\w.-]+\.[cm]?[jt]s):(\d+):\d+/.exec(line)
    if (site) return `${site[1]}:${site[2]}`
  }
  return null
}

/** Turns an error into a short, flat record that can be sent as it is. */
export function failureData(error: unknown, extra: FailureRecord = {}): FailureRecord {
  const text = messageOf(error)
  return { ...extra, error: text.slice(0, MAX_TEXT), at: errorSite(error) }
}

/** Reports unhandled errors: each one once, and only the first few of a run. */
export function createErrorReporter(
  record: (type: 'main.error', data: FailureRecord) => void,
  limit = MAIN_ERROR_LIMIT,
) {
  const reported = new Set<string>()
  return (kind: string, error: unknown): boolean => {
    const data = failureData(error, { kind })
    const key = [kind, data.error, data.at].join('|')
    if (reported.has(key) || reported.size >= limit) return false
    reported.add(key)
    record('main.error', data)
    return true
  }
}
