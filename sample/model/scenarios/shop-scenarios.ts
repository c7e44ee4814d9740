import { dayText } from '../../shop/data/calendar.js'
import type { Scenario, Turn } from './scenario.js'
import { dataOf, failed, isEnglish, today, won } from './shop-answers.js'

const WANTS_COUPON = /쿠폰(을|도| ?하나| ?좀)? ?(만들|생성)|(create|make) .*coupon/i

/** The discount that a request names; 3,000 won when it names none. */
function discountOf(request: string) {
  const percent = /(\d+) ?(%|퍼센트|프로|percent)/i.exec(request)
  if (percent) return { kind: 'percent', value: Number(percent[1]), text: `${percent[1]}%` }
  const [, figure, unit] = /(\d[\d,]*) ?(천|만)? ?(?:원|won)/i.exec(request) ?? []
  const value = figure ? Number(figure.replaceAll(',', '')) * ({ 천: 1_000, 만: 10_000 }[unit ?? ''] ?? 1) : 3_000
  return { kind: 'amount', value, text: won(value) }
}

function newCoupon({ request, history }: Turn) {
  const proposal = history.map((prompt) => prompt.split('\n').at(-1)!).findLast((line) => WANTS_COUPON.test(line))
  const { kind, value, text } = discountOf(proposal ?? '')
  const day = dayText(today())
  return {
    name: `대화에서 만든 쿠폰 ${day.slice(5)} ${text}`,
    kind,
    value,
    minimumOrder: 20000,
    startsOn: day,
    endsOn: dayText(today() + 13),
    issue: 'download',
    explicit_user_request: true,
    user_request_quote: request,
    request_key: `${text} ${day}`,
  }
}

function propose({ request }: Turn) {
  const { text } = discountOf(request)
  return isEnglish(request)
    ? `Shall I create a coupon for ${text} off?\n\n- Minimum order: 20,000원\n- Valid for two weeks from today\n- Customers download it themselves\n\nAnswer "confirm" if that is right.`
    : `${text} 할인 쿠폰을 만들까요?\n\n- 최소 주문 금액: 20,000원\n- 기간: 오늘부터 2주\n- 발급: 고객이 직접 받기\n\n이대로 좋으면 "쿠폰 확정"이라고 답해 주세요.`
}

function report(turn: Turn) {
  const coupon = dataOf<{ coupon: { name: string } }>(turn)?.coupon
  if (!coupon) return failed(turn)
  return isEnglish(turn.request)
    ? `I created the coupon '${coupon.name}'. It is on the coupon page.`
    : `'${coupon.name}' 쿠폰을 만들었어요. 쿠폰 화면에서 볼 수 있어요.`
}

/** Turns that change something in the shop. */
export const SHOP_SCENARIOS: Scenario[] = [
  { name: 'coupon proposal', when: WANTS_COUPON, steps: [{ say: propose }] },
  {
    name: 'coupon creation',
    when: /쿠폰 확정|^confirm\b/i,
    steps: (turn) => [{ call: [{ tool: 'create_crm_coupon', input: newCoupon(turn) }] }, { say: report }],
  },
]
