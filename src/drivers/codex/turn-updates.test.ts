/*
 * Feeds server notifications to the handler of a turn's updates and compares what it emits, in
 * order. Each case sets up a fresh handler, since earlier notifications shape later output: text
 * already sent, or the response that a call belongs to. The table at the end pairs an item with
 * the card and the result expected from its completion alone.
 */
import { expect, it } from 'vitest'
import { createAnswerText } from '../../sessions/answer-text.js'
import type { AgentUpdate } from '../../shared/sessions.js'
import type { ThreadItem } from './protocol.js'
import { createTurnUpdates } from './turn-updates.js'

function setUp() {
  const updates: AgentUpdate[] = []
  return { updates, ...createTurnUpdates((update) => updates.push(update), createAnswerText()) }
}
const text = (value: string) => ({ type: 'content', content: { type: 'text', text: value } })

// The empty piece emits nothing, and completing `a` adds nothing, as its pieces were already sent.
// `b` came only whole, so it is sent then, after a blank line that parts it from `a`.
it('says an answer once, whether it came in pieces or whole', () => {
  const { updates, handle } = setUp()
  const answer = (id: string, whole: string) => ({ item: { id, type: 'agentMessage', text: whole } as ThreadItem })
  handle('item/reasoning/summaryTextDelta', { delta: '음' })
  handle('item/agentMessage/delta', { itemId: 'a', delta: '안' })
  handle('item/agentMessage/delta', { itemId: 'a', delta: '' })
  handle('item/agentMessage/delta', { itemId: 'a', delta: '녕' })
  handle('item/completed', answer('a', '안녕'))
  handle('item/completed', answer('b', '또 봐요'))
  expect(updates.map((update) => 'content' in update && update.content)).toEqual(
    ['음', '안', '녕', '\n\n또 봐요'].map((value) => ({ type: 'text', text: value })),
  )
})

it('shows a picture that Codex has drawn, wherever its folder is', () => {
  const { updates, handle } = setUp()
  const drawn = (savedPath?: string) => ({ item: { id: 'p', type: 'imageGeneration', savedPath } as ThreadItem })
  // Without a path there is nothing to link, so only the second item gives an update.
  handle('item/completed', drawn())
  handle('item/completed', drawn('/Users/김 하늘/a)<b>%20/1.png'))
  // The `%` in the folder's name becomes `%25`, so its `%20` turns into `%2520` and isn't read as
  // a space. The `)` stays as it is, which the angle brackets around the link allow.
  const source = 'file:///Users/%EA%B9%80%20%ED%95%98%EB%8A%98/a)%3Cb%3E%2520/1.png'
  expect(updates).toEqual([{ sessionUpdate: 'agent_message_chunk', content: text(`![](<${source}>)`).content }])
})

it('tells which calls of scripts belong to one response of the model', () => {
  const { updates, handle } = setUp()
  const start = (id: string) => handle('item/started', { item: { id, type: 'webSearch' } })
  for (const id of ['exec-1', 'exec-2', 'call-1']) start(id)
  // This ends the response: `exec-1` and `exec-2` share run 0, and `exec-3` gets run 1.
  handle('thread/tokenUsage/updated', {})
  start('exec-3')
  // `false` means that the update has no `scriptRun` at all, as for `call-1`.
  expect(updates.map((update) => 'scriptRun' in update && update.scriptRun)).toEqual([0, 0, false, 1])
})

// An item without a status counts as completed, even the tool call with an error, whose message
// joins the content. A declined command counts as failed. A change without a path is left out of
// the card but keeps its place as null in the raw output.
it.each<[ThreadItem, card: object, result: object]>([
  [
    {
      id: 'i',
      type: 'mcpToolCall',
      server: 'wrenfield',
      tool: 'list_coupons',
      result: { content: [{ type: 'image', data: 'AAAA', mimeType: 'image/png' }, { type: 'link' }] },
      error: { message: 'half' },
    },
    {
      title: 'mcp.wrenfield.list_coupons',
      kind: 'other',
      rawInput: { server: 'wrenfield', tool: 'list_coupons', arguments: {} },
    },
    {
      status: 'completed',
      rawOutput: { content: [{ type: 'image', data: 'AAAA', mimeType: 'image/png' }, { type: 'link' }] },
      content: [
        { type: 'content', content: { type: 'image', data: 'AAAA', mimeType: 'image/png' } },
        text('{"type":"link"}'),
        text('half'),
      ],
    },
  ],
  [
    { id: 'i', type: 'commandExecution', status: 'declined', command: "/bin/zsh -lc 'rm -rf x'", cwd: '/shop' },
    { title: 'rm -rf x', kind: 'execute', rawInput: { command: 'rm -rf x', cwd: '/shop' } },
    { status: 'failed', rawOutput: { exitCode: null, output: '' }, content: [] },
  ],
  [
    { id: 'i', type: 'fileChange', status: 'completed', changes: [{}, { path: 'a.md' }, { path: 'b.md' }] },
    {
      title: 'Edit a.md',
      kind: 'edit',
      rawInput: { changes: ['a.md', 'b.md'] },
      locations: [{ path: 'a.md' }, { path: 'b.md' }],
    },
    { status: 'completed', rawOutput: { changes: [null, 'a.md', 'b.md'] }, content: [] },
  ],
  [
    { id: 'i', type: 'webSearch', status: 'failed' },
    { title: 'Search', kind: 'fetch', rawInput: {} },
    { status: 'failed', rawOutput: null, content: [] },
  ],
  [
    { id: 'i', type: 'imageView', path: 'a.png' },
    { title: 'Read a.png', kind: 'read', rawInput: { path: 'a.png' }, locations: [{ path: 'a.png' }] },
    { status: 'completed', rawOutput: { path: 'a.png' }, content: [] },
  ],
])('shows a tool whose start was missed: $type', (item, card, result) => {
  const { updates, handle } = setUp()
  handle('item/completed', { item })
  // One notification must give both the card and its result, in this order. A row's own
  // `locations` replaces the empty default.
  expect(updates).toEqual([
    { sessionUpdate: 'tool_call', toolCallId: 'i', status: 'in_progress', locations: [], ...card },
    { sessionUpdate: 'tool_call_update', toolCallId: 'i', ...result },
  ])
})
