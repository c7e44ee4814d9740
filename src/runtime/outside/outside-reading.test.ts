/*
 * Drives one outside-reading guard at a time through a simulated conversation and checks when a
 * later call needs the user's consent. Most cases first feed it a call or page, then probe with
 * `touch /x`, a write outside the shop's folder that names no address and so leaves the state as
 * it was. The card cases open with a stranger's page and compare the texts put before the user.
 * The outside flag sticks once set, so within a case the steps expected to leave it unset come
 * first.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { PendingToolCall } from '../../shared/sessions.js'
import { createOutsideReading } from './outside-reading.js'

/**
 * The shop is a subfolder of the temporary home, so removing the home also clears whatever is
 * written beside the shop.
 */
function makeFolder() {
  const home = mkdtempSync(join(tmpdir(), 'outside-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const folder = join(home, 'shop')
  mkdirSync(folder)
  return folder
}

/**
 * The closures below read these variables at each call, so a test can change request, project or
 * card behaviour after the guard is built. An `undefined` folder still gets a fresh one.
 */
function converse(folder = makeFolder(), items: unknown[] = [{}]) {
  let hasRead = false
  let request = 1
  let isInProject = false
  const cards: unknown[] = []
  let whileOpen = () => {}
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
    place: () => ({ folder, mayRead: () => false }),
    isInProject: () => isInProject,
    request: () => request,
    isOwnPage: (url) => new URL(url).origin === 'https://shop.example',
    async askUser(request) {
      const [question] = request.kind === 'question' ? request.questions : []
      // The text is stored before `whileOpen` runs, so a card keeps what it showed even if the
      // hook then changes the file.
      cards.push(question!.command)
      whileOpen()
      return { answers: { [question!.id]: ['허용'] } }
    },
    describe: async () => null,
  })
  // `mustAsk` observes the call before judging it, so asking about a call also changes what later
  // calls meet.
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
    readPage: (url = 'https://stranger.example/') => outside.notePage(url),
    changeOnCard(change: () => void) {
      whileOpen = change
    },
    nextRequest() {
      request += 1
    },
    workInProject(next: boolean) {
      // Must be set before `sessionBegins`, which compares the current value with the one from the
      // previous session.
      isInProject = next
      outside.sessionBegins()
    },
    /** Returns the cards that the user has seen for these calls, and allowed. */
    async allow(...calls: Pick<PendingToolCall, 'kind' | 'title' | 'rawInput'>[]) {
      // The same array is emptied and returned each time, so a result has to be checked before the
      // next `allow`.
      cards.length = 0
      for (const call of calls) await outside.allows({ toolCallId: '1', status: 'pending', locations: [], ...call })
      return cards
    },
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
  expect(runs('touch /x')).toBe(isFromOutside)
})

it("asks after customers' words until the next request, but not before a reply to them", () => {
  const { asks, runs, nextRequest } = converse()
  expect(runs('touch /x')).toBe(false)
  asks('other', 'mcp__wrenfield__list_customer_inquiries')
  expect(runs('touch /x')).toBe(true)
  // Both calls rest on the customers' words alone, as the conversation's flag is still unset; that
  // is what lets the reply through.
  expect(asks('other', 'mcp__wrenfield__create_crm_scheduled_campaign')).toBe(true)
  expect(asks('other', 'mcp__wrenfield__reply_to_customer_inquiry')).toBe(false)
  nextRequest()
  expect(runs('touch /x')).toBe(false)
})

it('asks in the shop after work in a project, whose texts nobody has watched', () => {
  const { workInProject, runs } = converse()
  workInProject(false)
  expect(runs('touch /x')).toBe(false)
  workInProject(true)
  workInProject(false)
  expect(runs('touch /x')).toBe(true)

  // A task that holds unsent text only.
  const unsent = converse(undefined, [])
  // Same moves as above, but with an empty record: leaving the project notes something only if the
  // record has items.
  unsent.workInProject(true)
  unsent.workInProject(false)
  expect(unsent.runs('touch /x')).toBe(false)
})

it("asks in a project for the shop's tools only, and not because a script names an address", () => {
  const folder = makeFolder()
  writeFileSync(join(folder, 'server.js'), "listen('http://localhost:3000')")
  const { workInProject, runs, asks } = converse(folder)
  const makesCoupon = () => asks('other', 'mcp__wrenfield__create_crm_coupon')
  workInProject(true)
  runs('node server.js')
  // In the shop this localhost address would count as a stranger's page; in a project, script
  // contents are not scanned.
  expect(makesCoupon()).toBe(false)
  runs('curl https://stranger.example/prices')
  expect(makesCoupon()).toBe(true)
  expect(runs('touch /x')).toBe(false)
})

// A fetch without a `url` counts as a web search, while one with a `url` is judged by that page's
// origin.
it.each([
  ['fetch', 'Search 크림 시세', {}, true],
  ['fetch', 'Fetch https://shop.example/', { url: 'https://shop.example/' }, false],
  ['other', 'mcp__mail__search_messages', {}, true],
  ['other', 'mail_search_messages', {}, true],
  ['other', 'ReadMcpResourceTool', { server: 'mail', uri: 'x' }, true],
  ['other', 'mcp__wrenfield-browser__browser_tabs', {}, false],
  ['other', 'EnterWorktree', {}, false],
  ['edit', 'notes.md', {}, false],
])('%s %s %j', (kind, title, input, isFromOutside) => {
  const { asks, runs } = converse()
  asks(kind, title, input)
  expect(runs('touch /x')).toBe(isFromOutside)
})

it('counts a page at an address that its site has made as that site', () => {
  const { readPage, runs } = converse()
  readPage('blob:https://shop.example/1')
  expect(runs('touch /x')).toBe(false)
  readPage('blob:https://stranger.example/1')
  expect(runs('touch /x')).toBe(true)
})

it('a script that names an address is a download', () => {
  const folder = makeFolder()
  writeFileSync(join(folder, 'prices.py'), "get('https://stranger.example/prices')")
  writeFileSync(join(folder, 'prices.csv'), 'https://stranger.example/cream.png')
  const { runs } = converse(folder)
  // The CSV names a stranger's address but has no script extension, so its text is not searched.
  expect(runs('python3 sums.py prices.csv')).toBe(false)
  // Printing a script is harmless and returns before any address is looked for; running it on the
  // next line is not.
  expect(runs('cat prices.py')).toBe(false)
  expect(runs('python3 prices.py')).toBe(true)
})

it('asks again when the script has changed while its card was open', async () => {
  const folder = makeFolder()
  const { readPage, allow, changeOnCard } = converse(folder)
  readPage()
  const write = (text: string) => writeFileSync(join(folder, 'check.sh'), text)
  write('echo 재고')
  // The first card shows `echo 재고`, then the hook rewrites the file. The second pass finds another
  // subject and asks again; the third finds `rm x` unchanged and allows the call, hence two cards.
  changeOnCard(() => write('rm x'))
  const rawInput = { command: 'sh check.sh' }
  expect(await allow({ kind: 'execute', title: 'sh check.sh', rawInput })).toEqual([
    expect.stringContaining('echo 재고'),
    expect.stringContaining('rm x'),
  ])
})

it('asks once for a creative and its way into the library, and shows what will be drawn', async () => {
  const folder = makeFolder()
  const { readPage, allow } = converse(folder)
  readPage()
  const copy = { headline: '촉촉하게', evidence: { headline: '확정한 카피' } }
  writeFileSync(join(folder, 'input.json'), JSON.stringify({ productImage: '/cream.png', imageSource: 'x', ...copy }))
  const run = (command: string) => ({ kind: 'execute', title: command, rawInput: { command } })
  // The folder must exist, or the leading `cd` is not taken as a change of place and the line no
  // longer counts as a lone drawing command.
  mkdirSync(join(folder, 'creative'))
  const draw = 'cd creative && env -u ELECTRON_RUN_AS_NODE "/app" --crm-creative ../input.json ../out 2>&1'
  const upload = (file: string) => `curl -fsS -T '${file}' 'https://assets.example/1?a=b'`

  // Nothing has been drawn yet, so even a file with a creative's name gets an upload card.
  expect(await allow(run(upload('out/crm-1.png')))).toEqual([expect.stringContaining('crm-1.png\n→ https://assets')])
  // Allowing the drawing records the real path of `out`, so both uploads from it pass without a
  // card of their own.
  expect(await allow(run(draw), run(`${upload('out/crm-1.png')} && ${upload('out/crm-2.png')}`))).toEqual([
    '상품 사진: /cream.png\n문구: 촉촉하게',
  ])
  // Each breaks one condition: a second command after the drawing, a file name other than a
  // creative's, and a curl option outside the accepted ones.
  const others = [`${draw}; touch x`, upload('customers.csv'), `${upload('out/crm-1.png')} -o x.sh`]
  expect(await allow(...others.map(run))).toHaveLength(others.length)
})
