/*
 * Converts the loosely typed inputs, results and to-do lists of coding agents to the app's own
 * shapes. The tool's name alone decides the kind of a call, while its input only fills in the
 * title and the locations. Results pass entry by entry through one converter, so a plain string
 * and a list come out in the same form. Nothing is remembered between calls.
 */
import { fieldsOf, nonEmptyOr } from '../../shared/read-value.js'
import type { PlanEntry, ToolCallContent } from '../../shared/sessions.js'

export interface ToolInfo {
  title: string
  kind: string
  locations: { path: string }[]
}

type Fields = Readonly<Record<string, unknown>>

/**
 * Drops null and empty words before joining, so a missing file gives "Read" without a trailing
 * space.
 */
const titled = (...words: (string | null)[]) => words.filter(Boolean).join(' ')
const at = (path: string | null) => (path ? [{ path }] : [])

/**
 * Describes a tool call of Claude Code to the rest of the app. Other modules read titles and kinds: the ledger of
 * changed files, the permission policies, the chat's own titles.
 */
export function toolInfo(name: string, input: Fields = {}): ToolInfo {
  // file_path wins over notebook_path if both are there. With neither, null removes the file from
  // the title and leaves the locations empty.
  const file = nonEmptyOr(input.file_path, nonEmptyOr(input.notebook_path, null))
  switch (name) {
    case 'Task':
    case 'Agent':
      return { title: nonEmptyOr(input.description, name), kind: 'think', locations: [] }
    case 'Bash':
    case 'PowerShell':
      // The whole command becomes the title, line breaks included. Paths inside it are not parsed,
      // so there are no locations.
      return { title: nonEmptyOr(input.command, 'Terminal'), kind: 'execute', locations: [] }
    case 'Read':
      return { title: titled('Read', file), kind: 'read', locations: at(file) }
    case 'Write':
      return { title: titled('Write', file), kind: 'edit', locations: at(file) }
    case 'Edit':
    case 'MultiEdit':
    case 'NotebookEdit':
      return { title: titled('Edit', file), kind: 'edit', locations: at(file) }
    case 'Glob':
    case 'Grep':
      return {
        title: titled(name, nonEmptyOr(input.pattern, null)),
        kind: 'search',
        locations: at(nonEmptyOr(input.path, null)),
      }
    case 'WebFetch':
      return { title: titled('Fetch', nonEmptyOr(input.url, null)), kind: 'fetch', locations: [] }
    case 'WebSearch':
      return { title: titled('Search', nonEmptyOr(input.query, null)), kind: 'fetch', locations: [] }
    case 'TodoWrite':
      return { title: 'Update TODOs', kind: 'think', locations: [] }
    default:
      // Unknown tools, MCP tools among them, keep their full name, and their input is ignored.
      return { title: name, kind: 'other', locations: [] }
  }
}

interface ResultEntry {
  type?: string
  text?: unknown
  source?: { type?: string; data?: string; media_type?: string }
}

function toContent(entry: ResultEntry): ToolCallContent {
  const { source } = entry
  // Only pictures with base64 data become images. A picture with another kind of source falls
  // through and is shown as JSON text.
  if (entry.type === 'image' && source?.type === 'base64') {
    const { data = '', media_type: mimeType = '' } = source
    return { type: 'content', content: { type: 'image', data, mimeType } }
  }
  // An entry without a text string is kept whole: { type: 'other', n: 1 } becomes
  // '{"type":"other","n":1}'.
  const text = typeof entry.text === 'string' ? entry.text : JSON.stringify(entry)
  return { type: 'content', content: { type: 'text', text } }
}

/** Returns the output of a tool from the content of its result. */
export function toolResultContent({ content }: { content?: unknown }): ToolCallContent[] {
  if (typeof content === 'string') return [toContent({ text: content })]
  return Array.isArray(content) ? content.map(toContent) : []
}

/** Converts the to-do list of Claude or OpenCode to a plan. */
export function planEntries(todos: readonly unknown[]): PlanEntry[] {
  // A status other than the two checked here, or a missing one, counts as "pending", so an entry
  // is never lost for its status.
  return todos.map(fieldsOf).map(({ content, status, priority }) => ({
    content: String(content ?? ''),
    status: status === 'in_progress' || status === 'completed' ? status : 'pending',
    priority: String(priority ?? 'medium'),
  }))
}
