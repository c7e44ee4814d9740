/*
 * Keeps a shop's message campaigns and works out their results. list joins the stored campaigns
 * with those of the marketing calendar, takes their status from the clock and their orders from
 * the history, and estimates deliveries, opens and clicks. Just the input and the audience are
 * stored, so the results are computed anew at each call. create and update both go through store,
 * which checks the input, replaces the entry, writes it to kept and then calls changed.
 */
import { DAY_MS, dayOf, koreanTime, monthAround } from './calendar.js'
import type { Coupons } from './coupons.js'
import { sumBy } from './figures.js'
import { HISTORY_DAYS, type History } from './history.js'
import type { Kept } from './kept.js'
import { campaignsOfMonth } from './plan.js'
import { createRandom } from './random.js'
import type { Campaign, CampaignChannel, CampaignInput, CampaignStatus, Result } from './records.js'
import { createSegments } from './segments.js'
import type { ShopBook } from './shop-book.js'
import { checkFields, isOneOf, isText } from './validation.js'

type StoredCampaign = CampaignInput & { id: number; audience: number }

/**
 * The lowest and highest share of delivered messages that are opened in the end.
 */
const OPEN_RATES: Record<CampaignChannel, [number, number]> = {
  alimtalk: [0.56, 0.71],
  sms: [0.38, 0.49],
  email: [0.21, 0.3],
}

/** Messages to groups of customers: drafts, scheduled ones, and the results of those sent. */
export function createCampaigns(
  book: ShopBook,
  history: History,
  coupons: Coupons,
  kept: Kept,
  now: () => number,
  changed: () => void,
) {
  const { list: segments, create: createSegment } = createSegments(book, history, kept, now, changed)
  /** Campaigns created or changed by hand; they precede those of the marketing calendar. */
  const stored = new Map(kept.read<StoredCampaign[]>('campaigns', []).map((campaign) => [campaign.id, campaign]))
  // Those of the marketing calendar have the date as their number.
  let nextId = Math.max(5000, ...[...stored.keys()].filter((id) => id < 1_000_000)) + 1

  function known(): StoredCampaign[] {
    const today = dayOf(now())
    // Next month, this month and the five before it; of these, campaigns due 12 days from now or
    // later are left out.
    const planned = [1, 0, -1, -2, -3, -4, -5]
      .flatMap((distance) => campaignsOfMonth(book, monthAround(today, distance).first))
      .filter(({ sendTime }) => sendTime < now() + 12 * DAY_MS)
      .map(({ reach, sendTime, ...campaign }) => ({ ...campaign, audience: Math.round(book.members * reach) }))
    const next = monthAround(today, 1)
    const theme = book.themes[next.month - 1]!
    // A draft for next month, built on that month's first planned campaign, so each month needs at
    // least one. Rounding its id down, for example from 20260703 to 20260700, gives a day 00 that
    // no dated campaign has.
    const draft: StoredCampaign = {
      ...campaignsOfMonth(book, next.first)[0]!,
      name: `${theme.name} 첫 안내 초안`,
      id: Math.floor(campaignsOfMonth(book, next.first)[0]!.id / 100) * 100,
      couponId: null,
      sendAt: null,
      audience: 0,
    }
    // A stored campaign hides the planned one with the same id; that is how an edit of a calendar
    // campaign takes effect.
    return [...stored.values(), ...[draft, ...planned].filter(({ id }) => !stored.has(id))]
  }

  function statusOf({ sendAt }: CampaignInput): CampaignStatus {
    if (sendAt === null) return 'draft'
    // No job marks a campaign as sent: a scheduled one counts as sent as soon as its time has
    // come.
    return Date.parse(sendAt) <= now() ? 'sent' : 'scheduled'
  }

  function list(): Campaign[] {
    const today = dayOf(now())
    const groups = segments()
    const sales = sumBy(
      history.orders(today - HISTORY_DAYS - 30, today),
      (order) => order.campaignId,
      (order) => ({ orders: 1, revenue: order.total }),
    )
    // Drafts sort as '9', above ISO dates that begin with 2, so they head the list. The others
    // follow from the latest to the earliest, and equal times by the higher id.
    return known()
      .map((campaign) => {
        const status = statusOf(campaign)
        const segment = groups.find(({ id }) => id === campaign.segmentId)!
        // A sent campaign keeps the audience it was stored with, while drafts and scheduled ones
        // follow the present size of their segment.
        const audience = status === 'sent' ? campaign.audience : segment.size
        // Most people read a message in its first hours.
        const age = status === 'sent' ? now() - Date.parse(campaign.sendAt!) : 0
        // Rises from 0 towards 1: about 63% of the final opens after 6 hours and 98% after a day.
        const share = 1 - Math.exp(-age / (DAY_MS / 4))
        // The seed contains no time, so growth in opens comes from the share above. The draws
        // below depend on their order; one inserted before them would shift the results.
        const random = createRandom(`${book.shop.id} campaign ${campaign.id}`)
        const delivered = status === 'sent' ? Math.round(audience * random.between(0.968, 0.993)) : 0
        const opened = Math.round(delivered * random.between(...OPEN_RATES[campaign.channel]) * share)
        // Covers both a campaign not yet sent and a sent one without orders.
        const { orders, revenue } = (status === 'sent' && sales.get(campaign.id)) || { orders: 0, revenue: 0 }
        // Clicks are never fewer than orders: 100 opens at a rate of 0.1 give 10 clicks, but 12
        // orders raise them to 12.
        return {
          id: campaign.id,
          name: campaign.name,
          channel: campaign.channel,
          segmentId: campaign.segmentId,
          message: campaign.message,
          couponId: campaign.couponId,
          sendAt: campaign.sendAt,
          status,
          segmentName: segment.name,
          couponName: coupons.nameOf(campaign.couponId),
          audience,
          delivered,
          opened,
          clicked: Math.max(orders, Math.round(opened * random.between(0.07, 0.15))),
          orders,
          revenue,
        }
      })
      .sort((one, other) => (other.sendAt ?? '9').localeCompare(one.sendAt ?? '9') || other.id - one.id)
  }

  const get = (id: number) => list().find((campaign) => campaign.id === id) ?? null

  function check({ name, channel, segmentId, message, couponId, sendAt }: Record<string, unknown>) {
    const time = typeof sendAt === 'string' ? Date.parse(sendAt) : Number.NaN
    // NaN for a missing or unreadable time, which does no harm because that case is answered
    // before the hour is looked at.
    const hour = koreanTime(time).getUTCHours()
    return checkFields({
      name: !isText(name, 40) && '캠페인 이름을 40자 안으로 적어 주세요.',
      channel: !isOneOf(channel, ['alimtalk', 'sms', 'email']) && '보낼 방법을 골라 주세요.',
      segmentId: !segments().some(({ id }) => id === segmentId) && '받을 고객을 골라 주세요.',
      message: !isText(message, 1000) && '메시지를 1,000자 안으로 적어 주세요.',
      couponId: couponId !== null && coupons.nameOf(Number(couponId)) === null && '쿠폰을 다시 골라 주세요.',
      sendAt:
        sendAt !== null &&
        (Number.isNaN(time)
          ? '보낼 날짜와 시간을 골라 주세요.'
          : time <= now()
            ? '지금보다 뒤의 시간을 골라 주세요.'
            : (hour < 8 || hour >= 21) && '광고 메시지는 아침 8시부터 밤 9시 사이에만 보낼 수 있어요.'),
    })
  }

  function store(id: number, input: Record<string, unknown>): Result<{ campaign: Campaign }> {
    const fields = check(input)
    if (fields) return { ok: false, error: '입력한 내용을 확인해 주세요.', fields }
    // The cast relies on the check above; without it, unchecked values would be stored.
    const { channel, segmentId, couponId, sendAt } = input as unknown as CampaignInput
    // Writing the time as UTC text lets list sort campaigns by comparing strings.
    stored.set(id, {
      id,
      name: String(input.name).trim(),
      message: String(input.message).trim(),
      channel,
      segmentId,
      couponId,
      sendAt: sendAt === null ? null : new Date(sendAt).toISOString(),
      audience: segments().find((segment) => segment.id === segmentId)!.size,
    })
    kept.write('campaigns', [...stored.values()])
    changed()
    return { ok: true, campaign: get(id)! }
  }

  return {
    segments,
    createSegment,
    list,
    get,
    check,

    create(input: Record<string, unknown>): Result<{ campaign: Campaign }> {
      const result = store(nextId, input)
      // Counted up only on success, so a refused form uses no number. Edited calendar campaigns
      // are stored under their date numbers, which is why the starting value ignores ids from a
      // million up.
      if (result.ok) nextId++
      return result
    },

    update(id: number, input: Record<string, unknown>): Result<{ campaign: Campaign }> {
      const campaign = get(id)
      if (!campaign) return { ok: false, error: '캠페인을 찾지 못했어요.' }
      if (campaign.status === 'sent') return { ok: false, error: '이미 보낸 캠페인은 고칠 수 없어요.' }
      return store(id, input)
    },
  }
}

export type Campaigns = ReturnType<typeof createCampaigns>
