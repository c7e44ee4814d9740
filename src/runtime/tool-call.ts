import { resolve } from 'node:path'
import { fieldsOf, listOf, textOr } from '../shared/read-value.js'
import type { PendingToolCall } from '../shared/sessions.js'

/** The shell command that a tool call runs; empty for any other call. */
export function commandOf({ rawInput }: Partial<PendingToolCall>): string {
  const { command } = fieldsOf(rawInput)
  return textOr(Array.isArray(command) ? command.join(' ') : command, '')
}

/** The files that a tool call names. */
export const pathsOf = ({ locations }: Partial<PendingToolCall>, folder: string): string[] =>
  listOf(locations).flatMap(({ path }) => (typeof path === 'string' && path ? [resolve(folder, path)] : []))
