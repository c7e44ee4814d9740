/*
 * Lists a shop's coupons with their use, and makes new ones. known joins the handmade coupons with
 * the standing and monthly ones of the plan; list adds the uses, discounts and revenue found in
 * the order history. create validates, puts the coupon into made, saves the whole array, calls
 * changed and then reads the result back through list.
 */
import { dayOf, dayText, monthAround, parseDay } from './calendar.js'
import { sumBy } from './figures.js'
import type { History } from './history.js'
import type { Kept } from './kept.js'
import { couponsOfMonth, standingCoupons } from './plan.js'
import { createRandom } from './random.js'
import type { Coupon, CouponInput, CouponStatus, Result } from './records.js'
import type { ShopBook } from './shop-book.js'
import { checkFields, isOneOf, isText, isWhole } from './validation.js'

/** The shop's coupons: those of its marketing calendar and those made by hand. */
export function createCoupons(book: ShopBook, history: History, kept: Kept, now: () => number, changed: () => void) {
  // The newest come first, since create adds at the front; this same array is what gets saved.
  const made = kept.read<(CouponInput & { id: number })[]>('coupons', [])
  // Numbers begin at 5001, or after the highest saved one: 5003 leads to 5004.
  let nextId = Math.max(5000, ...made.map(({ id }) => id)) + 1

  function statusOf({ startsOn, endsOn }: CouponInput): CouponStatus {
    const today = dayText(dayOf(now()))
    // Days written as 2026-06-14 compare correctly as text. The first and last day both count as
    // active.
    return today < startsOn ? 'upcoming' : today > endsOn ? 'ended' : 'active'
  }

  function known(): (CouponInput & { id: number })[] {
    const today = dayOf(now())
    // Next month, this month and the six before it.
    const months = [1, 0, -1, -2, -3, -4, -5, -6].map((distance) => monthAround(today, distance).first)
    const planned = [
      ...standingCoupons(today),
      ...standingCoupons(months.at(-1)!),
      ...months.flatMap((month) => couponsOfMonth(book, month)),
    ]
    // Removes the fields that belong to the plan alone, so that planned and handmade coupons have
    // the same form.
    return [...made, ...planned.map(({ firstDay, lastDay, weight, ...coupon }) => coupon)]
  }

  function list(): Coupon[] {
    const today = dayOf(now())
    // The oldest coupon on the list may have started a year ago; its uses are counted from its first day.
    const uses = sumBy(
      history.orders(monthAround(today, -12).first, today),
      (order) => order.couponId,
      (order) => ({ used: 1, discount: order.discount, revenue: order.total }),
    )
    return known()
      .map((coupon) => {
        const { used, discount, revenue } = uses.get(coupon.id) ?? { used: 0, discount: 0, revenue: 0 }
        // How many coupons were left unused for each one used. With 10 used and a draw of 2, 30
        // count as issued; with none used, the number issued is 0 too.
        const unused = createRandom(`${book.shop.id} coupon ${coupon.id}`).between(1.4, 4.2)
        return { ...coupon, status: statusOf(coupon), issued: Math.round(used * (1 + unused)), used, discount, revenue }
      })
      .sort((one, other) => other.startsOn.localeCompare(one.startsOn) || other.id - one.id)
  }

  /** Complaints by field about a coupon that is to be made; null when it can be. */
  function check({ name, kind, value, minimumOrder, startsOn, endsOn, issue }: Record<string, unknown>) {
    // Null for a missing value as well as for a day that doesn't exist, so both get the same
    // complaint.
    const first = isText(startsOn, 10) ? parseDay(startsOn) : null
    const last = isText(endsOn, 10) ? parseDay(endsOn) : null
    const isPercent = kind === 'percent'
    // The name is compared with planned coupons as well. The minimum order is held against the
    // value only for amounts: 5,000 off from 3,000 is refused, while 50% off from 0 passes.
    return checkFields({
      name: !isText(name, 40)
        ? '쿠폰 이름을 40자 안으로 적어 주세요.'
        : known().some((coupon) => coupon.name === name.trim()) && '같은 이름의 쿠폰이 이미 있어요.',
      kind: !isOneOf(kind, ['percent', 'amount']) && '할인 방식을 골라 주세요.',
      value: isPercent
        ? !isWhole(value, 1, 90) && '할인율은 1%에서 90% 사이로 적어 주세요.'
        : !isWhole(value, 100, 1_000_000) && '할인 금액은 100원부터 적을 수 있어요.',
      minimumOrder: !isWhole(minimumOrder, 0, 10_000_000)
        ? '최소 주문 금액을 0원 이상으로 적어 주세요.'
        : !isPercent && Number(minimumOrder) < Number(value) && '최소 주문 금액이 할인 금액보다 작아요.',
      startsOn: first === null && '시작일을 골라 주세요.',
      endsOn:
        last === null
          ? '종료일을 골라 주세요.'
          : first !== null && last < first
            ? '종료일이 시작일보다 빨라요.'
            : last < dayOf(now()) && '이미 지난 날짜예요.',
      issue: !isOneOf(issue, ['download', 'auto', 'code']) && '발급 방식을 골라 주세요.',
    })
  }

  return {
    list,
    // Null also for an id that isn't known, which the campaigns' check takes as a wrong choice. It
    // searches known, which spares it from adding up a year of orders.
    nameOf: (id: number | null) => (id === null ? null : (known().find((coupon) => coupon.id === id)?.name ?? null)),

    check,

    create(input: Record<string, unknown>): Result<{ coupon: Coupon }> {
      const fields = check(input)
      if (fields) return { ok: false, error: '입력한 내용을 확인해 주세요.', fields }
      const { name, kind, value, minimumOrder, startsOn, endsOn, issue } = input
      // Takes the number only after the check, so refused input doesn't use one up.
      const coupon = { id: nextId++, name: String(name).trim(), kind, value, minimumOrder, startsOn, endsOn, issue }
      made.unshift(coupon as CouponInput & { id: number })
      kept.write('coupons', made)
      changed()
      // The coupon is already in made, so list is sure to contain it.
      return { ok: true, coupon: list().find(({ id }) => id === coupon.id)! }
    },
  }
}

export type Coupons = ReturnType<typeof createCoupons>
