export type Row = Record<string, unknown>

export interface RowCondition {
  field: string
  op: 'eq' | 'ne' | 'gt' | 'gte' | 'lt' | 'lte' | 'contains'
  value: unknown
}

/** Sent by an agent, so every member may hold anything. */
export interface TableQuery {
  where?: unknown
  sortBy?: unknown
  order?: unknown
  fields?: unknown
  offset?: unknown
  limit?: unknown
}

export const MAX_ROWS_PER_CALL = 200
const DEFAULT_ROWS = 100
const SORTED_AT_ONCE = 1_000

const collator = new Intl.Collator('ko')
const isMissing = (value: unknown) => value === undefined || value === null
const asText = (value: unknown) => (typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value))
const numberOf = (value: unknown) =>
  value === undefined || typeof value === 'object' ? (value === null ? 0 : NaN) : Number(value)

const OPERATORS: Record<RowCondition['op'], (held: unknown, wanted: unknown) => boolean> = {
  eq: (held, wanted) => held === wanted || asText(held) === asText(wanted),
  ne: (held, wanted) => !OPERATORS.eq(held, wanted),
  gt: (held, wanted) => numberOf(held) > numberOf(wanted),
  gte: (held, wanted) => numberOf(held) >= numberOf(wanted),
  lt: (held, wanted) => numberOf(held) < numberOf(wanted),
  lte: (held, wanted) => numberOf(held) <= numberOf(wanted),
  contains: (held, wanted) => (isMissing(held) ? '' : asText(held)).includes(asText(wanted)),
}

const matches = (row: Row, { field, op, value }: RowCondition) =>
  Object.hasOwn(OPERATORS, op) && OPERATORS[op](row[field], value)

function compareValues(one: unknown, other: unknown) {
  if (typeof one === 'number' && typeof other === 'number') return one - other
  if (isMissing(one) || isMissing(other)) return Number(isMissing(other)) - Number(isMissing(one))
  return collator.compare(asText(one), asText(other))
}

/**
 * Returns the first `count` rows in sorted order; the sort is stable. A page needs few rows of a large table, so the
 * rest is only compared with the last of the best ones and never sorted.
 */
function firstInOrder(rows: readonly Row[], count: number, compare: (one: Row, other: Row) => number) {
  let best: Row[] = []
  let last: Row | undefined
  for (const row of rows) {
    if (last !== undefined && compare(row, last) >= 0) continue
    best.push(row)
    if (best.length < count + Math.max(count, SORTED_AT_ONCE)) continue
    best = best.sort(compare).slice(0, count)
    last = best.at(-1)
  }
  return best.sort(compare).slice(0, count)
}

/** Returns at least the first `count` rows, sorted by one column. */
function sortRows(rows: readonly Row[], column: string, direction: number, count: number) {
  const compare = (one: Row, other: Row) => direction * compareValues(one[column], other[column])
  const isNumber = (row: Row) => typeof row[column] === 'number'
  // Numbers among texts have no consistent order: only sorting the whole table gives consistent pages.
  const isMixed = rows.some(isNumber) && rows.some((row) => !isNumber(row) && !isMissing(row[column]))
  return isMixed ? rows.toSorted(compare) : firstInOrder(rows, count, compare)
}

const project = (row: Row, fields: readonly string[]): Row =>
  Object.fromEntries(fields.filter((field) => Object.hasOwn(row, field)).map((field) => [field, row[field]]))

/** Filters, sorts and pages a whole table, and cuts its rows to the wanted columns. */
export function queryTable(table: readonly Row[], query: TableQuery) {
  if (!isMissing(query.where) && !Array.isArray(query.where)) {
    throw new Error('where는 조건의 배열이어야 해요: [{"field":"…","op":"eq","value":…}]')
  }
  const where = Array.isArray(query.where) ? (query.where as RowCondition[]) : []
  const kept = where.length > 0 ? table.filter((row) => where.every((condition) => matches(row, condition))) : table
  const offset = Math.max(0, Math.trunc(Number(query.offset)) || 0)
  const limit = Math.min(MAX_ROWS_PER_CALL, Math.max(1, Math.trunc(Number(query.limit)) || DEFAULT_ROWS))

  const { sortBy } = query
  const direction = query.order === 'desc' ? -1 : 1
  const sorted = typeof sortBy === 'string' && sortBy !== '' ? sortRows(kept, sortBy, direction, offset + limit) : kept
  const page = sorted.slice(offset, offset + limit)
  const fields = Array.isArray(query.fields) ? query.fields.map(String) : []
  return {
    total: kept.length,
    offset,
    limit,
    hasMore: offset + limit < kept.length,
    rows: fields.length > 0 ? page.map((row) => project(row, fields)) : page,
  }
}
