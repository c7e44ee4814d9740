/*
 * Works out sales, product, coupon and ad figures from the order history whenever they are asked
 * for, and stores none of them. A report request goes from raw input through checks on kind and
 * dates to the builder of that kind in `tables`, which returns title, columns, rows and totals.
 * The overview skips those tables and sets a period beside the equally long one before it. Both
 * paths share the product and coupon sums, so a change there shows in both. `from` and `to` are
 * day numbers, and both ends count.
 */
import { readAds } from './ads.js'
import { dayOf, dayText, mondayOf, monthText, parseDay } from './calendar.js'
import type { Coupons } from './coupons.js'
import { add, dailyFigures, NO_FIGURES, sum, sumBy } from './figures.js'
import { HISTORY_DAYS, type History } from './history.js'
import { SOURCE_NAMES } from './orders.js'
import type { Figures, Overview, Report, ReportKind, ReportUnit, Result } from './records.js'
import type { ShopBook } from './shop-book.js'
import { isOneOf } from './validation.js'

const REPORTS: ReportKind[] = ['sales', 'products', 'coupons', 'ads']

const byRevenue = (one: { revenue: number }, other: { revenue: number }) => other.revenue - one.revenue
/**
 * Null instead of a division by zero, so that no ad spend shows no ratio. Otherwise two decimals:
 * 50,000 over 15,000 gives 3.33.
 */
const ratio = (part: number, whole: number) => (whole > 0 ? Math.round((part / whole) * 100) / 100 : null)

/** Reads the shop's figures for a stretch of days: the overview page and the tables. */
export function createReports(book: ShopBook, history: History, coupons: Coupons, now: () => number) {
  /** What each product brought. Discounts and delivery belong to the order as a whole and are left out. */
  function products(from: number, to: number) {
    const lines = history.orders(from, to).flatMap((order) => order.lines)
    // Revenue is the book's price times the quantity, so three pieces at 12,000 add 36,000
    // whatever the discount was. `product` is an index into the book's products, and an index
    // without an entry would throw here.
    const sums = sumBy(
      lines,
      ({ product }) => product,
      ({ product, quantity }) => ({ quantity, revenue: book.products[product]!.price * quantity }),
    )
    return [...sums].map(([product, sum]) => ({ name: book.products[product]!.name, ...sum })).sort(byRevenue)
  }

  function couponUses(from: number, to: number) {
    const orders = history.orders(from, to).filter(({ couponId }) => couponId !== null)
    const sums = sumBy(
      orders,
      (order) => order.couponId!,
      (order) => ({ uses: 1, discount: order.discount, revenue: order.total }),
    )
    // A coupon whose name is not found gets a general label instead of being dropped, so its uses
    // still count in the totals.
    return [...sums].map(([id, sum]) => ({ id, name: coupons.nameOf(id) ?? '지난 쿠폰', ...sum })).sort(byRevenue)
  }

  function sales(from: number, to: number, unit: ReportUnit) {
    const groups = new Map<string, Figures>()
    for (const { day, ...figures } of dailyFigures(history, from, to)) {
      // A week is named after its Monday even when that day lies before `from`. A report from a
      // Wednesday has a row dated two days earlier, which holds the figures from Wednesday on.
      const group =
        unit === 'day' ? day : unit === 'week' ? dayText(mondayOf(parseDay(day)!)) : monthText(parseDay(day)!)
      // `add` has to return a new object and leave its arguments alone, because NO_FIGURES is the
      // starting value of each group and of the totals.
      groups.set(group, add(groups.get(group) ?? NO_FIGURES, figures))
    }
    // Rows and totals share this function, so the average and ratio of the totals come from the
    // summed figures. With 30,000 from one order and 30,000 from three, the total average is
    // 60,000 / 4 = 15,000, not the 20,000 between the two rows. The order of values must match the
    // columns below.
    const rowOf = (name: string, { revenue, orders, discount, couponUses, adSpend, adRevenue }: Figures) => [
      name,
      revenue,
      orders,
      orders > 0 ? Math.round(revenue / orders) : null,
      couponUses,
      discount,
      adSpend,
      ratio(adRevenue, adSpend),
    ]
    return {
      title: '매출',
      columns: [
        { name: unit === 'day' ? '날짜' : unit === 'week' ? '주 시작일' : '달', kind: 'text' as const },
        { name: '매출', kind: 'won' as const },
        { name: '주문', kind: 'number' as const },
        { name: '평균 주문 금액', kind: 'won' as const },
        { name: '쿠폰 사용', kind: 'number' as const },
        { name: '할인 금액', kind: 'won' as const },
        { name: '광고비', kind: 'won' as const },
        { name: 'ROAS', kind: 'ratio' as const },
      ],
      rows: [...groups].map(([name, figures]) => rowOf(name, figures)).reverse(),
      totals: rowOf('합계', [...groups.values()].reduce(add, NO_FIGURES)),
    }
  }

  const tables: Record<ReportKind, (from: number, to: number, unit: ReportUnit) => Omit<Report, 'from' | 'to'>> = {
    sales,
    products(from, to) {
      // Calls the outer function, not this method: a shorthand method does not bring its own name
      // into scope.
      const rows = products(from, to)
      return {
        title: '상품',
        columns: [
          { name: '상품', kind: 'text' },
          { name: '판매 수량', kind: 'number' },
          { name: '상품 금액', kind: 'won' },
        ],
        rows: rows.map(({ name, quantity, revenue }) => [name, quantity, revenue]),
        totals: ['합계', sum(rows, ({ quantity }) => quantity), sum(rows, ({ revenue }) => revenue)],
      }
    },
    coupons(from, to) {
      const rows = couponUses(from, to)
      return {
        title: '쿠폰',
        columns: [
          { name: '쿠폰', kind: 'text' },
          { name: '사용', kind: 'number' },
          { name: '할인 금액', kind: 'won' },
          { name: '쿠폰 매출', kind: 'won' },
        ],
        rows: rows.map(({ name, uses, discount, revenue }) => [name, uses, discount, revenue]),
        totals: [
          '합계',
          sum(rows, ({ uses }) => uses),
          sum(rows, ({ discount }) => discount),
          sum(rows, ({ revenue }) => revenue),
        ],
      }
    },
    ads(from, to) {
      // `name` comes after the spread so that the joined name replaces the ad set's own.
      const rows = readAds(book, history, from, to).flatMap(({ name, adSets }) =>
        adSets.map((set) => ({ ...set, name: `${name} / ${set.name}` })),
      )
      const spend = sum(rows, (row) => row.spend)
      const revenue = sum(rows, (row) => row.revenue)
      return {
        title: '광고',
        columns: [
          { name: '광고 세트', kind: 'text' },
          { name: '광고비', kind: 'won' },
          { name: '노출', kind: 'number' },
          { name: '클릭', kind: 'number' },
          { name: '구매', kind: 'number' },
          { name: '광고 매출', kind: 'won' },
          { name: 'ROAS', kind: 'ratio' },
        ],
        rows: rows.map((row) => [
          row.name,
          row.spend,
          row.impressions,
          row.clicks,
          row.purchases,
          row.revenue,
          ratio(row.revenue, row.spend),
        ]),
        totals: [
          '합계',
          spend,
          sum(rows, ({ impressions }) => impressions),
          sum(rows, ({ clicks }) => clicks),
          sum(rows, ({ purchases }) => purchases),
          revenue,
          ratio(revenue, spend),
        ],
      }
    },
  }

  return {
    overview(days: number): Overview {
      const to = dayOf(now())
      // Today counts as one of the days. With 7 days and today as day 100, the period is 94 to 100
      // and the one before it 87 to 93, so they neither overlap nor leave a gap.
      const from = to - days + 1
      const daily = dailyFigures(history, from, to)
      const previousDaily = dailyFigures(history, from - days, from - 1)
      const sources = sumBy(
        history.orders(from, to),
        (order) => order.source,
        (order) => ({ orders: 1, revenue: order.total }),
      )
      // `day` is taken off before adding, since the sums hold figures alone. The product and
      // coupon lists arrive sorted by revenue, so cutting them keeps the top ones.
      return {
        from: dayText(from),
        to: dayText(to),
        totals: daily.map(({ day, ...figures }) => figures).reduce(add, NO_FIGURES),
        previous: previousDaily.map(({ day, ...figures }) => figures).reduce(add, NO_FIGURES),
        daily,
        previousDaily,
        products: products(from, to).slice(0, 5),
        coupons: couponUses(from, to)
          .slice(0, 3)
          .map(({ discount, ...coupon }) => coupon),
        sources: [...sources].map(([source, figures]) => ({ name: SOURCE_NAMES[source], ...figures })).sort(byRevenue),
      }
    },

    /** A table for the days from `from` up to and including `to`. */
    report(input: { kind: unknown; unit?: unknown; from: unknown; to: unknown }): Result<{ report: Report }> {
      const today = dayOf(now())
      const from = parseDay(String(input.from))
      const to = parseDay(String(input.to))
      if (!isOneOf(input.kind, REPORTS)) return { ok: false, error: '없는 리포트예요.' }
      if (from === null || to === null) return { ok: false, error: '기간을 다시 골라 주세요.' }
      if (from > to) return { ok: false, error: '끝나는 날이 시작하는 날보다 빨라요.' }
      // The oldest day allowed is the one the message names: with 10 days of history and today as
      // day 100, 91 passes and 90 is refused.
      if (from <= today - HISTORY_DAYS || to > today) {
        return { ok: false, error: `${dayText(today - HISTORY_DAYS + 1)}부터 오늘까지 볼 수 있어요.` }
      }
      // An unknown or missing unit falls back to days instead of being refused.
      const unit = isOneOf(input.unit, ['day', 'week', 'month']) ? input.unit : 'day'
      return { ok: true, report: { ...tables[input.kind](from, to, unit), from: dayText(from), to: dayText(to) } }
    },
  }
}
