import { basename, dirname, join } from 'node:path'
import { readJsonFile, writeFileAtomically } from '../../base/atomic-file.js'
import { isInsideReal, resolveReal } from '../../base/path-containment.js'
import { listOf } from '../../shared/read-value.js'
import type { PendingToolCall } from '../../shared/sessions.js'
import { commandOf, pathsOf } from '../tool-call.js'

/** Beside the folder, where no agent writes unasked. */
const listFile = (folder: string) => join(dirname(folder), 'outside-notes.json')

function readNotes(folder: string): string[] {
  const file = readJsonFile(listFile(folder))
  return file.state === 'read' ? listOf(file.value).map(String) : []
}

const realPathsOf = (call: PendingToolCall, folder: string) => pathsOf(call, folder).map((path) => resolveReal(path))

/**
 * Remembers what an agent writes into the shop's folder after it has read something from outside. Such a file may hold
 * that text's orders, for this conversation or for a later one.
 */
export function rememberNote(call: PendingToolCall, folder: string) {
  const known = readNotes(folder)
  const added = realPathsOf(call, folder).filter((path) => isInsideReal(folder, path) && !known.includes(path))
  if (added.length > 0) writeFileAtomically(listFile(folder), JSON.stringify([...known, ...added]))
}

/** Whether a call reads or runs such a file. */
export function usesNote(call: PendingToolCall, folder: string): boolean {
  const notes = readNotes(folder)
  if (notes.length === 0) return false
  if (call.kind !== 'execute') return realPathsOf(call, folder).some((path) => notes.includes(path))
  const names = notes.map((path) => basename(path))
  return commandOf(call)
    .split(/[\s'"`=;|&<>()]+/)
    .some((word) => /[*?[]/.test(word) || names.includes(basename(word)))
}
