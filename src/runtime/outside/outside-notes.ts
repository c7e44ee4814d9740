import { readFileSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { readJsonFile, writeFileAtomically } from '../../base/atomic-file.js'
import { isInsideReal, resolveReal } from '../../base/path-containment.js'
import { firstUnits } from '../../shared/cut-text.js'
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

/** These print what they find in all files of a folder. The names alone, as `ls` lists them, don't count. */
const READS_FOLDER = /(^|[\s;|&(])(rg|grep\s+(-\S+\s+)*-(\w*[rR]\w*|-recursive))(\s|$)/

/**
 * The notes that a command names, with their folder or alone. Their names may hold spaces, which a shell wants quoted.
 */
function namedNotes(command: string, folder: string) {
  const plain = command.replace(/['"\\]|\.\//g, '')
  return readNotes(folder).filter((path) => {
    const name = basename(path)
    const isAlone = plain.split(name).some((before, at, parts) => at < parts.length - 1 && !before.endsWith('/'))
    return isAlone || plain.includes(`${basename(dirname(path))}/${name}`)
  })
}

/**
 * Whether a pattern such as `*.csv` could stand for a note or its folder. In doubt it could: shells expand more than `*`
 * and `?`.
 */
function mayMatch(command: string, notes: string[]) {
  const words = command.replace(/['"]/g, '').split(/[\s;|&=]+/)
  const patterns = words.filter((word) => /[*?[]/.test(word)).map((word) => word.slice(word.lastIndexOf('/') + 1))
  return patterns.some((pattern) => {
    if (!/^[\p{L}\p{N}_.*?-]*$/u.test(pattern)) return true
    const pieces = pattern.toLowerCase().split(/[*?]/)
    return notes.some((note) => pieces.every((piece) => note.toLowerCase().includes(piece)))
  })
}

/** Whether a call reads or runs such a file. */
export function usesNote(call: PendingToolCall, folder: string): boolean {
  const notes = readNotes(folder)
  if (notes.length === 0) return false
  if (call.kind === 'execute') {
    const command = commandOf(call)
    const names = notes.map((note) => relative(resolveReal(folder), note))
    return mayMatch(command, names) || READS_FOLDER.test(command) || namedNotes(command, folder).length > 0
  }
  const paths = realPathsOf(call, folder)
  if (call.kind !== 'search' || /^glob/i.test(call.title)) return paths.some((path) => notes.includes(path))
  const places = paths.length > 0 ? paths : [folder]
  return places.some((place) => notes.some((note) => isInsideReal(place, note)))
}

const LONGEST_NOTE = 20_000

/** The text of the notes that a command names: one of them may be the script that it runs. */
export function notesIn(command: string, folder: string): string[] {
  return namedNotes(command, folder).flatMap((path) => {
    try {
      const text = readFileSync(path, 'utf8')
      const rest = text.length > LONGEST_NOTE ? `\n⟨${text.length - LONGEST_NOTE}자 더 있어요⟩` : ''
      return [`\n${basename(path)}의 내용:\n${firstUnits(text, LONGEST_NOTE)}${rest}`]
    } catch {
      return []
    }
  })
}
