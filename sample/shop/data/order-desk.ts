/*
 * Serves the newest orders with made-up contacts, and reads and saves the settings for order
 * alerts. `latest` works its list out from the history at each call, while the alerts live in
 * memory and are written to `kept` after each accepted change.
 */
import { randomBytes } from 'node:crypto'
import { dayOf } from './calendar.js'
import { HISTORY_DAYS } from './history.js'
import type { Kept } from './kept.js'
import { readOrders } from './orders.js'
import type { DeskOrder, OrderAlerts, Result } from './records.js'
import type { ShopBook } from './shop-book.js'

const MOST_ORDERS = 1000

/** The latest orders with their customers' contacts, and the shop's settings for order alerts. */
export function createOrderDesk(
  book: ShopBook,
  sources: Parameters<typeof readOrders>[1],
  kept: Kept,
  now: () => number,
) {
  // Drawn once for each desk, so it stays the same between calls and changes with a restart.
  const courierToken = `courier-${randomBytes(12).toString('hex')}`
  // These entries also settle which names `saveAlerts` accepts and of what type.
  let alerts = kept.read<OrderAlerts>('alerts', {
    enabled: true,
    channel: 'app',
    onWeekends: false,
    minimumTotal: '50000',
    startsOn: '',
    quietFrom: '22:00',
    volume: '60',
    colour: '#673be0',
    note: '',
  })

  return {
    latest(limit: number) {
      // Today counts as one of the 180 days, hence the + 1.
      const orders = readOrders(book, sources, dayOf(now()) - HISTORY_DAYS + 1, dayOf(now()))
      // `readOrders` returns a new array, so reversing it in place leaves the history alone. A
      // limit of 0 still gives one order, and 5000 gives 1,000.
      const items = orders
        .reverse()
        .slice(0, Math.min(MOST_ORDERS, Math.max(1, limit)))
        .map(
          ({ number, day, customer, customerId, items, total }): DeskOrder => ({
            number,
            day,
            customer,
            // No telephone has such a number.
            phone: `010-0000-${String(customerId % 10_000).padStart(4, '0')}`,
            email: `customer${customerId}@mail.example`,
            items,
            total,
          }),
        )
      return { courier: { name: '한결택배', accessToken: courierToken }, items }
    },
    alerts: () => alerts,
    saveAlerts(input: Record<string, unknown>): Result<{ alerts: OrderAlerts }> {
      // Unknown names are dropped, and a missing value or one of another type leaves the old
      // setting.
      const known = Object.entries(alerts).map(([name, old]) => [
        name,
        typeof input[name] === typeof old ? input[name] : old,
      ])
      const next: OrderAlerts = Object.fromEntries(known)
      // One to nine digits: an empty text, a sign or a comma is refused, and the old settings stay
      // as they were.
      if (!/^\d{1,9}$/.test(next.minimumTotal)) {
        return {
          ok: false,
          error: '입력을 확인해 주세요.',
          fields: { minimumTotal: '0원 이상으로 써 주세요.' },
        }
      }
      alerts = next
      kept.write('alerts', alerts)
      return { ok: true, alerts }
    },
  }
}
