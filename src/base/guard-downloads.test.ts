import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import { guardDownloads } from './guard-downloads.js'

test('several files can be downloaded at once, but not without end', () => {
  const session = new EventEmitter()
  const page = new EventEmitter()
  guardDownloads(session as never, {} as never, {} as never)
  const download = () => {
    let isRefused = false
    const item = Object.assign(new EventEmitter(), { path: '', getSavePath: () => item.path })
    session.emit('will-download', { preventDefault: () => (isRefused = true) }, item, page)
    return { item, isRefused }
  }
  const asked = Array.from({ length: 12 }, download)
  expect(asked.filter(({ isRefused }) => isRefused)).toHaveLength(2)
  asked[0]!.item.path = '/a.csv'
  expect([download(), download()].map(({ isRefused }) => isRefused)).toEqual([false, true])
})
