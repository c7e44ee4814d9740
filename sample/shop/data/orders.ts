/*
 * Turns the history's orders, which hold numbers and ids, into records with names that can be
 * shown as they are. `readOrders` prepares lookups for customers, coupons, campaigns and ad sets,
 * then maps the orders one by one and keeps their order. The lookups last for one call, so the
 * next call asks for the names again.
 */
import { dayOf, dayText, koreanTime } from './calendar.js'
import type { Campaigns } from './campaigns.js'
import type { Coupons } from './coupons.js'
import { adSetsOf, customerName, type History } from './history.js'
import type { OrderRecord } from './records.js'
import type { ShopBook } from './shop-book.js'

export const SOURCE_NAMES = { direct: '바로 방문', search: '검색', ad: '광고', message: '메시지' }

/** Answers with what was looked up before. */
function remembered<Key, Value>(read: (key: Key) => Value) {
  const known = new Map<Key, Value>()
  return (key: Key) => {
    // Asks `has` and not the value, so that an undefined or null result is remembered too.
    if (!known.has(key)) known.set(key, read(key))
    return known.get(key)!
  }
}

/** Reads single orders with the names of what led to them, oldest first. */
export function readOrders(
  book: ShopBook,
  sources: { history: History; coupons: Coupons; campaigns: Campaigns },
  from: number,
  to: number,
): OrderRecord[] {
  const { history, coupons, campaigns } = sources
  const customerOf = remembered((customer: number) => customerName(book, customer))
  // The fallback stands in for a coupon that `coupons` has no name for.
  const couponOf = remembered((id: number) => coupons.nameOf(id) ?? '지난 쿠폰')
  const campaignNames = new Map(campaigns.list().map(({ id, name }) => [id, name]))
  const adSetNames = new Map(adSetsOf(book).map(({ id, name }) => [id, name]))
  // A missing campaign name gets a fallback, but an ad set's name is always found: the history
  // takes its ids from the same `adSetsOf`. `quantity` counts pieces, so two lines of 1 and 2 give
  // 3.
  return history.orders(from, to).map((order) => ({
    number: order.number,
    day: dayText(dayOf(order.time)),
    hour: koreanTime(order.time).getUTCHours(),
    customerId: order.customer,
    customer: customerOf(order.customer),
    items: order.lines.map(({ product, quantity }) => `${book.products[product]!.name} × ${quantity}`).join(', '),
    quantity: order.lines.reduce((sum, { quantity }) => sum + quantity, 0),
    total: order.total,
    discount: order.discount,
    source: SOURCE_NAMES[order.source],
    coupon: order.couponId === null ? null : couponOf(order.couponId),
    campaign: order.campaignId === null ? null : (campaignNames.get(order.campaignId) ?? '지난 캠페인'),
    adSet: order.adSetId === null ? null : adSetNames.get(order.adSetId)!,
  }))
}
