/*
 * Checks how tool calls and their results are turned into what the app shows, with a table of
 * calls for toolInfo and one mixed result for toolResultContent.
 */
import { expect, it } from 'vitest'
import { type ToolInfo, toolInfo, toolResultContent } from './tool-info.js'

// The rows cover the fallbacks too: Bash without a command is titled "Terminal", a Read whose
// file_path is the number 7 loses both file and location, and an MCP tool stays "other" even with
// a command in its input. The fifth column is left out where no location is expected.
it.each<[string, Record<string, unknown>, string, ToolInfo['kind'], string?]>([
  ['Bash', { command: 'ls -la\ncat a' }, 'ls -la\ncat a', 'execute'],
  ['Bash', {}, 'Terminal', 'execute'],
  ['PowerShell', { command: 'git push' }, 'git push', 'execute'],
  ['NotebookEdit', { notebook_path: '/a.ipynb' }, 'Edit /a.ipynb', 'edit', '/a.ipynb'],
  ['Write', { file_path: '/tmp/a.png' }, 'Write /tmp/a.png', 'edit', '/tmp/a.png'],
  ['MultiEdit', { file_path: '/a.md' }, 'Edit /a.md', 'edit', '/a.md'],
  ['Read', { file_path: 7 }, 'Read', 'read'],
  ['Grep', { pattern: '쿠폰', path: '/shop' }, 'Grep 쿠폰', 'search', '/shop'],
  ['WebFetch', { url: 'https://example.com' }, 'Fetch https://example.com', 'fetch'],
  ['WebSearch', { query: '날씨' }, 'Search 날씨', 'fetch'],
  ['Agent', { description: '조사' }, '조사', 'think'],
  ['Task', {}, 'Task', 'think'],
  ['TodoWrite', { todos: [] }, 'Update TODOs', 'think'],
  ['mcp__wrenfield__list_coupons', { command: 'x' }, 'mcp__wrenfield__list_coupons', 'other'],
])('tells %s %j as "%s"', (name, input, title, kind, path) => {
  expect(toolInfo(name, input)).toEqual({ title, kind, locations: path ? [{ path }] : [] })
})

it('keeps pictures in what a tool gives back', () => {
  const picture = { type: 'image', source: { type: 'base64', data: 'AAAA', media_type: 'image/png' } }
  const entries = toolResultContent({ content: [{ type: 'text', text: '글' }, picture, { type: 'other', n: 1 }] })
  // The order is kept, and an entry of an unknown type survives as its JSON text instead of being
  // dropped.
  expect(entries.map(({ content }) => content)).toEqual([
    { type: 'text', text: '글' },
    { type: 'image', data: 'AAAA', mimeType: 'image/png' },
    { type: 'text', text: '{"type":"other","n":1}' },
  ])
  // A result may also be a bare string, or have no content at all, which gives an empty list.
  expect(toolResultContent({ content: '글' })).toEqual([{ type: 'content', content: { type: 'text', text: '글' } }])
  expect(toolResultContent({})).toEqual([])
})
