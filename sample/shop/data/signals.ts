/*
 * Builds today's inbox afresh from messages, coupons, ad figures and campaigns, with at most one
 * signal from each. Only the ids of finished signals are kept. `finish` goes through `list` to
 * check an id and then stores it, so the next `list` shows that signal as done.
 */
import { readAds } from './ads.js'
import { DAY_MS, dayOf, parseDay, startOfDay } from './calendar.js'
import type { Campaigns } from './campaigns.js'
import type { Coupons } from './coupons.js'
import type { History } from './history.js'
import type { Kept } from './kept.js'
import type { Messages } from './messages.js'
import type { Signal } from './records.js'
import type { ShopBook } from './shop-book.js'

interface Sources {
  coupons: Coupons
  campaigns: Campaigns
  messages: Messages
  history: History
}

/** The shop's work inbox: what should be looked at today, worked out from its data. */
export function createSignals(
  book: ShopBook,
  shopNumber: number,
  sources: Sources,
  kept: Kept,
  now: () => number,
  changed: () => void,
) {
  const { coupons, campaigns, messages, history } = sources
  const done = new Set(kept.read<number[]>('done', []))

  function list(): Signal[] {
    const today = dayOf(now())
    const signals: Signal[] = []
    const add = (kind: number, priority: number, title: string, summary: string, linkUrl: string, label: string) => {
      // The same day, shop and kind give the same id, so a finished signal stays done until the
      // day changes. Day 20000, shop 1 and kind 3 make 2000013. Shop number and kind must stay
      // below 10, or ids of different signals could coincide.
      const id = today * 100 + shopNumber * 10 + kind
      signals.push({
        id,
        status: done.has(id) ? 'done' : 'open',
        priority,
        createdAt: new Date(startOfDay(today)).toISOString(),
        title,
        summary,
        linkUrl,
        actions: [{ type: 'open_dashboard', label, href: linkUrl }],
      })
    }

    const waiting = messages.list().filter(({ status }) => status === 'open')
    if (waiting.length > 0) {
      const { id, customer, subject } = waiting.at(-1)!
      const more = waiting.length > 1 ? ` 외 ${waiting.length - 1}건` : ''
      add(
        1,
        82,
        '답장을 기다리는 문의가 있어요',
        `${customer} 님 · ${subject}${more}`,
        `/crm/messages/${id}`,
        '답장하기',
      )
    }

    // Zero days left means the coupon still runs today, so a limit of 3 covers today and the three
    // days after it.
    const ending = coupons.list().find(({ status, endsOn }) => status === 'active' && parseDay(endsOn)! - today <= 3)
    if (ending) {
      const left = parseDay(ending.endsOn)! - today
      const when = left === 0 ? '오늘까지' : `${left}일 뒤 종료`
      add(2, 74, '곧 끝나는 쿠폰이 있어요', `${ending.name} · ${when}`, '/crm/coupons', '쿠폰 보기')
    }

    // Seven full days, without today's unfinished figures. Spend counts as at least 1, which
    // avoids a division by zero that would upset the sort.
    const weak = readAds(book, history, today - 7, today - 1)
      .flatMap((campaign) => campaign.adSets.map((set) => ({ ...set, campaignId: campaign.id })))
      .map((set) => ({ ...set, roas: set.revenue / Math.max(1, set.spend) }))
      .sort((one, other) => one.roas - other.roas)[0]
    if (weak && weak.roas < 2) {
      const text = `${weak.name} · 최근 7일 ROAS ${weak.roas.toFixed(1)}`
      add(3, 71, '광고비에 비해 매출이 적은 광고가 있어요', text, `/dashboard/meta/${weak.campaignId}`, '광고 보기')
    }

    const next = campaigns
      .list()
      .findLast(({ status, sendAt }) => status === 'scheduled' && Date.parse(sendAt!) < now() + 3 * DAY_MS)
    if (next) {
      add(4, 56, '곧 보낼 캠페인을 확인해 주세요', next.name, `/crm/campaigns/${next.id}`, '캠페인 보기')
    }
    return signals
  }

  return {
    list,
    finish(id: number) {
      // Finished signals stay in the list, so finishing one twice succeeds, while an id from an
      // earlier day is refused.
      if (!list().some((signal) => signal.id === id)) return false
      done.add(id)
      kept.write('done', [...done])
      changed()
      return true
    },
  }
}
