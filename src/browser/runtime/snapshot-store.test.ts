import { expect, test } from 'vitest'
import { createSnapshotStore } from './snapshot-store.js'

const snapshot = (names: string[], documentGeneration = 1) => ({
  url: '',
  title: '',
  documentGeneration,
  items: names.map((name) => ({ ref: name[0], role: 'button', name, props: {} })),
  text: names.join('\n'),
})

function diff(before: string[], after: string[]) {
  const { record } = createSnapshotStore()
  return record(snapshot(after), record(snapshot(before)).snapshotId)
}

test.each([
  ['ab', 'ab', '요소 변화가 없어요.'],
  ['', 'a', '@@ -0,0 +1,1 @@|+a'],
  ['a', '', '@@ -1,1 +0,0 @@|-a'],
  ['abcdefghi', 'abcdXfghi', '@@ -2,7 +2,7 @@| b| c| d|-e|+X| f| g| h'],
  ['abcdefgh', 'bcdefg', '@@ -1,8 +1,6 @@|-a| b| c| d| e| f| g|-h'],
  ['abcdefghi', 'bcdefgh', '@@ -1,4 +1,3 @@|-a| b| c| d|@@ -6,4 +5,3 @@| f| g| h|-i'],
])('the diff from %j to %j', (before, after, text) => {
  expect(diff([...before], [...after]).text).toBe(text.replaceAll('|', '\n'))
})

test('a diff lists changed items and removed refs, and is cut at a line end', () => {
  expect(diff(['a', 'b', 'c'], ['b', 'c2'])).toMatchObject({ items: [{ name: 'c2' }], removedRefs: ['a'] })
  const names = Array.from({ length: 2_000 }, (_, at) => `주문 ${at}건`)
  const changed = names.map((name, at) => (at % 2 ? `새 ${name}` : name))
  const { text, diffTruncated } = diff(names, changed)
  expect(diffTruncated).toBe(true)
  expect(Buffer.byteLength(text)).toBeLessThanOrEqual(16_384)
  expect(text).toMatch(/건\n\[diff truncated at 16 KiB; take a full snapshot]$/)
})

test('without most of its elements, a page is listed whole', () => {
  expect([diff(['a', 'b', 'c'], ['a', 'b']).mode, diff(['a', 'b', 'c'], ['c', 'd'])]).toMatchObject([
    'diff',
    { mode: 'full', text: 'c\nd' },
  ])
})

test('only the latest snapshot of the same document is a baseline', () => {
  const { record } = createSnapshotStore()
  const first = record(snapshot(['a']))
  record(snapshot(['a']))
  const third = record(snapshot(['a']), first.snapshotId)
  expect([third.mode, record(snapshot(['a'], 2), third.snapshotId).mode]).toEqual(['full', 'full'])
})
