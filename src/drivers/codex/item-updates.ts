/*
 * Turns thread items into what the chat shows for a tool call: itemToolCall makes the card that
 * announces it, and itemResult makes its output. Both switch on the item's type and keep no state,
 * so a new kind of tool needs a case in each. A type without a case gets no card, and an empty
 * result.
 */
import type { ToolCallContent, ToolCallStart } from '../../shared/sessions.js'
import type { ResultBlock, ThreadItem } from './protocol.js'
import { scriptOf } from './shell-command.js'

type ToolCard = Pick<ToolCallStart, 'title' | 'kind' | 'rawInput' | 'locations'>

/** Returns the card of a tool call; null for any other item. */
export function itemToolCall(item: ThreadItem | null | undefined): ToolCard | null {
  switch (item?.type) {
    case 'mcpToolCall': {
      // The default covers only a missing field; a null value passes it, so rawInput below falls
      // back to an empty object a second time.
      const { server, tool, arguments: values = {} } = item
      return {
        title: `mcp.${server}.${tool}`,
        kind: 'other',
        rawInput: { server, tool, arguments: values ?? {} },
        locations: [],
      }
    }
    case 'commandExecution': {
      const command = scriptOf(item.command ?? '')
      return {
        title: command || 'Terminal',
        kind: 'execute',
        rawInput: { command, cwd: item.cwd },
        locations: [],
      }
    }
    case 'fileChange': {
      // Changes without a path are left out, so the first usable path gives the title: a missing
      // path followed by a.ts gives "Edit a.ts".
      const paths = (item.changes ?? []).flatMap(({ path }) => (path ? [path] : []))
      return {
        title: paths[0] ? `Edit ${paths[0]}` : 'Edit',
        kind: 'edit',
        rawInput: { changes: paths },
        locations: paths.map((path) => ({ path })),
      }
    }
    case 'webSearch': {
      const { query } = item
      return { title: query ? `Search ${query}` : 'Search', kind: 'fetch', rawInput: { query }, locations: [] }
    }
    case 'imageView': {
      const { path } = item
      return {
        title: path ? `Read ${path}` : 'Read image',
        kind: 'read',
        rawInput: { path },
        locations: path ? [{ path }] : [],
      }
    }
    default:
      return null
  }
}

const textContent = (text: string): ToolCallContent => ({ type: 'content', content: { type: 'text', text } })

function blockContent(block: ResultBlock): ToolCallContent {
  const { type, data, mimeType = '', text } = block
  // An image block without data can't be shown as an image and falls through to text. A block with
  // no string text is written out as JSON instead of being lost.
  if (type === 'image' && data) return { type: 'content', content: { type: 'image', data, mimeType } }
  return textContent(typeof text === 'string' ? text : JSON.stringify(block))
}

/** Returns the output of a tool, for an item that has a card. */
export function itemResult(item: ThreadItem): { rawOutput: unknown; content: ToolCallContent[] } {
  switch (item.type) {
    case 'mcpToolCall': {
      const { result, error } = item
      const blocks = Array.isArray(result?.content) ? result.content : []
      const failure = error?.message ? [textContent(error.message)] : []
      return { rawOutput: result ?? error ?? null, content: [...blocks.map(blockContent), ...failure] }
    }
    case 'commandExecution': {
      const output = typeof item.aggregatedOutput === 'string' ? item.aggregatedOutput : ''
      // An exit code of 0 survives the ?? and only a missing one becomes null; empty output adds
      // no content block.
      return { rawOutput: { exitCode: item.exitCode ?? null, output }, content: output ? [textContent(output)] : [] }
    }
    case 'fileChange':
      return { rawOutput: { changes: (item.changes ?? []).map(({ path }) => path ?? null) }, content: [] }
    case 'webSearch':
      return { rawOutput: item.results ?? null, content: [] }
    case 'imageView':
      return { rawOutput: { path: item.path }, content: [] }
    default:
      return { rawOutput: null, content: [] }
  }
}
