/*
 * Counts how many customers fit a segment's conditions and lets new segments be made from such
 * conditions. `list` first reduces recent orders to one record per customer and then tests the
 * conditions against those records, so sizes follow the orders. `create` checks the input, appends
 * to the list in memory, writes that list out, and then reports the change through `changed`.
 */
import { dayOf } from './calendar.js'
import { HISTORY_DAYS, type History } from './history.js'
import type { Kept } from './kept.js'
import type { Result, Segment } from './records.js'
import type { ShopBook } from './shop-book.js'
import { checkFields, isOneOf, isText } from './validation.js'

/** What the shop knows of a customer, from the orders of the last six months. */
export const FIELD_NAMES = { order_count: '주문 수', total_spent: '쓴 금액', days_since_order: '마지막 주문 뒤 날수' }
export const OPERATOR_NAMES = { gte: '이상', lte: '이하' }
const FIELDS = Object.keys(FIELD_NAMES) as (keyof typeof FIELD_NAMES)[]
const OPERATORS = Object.keys(OPERATOR_NAMES) as (keyof typeof OPERATOR_NAMES)[]

type Buyer = Record<keyof typeof FIELD_NAMES, number>
interface Condition {
  field: keyof Buyer
  operator: keyof typeof OPERATOR_NAMES
  value: number
  /** Fits, too, whoever fits one of these. */
  any_of?: Condition[]
}

type StoredSegment = Pick<Segment, 'id' | 'name'> & { filters: Condition[] }

const isCondition = ({ field, operator, value, any_of = [] }: Condition): boolean =>
  isOneOf(field, FIELDS) && isOneOf(operator, OPERATORS) && Number.isFinite(value) && any_of.every(isCondition)

/**
 * Its own test or one alternative is enough, at any depth. With at least 4 orders, or else 100,000
 * spent, a buyer with 2 orders and 150,000 fits through the alternative.
 */
const fits = (buyer: Buyer, { field, operator, value, any_of = [] }: Condition): boolean =>
  (operator === 'gte' ? buyer[field] >= value : buyer[field] <= value) || any_of.some((other) => fits(buyer, other))

const textOf = ({ field, operator, value, any_of = [] }: Condition): string =>
  [`${FIELD_NAMES[field]} ${value.toLocaleString('ko-KR')} ${OPERATOR_NAMES[operator]}`, ...any_of.map(textOf)].join(
    ' 또는 ',
  )

/** Groups of customers that can get a campaign: the shop's own, and those that were made from conditions. */
export function createSegments(book: ShopBook, history: History, kept: Kept, now: () => number, changed: () => void) {
  const stored = kept.read<StoredSegment[]>('segments', [])

  function buyers(): Buyer[] {
    const today = dayOf(now())
    const known = new Map<number, Buyer>()
    for (const { customer, time, total } of history.orders(today - HISTORY_DAYS + 1, today)) {
      const { order_count, total_spent } = known.get(customer) ?? { order_count: 0, total_spent: 0 }
      // Each later order overwrites `days_since_order`, so the result is right as long as the
      // history lists orders from oldest to newest. A customer without an order in this period has
      // no record and is not counted.
      known.set(customer, {
        order_count: order_count + 1,
        total_spent: total_spent + total,
        days_since_order: today - dayOf(time),
      })
    }
    return [...known.values()]
  }

  function list(): Segment[] {
    const all = buyers()
    // Conditions in the list must all hold, unlike those in `any_of`. An empty list would fit
    // every buyer; `create` refuses one.
    const count = (filters: Condition[]) =>
      all.filter((buyer) => filters.every((condition) => fits(buyer, condition))).length
    // An order today is 0 days old, so a limit of 89 covers 90 days, and more than 3 orders means
    // at least 4.
    return [
      { id: 'all', name: '전체 회원', description: '광고 수신에 동의한 모든 회원', size: book.members },
      {
        id: 'recent',
        name: '최근 구매 고객',
        description: '최근 90일 안에 주문한 고객',
        size: count([{ field: 'days_since_order', operator: 'lte', value: 89 }]),
      },
      {
        id: 'loyal',
        name: '단골 고객',
        description: '최근 6개월 동안 3번 넘게 주문한 고객',
        size: count([{ field: 'order_count', operator: 'gte', value: 4 }]),
      },
      {
        id: 'lapsed',
        name: '뜸해진 고객',
        description: '마지막 주문이 60일 지난 고객',
        size: count([{ field: 'days_since_order', operator: 'gte', value: 60 }]),
      },
      ...stored.map(({ id, name, filters }) => {
        return { id, name, description: filters.map(textOf).join(', '), size: count(filters) }
      }),
    ]
  }

  return {
    list,
    create({ name, filters }: Record<string, unknown>): Result<{ segment: Segment }> {
      const fields = checkFields({
        name: !isText(name, 40) && '고객군 이름을 40자 안으로 적어 주세요.',
        filters:
          !(Array.isArray(filters) && filters.length > 0 && filters.every(isCondition)) &&
          '대상 조건을 다시 확인해 주세요.',
      })
      if (fields) return { ok: false, error: '입력한 내용을 확인해 주세요.', fields }
      // Ids stay distinct because segments are added here and never removed: with two stored, the
      // next is custom-3.
      const id = `custom-${stored.length + 1}`
      stored.push({ id, name: String(name).trim(), filters: filters as Condition[] })
      kept.write('segments', stored)
      changed()
      // Stored segments come last in `list`, so the last entry is the new one; another order there
      // would return the wrong segment.
      return { ok: true, segment: list().at(-1)! }
    },
  }
}
