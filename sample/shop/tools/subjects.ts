/*
 * Describes orders, Meta ads and sent messages in one common shape, so that the same analysis can
 * work on all three. For each subject, read fetches the records of a period, a measure reduces a
 * list of records to one figure, and a grouping's keyOf names the group of a single record.
 * Measures see nothing but the list they are given. Ratios are therefore taken from sums over that
 * list, not averaged from the ratios of single records.
 */
import { dayOf, dayText } from '../data/calendar.js'
import { sum } from '../data/figures.js'
import type { AdDayRecord, Campaign, OrderRecord } from '../data/records.js'
import { type Measure, type Subject, share, TIME_GROUPINGS } from './analysis.js'

/**
 * Must stay in ascending order, because the first band whose bound lies above the amount wins.
 * Bounds are exclusive: exactly 20,000 is not below 20,000 and falls into the second band.
 */
const PRICE_BANDS = [
  { below: 20_000, name: '2만 원 미만' },
  { below: 50_000, name: '2만~5만 원' },
  { below: 100_000, name: '5만~10만 원' },
  { below: Number.POSITIVE_INFINITY, name: '10만 원 이상' },
]
export const CHANNEL_NAMES = { alimtalk: '알림톡', sms: '문자', email: '이메일' }

/**
 * Maps each customer number to its orders in the list. The map's size is the number of different
 * buyers, and its values show who bought more than once.
 */
const buyersOf = (orders: readonly OrderRecord[]) => {
  const counts = new Map<number, number>()
  for (const { customerId } of orders) counts.set(customerId, (counts.get(customerId) ?? 0) + 1)
  return counts
}
/**
 * A coupon counts as used unless it is null.
 */
const couponUses = (orders: readonly OrderRecord[]) => orders.filter(({ coupon }) => coupon !== null).length

export const ORDERS: Subject<OrderRecord> = {
  prefix: '',
  title: '',
  category: '매출 분석',
  read: (shop, from, to) => shop.orders(from, to),
  measures: [
    { name: 'revenue', title: '매출', of: (orders) => sum(orders, ({ total }) => total) },
    { name: 'order_count', title: '주문 수', of: (orders) => orders.length },
    {
      name: 'average_order_value',
      title: '평균 주문 금액',
      // Adds up first and rounds once at the end, so no rounding errors pile up from order to
      // order.
      of: (orders) =>
        Math.round(
          share(
            sum(orders, ({ total }) => total),
            orders.length,
          ),
        ),
    },
    { name: 'item_count', title: '판매 수량', of: (orders) => sum(orders, ({ quantity }) => quantity) },
    { name: 'discount', title: '할인 금액', of: (orders) => sum(orders, ({ discount }) => discount) },
    { name: 'coupon_uses', title: '쿠폰 사용 수', of: couponUses },
    { name: 'coupon_share', title: '쿠폰 사용 비율', of: (orders) => share(couponUses(orders), orders.length) },
    { name: 'buyer_count', title: '구매 고객 수', of: (orders) => buyersOf(orders).size },
    {
      name: 'repeat_buyer_count',
      title: '다시 산 고객 수',
      // Counts customers, not their extra orders: for orders by customers 1, 1 and 2 the counts
      // are 2 and 1, which makes one repeat buyer out of two. A purchase outside the list does not
      // count.
      of: (orders) => [...buyersOf(orders).values()].filter((count) => count > 1).length,
    },
  ],
  groupings: [
    ...TIME_GROUPINGS,
    { name: 'hour', title: '시간대별', keyOf: ({ hour }) => `${String(hour).padStart(2, '0')}시`, order: 'key' },
    { name: 'source', title: '유입 경로별', keyOf: ({ source }) => source },
    { name: 'coupon', title: '쿠폰별', keyOf: ({ coupon }) => coupon },
    { name: 'crm_campaign', title: '메시지 캠페인별', keyOf: ({ campaign }) => campaign },
    { name: 'ad_set', title: '광고 세트별', keyOf: ({ adSet }) => adSet },
    { name: 'basket_size', title: '담은 수량별', keyOf: ({ quantity }) => `${quantity}개`, order: 'key' },
    {
      name: 'price_band',
      title: '주문 금액대별',
      // The last bound is infinity, so a finite amount always finds a band and the assertion
      // holds. The names are listed as the order because sorting them as text would put the band
      // from 100,000 first.
      keyOf: ({ total }) => PRICE_BANDS.find(({ below }) => total < below)!.name,
      order: PRICE_BANDS.map(({ name }) => name),
    },
  ],
}

type AdField = 'spend' | 'impressions' | 'clicks' | 'purchases' | 'revenue'
/**
 * Takes the field first and returns the function that sums it, so total('spend') can stand
 * directly as a measure's `of`.
 */
const total = (field: AdField) => (days: readonly AdDayRecord[]) => sum(days, (day) => day[field])
/**
 * Builds a ratio measure from two fields. The factor scales the part before the division: for cpm,
 * a spend of 5,000 with 20,000 impressions passes 5,000,000 and 20,000 to share.
 */
const rate = (name: string, title: string, part: AdField, whole: AdField, times = 1): Measure<AdDayRecord> => ({
  name,
  title,
  // Sums both fields over all days before dividing, so a day with many impressions weighs more
  // than a quiet one.
  of: (days) => share(total(part)(days) * times, total(whole)(days)),
})

export const META_ADS: Subject<AdDayRecord> = {
  prefix: 'meta_',
  title: '메타 광고',
  category: '메타',
  read: (shop, from, to) => shop.adDays(from, to),
  measures: [
    { name: 'spend', title: '광고비', of: total('spend') },
    { name: 'impressions', title: '노출 수', of: total('impressions') },
    { name: 'clicks', title: '클릭 수', of: total('clicks') },
    { name: 'purchases', title: '구매 수', of: total('purchases') },
    { name: 'revenue', title: '매출', of: total('revenue') },
    rate('roas', 'ROAS', 'revenue', 'spend'),
    rate('click_rate', '클릭률(%)', 'clicks', 'impressions', 100),
    rate('cost_per_click', '클릭당 비용', 'spend', 'clicks'),
    rate('cost_per_purchase', '구매당 비용', 'spend', 'purchases'),
    rate('cpm', '노출 1,000회당 비용', 'spend', 'impressions', 1000),
  ],
  groupings: [
    ...TIME_GROUPINGS,
    { name: 'campaign', title: '캠페인별', keyOf: ({ campaign }) => campaign },
    { name: 'ad_set', title: '광고 세트별', keyOf: ({ adSet }) => adSet },
    { name: 'objective', title: '목표별', keyOf: ({ objective }) => objective },
  ],
}

/**
 * A campaign carries a send time but no day of its own; read adds the day, which its period filter
 * then compares.
 */
type SentCampaign = Campaign & { day: string }
type SentField = 'audience' | 'delivered' | 'opened' | 'clicked' | 'orders' | 'revenue'
/**
 * The counterpart of total for campaigns: fixes a field and returns the function that sums it.
 */
const reached = (field: SentField) => (sent: readonly SentCampaign[]) => sum(sent, (campaign) => campaign[field])

export const MESSAGES: Subject<SentCampaign> = {
  prefix: 'crm_',
  title: '메시지',
  category: 'CRM',
  // The status filter has to come first, because the next step relies on sendAt being set. Days
  // are compared as text, which matches date order as long as dayText writes year, month and day
  // with leading zeros. Both ends of the period are included.
  read: (shop, from, to) =>
    shop.campaigns
      .list()
      .filter(({ status }) => status === 'sent')
      .map((campaign) => ({ ...campaign, day: dayText(dayOf(Date.parse(campaign.sendAt!))) }))
      .filter(({ day }) => day >= dayText(from) && day <= dayText(to)),
  measures: [
    { name: 'sent_count', title: '발송 수', of: reached('audience') },
    { name: 'open_count', title: '열람 수', of: reached('opened') },
    { name: 'click_count', title: '클릭 수', of: reached('clicked') },
    { name: 'order_count', title: '주문 수', of: reached('orders') },
    { name: 'revenue', title: '매출', of: reached('revenue') },
    { name: 'open_rate', title: '열람률', of: (sent) => share(reached('opened')(sent), reached('delivered')(sent)) },
  ],
  groupings: [
    TIME_GROUPINGS[2]!,
    { name: 'campaign', title: '캠페인별', keyOf: ({ name }) => name },
    { name: 'channel', title: '발송 방법별', keyOf: ({ channel }) => CHANNEL_NAMES[channel] },
    { name: 'segment', title: '고객군별', keyOf: ({ segmentName }) => segmentName },
  ],
}
