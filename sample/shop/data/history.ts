/*
 * Makes up a shop's orders and ad results from seeded random numbers, so that a day gets the same
 * books after a restart. `orders` goes through `ordersOf`, which has `writeDay` write a whole day
 * once, and `writeOrder` fills in each order with the coupons and campaigns planned for that time.
 * Orders later than `now` are held back on reading. `adDay` stores nothing and works out its
 * figures at each call.
 */
import { DAY_MS, dayOf, dayText, monthAround, startOfDay, weekdayOf } from './calendar.js'
import { campaignsOfMonth, couponsOfMonth, type PlannedCampaign, type PlannedCoupon, standingCoupons } from './plan.js'
import { createRandom, type Random } from './random.js'
import type { ShopBook } from './shop-book.js'

/** The age limit of the data in pages and tools. */
export const HISTORY_DAYS = 180

export interface Order {
  number: string
  time: number
  customer: number
  /**
   * `product` is the position in the book's `products`, so reordering that list changes what old
   * orders contain.
   */
  lines: { product: number; quantity: number }[]
  discount: number
  /** What the customer paid, delivery included. */
  total: number
  source: 'direct' | 'search' | 'ad' | 'message'
  couponId: number | null
  /**
   * Set when the source is 'message', as `adSetId` is when it is 'ad', so an order never has both.
   */
  campaignId: number | null
  adSetId: number | null
}

export interface AdDay {
  adSetId: number
  spend: number
  impressions: number
  clicks: number
}

const HOUR_MS = 3_600_000
const WEEKDAYS = [1.12, 1.04, 0.98, 0.94, 0.95, 0.9, 1.02]
const HOURS = [4, 2, 1, 1, 1, 1, 2, 4, 6, 8, 9, 9, 8, 7, 7, 7, 6, 6, 7, 8, 10, 12, 12, 8].map((weight, hour) => ({
  hour,
  weight,
}))
const BASKETS = [
  { size: 1, weight: 58 },
  { size: 2, weight: 30 },
  { size: 3, weight: 12 },
]
const SOURCES: { source: Order['source']; weight: number }[] = [
  { source: 'direct', weight: 28 },
  { source: 'search', weight: 25 },
  { source: 'ad', weight: 30 },
  { source: 'message', weight: 17 },
]
/**
 * Repeated letters raise the odds: `pick` treats all places alike, and 김 has four of them.
 */
const FAMILY = [...'김김김김이이이박박최최정정강조윤장임한오서신권황안송홍']
const FIRST = [...'서지민수예하도윤채은시현주유나소다준건태재성승']
const SECOND = [...'연우윤아은진서민영준현호희원빈율린경훈혁석']

/**
 * The name follows from the shop and the customer's number alone, so it needs no storage. Two
 * customers can share a name.
 */
export const customerName = (book: ShopBook, customer: number) => {
  const random = createRandom(`${book.shop.id} customer ${customer}`)
  return random.pick(FAMILY) + random.pick(FIRST) + random.pick(SECOND)
}

/**
 * The second campaign's first set gets id 201. The daily budget doubles as the weight, so sets
 * with more money bring more of the ad orders.
 */
export const adSetsOf = (book: ShopBook) =>
  book.ads.flatMap((campaign, index) =>
    campaign.sets.map((set, place) => ({ ...set, id: (index + 1) * 100 + place + 1, weight: set.dailyBudget })),
  )

/** Keeps one shop's books. A day is written when it is first read, and always with the same orders. */
export function createHistory(book: ShopBook, now: () => number) {
  const days = new Map<number, Order[]>()
  // Keyed by the first day of the month, so that all its days share one plan.
  const months = new Map<number, { coupons: PlannedCoupon[]; campaigns: PlannedCampaign[] }>()
  const adSets = adSetsOf(book)

  function monthOf(day: number) {
    const { first } = monthAround(day)
    if (!months.has(first)) {
      const coupons = [...standingCoupons(first), ...couponsOfMonth(book, first)]
      months.set(first, { coupons, campaigns: campaignsOfMonth(book, first) })
    }
    return months.get(first)!
  }

  // All orders of a day draw from one `random` in turn. An added, removed or moved draw changes
  // everything written after it that day.
  function writeOrder(random: Random, time: number, coupons: PlannedCoupon[], campaigns: PlannedCampaign[]) {
    // Keyed by product, so a product drawn twice becomes one line with the quantities added.
    const lines = new Map<number, number>()
    for (let left = random.weighted(BASKETS).size; left > 0; left--) {
      const product = book.products.indexOf(random.weighted(book.products))
      lines.set(product, (lines.get(product) ?? 0) + (random.chance(0.12) ? 2 : 1))
    }
    const worth = [...lines].reduce((sum, [product, quantity]) => sum + book.products[product]!.price * quantity, 0)

    // A message brings orders for three days.
    const campaign = campaigns.find(({ sendTime }) => time >= sendTime && time < sendTime + 3 * DAY_MS)
    const wanted = random.weighted(SOURCES).source
    // Without a campaign in its three days there is no message to credit, and `campaign!` below
    // relies on this switch.
    const source = wanted === 'message' && !campaign ? 'direct' : wanted
    const usable = coupons.filter(({ minimumOrder }) => worth >= minimumOrder)
    const usesCoupon = random.chance(source === 'message' ? 0.55 : 0.2) && usable.length > 0
    const coupon = usesCoupon ? random.weighted(usable) : null
    const discount = coupon ? discountOf(coupon, worth) : 0
    // Delivery depends on the worth before the discount: goods for 58,000 with a 15% coupon cost
    // 49,300 and still ship free. The exponent favours low customer numbers, which makes regulars:
    // a draw of 0.5 among 7,920 members gives customer 2437.
    return {
      time,
      customer: Math.floor(book.members * random.next() ** 1.7),
      lines: [...lines].map(([product, quantity]) => ({ product, quantity })),
      discount,
      total: worth - discount + (worth >= 50000 ? 0 : 3000),
      source,
      couponId: coupon?.id ?? null,
      campaignId: source === 'message' ? campaign!.id : null,
      adSetId: source === 'ad' ? random.weighted(adSets).id : null,
    }
  }

  function writeDay(day: number): Order[] {
    const random = createRandom(`${book.shop.id} orders ${day}`)
    const date = Number(dayText(day).slice(8))
    const payday = date >= 25 && date <= 27 ? 1.22 : 1
    const messageDay = weekdayOf(day) === 2 ? 1.25 : 1
    const mood = 1 + 0.13 * Math.sin(day / 23) + random.between(-0.13, 0.13)
    // With 17 orders a day and a mood of 1, a Tuesday the 26th gets 17 × 0.98 × 1.22 × 1.25,
    // rounded to 25.
    const count = Math.round(book.ordersADay * WEEKDAYS[weekdayOf(day)]! * payday * messageDay * mood)
    const coupons = monthOf(day).coupons.filter(({ firstDay, lastDay }) => day >= firstDay && day <= lastDay)
    // A message sent at the end of a month still brings orders in the next. Within one month the
    // list holds its campaigns twice, which does no harm, as `writeOrder` takes the first match.
    const campaigns = [...monthOf(day - 2).campaigns, ...monthOf(day).campaigns]
    // All times are drawn and sorted before any order is written, so that order numbers rise with
    // the time of day.
    return Array.from({ length: count }, () => {
      return startOfDay(day) + random.weighted(HOURS).hour * HOUR_MS + random.integer(0, HOUR_MS - 1)
    })
      .sort((one, other) => one - other)
      .map((time, index) => ({
        number: `${dayText(day).replaceAll('-', '')}-${String(index + 1).padStart(4, '0')}`,
        ...writeOrder(random, time, coupons, campaigns),
      }))
  }

  function ordersOf(day: number) {
    if (!days.has(day)) days.set(day, writeDay(day))
    const orders = days.get(day)!
    // Today is stored whole, with its later orders, and filtered anew at each read. A day still to
    // come gives an empty list.
    return day < dayOf(now()) ? orders : orders.filter(({ time }) => time <= now())
  }

  return {
    /** The orders of the days from `from` up to and including `to`, oldest first. */
    orders(from: number, to: number) {
      const all: Order[] = []
      for (let day = from; day <= to; day++) all.push(...ordersOf(day))
      return all
    },

    /** What each ad set spent on one day, so far. */
    adDay(day: number): AdDay[] {
      // The part of the day that has passed: 0.5 at noon, 1 for past days and 0 for days to come.
      const share = Math.min(1, Math.max(0, (now() - startOfDay(day)) / DAY_MS))
      return adSets.map((set) => {
        const random = createRandom(`${book.shop.id} ad ${set.id} ${day}`)
        const spend = Math.round(set.dailyBudget * random.between(0.84, 1.02) * share)
        // The second draw is the price of a thousand impressions: 48,000 won at 8,000 gives 6,000
        // impressions.
        const impressions = Math.round((spend / random.between(6200, 9400)) * 1000)
        return { adSetId: set.id, spend, impressions, clicks: Math.round(impressions * random.between(0.011, 0.024)) }
      })
    },
  }
}

export type History = ReturnType<typeof createHistory>

function discountOf(coupon: PlannedCoupon, worth: number) {
  // Percentages are rounded down to ten won: 12% of 30,550 is 3,666 and becomes 3,660.
  return coupon.kind === 'amount' ? coupon.value : Math.floor((worth * coupon.value) / 1000) * 10
}
