import { closeSync, openSync, readSync, statSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { decodeText } from '../../base/decode-text.js'
import { isInsideReal } from '../../base/path-containment.js'
import type { CallWords } from '../../product/proxy/call-words.js'
import { firstUnits } from '../../shared/cut-text.js'
import { fieldsOf, listOf, textOr } from '../../shared/read-value.js'
import type { PendingToolCall } from '../../shared/sessions.js'
import { commandOf } from '../tool-call.js'
import { placeOf, shopCall } from './ask-rules.js'
import { isFolder } from './harmless-command.js'

const LONGEST_FILE = 20_000
const MOST_BYTES = 1_000_000

/** The words of a command without their quotes, and those of a script in one of them. */
function namesIn(command: string): string[] {
  const words = command.match(/(?:'[^']*'|"(?:\\.|[^"\\])*"|\\.|[^\s'"\\;|&()<>=])+/gs) ?? []
  return words.flatMap((word) => {
    const name = word.replace(/'([^']*)'|"((?:\\.|[^"\\])*)"|\\(.)/gs, '$1$2$3')
    return name === word || !/[\s(]/.test(name) ? [name] : [name, ...namesIn(name)]
  })
}

/** Null for what holds no text, such as a picture. */
function readText(path: string): string | null {
  try {
    const stats = statSync(path)
    if (!stats.isFile()) return null
    const buffer = Buffer.alloc(Math.min(stats.size, MOST_BYTES))
    const file = openSync(path, 'r')
    // A zero byte doesn't make a script or a list anything else.
    const text = decodeText(buffer.subarray(0, readSync(file, buffer)))
    closeSync(file)
    if (text === null || stats.size <= MOST_BYTES) return text
    return `⟨${stats.size.toLocaleString('ko-KR')}바이트라서 여기에 담지 못해요⟩`
  } catch {
    return null
  }
}

const textFiles = (paths: string[]) =>
  paths.flatMap((path) => {
    const text = readText(path)
    return text === null ? [] : [{ path, text }]
  })

/** The files of the folder that a command names: one of them may be the script that it runs. */
export function filesIn(call: PendingToolCall, folder: string): { path: string; text: string }[] {
  const place = placeOf(call, folder)
  const names = [...new Set(namesIn(commandOf(call)))]
  // The command may enter one of them first.
  const places = [place, ...names.map((name) => resolve(place, name)).filter(isFolder)]
  const paths = new Set(places.flatMap((from) => names.map((name) => resolve(from, name))))
  return textFiles([...paths].filter((path) => isInsideReal(folder, path)))
}

function shownFile({ path, text }: { path: string; text: string }) {
  const rest = text.length > LONGEST_FILE ? `\n⟨${text.length - LONGEST_FILE}자 더 있어요⟩` : ''
  return `\n${basename(path)}의 내용:\n${firstUnits(text, LONGEST_FILE)}${rest}`
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : (JSON.stringify(value ?? undefined) ?? ''))
/** No line of a text can pass as another field. */
export const lineOf = (label: string, text: string) => `${label}: ${text}`.replaceAll('\n', '\n    ')
const linesOf = (input: object, isKnown = (_text: string) => false) =>
  Object.entries(input).flatMap(([name, value]) => {
    const text = textOf(value)
    return text && !isKnown(text) ? [lineOf(name, text)] : []
  })

const isLong = (line: string) => line.length > 80 || line.includes('\n')

/** The short fields first: below a long text they would be out of sight. Last what the tool may ignore. */
function shopText({ name, input }: { name: string; input: object }, words: CallWords | null) {
  const { title, known, others } = words ?? { title: name, known: [], others: input }
  const lines = known.map(([label, text]) => lineOf(label, text))
  const rest = linesOf(others)
  return [
    title,
    ...lines.filter((line) => !isLong(line)),
    ...lines.filter(isLong),
    ...(rest.length > 0 ? ['', '뜻을 확인하지 못한 항목', ...rest] : []),
  ].join('\n')
}

/**
 * The whole of what a tool call would do, as the card shows it. A model may add fields that the tool ignores, so none of
 * them stands for the others.
 */
export function subjectOf(call: PendingToolCall, folder: string, words: CallWords | null = null): string {
  const { kind, title, rawInput, locations = [] } = call
  const { code, files, page, changes, reason: _, ...others } = fieldsOf(rawInput)
  const inShop = shopCall(call)
  if (inShop) return shopText(inShop, words)
  switch (kind) {
    case 'execute': {
      const place = placeOf(call, folder)
      const command = commandOf(call) || title
      return [
        command,
        ...(isInsideReal(folder, place) ? [] : [`→ ${place}`]),
        ...filesIn(call, folder).map(shownFile),
      ].join('\n')
    }
    case 'script':
      return textOr(code, title)
    case 'page-script':
      return `${code}\n→ ${page}`
    case 'upload': {
      const paths = listOf(files).map(String)
      return [...paths, `→ ${page}`, ...textFiles(paths).map(shownFile)].join('\n')
    }
    case 'read':
    case 'search':
      return locations.map(({ path }) => path).join('\n') || title
  }
  const edits = listOf(changes).map((change) => Object.values(fieldsOf(change)).join('\n'))
  if (kind === 'edit' && edits.length > 0) return [edits.join('\n\n'), ...linesOf(others)].join('\n')
  return [title, ...linesOf(fieldsOf(rawInput), (text) => kind !== 'other' && title.includes(text))].join('\n')
}
