import { isInsideReal } from '../../base/path-containment.js'
import type { CallWords } from '../../product/proxy/call-words.js'
import { fieldsOf, listOf, textOr } from '../../shared/read-value.js'
import type { PendingToolCall } from '../../shared/sessions.js'
import { commandOf } from '../tool-call.js'
import { placeOf, shopCall } from './ask-rules.js'
import { notesIn } from './outside-notes.js'

/** They hide or reorder what stands beside them. Emoji need the joiner. */
const HIDDEN_MARKS = /[\u200b\u200c\u200e\u200f\u202a-\u202e\u2060-\u2069\ufeff]|\u200d(?!\p{Extended_Pictographic})/gu
const codeOf = (mark: string) => `⟨U+${mark.charCodeAt(0).toString(16).toUpperCase()}⟩`

/** Otherwise a text could make the card show something other than what will happen. */
export const plainly = (text: string) =>
  text
    .replace(HIDDEN_MARKS, codeOf)
    .replace(/\n(\s*\n){2,}/g, (lines) => `\n⟨빈 줄 ${lines.split('\n').length - 2}개⟩\n`)

const textOf = (value: unknown) => (typeof value === 'string' ? value : (JSON.stringify(value ?? undefined) ?? ''))
/** No line of a text can pass as another field. */
export const lineOf = (label: string, text: string) => `${label}: ${text.replaceAll('\n', '\n    ')}`
const linesOf = (input: object, isKnown = (_text: string) => false) =>
  Object.entries(input).flatMap(([name, value]) => {
    const text = textOf(value)
    return text && !isKnown(text) ? [lineOf(name, text)] : []
  })

/** They only tell the shop's server that the user has asked for it. */
const PROOFS = ['explicit_user_request', 'user_request_quote', 'request_key']

/** The short fields first: below a long text they would be out of sight. */
function shopText({ name, input }: { name: string; input: Record<string, unknown> }, words: CallWords | null) {
  const lines = Object.entries(input).flatMap(([field, value]) => {
    const { label = field, text = textOf(value) } = words?.fields[field] ?? {}
    return text && !PROOFS.includes(field) ? [lineOf(label, text)] : []
  })
  const isLong = (line: string) => line.length > 80 || line.includes('\n')
  return [words?.title ?? name, ...lines.filter((line) => !isLong(line)), ...lines.filter(isLong)].join('\n')
}

function wholeText(call: PendingToolCall, folder: string, words: CallWords | null): string {
  const { kind, title, rawInput, locations = [] } = call
  const { code, files, page, changes, reason: _, ...others } = fieldsOf(rawInput)
  const inShop = shopCall(call)
  if (inShop) return shopText(inShop, words)
  switch (kind) {
    case 'execute': {
      const place = placeOf(call, folder)
      const command = commandOf(call) || title
      return [command, ...(isInsideReal(folder, place) ? [] : [`→ ${place}`]), ...notesIn(command, folder)].join('\n')
    }
    case 'script':
      return textOr(code, title)
    case 'page-script':
      return `${code}\n→ ${page}`
    case 'upload':
      return [...listOf(files), `→ ${page}`].join('\n')
    case 'read':
    case 'search':
      return locations.map(({ path }) => path).join('\n') || title
  }
  const edits = listOf(changes).map((change) => Object.values(fieldsOf(change)).join('\n'))
  if (kind === 'edit' && edits.length > 0) return [edits.join('\n\n'), ...linesOf(others)].join('\n')
  return [title, ...linesOf(fieldsOf(rawInput), (text) => kind !== 'other' && title.includes(text))].join('\n')
}

/**
 * The whole of what a tool call would do, as the card shows it. A model may add fields that the tool ignores, so none of
 * them stands for the others.
 */
export const subjectOf = (call: PendingToolCall, folder: string, words: CallWords | null = null): string =>
  plainly(wholeText(call, folder, words))
