/*
 * Drives `guardDownloads` with plain event emitters as session, page and file. Window and dialog
 * can be empty objects, since no case here reaches the failure message.
 */
import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import { emptyWindows, guardDownloads } from './guard-downloads.js'

test('several files can be downloaded at once, but not without end', () => {
  const session = new EventEmitter()
  const page = new EventEmitter()
  guardDownloads(session as never, {} as never, {} as never)
  const download = () => {
    let isRefused = false
    // Reads `path` at each call, so a test can choose a place for the file later.
    const item = Object.assign(new EventEmitter(), { path: '', getSavePath: () => item.path })
    session.emit('will-download', { preventDefault: () => (isRefused = true) }, item, page)
    return { item, isRefused }
  }
  const asked = Array.from({ length: 12 }, download)
  // Ten may wait for an answer at once, so the last two of twelve are refused.
  expect(asked.filter(({ isRefused }) => isRefused)).toHaveLength(2)
  // An answered dialog frees one place: the next download takes it and the one after is refused.
  asked[0]!.item.path = '/a.csv'
  expect([download(), download()].map(({ isRefused }) => isRefused)).toEqual([false, true])
})

test.each([
  { closes: true },
  { state: 'cancelled', closes: false },
  { isLoading: true, closes: false },
  { hasPage: true, closes: false },
])('a window that was opened for a file: %o', ({ state = 'completed', isLoading = false, hasPage = false, closes }) => {
  const session = new EventEmitter()
  let isClosed = false
  const methods = { isDestroyed: () => false, isLoading: () => isLoading, close: () => (isClosed = true) }
  const page = Object.assign(new EventEmitter(), methods)
  // Only a page in this set may be closed, and only after a completed download while it isn't
  // loading.
  if (!hasPage) emptyWindows.add(page as never)
  guardDownloads(session as never, {} as never, {} as never)
  const item = Object.assign(new EventEmitter(), { getSavePath: () => '' })
  session.emit('will-download', {}, item, page)
  // Emitters call their listeners synchronously, so the result can be checked right away.
  item.emit('done', {}, state)
  expect(isClosed).toBe(closes)
})
