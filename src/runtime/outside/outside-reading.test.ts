import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createOutsideReading } from './outside-reading.js'

function makeFolder() {
  const home = mkdtempSync(join(tmpdir(), 'outside-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const folder = join(home, 'shop')
  mkdirSync(folder)
  return folder
}

function converse(folder = makeFolder()) {
  let hasRead = false
  let request = 1
  const outside = createOutsideReading({
    conversation: {
      readOutside: () => hasRead,
      noteOutsideReading() {
        hasRead = true
      },
    },
    place: () => ({ folder, mayRead: () => false }),
    request: () => request,
    isOwnPage: (url) => url.startsWith('https://shop.example/'),
    askUser: async () => null,
    onFirst() {},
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
  first.asks('edit', 'report.sh')

  expect(converse(folder).runs('sh own.sh')).toBe(false)
  expect(converse(folder).runs('sh ./report.sh')).toBe(true)
  const reader = converse(folder)
  expect(reader.asks('read', 'report.sh')).toBe(false)
  expect(reader.runs('touch x')).toBe(true)
})
