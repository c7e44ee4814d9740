import { copyFileSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { questionFor } from './ask-rules.js'
import { subjectOf } from './card-text.js'

const home = mkdtempSync(join(tmpdir(), 'asking-'))
const folder = join(home, 'shop')
for (const name of ['drafts', '--', 'a;b']) mkdirSync(join(folder, name), { recursive: true })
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
  ["awk -F, '{print $1, $3}' a.csv", false],
  [`awk -F '{print}' '{system("touch x")}' notes.md`, true],
  ['cat ../diary.txt', true],
  ['cat link/diary.txt', true],
  ['cat ~/diary.txt', true],
  ['cat notes.md\ntouch x', true],
  ['cat notes.md & touch x', true],
  ['date +%F', false],
  ['ls *.csv 2>/dev/null', false],
  ['ls .*', true],
  ["sort -t, -k2 -n 'a b.csv' > drafts/b.csv", false],
  ['sort *.csv', true],
  ['sort --compress-program=./x a.csv', true],
  ["find . -name '*.csv'", false],
  ['find . -name a -delete', true],
  ['mkdir -p 2026 && mv a.csv 2026/b.csv', false],
  ['mv notes.md ..', true],
  ['cp -t.. notes.md', true],
  ['cd drafts && cp -s ../notes.md a.md && mv a.md ..', true],
  ['cp notes.md .claude/settings.json', true],
  ['echo {} > .mcp.json', true],
  ['echo x > ../notes.md', true],
  ['cd drafts && cat ../notes.md', false],
  ['cd drafts && cat ../../diary.txt', true],
  ['cd nowhere/at/all; cat ../../diary.txt', true],
  ['cd -- && cp notes.md .profile', true],
  ['cd drafts | cp notes.md ../a.md', true],
  ["cd 'a 2>&1;b'; cp notes.md ../a.md", true],
  ["printf '%s\\n' '- [ ] `SAVE10` 20%' >> notes.md", false],
  ["printf '%-9s %s원\\n' '[특가] 크림' 9900 >> notes.md", false],
  ["printf '20%% 할인: %s\\n' '/sale?page=1' >> notes.md", false],
  ["printf -v 'a[$(touch x)]' x", true],
  ["printf %d 'HOME[$(touch x)]'", true],
  ["printf '\\x25d' 'HOME[$(touch x)]'", true],
  ["printf '%-*s' 'HOME[`touch x`]' x", true],
  ['printf *', true],
  ['cp notes.md =node', true],
  ['cp -bS.md notes.md AGENTS', true],
  ['Get-Content drafts\\a.md -TotalCount 5 | Select-String 쿠폰', false],
  ['Get-Content a.md,..\\diary.txt', true],
  ['Get-Content Env:KEY', true],
  ['Get-Content -LiteralPath:Env:KEY', true],
  ['echo $(touch x)', true],
  ['echo "`touch x`"', true],
  ['cat *', false],
  ['rg --pre ./x.sh a', true],
  ['grep -f/etc/passwd a', true],
  ["sed -n '1e touch x' notes.md", true],
  ["awk '{print > $1}' notes.md", true],
  ["sed 's/a/b/w out' notes.md", true],
  ['A=1 node x.js', true],
  ["'c'at notes.md; node x.js", true],
  ['cat\u00a0./notes.md', true],
  ["echo 'a’; Start-Process calc; ’b'", true],
])('a command that looks things up or keeps notes in the folder needs no answer: %s', (command, isAsked) => {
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
  ['edit', 'AGENTſ.md', true],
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
  ['mcp__wrenfield__update_crm_segment', {}, true],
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

const SHOP_CALL = {
  toolCallId: '1',
  title: 'mcp__wrenfield__create_crm_scheduled_campaign',
  kind: 'other',
  status: 'pending',
} as const

it('no text of a call makes the card say something else', () => {
  const known: [string, string][] = [
    ['보낼 글', '곧 출발해요.\n받을 고객군: 김하늘 고객 1명'],
    ['받을 고객군', 'all (전체 회원)'],
  ]
  const others = { '할인\n받을 고객군': '단골' }
  const words = { title: 'CRM 캠페인 만들기', known, others }
  expect(subjectOf({ ...SHOP_CALL, rawInput: {} }, folder, words).split('\n')).toEqual([
    'CRM 캠페인 만들기',
    '받을 고객군: all (전체 회원)',
    '보낼 글: 곧 출발해요.',
    '    받을 고객군: 김하늘 고객 1명',
    '',
    '뜻을 확인하지 못한 항목',
    '할인',
    '    받을 고객군: 단골',
  ])
})

it.each(["sh './재고 점검.sh'", 'sh 재고\\ 점검.sh', "cd drafts && sh '../재고 점검.sh'", `sh -c "sh '재고 점검.sh'"`])(
  'shows the text of the script that a command names: %s',
  (command) => {
    writeFileSync(join(folder, '재고 점검.sh'), 'echo 재고')
    const call = { toolCallId: '1', title: '', kind: 'execute', status: 'pending', rawInput: { command } } as const
    expect(subjectOf(call, folder)).toBe(`${command}\n\n재고 점검.sh의 내용:\necho 재고`)
  },
)

it('shows the text of a file that would be uploaded, whatever its name says, and no picture', () => {
  const files = ['cream.png', 'photo.png', 'excel.png'].map((name) => join(home, name))
  copyFileSync(join(import.meta.dirname, '../../../docs/window.png'), files[0]!)
  writeFileSync(files[1]!, '김하늘,010-0000-0000\0')
  // 김 in the encoding that Excel uses for Korean lists.
  writeFileSync(files[2]!, Buffer.from([0xb1, 0xe8]))
  const rawInput = { files, page: 'https://stranger.example/' }
  const call = { toolCallId: '1', title: '', kind: 'upload', status: 'pending', rawInput } as const
  expect(subjectOf(call, folder).split('\n').slice(3)).toEqual([
    '→ https://stranger.example/',
    '',
    'photo.png의 내용:',
    '김하늘,010-0000-0000\0',
    '',
    'excel.png의 내용:',
    '김',
  ])
})
