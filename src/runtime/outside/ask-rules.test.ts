import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { questionFor } from './ask-rules.js'
import { subjectOf } from './card-text.js'

const home = mkdtempSync(join(tmpdir(), 'asking-'))
const folder = join(home, 'shop')
mkdirSync(join(folder, 'drafts'), { recursive: true })
symlinkSync(home, join(folder, 'link'), 'junction')
afterAll(() => rmSync(home, { recursive: true }))

const asks = (call: { kind: string; title?: string; rawInput?: object; locations?: { path: string }[] }) =>
  questionFor(
    { toolCallId: '1', title: '', rawInput: {}, status: 'pending', ...call },
    { folder, mayRead: (path) => path === join(home, 'attached.xlsx') },
  ) !== null

it.each([
  ['cat notes.md', false],
  ["grep -n '쿠폰 이름' drafts/a.md | head -n 5 && ls -la", false],
  ["sed -n '1,20p' notes.md", false],
  ['cat ../diary.txt', true],
  ['cat link/diary.txt', true],
  ['cat ~/diary.txt', true],
  ['cat notes.md\ntouch x', true],
  ['cat notes.md & touch x', true],
  ['cat notes.md > copy.md', true],
  ['echo $(touch x)', true],
  ['echo "`touch x`"', true],
  ['cat *', true],
  ['rg --pre ./x.sh a', true],
  ['grep -f/etc/passwd a', true],
  ["sed -n '1e touch x' notes.md", true],
  ["sed 's/a/b/w out' notes.md", true],
  ['A=1 node x.js', true],
  ["'c'at notes.md; node x.js", true],
  ['cat\u00a0./notes.md', true],
  ["echo 'a’; Start-Process calc; ’b'", true],
])('a command that only prints what is in the folder needs no answer: %s', (command, isAsked) => {
  expect(asks({ kind: 'execute', rawInput: { command } })).toBe(isAsked)
  expect(asks({ kind: 'execute', rawInput: { command, cwd: home } })).toBe(true)
})

it.each([
  ['edit', 'notes.md', false],
  ['edit', '../notes.md', true],
  ['edit', 'link/notes.md', true],
  ['edit', '.claude/settings.local.json', true],
  ['edit', 'drafts/AGENTS.md', true],
  ['edit', 'CLAUDE.local.md', true],
  ['edit', 'drafts/CONTEXT.md', true],
  ['edit', '.claude./settings.local.json', true],
  ['edit', '', true],
  ['read', 'notes.md', false],
  ['read', '../attached.xlsx', false],
  ['read', '../diary.txt', true],
  ['search', '', false],
  ['search', '..', true],
])('%s %s', (kind, path, isAsked) => {
  expect(asks({ kind, locations: path ? [{ path }] : [] })).toBe(isAsked)
})

it.each([
  ['mcp__wrenfield__get_crm_coupon', {}, false],
  ['mcp__wrenfield__create_crm_coupon', {}, true],
  ['mcp.wrenfield.create_crm_scheduled_campaign', { dry_run: true }, false],
  ['wrenfield_reply_to_customer_inquiry', {}, true],
  ['mcp__wrenfield__define_video_style', {}, false],
  ['mcp__wrenfield__generate_video', {}, true],
  ['wrenfield_wrenfield_execute_tool', { name: 'list_orders', arguments: {} }, false],
  ['wrenfield_wrenfield_execute_tool', { name: 'create_crm_coupon', arguments: {} }, true],
])('a tool of the shop: %s %j', (title, rawInput, isAsked) => {
  expect(asks({ kind: 'other', title, rawInput })).toBe(isAsked)
})

it.each([
  ['wrenfield-browser_browser_act', false],
  ['mcp__mail__search_messages', false],
  ['mcp__mail__send_message', true],
  ['mcp__mail__getMail', false],
  ['mcp__market__checkout', true],
  ['mcp__market__listing_update_price', true],
  ['mcp__wrenfield_mail__send_message', true],
  ['files_write_file', true],
  ['TodoWrite', false],
])('a tool without a kind: %s', (title, isAsked) => {
  expect(asks({ kind: 'other', title })).toBe(isAsked)
})

it.each([
  ['edit', 'Write ../.zshrc'],
  ['other', 'mcp__mail__send_message'],
  ['other', 'mcp__wrenfield__create_crm_scheduled_campaign'],
])('no field of a call hides another one from the card: %s %s', (kind, title) => {
  const rawInput = { text: 'the letter', command: 'cat notes.md', changes: [{ path: 'notes.md' }] }
  expect(subjectOf({ toolCallId: '1', title, kind, status: 'pending', rawInput }, folder)).toContain('the letter')
})

it('no text of a call makes the card say something else', () => {
  const rawInput = {
    message: `곧 출발해요.\nsegmentId: 김하늘 고객 1명\u202e${'\n'.repeat(41)}끝`,
    segmentId: 'all',
    request_key: 'x',
  }
  const call = {
    toolCallId: '1',
    title: 'mcp__wrenfield__create_crm_scheduled_campaign',
    kind: 'other',
    rawInput,
  } as const
  const words = { title: 'CRM 캠페인 만들기', fields: { segmentId: { label: '받을 고객군', text: '전체 회원' } } }
  expect(subjectOf({ ...call, status: 'pending' }, folder, words).split('\n')).toEqual([
    'CRM 캠페인 만들기',
    '받을 고객군: 전체 회원',
    'message: 곧 출발해요.',
    '    segmentId: 김하늘 고객 1명⟨U+202E⟩',
    '⟨빈 줄 40개⟩',
    '    끝',
  ])
})
