import { fieldsOf, listOf, textOr } from '../../shared/read-value.js'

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
const ROWS_FOR_NAMES = 50

const collator = new Intl.Collator('ko')
const isMissing = (value: unknown) => value === undefined || value === null
const asText = (value: unknown) => (typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value))
const numberOf = (value: unknown) =>
  value === undefined || typeof value === 'object' ? (value === null ? 0 : NaN) : Number(value)
const isNumberLike = (value: unknown) =>
  typeof value === 'number' || (typeof value === 'string' && value.trim() !== '' && !Number.isNaN(Number(value)))

/** Compares numbers, and two texts that hold none as texts: that is right for dates. */
const comparing = (fits: (difference: number) => boolean) => (held: unknown, wanted: unknown) => {
  const areTexts = [held, wanted].every((value) => typeof value === 'string' && !isNumberLike(value))
  return fits(areTexts ? Number(held! > wanted!) - Number(held! < wanted!) : numberOf(held) - numberOf(wanted))
}

const OPERATORS: Record<RowCondition['op'], (held: unknown, wanted: unknown) => boolean> = {
  eq: (held, wanted) => held === wanted || asText(held) === asText(wanted),
  ne: (held, wanted) => !OPERATORS.eq(held, wanted),
  gt: comparing((difference) => difference > 0),
  gte: comparing((difference) => difference >= 0),
  lt: comparing((difference) => difference < 0),
  lte: comparing((difference) => difference <= 0),
  contains: (held, wanted) => (isMissing(held) ? '' : asText(held)).includes(asText(wanted)),
}

const matches = (row: Row, { field, op, value }: RowCondition) => OPERATORS[op](row[field], value)

/** Throws, with a message for the agent: an empty answer would look like "nothing found". */
function checkNames(table: readonly Row[], where: readonly RowCondition[], sortBy: string) {
  const unknownOp = where.find((condition) => !Object.hasOwn(OPERATORS, String(fieldsOf(condition).op)))
  if (unknownOp) {
    throw new Error(`where의 op는 ${Object.keys(OPERATORS).join(', ')} 가운데 하나여야 해요.`)
  }
  if (table.length === 0) return
  const wanted = [...where.map(({ field }) => String(field)), ...(sortBy ? [sortBy] : [])]
  const unknown = wanted.find((column) => !table.some((row) => Object.hasOwn(row, column)))
  if (unknown === undefined) return
  const known = [...new Set(table.slice(0, ROWS_FOR_NAMES).flatMap(Object.keys))]
  throw new Error(`표에 "${unknown}" 열이 없어요. 있는 열: ${known.join(', ')}`)
}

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
  const isNumber = (row: Row) => typeof row[column] === 'number'
  // Servers also send amounts as texts.
  const isNumeric = rows.every((row) => isMissing(row[column]) || isNumberLike(row[column]))
  const sortKey = (row: Row) => (isNumeric && !isMissing(row[column]) ? Number(row[column]) : row[column])
  const compare = (one: Row, other: Row) => direction * compareValues(sortKey(one), sortKey(other))
  if (isNumeric) return firstInOrder(rows, count, compare)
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
  const sortBy = textOr(query.sortBy, '')
  const fields = listOf(query.fields).map(String)
  checkNames(table, where, sortBy)
  const kept = where.length > 0 ? table.filter((row) => where.every((condition) => matches(row, condition))) : table
  const offset = Math.max(0, Math.trunc(Number(query.offset)) || 0)
  const limit = Math.min(MAX_ROWS_PER_CALL, Math.max(1, Math.trunc(Number(query.limit)) || DEFAULT_ROWS))

  const direction = query.order === 'desc' ? -1 : 1
  const sorted = sortBy ? sortRows(kept, sortBy, direction, offset + limit) : kept
  const page = sorted.slice(offset, offset + limit)
  return {
    total: kept.length,
    offset,
    limit,
    hasMore: offset + limit < kept.length,
    rows: fields.length > 0 ? page.map((row) => project(row, fields)) : page,
  }
}
