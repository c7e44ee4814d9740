// The records that the shop's pages and tools receive. Days are written as 2026-06-14, times as ISO text, money is
// whole won.

export interface Member {
  id: string
  name: string
  role: string
  email: string
}

export interface Shop {
  id: string
  koreanName: string
  englishName: string
  kind: string
}

export interface Account {
  memberId: string
  name: string
  role: string
  email: string
  tenant: { tenantId: string; koreanName: string; englishName: string }
  shops: Shop[]
}

/**
 * Holds nothing but numbers, which is what lets `add` and `sumBy` work on it.
 */
export interface Figures {
  /**
   * What customers paid: after discounts and with delivery.
   */
  revenue: number
  orders: number
  discount: number
  /**
   * The number of orders with a coupon. An order takes one at most.
   */
  couponUses: number
  adSpend: number
  /**
   * The part of `revenue` that came from ads, so the two must not be added together.
   */
  adRevenue: number
}

export interface DayFigures extends Figures {
  day: string
}

export interface Overview {
  from: string
  to: string
  totals: Figures
  previous: Figures
  daily: DayFigures[]
  previousDaily: DayFigures[]
  products: { name: string; quantity: number; revenue: number }[]
  coupons: { id: number; name: string; uses: number; revenue: number }[]
  sources: { name: string; orders: number; revenue: number }[]
}

export type CampaignStatus = 'draft' | 'scheduled' | 'sent'
export type CampaignChannel = 'alimtalk' | 'sms' | 'email'

export interface CampaignInput {
  name: string
  channel: CampaignChannel
  segmentId: string
  message: string
  /**
   * Null for a message without a coupon, such as the monthly one about new products.
   */
  couponId: number | null
  /** Null keeps the campaign a draft. */
  sendAt: string | null
}

export interface Campaign extends CampaignInput {
  id: number
  status: CampaignStatus
  segmentName: string
  couponName: string | null
  audience: number
  delivered: number
  opened: number
  clicked: number
  orders: number
  revenue: number
}

export interface Segment {
  id: string
  name: string
  description: string
  size: number
}

export type CouponStatus = 'upcoming' | 'active' | 'ended'
export type CouponIssue = 'download' | 'auto' | 'code'

export interface CouponInput {
  name: string
  kind: 'percent' | 'amount'
  /**
   * Depends on `kind`: 12 means 12% for 'percent', while 5000 means 5,000 won off for 'amount'.
   */
  value: number
  /**
   * Compared with the worth of the goods before discount and delivery. An order of exactly this
   * worth qualifies.
   */
  minimumOrder: number
  startsOn: string
  /**
   * The last day on which the coupon still works, not the day after.
   */
  endsOn: string
  issue: CouponIssue
}

export interface Coupon extends CouponInput {
  id: number
  status: CouponStatus
  issued: number
  used: number
  discount: number
  revenue: number
}

export interface ThreadSummary {
  /**
   * Made from the day and the place within it, so it stays the same between starts and replies can
   * be stored under it.
   */
  id: number
  customer: string
  subject: string
  channel: string
  /**
   * Turns to 'answered' with the shop's first message and stays so when the customer writes again.
   */
  status: 'open' | 'answered'
  /**
   * From whoever wrote last, customer or shop.
   */
  lastText: string
  lastAt: string
}

export interface Thread extends ThreadSummary {
  order: { number: string; day: string; items: string; total: number } | null
  /**
   * Oldest first.
   */
  messages: { from: 'customer' | 'shop'; author: string; text: string; at: string }[]
}

export interface AdFigures {
  spend: number
  impressions: number
  clicks: number
  purchases: number
  revenue: number
}

export interface AdSet extends AdFigures {
  id: number
  name: string
  audience: string
  dailyBudget: number
}

export interface AdCampaign extends AdFigures {
  id: number
  name: string
  objective: string
  dailyBudget: number
  adSets: AdSet[]
  daily: { day: string; spend: number; revenue: number }[]
}

export interface OrderRecord {
  number: string
  day: string
  /** In Korean time. */
  hour: number
  /**
   * Tells customers apart where names cannot, as two of them may share a name.
   */
  customerId: number
  customer: string
  /**
   * One text for all lines, such as "리넨 앞치마 × 1, 규조토 발매트 × 2".
   */
  items: string
  /**
   * Pieces over all lines: the example above counts 3.
   */
  quantity: number
  total: number
  discount: number
  /**
   * The Korean name from `SOURCE_NAMES`, not the key that the history uses.
   */
  source: string
  coupon: string | null
  /**
   * At most one of `campaign` and `adSet` is set, since an order has a single source. Both are
   * null for direct visits and searches.
   */
  campaign: string | null
  adSet: string | null
}

/** One ad set on one day. */
export interface AdDayRecord extends AdFigures {
  day: string
  campaign: string
  objective: string
  adSet: string
}

export type ReportKind = 'sales' | 'products' | 'coupons' | 'ads'
export type ReportUnit = 'day' | 'week' | 'month'
export type ReportCell = string | number | null

export interface Report {
  title: string
  from: string
  to: string
  columns: { name: string; kind: 'text' | 'number' | 'won' | 'ratio' }[]
  rows: ReportCell[][]
  totals: ReportCell[]
}

/** Something in the shop that needs its operator. */
export interface Signal {
  id: number
  status: 'open' | 'done'
  priority: number
  createdAt: string
  title: string
  summary: string
  linkUrl: string
  actions: { type: 'open_dashboard'; label: string; href: string }[]
}

/**
 * Expected failures are returned, not thrown. Checking `ok` tells TypeScript which side it has:
 * the data of `T` beside `ok`, or a text to show, with `fields` giving a message for each input by
 * its name.
 */
export type Result<T> = ({ ok: true } & T) | { ok: false; error: string; fields?: Record<string, string> }

/** An order as the order desk lists it, with the ways to reach its customer. */
export interface DeskOrder extends Pick<OrderRecord, 'number' | 'day' | 'customer' | 'items' | 'total'> {
  /**
   * Ends in the last four digits of the customer's number: customer 12 gets 010-0000-0012. Numbers
   * 10,000 apart share a phone, while the email keeps the whole number.
   */
  phone: string
  email: string
}

/** When and how the shop is notified of new orders. */
export interface OrderAlerts {
  enabled: boolean
  channel: string
  onWeekends: boolean
  /**
   * Whole won as one to nine digits. It is text, and `saveAlerts` ignores a value sent as a
   * number.
   */
  minimumTotal: string
  startsOn: string
  quietFrom: string
  volume: string
  colour: string
  note: string
}
