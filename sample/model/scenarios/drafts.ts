import { monthAround } from '../../shop/data/calendar.js'
import { daysOf, lastDays, type Period, today } from '../language/periods.js'
import type { Clause } from '../language/understand.js'
import type { ToolUse } from './scenario.js'
import { type Piece, type Row, rowsOf, table, won } from './shop-answers.js'

// Pieces that choose or prepare something from the shop's own figures. None of them changes anything.

const periodOf = ({ periods }: Clause) => periods[0] ?? lastDays(30)

/** A message in the words of the campaign that brought the most orders. */
const messageDraft = (): Piece => ({
  calls: [{ tool: 'list_crm_campaigns', input: { status: 'sent' } }],
  say([data]) {
    const [first, ...others] = rowsOf(data!.campaigns)
    if (!first) return '아직 보낸 캠페인이 없어서 참고할 글이 없어요.'
    const best = others.reduce((top, row) => (Number(row.orders) > Number(top.orders) ? row : top), first)
    const text = String(best.message).replaceAll('\n', '\n> ')
    return `주문이 가장 많았던 '${best.name}'(${best.orders}건)의 글을 바탕으로 한 메시지 초안이에요. 보내거나 저장하지는 않았어요.\n\n> ${text}`
  },
})

/** The coupon that sold the most for each won of discount. */
const couponToKeep = (clause: Clause): Piece => {
  const period = periodOf(clause)
  return {
    calls: [{ tool: 'get_coupon_report', input: daysOf(period) }],
    say([data]) {
      const rows = rowsOf(data!.rows).map((row) => ({
        ...row,
        share: Number(row['쿠폰 매출']) / Math.max(1, Number(row['할인 금액'])),
      }))
      const sorted = rows.toSorted((one, other) => other.share - one.share) as (Row & { share: number })[]
      if (!sorted[0]) return `${period.ko}에 쓰인 쿠폰이 없어요.`
      const cells = sorted.map((row) => [
        String(row.쿠폰),
        won(Number(row['할인 금액'])),
        won(Number(row['쿠폰 매출'])),
        `${row.share.toFixed(1)}배`,
      ])
      return `계속한다면 '${sorted[0].쿠폰}'이 좋아요. ${period.ko} 동안 할인 금액에 비해 매출이 가장 컸어요.\n\n${table(['쿠폰', '할인 금액', '쿠폰 매출', '할인 대비 매출'], cells)}`
    },
  }
}

/** Products that sell less than before, beside the ones that sell best. */
const slowingProducts = (clause: Clause): Piece => {
  const { from, to, ko } = periodOf(clause)
  const ask = (days: Pick<Period, 'from' | 'to'>): ToolUse => ({ tool: 'get_product_report', input: daysOf(days) })
  return {
    calls: [ask({ from, to }), ask({ from: from - (to - from) - 1, to: from - 1 })],
    say([now, before]) {
      const old = new Map(rowsOf(before!.rows).map((row) => [row.상품, Number(row['판매 수량'])]))
      const rows = rowsOf(now!.rows).map((row) => {
        const sold = Number(row['판매 수량'])
        return { name: String(row.상품), sold, change: sold - (old.get(row.상품!) ?? 0) }
      })
      const lines = (list: typeof rows) =>
        table(
          ['상품', '판매 수량', '그 전보다'],
          list.slice(0, 5).map(({ name, sold, change }) => [name, `${sold}개`, `${change > 0 ? '+' : ''}${change}개`]),
        )
      const falling = rows.filter(({ change }) => change < 0).toSorted((one, other) => one.change - other.change)
      return `${ko}에 잘 팔린 상품이에요.\n\n${lines(rows)}\n\n${falling.length > 0 ? `그 전보다 덜 팔린 상품이에요.\n\n${lines(falling)}` : '그 전보다 덜 팔린 상품은 없어요.'}`
    },
  }
}

/** What advertising costs each day, and by the end of the month at this rate. */
const adSpendByDay = (clause: Clause): Piece => {
  const period = periodOf(clause)
  return {
    calls: [{ tool: 'get_meta_spend_by_day', input: daysOf(period) }],
    say([data]) {
      const rows = rowsOf(data!.rows)
      const total = Number(data!.total)
      const whole = rows.filter((_, index) => index < rows.length - 1 || period.to < today())
      const aDay = whole.reduce((sum, { spend }) => sum + Number(spend), 0) / Math.max(1, whole.length)
      const { first, last } = monthAround(today())
      const cells = rows.slice(-10).map((row) => [String(row.day), won(Math.round(Number(row.spend)))])
      return `${period.ko} 광고비는 ${won(Math.round(total))}이에요. 하루에 ${won(Math.round(aDay))}쯤이라, 이 속도면 한 달에 ${won(Math.round(aDay * (last - first + 1)))}쯤 써요.\n\n${table(['날짜', '광고비'], cells)}`
    },
  }
}

const DRAFTS: [when: RegExp, piece: (clause: Clause) => Piece][] = [
  [
    /(?:메시지|알림톡|문자|캠페인)(?:에|의|와|과)? ?(?:보낼 )?(?:초안|문구)|(?:메시지|알림톡|문자).{0,6}(?:써|작성|준비)/,
    messageDraft,
  ],
  [/쿠폰.*(?:계속할|남길|골라)|(?:계속할|남길|제일 ?좋은|효과 ?좋은) ?쿠폰/, couponToKeep],
  [/판매가? ?(?:줄|떨어)\S* ?상품|(?:줄어든|떨어진) ?상품/, slowingProducts],
  [/광고비.*(?:날짜별|일별|하루|날마다)|이 ?속도면/, adSpendByDay],
]

/** A table of figures can't answer for a word that it doesn't know; a draft of a message is open to any. */
export function draftFor(clause: Clause): Piece | null {
  for (const [when, piece] of DRAFTS) {
    const found = when.exec(clause.text)?.[0]
    if (found && (piece === messageDraft || clause.rest.every((word) => found.includes(word)))) return piece(clause)
  }
  return null
}
