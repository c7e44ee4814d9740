import { dayText, koreanTime, parseDay } from '../../shop/data/calendar.js'
import { daysOf, isTooOld, lastDays, type Period, today } from '../language/periods.js'
import type { Clause } from '../language/understand.js'
import type { TopicName } from '../language/vocabulary.js'
import { chart, type Piece, type Row, rowsOf, table, won } from './shop-answers.js'

type Column = [field: string, ko: string, en: string, format?: (value: never) => string]

interface Topic {
  ko: string
  en: string
  tool: string
  /** The list in the tool's data. A report has `rows` and `totals`. */
  list?: string
  /** How its rows are counted. */
  unit?: string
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

export const TOPICS: Record<Exclude<TopicName, 'shops' | 'segments'>, Topic> = {
  coupons: {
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
  ads: {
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
  campaigns: {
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
  inquiries: {
    ko: '고객 문의',
    unit: '건',
    en: 'customer inquiries',
    tool: 'list_customer_inquiries',
    list: 'inquiries',
    isTimeless: true,
    columns: [['customer', '고객', 'Customer'], ['subject', '문의', 'Subject'], status],
  },
  todo: {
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
  products: {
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
  customers: {
    ko: '많이 산 고객',
    unit: '명',
    en: 'top customers',
    tool: 'list_customers',
    list: 'customers',
    columns: [
      ['name', '고객', 'Customer'],
      ['orders', '주문', 'Orders', count('건')],
      ['total', '구매 금액', 'Spent', won],
    ],
  },
  orders: {
    ko: '주문',
    en: 'orders',
    tool: 'get_sales_report',
    chart: { type: 'line', unit: '건' },
    columns: [day, orders, sales],
  },
  sales: {
    ko: '매출',
    en: 'sales',
    tool: 'get_sales_report',
    chart: { type: 'line', unit: '원' },
    columns: [day, sales, orders],
  },
}

const LOWEST =
  /덜 ?(?:팔|나가|나간|좋)|(?:효과|성과|반응)[가는도]? ?없|저조|부진|최저|워스트|하위|적게|적은|낮은|나쁜|별로(?= ?(?:인|야|였|예|네|덜|안))|손볼|손봐|worst|least|lowest/
const SCHEDULED = /예약|앞으로|돌아가|돌고|진행|켜져|나갈|나가|보낼|예정|멈췄|멈춘|언제|scheduled|upcoming|going out/
const WAITING = /미답변|할일|대기|기다|밀린|밀렸|다 ?했|unanswered|open|waiting/

/** Which part of a list a request wants, by its words. */
const FILTERS: Partial<Record<TopicName, [words: RegExp, status: string, ko: string, en: string][]>> = {
  campaigns: [
    [SCHEDULED, 'scheduled', '예약된 캠페인', 'scheduled campaigns'],
    [/초안|draft/, 'draft', '캠페인 초안', 'campaign drafts'],
    [/발송|보낸|보냈|나간|반응|좋|성과|효과|잘|sent|best|did/, 'sent', '보낸 캠페인', 'sent campaigns'],
  ],
  inquiries: [
    [WAITING, 'open', '답장을 기다리는 문의', 'customer inquiries that wait for an answer'],
    [/답(?:장|변)?(?:을)? ?한 |\banswered/, 'answered', '답장한 문의', 'answered customer inquiries'],
  ],
}
const EXPLAINED =
  /^(?:예약|예약된|예약한|예약해|둔|앞으로|나갈|보낼|예정|예정된|초안|멈췄|멈춘|발송|발송한|발송된|보낸|보냈|답장|답변|대기|scheduled|upcoming|draft|drafts|sent|unanswered|waiting)/
/** Whether a word beside a topic is accounted for by the part of the list that it names. */
export const isExplained = (word: string, topics: readonly TopicName[]) =>
  topics.some((name) => FILTERS[name]) && EXPLAINED.test(word)

const squeezed = (text: string) => text.replace(/\s/g, '')
/** Whether a word names that row: as it stands, or with parts of the name left out. */
function names(word: string, name: string) {
  const letters = squeezed(name)
  // "쑥" is a product's, "안" no family name.
  if (word.length === 1) return name.split(' ').includes(word)
  if (letters.includes(word)) return true
  // "머그컵" for "달항아리 머그".
  if (name.split(' ').some((part) => part.length > 1 && word.startsWith(part))) return true
  let at = -1
  return word.length > 2 && [...word].every((letter) => (at = letters.indexOf(letter, at + 1)) >= 0)
}

/** The rows that the words name. "쑥 진정 토너" means that one, and not everything with "진정" in its name. */
function bestNamed(rows: Row[], textOf: (row: Row) => string, words: string[]) {
  const hits = rows.map((row) => words.filter((word) => names(word, textOf(row))))
  const isWithin = (few: string[], many: string[]) =>
    few.length < many.length && few.every((word) => many.includes(word))
  return rows.filter((_, at) => hits[at]!.length > 0 && !hits.some((other) => isWithin(hits[at]!, other)))
}

const NUMBER_WORDS = ['한', '두', '세', '네', '다섯', '여섯', '일곱', '여덟', '아홉', '열']
function limitOf({ text }: Clause) {
  const [, figure, word] = /(?:top|톱|탑|상위|하위) ?(\d+)|(한|두|세|네|다섯|열) ?(?:개|가지|명)/.exec(text) ?? []
  const plain = /(\d+) ?(?:개|위|명|가지)/.exec(text)?.[1]
  const limit = Number(figure ?? plain ?? NUMBER_WORDS.indexOf(word ?? '') + 1)
  return limit > 0 ? Math.min(limit, MOST_ROWS) : MOST_ROWS
}

/** The figure that the rows are ranked by: "the ad with the highest spend". */
function rankedBy({ columns }: Topic, { text }: Clause) {
  for (const [field, ko] of columns.slice(1)) {
    const figure = ko.toLowerCase().split(' ').at(-1)
    const found = new RegExp(`${figure}[이가은는을를]? ?(?:제일 ?|가장 ?|젤 ?)?(많|높|큰|적|낮|작)`).exec(text)
    if (found) return { field, isLowest: /[적낮작]/.test(found[1]!) }
  }
  return null
}

const countOf = (list: unknown) => (list as { count?: number } | undefined)?.count

const WEEK = '주 시작일'
const SLOW = ['덜 팔린 상품', 'the slowest products']
const SEND_TIME: Column = [
  'sendAt',
  '보낼 시각',
  'Goes out',
  (value: string) => koreanTime(Date.parse(value)).toISOString().slice(0, 16).replace('T', ' '),
]

/** The lines of a table by days or weeks, and the rows that are over: the others would look like a fall in a chart. */
function overTime(rows: Row[], cells: (row: Row) => string[], { from, to }: Period, english: boolean) {
  const startOf = (row: Row) => parseDay(String(row[day[0]] ?? row[WEEK]))!
  const endOf = (row: Row) => startOf(row) + (row[WEEK] ? 6 : 0)
  const body = rows.map((row) => {
    const first = dayText(Math.max(from, startOf(row)))
    const isRunning = endOf(row) >= today() && to === today()
    const rest = row[WEEK] ? '~' : ''
    return [`${first}${isRunning ? (english ? ' (so far)' : ' (지금까지)') : rest}`, ...cells(row).slice(1)]
  })
  const whole = rows.filter((row) => startOf(row) >= from && endOf(row) <= to && endOf(row) < today())
  return { body, whole }
}

/** A table about one topic. Unknown words must name its rows, or the answer says that it can't help with them. */
export function lookAt(
  name: keyof typeof TOPICS,
  clause: Clause,
  { english, unknown }: { english: boolean; unknown(words: string[]): string },
): Piece {
  const topic = TOPICS[name]
  const period = clause.periods[0] ?? lastDays(7)
  const isOverTime = topic.columns[0] === day
  const length = period.to - period.from + 1
  const input = topic.isTimeless ? {} : { ...daysOf(period), ...(isOverTime && length > MOST_ROWS && { unit: 'week' }) }
  const filter = FILTERS[name]?.find(([words]) => words.test(clause.text))
  const wanted = clause.rest.filter((word) => !isExplained(word, [name]))
  if (!topic.isTimeless && isTooOld(period)) {
    const say = () => (english ? 'I can only see the last 180 days.' : '최근 180일 자료까지만 볼 수 있어요.')
    return { calls: [], say }
  }

  // Of a long list only the first rows are known, so its last ones can't be shown.
  const lowest = LOWEST.exec(clause.text)
  if (lowest && (name === 'campaigns' || name === 'customers')) return { calls: [], say: () => unknown([lowest[0]]) }

  function say([data]: (Record<string, unknown> | null)[]) {
    const list = data![topic.list ?? 'rows']
    const all = rowsOf(list).filter((row) => !filter || row.status === filter[1])
    // An inquiry is known by its customer and by its subject.
    const textOf = (row: Row) =>
      topic.columns.map(([field]) => (typeof row[field] === 'string' ? row[field] : '')).join(' ')
    const strange = wanted.filter((word) => !all.some((row) => names(word, textOf(row))))
    if (strange.length > 0) return unknown(strange)

    const ranked = rankedBy(topic, clause)
    if (ranked && rowsOf(list).length < (countOf(list) ?? 0)) return unknown([])
    const isLowest = (ranked?.isLowest ?? lowest !== null) && !isOverTime && !topic.isTimeless
    const isMost = name === 'coupons' && /많이/.test(clause.text)
    const isSent = name === 'campaigns' && filter?.[1] === 'sent'
    const best =
      ranked && !isOverTime ? ranked.field : name === 'ads' ? 'ROAS' : isMost ? '사용' : isSent ? 'orders' : null
    const sorted = best ? all.toSorted((one, other) => Number(other[best]) - Number(one[best])) : all
    const ordered = isLowest || isOverTime ? sorted.toReversed() : sorted
    const isNamed = wanted.length > 0
    const rows = isNamed ? bestNamed(all, textOf, wanted) : ordered.slice(0, isOverTime ? undefined : limitOf(clause))
    const [ko, en] = filter
      ? [filter[2], filter[3]]
      : isLowest && !isNamed && name === 'products'
        ? SLOW
        : [topic.ko, topic.en]
    const subject = english
      ? `${en}${topic.isTimeless ? '' : ` for ${period.en}`}`
      : `${topic.isTimeless ? '' : `${period.ko} `}${ko}`
    if (rows.length === 0) return english ? `I found no ${subject}.` : `${subject} 자료가 없어요.`

    const columns = filter?.[1] === 'scheduled' ? [topic.columns[0]!, SEND_TIME] : topic.columns
    const cells = (row: Row) =>
      columns.map(([field, , , format = String]) => {
        const value = row[field] ?? null
        if (value === null) return '-'
        const text = format(value as never)
        return english ? text.replace(/(?<=\d)[건개]$/, '') : text
      })
    const size = filter ? all.length : (countOf(list) ?? all.length)
    const isCut = rows.length < size
    const totals = data!.totals && !isNamed && size > 1 ? [cells(data!.totals as Row)] : []
    if (totals[0]) totals[0][0] = english ? 'Total' : isCut ? '전체 합계' : '합계'
    const lines = isOverTime ? overTime(rows, cells, period, english) : { body: rows.map(cells), whole: rows }
    const heads = columns.map(([, koHead, enHead]) => (english ? enHead : koHead))
    const points = lines.whole.map((row): [string, number] => {
      const [text = '', value = ''] = columns.map(([field]) => String(row[field] ?? row[WEEK] ?? ''))
      return [isOverTime ? text.slice(5).replace('-', '/') : text, Number(value)]
    })
    const unit = topic.unit ?? '개'
    const isPart = isCut && !isNamed
    const total = isOverTime ? totals[0]?.[1] : filter && !isPart && `${size}${unit}`
    // What is left to do is always of today.
    const ignoresDays = topic.isTimeless && name !== 'todo' && clause.periods.length > 0
    const opening = english
      ? `Here is what I found: ${subject}${isPart ? ` (${rows.length} of ${size})` : ''}.${total ? ` ${isOverTime ? total : size} in all.` : ''}`
      : `${ignoresDays ? '날짜로는 나눠 볼 수 없어서 전부 보여 드려요. ' : ''}${subject} 현황이에요.${isPart ? ` ${count(unit)(size)} 가운데 ${rows.length}${unit}만 보여 드려요.` : ''}${total ? ` 모두 ${total}${unit === '개' && !isOverTime ? '예요' : '이에요'}.` : ''}`
    return [
      opening,
      topic.chart && points.length > 1 && chart(topic.chart.type, heads[1]!, topic.chart.unit, points),
      table(heads, [...lines.body, ...totals]),
    ]
      .filter(Boolean)
      .join('\n\n')
  }
  return { calls: [{ tool: topic.tool, input }], say }
}
