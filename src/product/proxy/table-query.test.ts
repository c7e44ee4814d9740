/*
 * Tests queryTable on small tables for filters, order, ranges and error messages, then on tables
 * of 5,000 rows for paging. The long tables show that pages read by separate calls fit together:
 * no row may be missing or come twice, even among equal or mixed values.
 */
import { expect, test } from 'vitest'
import { queryTable, type TableQuery } from './table-query.js'

/**
 * The odd cells are deliberate: costs are texts and missing from two rows, one roas is null, and
 * two are equal to show that ties keep their order.
 */
const TABLE = [
  { name: '나무 쟁반', roas: 2.5, cost: '300' },
  { name: '가죽 지갑', roas: 10, cost: '1200' },
  { name: 'Zip', roas: null, cost: '40' },
  { name: '다기 세트', roas: 2.5 },
  { name: '가방', roas: 1 },
]

// The last member is the total before paging, given where it differs from the number of names.
// With cost gte 300, '1200' passes only if it is compared as a number, since as text it comes
// before '300'.
test.each<[string, TableQuery, string[], number?]>([
  ['everything, in its own order', {}, ['나무 쟁반', '가죽 지갑', 'Zip', '다기 세트', '가방']],
  [
    'numbers upwards, none first, equals as they stood',
    { sortBy: 'roas' },
    ['Zip', '가방', '나무 쟁반', '다기 세트', '가죽 지갑'],
  ],
  ['numbers downwards', { sortBy: 'roas', order: 'desc' }, ['가죽 지갑', '나무 쟁반', '다기 세트', '가방', 'Zip']],
  ['Korean before Latin', { sortBy: 'name', limit: 3 }, ['가방', '가죽 지갑', '나무 쟁반'], 5],
  ['texts that hold numbers', { where: [{ field: 'cost', op: 'gte', value: 300 }] }, ['나무 쟁반', '가죽 지갑']],
  [
    'a missing value is no number',
    { where: [{ field: 'cost', op: 'lt', value: 1e9 }] },
    ['나무 쟁반', '가죽 지갑', 'Zip'],
  ],
  [
    'all conditions',
    {
      where: [
        { field: 'name', op: 'contains', value: '가' },
        { field: 'roas', op: 'ne', value: '1' },
      ],
    },
    ['가죽 지갑'],
  ],
  ['a page of what fits', { sortBy: 'name', offset: 3, limit: 1 }, ['다기 세트'], 5],
  ['odd numbers are brought into range', { offset: -3, limit: -1 }, ['나무 쟁반'], 5],
])('%s', (_name, query, names, total = names.length) => {
  const page = queryTable(TABLE, query)
  expect([page.rows.map(({ name }) => name), page.total]).toEqual([names, total])
})

/**
 * Sorted as texts, '900.50' and '85' would come before '15000'. The days are not in order either,
 * so the expected rows show that a filter keeps the table's order.
 */
const REPORT = [
  { day: '2026-12-19', spend: '900.50' },
  { day: '2026-12-21', spend: '85' },
  { day: '2026-12-20', spend: '15000' },
  { day: '2026-12-22', spend: '1200.10' },
]
const since = (op: string, field = 'day') => ({ where: [{ field, op, value: '2026-12-20' }] })

test.each<[string, TableQuery, string[] | RegExp]>([
  ['days from one on', since('gte'), ['85', '15000', '1200.10']],
  ['days before one', since('lt'), ['900.50']],
  ['amounts that the server sends as texts', { sortBy: 'spend', order: 'desc' }, ['15000', '1200.10', '900.50', '85']],
  ['a misspelt column in a condition', since('gte', 'date'), /"date".*day, spend/],
  ['a misspelt column to sort by', { sortBy: 'cost' }, /"cost".*day, spend/],
  ['a misspelt column to show, which is left out', { fields: ['spend', 'dya'] }, ['900.50', '85', '15000', '1200.10']],
  ['an unknown operator', since('after'), /eq, ne, gt/],
])('a report: %s', (_name, query, expected) => {
  // Errors are matched by the wrong name and the list of valid ones, which lets an agent correct
  // its own query.
  if (expected instanceof RegExp) expect(() => queryTable(REPORT, query)).toThrow(expected)
  else expect(queryTable(REPORT, query).rows.map(({ spend }) => spend)).toEqual(expected)
})

test('pages put together are the whole table in order, however long it is', () => {
  // There are only 101 different keys for 5,000 rows, so about 50 rows share each one and page
  // borders fall between equals.
  const table = Array.from({ length: 5_000 }, (_, index) => ({ place: index, key: (index * 7_919) % 101 }))
  const read: unknown[] = []
  for (let more = true; more; ) {
    // The offset counts the rows received so far, not the limit asked for, so the loop also works
    // if a page is shorter than 1,000. The sort column isn't among the fields, so sorting must not
    // depend on what is shown.
    const page = queryTable(table, {
      sortBy: 'key',
      order: 'desc',
      offset: read.length,
      limit: 1_000,
      fields: ['place'],
    })
    read.push(...page.rows)
    more = page.hasMore
  }
  // toSorted is stable, so equal keys are expected in table order, also when the order is
  // descending.
  const sorted = table.toSorted((one, other) => other.key - one.key)
  expect(read).toEqual(sorted.map(({ place }) => ({ place })))
})

test('pages of a column with numbers and texts hold every row once, and a condition that is no list is refused', () => {
  const table = Array.from({ length: 5_000 }, (_, id) => {
    // 7,919 shares no factor with 5,000, so each price from 0 to 4,999 occurs once; every tenth
    // row holds it as text.
    const price = (id * 7_919) % 5_000
    return { id, price: id % 10 ? price : String(price) }
  })
  const pages = Array.from({ length: 25 }, (_, page) =>
    queryTable(table, { sortBy: 'price', offset: page * 200, limit: 200 }),
  )
  // The 25 pages have room for exactly 5,000 rows, so 5,000 different ids mean that none is
  // repeated or lost. An inconsistent order of numbers and texts could break this.
  expect(new Set(pages.flatMap(({ rows }) => rows.map(({ id }) => id))).size).toBe(5_000)
  expect(() => queryTable(table, { where: { field: 'id', op: 'eq', value: 1 } })).toThrow('where')
})
