import { fileURLToPath } from 'node:url'
import type { Scenario } from './scenario.js'
import { chart, dataOf, failed, isEnglish, periodOf, table, won } from './shop-answers.js'

type Row = Record<string, string | number | null>
type Column = [field: string, ko: string, en: string, format?: (value: never) => string]

interface Topic {
  when: RegExp
  ko: string
  en: string
  tool: string
  /** The list in the tool's data. A report has `rows` and `totals`. */
  list?: string
  /** The tool takes no days. */
  isTimeless?: true
  columns: Column[]
  /** Draws the second column over the first. */
  chart?: { type: 'bar' | 'line'; unit: string }
}

const MOST_ROWS = 10
const count = (unit: string) => (value: number) => `${value.toLocaleString('ko-KR')}${unit}`
const STATUS: Record<string, string> = {
  draft: '초안',
  scheduled: '예약',
  sent: '발송함',
  open: '답장 대기',
  answered: '답장함',
}
const status: Column = ['status', '상태', 'Status', (value: string) => STATUS[value] ?? value]
const day: Column = ['날짜', '날짜', 'Day']
const sales: Column = ['매출', '매출', 'Sales', won]
const orders: Column = ['주문', '주문', 'Orders', count('건')]

/** The first topic that matches the request is used, so the most common words come last. */
const TOPICS: Topic[] = [
  {
    when: /쿠폰|coupon|discount/i,
    ko: '쿠폰 사용',
    en: 'coupon use',
    tool: 'get_coupon_report',
    columns: [
      ['쿠폰', '쿠폰', 'Coupon'],
      ['사용', '사용', 'Uses', count('건')],
      ['할인 금액', '할인 금액', 'Discount', won],
      ['쿠폰 매출', '쿠폰 매출', 'Sales', won],
    ],
  },
  {
    when: /광고|메타|roas|\bads?\b|advert/i,
    ko: '광고 성과',
    en: 'ad results',
    tool: 'get_ad_report',
    columns: [
      ['광고 세트', '광고 세트', 'Ad set'],
      ['광고비', '광고비', 'Spend', won],
      ['광고 매출', '광고 매출', 'Sales', won],
      ['ROAS', 'ROAS', 'ROAS'],
    ],
  },
  {
    when: /캠페인|알림톡|campaign/i,
    ko: '캠페인',
    en: 'campaigns',
    tool: 'list_crm_campaigns',
    list: 'campaigns',
    isTimeless: true,
    columns: [
      ['name', '캠페인', 'Campaign'],
      status,
      ['orders', '주문', 'Orders', count('건')],
      ['revenue', '매출', 'Sales', won],
    ],
  },
  {
    when: /문의|답장|inquir|enquir|messages|questions/i,
    ko: '고객 문의',
    en: 'customer inquiries',
    tool: 'list_customer_inquiries',
    list: 'inquiries',
    isTimeless: true,
    columns: [['customer', '고객', 'Customer'], ['subject', '문의', 'Subject'], status],
  },
  {
    when: /할 일|챙길|급한|to-?do|attention/i,
    ko: '살펴볼 일',
    en: 'things to look at',
    tool: 'list_work_inbox_signals',
    list: 'signals',
    isTimeless: true,
    columns: [
      ['title', '할 일', 'What'],
      ['summary', '내용', 'Why'],
    ],
  },
  {
    when: /상품|제품|팔[린리렸]|베스트|product|sell(er|ing|s)?\b/i,
    ko: '상품 판매',
    en: 'product sales',
    tool: 'get_product_report',
    chart: { type: 'bar', unit: '원' },
    columns: [
      ['상품', '상품', 'Product'],
      ['상품 금액', '상품 금액', 'Amount', won],
      ['판매 수량', '판매 수량', 'Sold', count('개')],
    ],
  },
  {
    when: /고객|손님|단골|회원|customer|buyer/i,
    ko: '많이 산 고객',
    en: 'top customers',
    tool: 'list_customers',
    list: 'customers',
    columns: [
      ['name', '고객', 'Customer'],
      ['orders', '주문', 'Orders', count('건')],
      ['total', '구매 금액', 'Spent', won],
    ],
  },
  {
    when: /주문|\borders?\b/i,
    ko: '주문',
    en: 'orders',
    tool: 'get_sales_report',
    chart: { type: 'line', unit: '건' },
    columns: [day, orders, sales],
  },
  {
    when: /매출|장사|실적|수익|차트|그래프|sales|revenue|business|chart|graph/i,
    ko: '매출',
    en: 'sales',
    tool: 'get_sales_report',
    chart: { type: 'line', unit: '원' },
    columns: [day, sales, orders],
  },
]

/** Of a long list the app passes on the first rows only. */
const rowsOf = (list: unknown): Row[] => (Array.isArray(list) ? list : ((list as { preview?: Row[] })?.preview ?? []))

function answer(topic: Topic, request: string, data: Record<string, unknown>): string {
  const english = isEnglish(request)
  const period = periodOf(request)
  const isOverTime = topic.columns[0] === day
  const found = rowsOf(data[topic.list ?? 'rows']).slice(0, MOST_ROWS)
  const rows = isOverTime ? found.toReversed() : found
  const subject = english
    ? `${topic.en}${topic.isTimeless ? '' : ` for ${period.en}`}`
    : `${topic.isTimeless ? '' : `${period.ko} `}${topic.ko}`
  if (rows.length === 0) return english ? `I found no ${subject}.` : `${subject} 자료가 없어요.`

  // A longer period is reported by week, in another column.
  const cellOf = (row: Row, field: string) => row[field] ?? (field === day[0] ? row['주 시작일'] : null)
  const cells = (row: Row) =>
    topic.columns.map(([field, , , format = String]) => {
      const value = cellOf(row, field)
      return value === null ? '-' : format(value as never)
    })
  const totals = data.totals ? [cells(data.totals as Row)] : []
  const heads = topic.columns.map(([, ko, en]) => (english ? en : ko))
  const points = rows.map((row): [string, number] => {
    const [label, value] = topic.columns.map(([field]) => cellOf(row, field))
    return [isOverTime ? String(label).slice(5).replace('-', '/') : String(label), Number(value)]
  })
  return [
    english ? `Here is what I found: ${subject}.` : `${subject} 현황이에요.`,
    topic.chart && rows.length > 1 && chart(topic.chart.type, heads[1]!, topic.chart.unit, points),
    table(heads, [...rows.map(cells), ...totals]),
  ]
    .filter(Boolean)
    .join('\n\n')
}

function inputOf({ isTimeless, columns }: Topic, request: string) {
  const { input, length } = periodOf(request)
  return isTimeless ? {} : { ...input, ...(columns[0] === day && length > MOST_ROWS && { unit: 'week' }) }
}

const PHOTO = fileURLToPath(new URL('../../home/cream.png', import.meta.url))

/** Questions about the shop in Korean and English, matched by topic and answered from its tools. */
export const TOPIC_SCENARIOS: Scenario[] = [
  {
    name: 'picture',
    when: /(사진|그림|이미지).*보여|show .*(photo|picture|image)/i,
    steps: [{ say: `![수분 크림](<${PHOTO}>)` }],
  },
  ...TOPICS.map(
    (topic): Scenario => ({
      name: topic.en,
      when: topic.when,
      steps: ({ request }) => [
        { call: [{ tool: topic.tool, input: inputOf(topic, request) }] },
        {
          say(turn) {
            const data = dataOf<Record<string, unknown>>(turn)
            return data ? answer(topic, request, data) : failed(turn)
          },
          by: 24,
        },
      ],
    }),
  ),
]

const GUIDE = {
  ko: `저는 정해진 말만 알아듣는 샘플 모델이에요. 이렇게 말해 보세요.

- 이번 주 매출 어때?
- 지난달에 잘 팔린 상품 보여줘
- 광고 성과 좀 알려줘
- 10% 할인 쿠폰 만들어줘
- 다음 주에 뭘 하면 좋을까?

진짜 모델과 이야기하려면 \`npm start -- --own-agents\`로 시작해 주세요.`,
  en: `I am a scripted sample, not a real model, and know only a few topics. Try one of these:

- How were sales last week?
- What are my best selling products?
- How are the ads doing this month?
- Create a 10% coupon
- Any open customer inquiries?

To talk to a real model, start the app with \`npm start -- --own-agents\`.`,
}

export const ANYTHING_ELSE: Scenario = {
  name: 'anything else',
  when: /(?:)/,
  steps: ({ request }) => {
    const quote = `"${request.slice(0, 60)}"`
    const opening = isEnglish(request) ? `You said ${quote}.` : `안녕하세요. ${quote} 말씀이시군요.`
    return [{ say: opening }, { say: `\n\n${GUIDE[isEnglish(request) ? 'en' : 'ko']}`, by: 80 }]
  },
}
