import type { Scenario, Turn } from './scenario.js'

const DAY_MS = 86_400_000
/** A day in Korean time, so many days from today. */
const dayText = (distance = 0) => new Date(Date.now() + 9 * 3_600_000 + distance * DAY_MS).toISOString().slice(0, 10)
const daysSinceMonday = () => (new Date(`${dayText()}T00:00:00Z`).getUTCDay() + 6) % 7

interface CouponRow {
  쿠폰: string
  사용: number
  '할인 금액': number
  '쿠폰 매출': number
}

/** The data of the last tool result, whatever the agent has put around it; null after a failure. */
function dataOf<Data>({ results }: Turn): Data | null {
  const found = /\{"success".*\}/.exec(results.at(-1) ?? '')
  return found ? JSON.parse(found[0]).data : null
}

const won = (value: number) => `${value.toLocaleString('ko-KR')}원`
/** The shop's refusals are sentences for the user; an agent's own errors are not. */
const failed = ({ results }: Turn) =>
  results.at(-1)?.match(/[가-힣][^"\n]*/)?.[0] ??
  '쇼핑몰 자료를 볼 수 없어요. 렌필드에 로그인되어 있는지 확인해 주세요.'

function couponTable(turn: Turn) {
  const report = dataOf<{ rows: CouponRow[]; totals: CouponRow }>(turn)
  if (!report) return failed(turn)
  const lines = [...report.rows, report.totals].map(
    (row) => `| ${row.쿠폰} | ${row.사용}건 | ${won(row['할인 금액'])} | ${won(row['쿠폰 매출'])} |`,
  )
  return `이번 주 쿠폰 사용 현황이에요.\n\n| 쿠폰 | 사용 | 할인 금액 | 쿠폰 매출 |\n|---|---:|---:|---:|\n${lines.join('\n')}`
}

const newCoupon = (request: string) => ({
  name: `대화에서 만든 쿠폰 ${dayText().slice(5)}`,
  kind: 'amount',
  value: 3000,
  minimumOrder: 20000,
  startsOn: dayText(),
  endsOn: dayText(13),
  issue: 'download',
  explicit_user_request: true,
  user_request_quote: request,
  request_key: `${request} ${dayText()}`,
})

/** Turns that work with the shop's own tools. */
export const SHOP_SCENARIOS: Scenario[] = [
  {
    name: 'coupon use',
    when: /쿠폰 (사용|이용)/,
    steps: [
      { call: () => [{ tool: 'get_coupon_report', input: { from: dayText(-daysSinceMonday()), to: dayText() } }] },
      { say: couponTable },
    ],
  },
  {
    name: 'coupon proposal',
    when: /쿠폰(을|도)? 만들/,
    steps: [
      {
        say: `3,000원 할인 쿠폰을 만들까요?\n\n- 최소 주문 금액: 20,000원\n- 기간: 오늘부터 2주\n- 발급: 고객이 직접 받기\n\n이대로 좋으면 "쿠폰 확정"이라고 답해 주세요.`,
      },
    ],
  },
  {
    name: 'coupon creation',
    when: /쿠폰 확정/,
    steps: ({ request }) => [
      { call: [{ tool: 'create_crm_coupon', input: newCoupon(request) }] },
      {
        say: (turn) => {
          const coupon = dataOf<{ coupon: { name: string } }>(turn)?.coupon
          return coupon ? `'${coupon.name}' 쿠폰을 만들었어요. 쿠폰 화면에서 볼 수 있어요.` : failed(turn)
        },
      },
    ],
  },
]
