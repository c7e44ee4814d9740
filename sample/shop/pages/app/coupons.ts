/*
 * Shows the coupons with their use and revenue, and lends the coupon form its issue names and the
 * wording of a discount. One read brings the whole list, which is then filtered here by the
 * `status` in the query. Picking another status goes through `choose`.
 */
import type { Coupon, CouponInput, CouponStatus } from '../../data/records.js'
import { el } from './element.js'
import { number, percent, shortDay, won } from './format.js'
import { choices, empty, heading, linkButton, pill, share, table } from './parts.js'
import { read } from './requests.js'
import type { View } from './router.js'

/**
 * The keys are the values the form sends, and the order is that of its options.
 */
export const ISSUES = { download: '고객이 받기', auto: '자동 발급', code: '코드 입력' }

/**
 * Asks for just these two properties, so a saved coupon and the unsaved input of the form both
 * fit. A `value` of 10 is ten percent for the kind `percent` and ten won otherwise.
 */
export const benefit = ({ kind, value }: Pick<CouponInput, 'kind' | 'value'>) =>
  kind === 'percent' ? `${value}% 할인` : `${won(value)} 할인`

/**
 * The pills are made on each call, so each row gets elements of its own.
 */
const statusPill = (status: CouponStatus) =>
  ({ upcoming: pill('예정', 'brand'), active: pill('사용 중', 'ok'), ended: pill('종료') })[status]

export const showCoupons: View = async ({ query, signal, choose }) => {
  const { items } = await read<{ items: Coupon[] }>('/api/crm/coupons', signal)
  // Without a query the active coupons are shown, so the full list needs an explicit `all`.
  const status = query.get('status') ?? 'active'
  const shown = items.filter((coupon) => status === 'all' || coupon.status === status)
  // Counts over the full list, so the numbers on the choices don't move with the filter.
  const count = (wanted: CouponStatus) => items.filter((coupon) => coupon.status === wanted).length
  return {
    title: '쿠폰',
    content: [
      heading(
        '쿠폰',
        '쿠폰이 얼마나 쓰이고 매출로 이어졌는지 봐요.',
        linkButton('/crm/coupons/new', '쿠폰 만들기', 'plus', 'primary'),
      ),
      choices(
        'status',
        '상태',
        [
          ['active', `사용 중 ${count('active')}`],
          ['upcoming', `예정 ${count('upcoming')}`],
          ['ended', `종료 ${count('ended')}`],
          ['all', `전체 ${items.length}`],
        ],
        status,
        (value) => choose('status', value),
      ),
      shown.length === 0
        ? empty('여기에 맞는 쿠폰이 없어요', '다른 상태를 고르거나 새로 만들어 보세요.')
        : table(
            '쿠폰 목록',
            [
              {
                name: '쿠폰',
                value: (coupon) =>
                  el(
                    'span',
                    { class: 'two-lines' },
                    coupon.name,
                    el('small', {}, `${benefit(coupon)} · ${won(coupon.minimumOrder)}부터 · ${ISSUES[coupon.issue]}`),
                  ),
              },
              { name: '상태', value: ({ status }) => statusPill(status) },
              {
                name: '기간',
                value: ({ startsOn, endsOn }) => `${shortDay(startsOn)} – ${shortDay(endsOn)}`,
                isExtra: true,
              },
              { name: '발급', value: ({ issued }) => number(issued), isNumber: true, isExtra: true },
              { name: '사용', value: ({ used }) => number(used), isNumber: true },
              {
                name: '사용률',
                // The bar and the figure get the same two numbers, so they agree. The coupon's
                // name is in the bar's label because the rows would otherwise share one label.
                value: ({ name, used, issued }) =>
                  el('span', { class: 'rate' }, share(used, issued, `${name} 사용률`), percent(used, issued)),
                isNumber: true,
                isExtra: true,
              },
              { name: '쿠폰 매출', value: ({ revenue }) => won(revenue), isNumber: true },
            ],
            shown,
          ),
    ],
  }
}
