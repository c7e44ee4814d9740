import { dayOf, dayText, mondayOf, monthAround } from '../../shop/data/calendar.js'
import type { Turn } from './scenario.js'

export const today = () => dayOf(Date.now())
export const isEnglish = (request: string) => !/[가-힣]/.test(request) && /[a-z]/i.test(request)
export const won = (value: number) => `${value.toLocaleString('ko-KR')}원`

/** The data of the last tool result, whatever the agent has put around it; null after a failure. */
export function dataOf<Data>({ results }: Turn): Data | null {
  const found = /\{"success".*\}/.exec(results.at(-1) ?? '')
  return (found && JSON.parse(found[0]).data) ?? null
}

/** The shop's refusals are sentences for the user; an agent's own errors are not. */
export const failed = ({ results }: Turn) =>
  results.at(-1)?.match(/[가-힣][^"\n]*/)?.[0] ??
  '쇼핑몰 자료를 볼 수 없어요. 렌필드에 로그인되어 있는지 확인해 주세요.'

const PERIODS: [words: RegExp, ko: string, en: string, days: (today: number) => [from: number, to: number]][] = [
  [/오늘|today/i, '오늘', 'today', (day) => [day, day]],
  [/어제|yesterday/i, '어제', 'yesterday', (day) => [day - 1, day - 1]],
  [/(지난|저번) ?주|last week/i, '지난주', 'last week', (day) => [mondayOf(day) - 7, mondayOf(day) - 1]],
  [
    /(지난|저번) ?달|last month/i,
    '지난달',
    'last month',
    (day) => [monthAround(day, -1).first, monthAround(day, -1).last],
  ],
  [/이번 ?달|this month/i, '이번 달', 'this month', (day) => [monthAround(day).first, day]],
  [/한 ?달|30 ?(일|days)|month/i, '최근 30일', 'the last 30 days', (day) => [day - 29, day]],
  [/이번 ?주|this week/i, '이번 주', 'this week', (day) => [mondayOf(day), day]],
  [/(?:)/, '최근 7일', 'the last 7 days', (day) => [day - 6, day]],
]

/** The period that a request mentions. */
export function periodOf(request: string) {
  const [, ko, en, days] = PERIODS.find(([words]) => words.test(request))!
  const [from, to] = days(today())
  return { ko, en, length: to - from + 1, input: { from: dayText(from), to: dayText(to) } }
}

/** A Markdown table; a column is aligned to the right when it begins with figures. */
export function table(heads: readonly string[], rows: readonly (readonly string[])[]) {
  const rules = heads.map((_, column) => (column > 0 && /^[\d,.]+\D?$/.test(rows[0]?.[column] ?? '') ? '---:' : '---'))
  return [heads, rules, ...rows].map((cells) => `| ${cells.join(' | ')} |`).join('\n')
}

export const chart = (type: 'bar' | 'line', title: string, unit: string, points: [label: string, value: number][]) => {
  const series = [{ name: title, data: points.map(([, value]) => value) }]
  return `\`\`\`chart\n${JSON.stringify({ type, title, unit, labels: points.map(([label]) => label), series })}\n\`\`\``
}
