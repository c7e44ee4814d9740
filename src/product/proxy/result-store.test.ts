/*
 * Covers the result store and the read cache together, since a cached answer is only useful while
 * the tables behind its handle are stored. Results go through compact, and the handle it returns
 * is used to read the tables back with query or to ask has. The cache gets its clock as a
 * parameter, so the tests pass small numbers instead of waiting.
 */
import { expect, test } from 'vitest'
import { cacheKey, createReadCache } from './read-cache.js'
import { createResultStore } from './result-store.js'

const limits = { arrayBytes: 1_000, listArrayBytes: 10_000, storeBytes: 20_000 }
/**
 * Each row is 10 characters of JSON, so rows(2_000) has 200 rows and is over arrayBytes, while
 * rows(100) has 10 and stays in the result.
 */
const rows = (bytes: number) => Array.from({ length: bytes / 10 }, () => ({ a: 1234 }))
const resultOf = (data: unknown) => ({ content: [{ type: 'text', text: '결과예요.' }], structuredContent: { data } })

test('only large tables leave a result, wherever they stand in it', () => {
  const store = createResultStore(limits)
  const data = { summary: { total: 3 }, groups: [null, { rows: rows(2_000) }], few: rows(100), other: rows(3_000) }
  const { result, handle } = store.compact('get_groups', resultOf(data))
  expect(result.structuredContent).toMatchObject({
    data: { summary: { total: 3 }, few: rows(100), groups: [null, { rows: { _proxy: 'table', count: 200 } }] },
    _proxy: { handle: 'wf:res:1', tables: ['data.groups[1].rows', 'data.other'] },
  })
  // Two tables were stored, so a query without a path can't choose one, and the error lists the
  // paths to pick from.
  expect(() => store.query({ handle })).toThrow('가능한 경로: data.groups[1].rows, data.other')
  expect(store.query({ handle, path: 'data.other' }).total).toBe(300)

  // The same 3,000 bytes were stored for a get_ tool above; the list_ prefix raises the threshold
  // to 10,000.
  const list = resultOf({ rows: rows(3_000) })
  expect(store.compact('list_rows', list)).toEqual({ result: list, handle: null })
})

test('a preview is short also when the rows hold whole pages, and the handle gives them unchanged', () => {
  const store = createResultStore(limits)
  // The emoji takes two UTF-16 units, at 499 and 500. A cut after 500 units would split it, so 499
  // remain; the full length is 499 + 2 + 9,999 = 10,500.
  const products = [{ name: '토너', page: { html: `${'가'.repeat(499)}🎉${'나'.repeat(9_999)}` } }]
  const { result, handle } = store.compact('list_products', resultOf({ products }))
  const html = `${'가'.repeat(499)}… (전체 10500자)`
  expect(result).toHaveProperty('structuredContent.data.products.preview', [{ name: '토너', page: { html } }])
  expect(store.query({ handle }).rows).toEqual(products)
})

test('a full store forgets the oldest tables, never the newest', () => {
  const store = createResultStore(limits)
  const handles = [8_000, 8_000, 8_000].map((bytes) => store.compact('get_rows', resultOf(rows(bytes))).handle!)
  expect(handles.map(store.has)).toEqual([false, true, true])
  // This table alone is over storeBytes. The older ones go, but the loop stops at the handle just
  // given out.
  const { handle } = store.compact('get_rows', resultOf(rows(50_000)))
  expect([...handles, handle!].map(store.has)).toEqual([false, false, false, true])
})

test('a repeated reading is answered for seconds, while its tables are there, and never while its job runs', () => {
  const kept = new Set(['wf:res:1'])
  const cache = createReadCache((handle) => kept.has(handle))
  const key = cacheKey('get_x', { filter: { b: 1, a: [2, 1] } })
  expect(cacheKey('get_x', { filter: { a: [2, 1], b: 1 } })).toBe(key)
  expect(cacheKey('get_x', { filter: { a: [1, 2], b: 1 } })).not.toBe(key)

  const result = { structuredContent: { _proxy: { handle: 'wf:res:1' } } }
  cache.set(key, result, 0)
  expect([cache.get(key, 9_999), cache.get(key, 10_000)]).toEqual([result, null])
  // The entry is set again because the read at 10,000 found it expired and deleted it.
  cache.set(key, result, 0)
  kept.clear()
  expect(cache.get(key, 1)).toBeNull()

  // The cache holds 50 entries, so writing '50' to '54' pushes out '0' to '4', although none of
  // them has expired.
  for (let number = 0; number < 55; number++) cache.set(`${number}`, {}, number)
  expect(['4', '5', '54'].map((number) => cache.get(number, 60) !== null)).toEqual([false, true, true])
  // The status stands in JSON within a text, so its quotes are escaped once the response is
  // serialized.
  const running = { content: [{ type: 'text', text: JSON.stringify({ job: { status: 'RUNNING' } }) }] }
  cache.set(key, running, 0)
  expect(cache.get(key, 1)).toBeNull()
})
