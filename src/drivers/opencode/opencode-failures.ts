import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { failureOf } from '../../sessions/failure-words.js'

const REPORT = /Config(?:uration is invalid| file) at (.+?)(?: is not valid|\r?$)/m
const LONGEST_OUTPUT = 8_000

/**
 * OpenCode ends when it can't use a settings file, and names the file in its error output only. Call this at its start;
 * the returned function, called after its end, resolves with the error for that.
 */
export function watchSettingsError(output: Readable | null) {
  let text = ''
  output?.on('data', (chunk) => {
    if (text.length < LONGEST_OUTPUT) text += chunk
  })
  return async (): Promise<Error | null> => {
    // The last output may arrive after the exit, and a tool server may keep the pipe open.
    if (output && !output.closed) await Promise.race([once(output, 'close'), wait(500)])
    const path = REPORT.exec(text)?.[1]
    return path ? failureOf('settings', path) : null
  }
}
