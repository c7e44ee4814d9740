/*
 * Turns orders and ad spend into records of plain numbers that can be added up, by day or by
 * another key. `dailyFigures` starts each day with its ad spend, then turns each order into a
 * record of the same shape and adds it in. Adding makes a new record, so `NO_FIGURES` can be
 * shared as a starting point.
 */
import { dayOf, dayText } from './calendar.js'
import type { History, Order } from './history.js'
import type { DayFigures, Figures } from './records.js'

export const NO_FIGURES: Figures = { revenue: 0, orders: 0, discount: 0, couponUses: 0, adSpend: 0, adRevenue: 0 }

const figuresOf = (order: Order): Figures => ({
  revenue: order.total,
  orders: 1,
  discount: order.discount,
  couponUses: order.couponId === null ? 0 : 1,
  adSpend: 0,
  adRevenue: order.source === 'ad' ? order.total : 0,
})

export const sum = <Entry>(entries: readonly Entry[], value: (entry: Entry) => number) =>
  entries.reduce((total, entry) => total + value(entry), 0)

/** Adds two records field by field. */
export function add<Sums extends { [Name in keyof Sums]: number }>(one: Sums, other: Sums): Sums {
  const sums = { ...one }
  for (const name in sums) sums[name] = (sums[name] + other[name]) as Sums[typeof name]
  return sums
}

/** One record for each day from `from` up to and including `to`. */
export function dailyFigures(history: History, from: number, to: number): DayFigures[] {
  // A Map keeps the order of insertion, so days come out oldest first, and a day without orders
  // still has its record.
  const days = new Map<number, Figures>()
  for (let day = from; day <= to; day++) {
    const adSpend = sum(history.adDay(day), ({ spend }) => spend)
    days.set(day, { ...NO_FIGURES, adSpend })
  }
  for (const order of history.orders(from, to)) {
    const day = dayOf(order.time)
    // The record is there, because the orders come from the same span of days as the loop above.
    days.set(day, add(days.get(day)!, figuresOf(order)))
  }
  return [...days].map(([day, figures]) => ({ day: dayText(day), ...figures }))
}

/** Sums what `value` returns for each key. */
export function sumBy<Entry, Key, Sums extends { [Name in keyof Sums]: number }>(
  entries: Iterable<Entry>,
  keyOf: (entry: Entry) => Key,
  value: (entry: Entry) => Sums,
) {
  const sums = new Map<Key, Sums>()
  for (const entry of entries) {
    const key = keyOf(entry)
    const before = sums.get(key)
    // The first record of a key is stored as it is, so no zero record is needed, and no entries
    // give an empty Map.
    sums.set(key, before ? add(before, value(entry)) : value(entry))
  }
  return sums
}
