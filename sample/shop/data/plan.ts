/*
 * Works out a shop's coupons and campaigns for a month from the calendar and the month's theme.
 * Nothing is stored or random, so the same day gives the same plan. Campaigns point to coupons by
 * ids that both sides calculate from the month, and both take their days from `tuesdayOf`, so that
 * a message and its coupon fit together.
 */
import { dayText, monthAround, parseDay, startOfDay, weekdayOf } from './calendar.js'
import type { CampaignInput, CouponInput } from './records.js'
import type { ShopBook } from './shop-book.js'

/**
 * `firstDay` and `lastDay` are the day numbers of `startsOn` and `endsOn`, and both days count.
 * `weight` sets how often an order picks this coupon among those it can use.
 */
export type PlannedCoupon = CouponInput & { id: number; firstDay: number; lastDay: number; weight: number }
export type PlannedCampaign = CampaignInput & { id: number; reach: number; sendTime: number }

/**
 * 2026-06-14 gives 202606 with six digits and 20260614 with eight.
 */
const idOf = (day: number, digits: number) => Number(dayText(day).replaceAll('-', '').slice(0, digits))
/**
 * Week 0 is the month's first Tuesday. If the month begins on a Monday, (9 - 1) % 7 is 1, so it is
 * the 2nd; if it begins on a Tuesday, the result is 0.
 */
const tuesdayOf = (first: number, week: number) => first + ((9 - weekdayOf(first)) % 7) + week * 7

function coupon(
  id: number,
  weight: number,
  firstDay: number,
  lastDay: number,
  terms: Omit<CouponInput, 'startsOn' | 'endsOn'>,
) {
  return { id, weight, firstDay, lastDay, startsOn: dayText(firstDay), endsOn: dayText(lastDay), ...terms }
}

/** The shop's own marketing calendar: which coupons ran in the month of `day`, the same whenever it is asked. */
export function couponsOfMonth(book: ShopBook, day: number): PlannedCoupon[] {
  const { first, last, month } = monthAround(day)
  // Months count from 1, and the book needs a theme for all twelve.
  const theme = book.themes[month - 1]!
  // June 2026 gives 2026060, and its coupons end in 1, 2 and 3.
  const id = idOf(first, 6) * 10
  // Two weeks from the second Tuesday. It starts by the 14th, so it ends by the 27th, within the
  // month.
  const loyal = tuesdayOf(first, 1)
  // The Friday after the third Tuesday. The coupon runs until Sunday.
  const weekend = tuesdayOf(first, 2) + 3
  return [
    coupon(id + 1, 16, first, last, {
      name: `${theme.name} 쿠폰`,
      kind: 'amount',
      value: theme.discount,
      minimumOrder: theme.discount * 8,
      issue: 'download',
    }),
    coupon(id + 2, 45, weekend, weekend + 2, {
      name: `${month}월 주말 반짝 12% 쿠폰`,
      kind: 'percent',
      value: 12,
      minimumOrder: 30000,
      issue: 'code',
    }),
    coupon(id + 3, 14, loyal, loyal + 13, {
      name: `${month}월 단골 감사 15% 쿠폰`,
      kind: 'percent',
      value: 15,
      minimumOrder: 50000,
      issue: 'auto',
    }),
  ]
}

/** Coupons without a season. They are renewed twice a year. */
export function standingCoupons(day: number): PlannedCoupon[] {
  const half = monthAround(day).month <= 6 ? 1 : 2
  const year = dayText(day).slice(0, 4)
  const first = parseDay(half === 1 ? `${year}-01-01` : `${year}-07-01`)!
  const last = parseDay(half === 1 ? `${year}-06-30` : `${year}-12-31`)!
  // Gives 202611 and 202612 for the first half of 2026, 202621 and 202622 for the second. With six
  // digits they cannot meet the seven-digit ids of monthly coupons.
  const id = Number(year) * 100 + half * 10
  const season = `${year} ${half === 1 ? '상반기' : '하반기'}`
  return [
    coupon(id + 1, 5, first, last, {
      name: `${season} 첫 구매 10% 쿠폰`,
      kind: 'percent',
      value: 10,
      minimumOrder: 20000,
      issue: 'auto',
    }),
    coupon(id + 2, 2, first, last, {
      name: `${season} 생일 축하 쿠폰`,
      kind: 'amount',
      value: 5000,
      minimumOrder: 30000,
      issue: 'auto',
    }),
  ]
}

/** The messages of the month of `day`: one each Tuesday morning. */
export function campaignsOfMonth(book: ShopBook, day: number): PlannedCampaign[] {
  const { first, last, month } = monthAround(day)
  const theme = book.themes[month - 1]!
  // Must stay the same sum as in `couponsOfMonth`, or the messages point to the wrong coupons.
  const coupons = idOf(first, 6) * 10
  // The place in this list is the week of sending. The second message goes out on the day its
  // coupon starts, the third on the Tuesday before its weekend, so reordering them breaks that
  // match.
  const weeks: (Omit<CampaignInput, 'sendAt'> & { reach: number })[] = [
    {
      name: `${theme.name} 시작 안내`,
      channel: 'alimtalk',
      segmentId: 'recent',
      message: `#{고객명}님, ${theme.name}을 시작했어요.\n${theme.copy}\n\n지금 받을 수 있는 쿠폰: ${theme.discount.toLocaleString('ko-KR')}원`,
      couponId: coupons + 1,
      reach: 0.24,
    },
    {
      name: `${month}월 단골 고객 감사 쿠폰`,
      channel: 'alimtalk',
      segmentId: 'loyal',
      message: '#{고객명}님, 늘 찾아 주셔서 고마워요. 15% 쿠폰을 계정에 넣어 두었어요.',
      couponId: coupons + 3,
      reach: 0.05,
    },
    {
      name: `${month}월 주말 반짝 쿠폰 예고`,
      channel: 'alimtalk',
      segmentId: 'recent',
      message: '#{고객명}님, 이번 주 금요일부터 사흘 동안만 12% 쿠폰이 열려요.',
      couponId: coupons + 2,
      reach: 0.25,
    },
    {
      name: `${month}월 오랜만이에요 인사`,
      channel: 'sms',
      segmentId: 'lapsed',
      message: `(광고) ${book.shop.koreanName}\n#{고객명}님, 잘 지내셨어요? 다시 오시는 길에 쓰실 수 있는 혜택을 준비했어요.`,
      couponId: coupons + 1,
      reach: 0.15,
    },
    {
      name: `${month}월 새 상품 먼저 보기`,
      channel: 'email',
      segmentId: 'all',
      message: `이번 달에 새로 들어온 상품을 소개해요.\n${theme.copy}`,
      couponId: null,
      reach: 0.62,
    },
  ]
  return weeks.flatMap((week, index) => {
    const sendDay = tuesdayOf(first, index)
    // The fifth message is sent in months with five Tuesdays and left out in the others.
    if (sendDay > last) return []
    // Half past ten in the morning.
    const sendTime = startOfDay(sendDay) + 10.5 * 3_600_000
    return [{ ...week, id: idOf(sendDay, 8), sendTime, sendAt: new Date(sendTime).toISOString() }]
  })
}
