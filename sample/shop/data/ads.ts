/*
 * Joins the daily costs of ad sets with the orders they brought, and adds them up by ad set,
 * campaign and day. readAds covers a span of days; readAdDays calls it once for each day, so that
 * the totals of an ad set are those of that day.
 */
import { dayOf, dayText } from './calendar.js'
import { add, sum, sumBy } from './figures.js'
import { adSetsOf, type History } from './history.js'
import type { AdCampaign, AdDayRecord, AdFigures } from './records.js'
import type { ShopBook } from './shop-book.js'

const NONE: AdFigures = { spend: 0, impressions: 0, clicks: 0, purchases: 0, revenue: 0 }

/** Advertising campaigns with their ad sets, and what they spent and sold between two days. */
export function readAds(book: ShopBook, history: History, from: number, to: number): AdCampaign[] {
  // Both ends count: 10 to 12 gives three days.
  const days = Array.from({ length: to - from + 1 }, (_, index) => from + index)
  // Keyed by day and ad set, in the same form that figuresOf looks up.
  const sales = sumBy(
    history.orders(from, to).filter(({ adSetId }) => adSetId !== null),
    (order) => `${dayOf(order.time)} ${order.adSetId}`,
    (order) => ({ purchases: 1, revenue: order.total }),
  )
  const spent = new Map(days.map((day) => [day, new Map(history.adDay(day).map((entry) => [entry.adSetId, entry]))]))
  const figuresOf = (day: number, id: number): AdFigures => {
    // The history must have an entry for each ad set on each of these days, or this throws.
    const { adSetId, ...costs } = spent.get(day)!.get(id)!
    // An ad set without orders on that day has no sales entry; spreading undefined changes
    // nothing.
    return { ...NONE, ...costs, ...sales.get(`${day} ${id}`) }
  }

  const allSets = adSetsOf(book)
  return book.ads.map((campaign, index) => {
    const id = (index + 1) * 100
    // The hundreds of an ad set's id name its campaign: 203 belongs to 200, the second in the
    // book. Reordering book.ads would therefore attach the sets to other campaigns.
    const ids = allSets.filter((set) => Math.floor(set.id / 100) * 100 === id)
    const adSets = ids.map(({ weight, ...set }) => ({
      ...set,
      ...days.map((day) => figuresOf(day, set.id)).reduce(add, NONE),
    }))
    return {
      id,
      name: campaign.name,
      objective: campaign.objective,
      dailyBudget: sum(adSets, (set) => set.dailyBudget),
      ...adSets.reduce<AdFigures>(add, NONE),
      adSets,
      daily: days.map((day) => {
        const { spend, revenue } = ids.map((set) => figuresOf(day, set.id)).reduce(add, NONE)
        return { day: dayText(day), spend, revenue }
      }),
    }
  })
}

/** The same by single days: one record for each ad set and day. */
export const readAdDays = (book: ShopBook, history: History, from: number, to: number): AdDayRecord[] =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index).flatMap((day) =>
    readAds(book, history, day, day).flatMap(({ name: campaign, objective, adSets }) =>
      adSets.map(({ name: adSet, spend, impressions, clicks, purchases, revenue }) => {
        return { day: dayText(day), campaign, objective, adSet, spend, impressions, clicks, purchases, revenue }
      }),
    ),
  )
