import { daysOf, lastDays, takePeriods } from '../language/periods.js'
import type { Step, ToolUse, Turn } from './scenario.js'
import { dataOf, failed, rowsOf, won } from './shop-answers.js'

const ASK: ToolUse = {
  ask: [
    {
      header: '기간',
      question: '어느 기간의 판매를 보고 골라 드릴까요?',
      options: [
        { label: '이번 주', description: '월요일부터 오늘까지' },
        { label: '지난달', description: '한 달 전체' },
      ],
    },
  ],
}
/** The agents' own tools with which the model can put a question to the user, or find the one that does. */
const QUESTION_TOOLS = ['AskUserQuestion', 'ToolSearch', 'exec', 'question']
export const canAsk = ({ tools }: Turn) => tools.some((name) => QUESTION_TOOLS.includes(name))

/** What to do next, from the products that sold best and the shop's own list of things to do. */
export function advise(turn: Turn, english: boolean): Step[] {
  const asks = !english && canAsk(turn)
  const results = asks ? turn.results.slice(1) : turn.results
  const chosen = asks ? takePeriods(/이번 주|지난달/.exec(turn.results[0] ?? '')?.[0] ?? '').periods[0] : undefined
  const period = chosen ?? lastDays(7)
  // She has written something instead of choosing. Without any answer the last days will do.
  if (asks && !chosen && /(?:=|\[)\\?"[^"]/.test(turn.results[0] ?? '')) {
    return [{ call: [ASK] }, { say: '여기서는 기간만 고를 수 있어요. 다른 부탁은 새 메시지로 해 주세요.' }]
  }
  return [
    ...(asks ? [{ call: [ASK] }] : []),
    { call: [{ tool: 'get_product_report', input: daysOf(period) }] },
    { call: [{ tool: 'list_work_inbox_signals', input: {} }] },
    {
      say() {
        const report = dataOf<{ rows: unknown }>(results[0])
        const signals = dataOf<{ signals: { title: string; summary: string }[] }>(results[1])?.signals
        if (!report || !signals) return failed(results.at(-1))
        const [best] = rowsOf(report.rows)
        if (!best) return english ? 'Nothing was sold in that time.' : `${period.ko}에는 팔린 상품이 없어요.`
        const [first] = signals
        if (english) {
          return `Put **${best.상품}** first: it sold best in ${period.en} (${won(Number(best['상품 금액']))}, ${best['판매 수량']} pieces). A coupon for it is a good start: say "Create a 10% coupon".${first ? `\n\nBefore that: ${first.title} (${first.summary}).` : ''}`
        }
        return `**${best.상품}** 상품을 앞세워 보세요. ${period.ko}에 가장 많이 팔렸어요(${won(Number(best['상품 금액']))}, ${best['판매 수량']}개). "10% 할인 쿠폰 만들어줘"라고 하시면 쿠폰부터 준비할게요.${first ? `\n\n먼저 챙길 일도 하나 있어요: ${first.title} (${first.summary})` : ''}`
      },
      by: 24,
    },
  ]
}

const PLAN = '## 재구매 캠페인 계획\n\n1. 대상 고르기\n2. 문구 쓰기\n3. 수요일에 보내기'

/** Only some agents can show a plan for approval; the others say it. */
export function plan({ tools }: Turn): Step[] {
  if (!tools.some((name) => ['ExitPlanMode', 'EnterPlanMode', 'ToolSearch'].includes(name))) {
    return [
      {
        say: `${PLAN}\n\n아직 아무것도 바꾸지 않았어요. 첫 단계는 "한 달 동안 많이 산 고객 알려줘"로 시작할 수 있어요.`,
      },
    ]
  }
  return [
    { call: [{ propose: PLAN }] },
    {
      say: (turn) =>
        /approved|승인|start coding|proceed/i.test(turn.results.at(-1) ?? '')
          ? '좋아요. 첫 단계는 "한 달 동안 많이 산 고객 알려줘"로 시작해 보세요.'
          : '계획을 다시 다듬을게요.',
    },
  ]
}
