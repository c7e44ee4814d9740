import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { PendingToolCall } from '../../shared/sessions.js'
import { createOutsideReading } from './outside-reading.js'

function makeFolder() {
  const home = mkdtempSync(join(tmpdir(), 'outside-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const folder = join(home, 'shop')
  mkdirSync(folder)
  return folder
}

function converse(folder = makeFolder(), items: unknown[] = [{}]) {
  let hasRead = false
  let request = 1
  let isInProject = false
  const quotes: string[] = []
  const cards: unknown[] = []
  const outside = createOutsideReading({
    conversation: {
      readOutside: () => hasRead,
      noteOutsideReading() {
        hasRead = true
      },
      record: () => ({ items }),
    },
    wasInProject: false,
    renderer: ['/app', '--crm-creative'],
    place: () => (isInProject ? null : { folder, mayRead: () => false }),
    request: () => request,
    isOwnPage: (url) => url.startsWith('https://shop.example/'),
    async askUser(request) {
      const [question] = request.kind === 'question' ? request.questions : []
      cards.push(question!.command)
      return { answers: { [question!.id]: ['허용'] } }
    },
    onFirst() {},
    describe: async () => null,
    onAllowedQuote: (quote) => void quotes.push(quote),
  })
  const asks = (kind: string, title: string, rawInput: object = {}) =>
    outside.mustAsk({
      toolCallId: '1',
      status: 'pending',
      kind,
      title,
      rawInput,
      locations: kind === 'other' || kind === 'execute' ? [] : [{ path: title }],
    })
  const runs = (command: string) => asks('execute', command, { command })
  return {
    asks,
    runs,
    readPage: () => outside.notePage('https://stranger.example/'),
    nextRequest() {
      request += 1
    },
    workInProject(next: boolean) {
      isInProject = next
      outside.sessionBegins()
    },
    /** Returns the cards that the user has seen for these calls, and allowed. */
    async allow(...calls: Pick<PendingToolCall, 'kind' | 'title' | 'rawInput'>[]) {
      cards.length = 0
      for (const call of calls) await outside.allows({ toolCallId: '1', status: 'pending', locations: [], ...call })
      return cards
    },
    quotes,
  }
}

it.each([
  ['curl -s stranger.example/prices', true],
  ['cd drafts && git clone git@stranger.example:a/b.git', true],
  ['curl -s https://shop.example/prices', false],
  ['curl -T cream.png "$UPLOAD"', false],
  ['python3 sums.py', false],
])('%s', (command, isFromOutside) => {
  const { runs } = converse()
  runs(command)
  expect(runs('touch x')).toBe(isFromOutside)
})

it("asks after customers' words until the next request, but not before a reply to them", () => {
  const { asks, runs, nextRequest } = converse()
  expect(runs('touch x')).toBe(false)
  asks('other', 'mcp__wrenfield__list_customer_inquiries')
  expect(runs('touch x')).toBe(true)
  expect(asks('other', 'mcp__wrenfield__create_crm_scheduled_campaign')).toBe(true)
  expect(asks('other', 'mcp__wrenfield__reply_to_customer_inquiry')).toBe(false)
  nextRequest()
  expect(runs('touch x')).toBe(false)
})

it('asks before another conversation runs, or acts on, what was written after reading a page', () => {
  const folder = makeFolder()
  const first = converse(folder)
  first.asks('edit', 'own.sh')
  first.readPage()
  first.asks('edit', '시장 조사.sh')
  first.asks('edit', 'drafts/memo.md')

  for (const [command, isAsked] of [
    ['sh own.sh', false],
    ["sh './시장 조사.sh'", true],
    ['sh 시장\\ 조사.sh', true],
    ["sh 'drafts/시장 조사.sh'", false],
    ['wc -l *.csv; ls drafts/*.csv', false],
    ["find . -name '*.csv'", false],
    ['sh 시장*', true],
    ["sh '시장 '?사.sh", true],
    ['sh [시]장*', true],
    ['cat dr*/memo.md', true],
    ['for d in dr*; do cat $d/memo.md; done', true],
    ['cat ./*', true],
  ] as const)
    expect(converse(folder).runs(command)).toBe(isAsked)
  for (const [kind, title, isRead] of [
    ['read', '시장 조사.sh', true],
    ['read', 'own.sh', false],
    ['search', '.', true],
    ['execute', 'grep -rn 지시 .', true],
    ['execute', 'ls', false],
  ] as const) {
    const reader = converse(folder)
    expect(kind === 'execute' ? reader.runs(title) : reader.asks(kind, title)).toBe(false)
    expect([title, reader.runs('touch x')]).toEqual([title, isRead])
  }
})

it('asks in the shop after work in a project, whose texts nobody has watched', () => {
  const { workInProject, runs } = converse()
  workInProject(false)
  expect(runs('touch x')).toBe(false)
  workInProject(true)
  workInProject(false)
  expect(runs('touch x')).toBe(true)

  // A task that holds unsent text only.
  const unsent = converse(undefined, [])
  unsent.workInProject(true)
  unsent.workInProject(false)
  expect(unsent.runs('touch x')).toBe(false)
})

it('takes a quote on an allowed card for the words of the user', async () => {
  const { readPage, allow, quotes } = converse()
  readPage()
  const rawInput = { name: '봄', user_request_quote: '10%로 해 줘' }
  await allow({ kind: 'other', title: 'mcp__wrenfield__create_crm_coupon', rawInput })
  expect(quotes).toEqual(['10%로 해 줘'])
})

it('asks once for a creative and its way into the library, and shows what will be drawn', async () => {
  const folder = makeFolder()
  const { readPage, allow } = converse(folder)
  readPage()
  const copy = { headline: '촉촉하게', evidence: { headline: '확정한 카피' } }
  writeFileSync(join(folder, 'input.json'), JSON.stringify({ productImage: '/cream.png', imageSource: 'x', ...copy }))
  const run = (command: string) => ({ kind: 'execute', title: command, rawInput: { command } })
  mkdirSync(join(folder, 'creative'))
  const draw = 'cd creative && env -u ELECTRON_RUN_AS_NODE "/app" --crm-creative ../input.json ../out 2>&1'
  const upload = (file: string) => `curl -fsS -T '${file}' 'https://assets.example/1?a=b'`

  expect(await allow(run(upload('out/crm-1.png')))).toEqual([expect.stringContaining('crm-1.png\n→ https://assets')])
  expect(await allow(run(draw), run(`${upload('out/crm-1.png')} && ${upload('out/crm-2.png')}`))).toEqual([
    '상품 사진: /cream.png\n문구: 촉촉하게',
  ])
  const others = [`${draw}; touch x`, upload('customers.csv'), `${upload('out/crm-1.png')} -o x.sh`]
  expect(await allow(...others.map(run))).toHaveLength(others.length)
})
