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

export function addFigures(one: Figures, other: Figures): Figures {
  return {
    revenue: one.revenue + other.revenue,
    orders: one.orders + other.orders,
    discount: one.discount + other.discount,
    couponUses: one.couponUses + other.couponUses,
    adSpend: one.adSpend + other.adSpend,
    adRevenue: one.adRevenue + other.adRevenue,
  }
}

/** One record for each day from `from` up to and including `to`. */
export function dailyFigures(history: History, from: number, to: number): DayFigures[] {
  const days = new Map<number, Figures>()
  for (let day = from; day <= to; day++) {
    const adSpend = history.adDay(day).reduce((sum, { spend }) => sum + spend, 0)
    days.set(day, { ...NO_FIGURES, adSpend })
  }
  for (const order of history.orders(from, to)) {
    const day = dayOf(order.time)
    days.set(day, addFigures(days.get(day)!, figuresOf(order)))
  }
  return [...days].map(([day, figures]) => ({ day: dayText(day), ...figures }))
}

/** Sums what `value` returns for each key. */
export function sumBy<Entry, Key, Sums extends Record<string, number>>(
  entries: Iterable<Entry>,
  keyOf: (entry: Entry) => Key,
  value: (entry: Entry) => Sums,
) {
  const sums = new Map<Key, Sums>()
  for (const entry of entries) {
    const key = keyOf(entry)
    const more = value(entry)
    const sum = sums.get(key)
    if (!sum) sums.set(key, { ...more })
    else for (const name in more) sum[name] = (sum[name]! + more[name]!) as Sums[typeof name]
  }
  return sums
}
