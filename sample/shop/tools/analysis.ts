/*
 * Generates analysis tools from a description of a record kind. For each measure, analysisTools
 * makes one tool per grouping, one that compares with the previous period and one that looks for
 * unusual days. Each tool turns its call into day numbers with periodOf, reads the entries through
 * the subject and applies the measure to them. Tool names and result fields are put together from
 * the subject's names, so renaming a measure or grouping changes what agents call and receive.
 */
import { dayText, mondayOf, monthText, parseDay, weekdayOf } from '../data/calendar.js'
import { sum } from '../data/figures.js'
import type { ShopData } from '../data/shops.js'
import { PERIOD, periodOf, type ShopTool } from './tool.js'

/**
 * A measure gets a whole set of entries rather than one entry. That lets it work out ratios and
 * averages, which could not be had by adding up the values of single groups.
 */
export interface Measure<Entry> {
  name: string
  title: string
  of(entries: readonly Entry[]): number
}

export interface Grouping<Entry> {
  name: string
  title: string
  /** Entries without a key are left out. */
  keyOf(entry: Entry): string | null
  /** The order of the groups; "key" sorts them by key. By default the largest comes first. */
  order?: 'key' | readonly string[]
}

/** A kind of dated shop record, with its measures and groupings. */
export interface Subject<Entry extends { day: string }> {
  /** Precedes the measure in the tools' names. */
  prefix: string
  title: string
  category: string
  /**
   * Called apart from its subject, so it must not rely on "this". Both bounds belong to the
   * period.
   */
  read(shop: ShopData, from: number, to: number): Entry[]
  measures: readonly Measure<Entry>[]
  groupings: readonly Grouping<Entry>[]
}

/**
 * Indexed by weekdayOf, so the list has to start with Sunday at 0.
 */
const WEEKDAYS = ['일', '월', '화', '수', '목', '금', '토'].map((name) => `${name}요일`)
const round = (value: number) => Math.round(value * 100) / 100
/**
 * A fraction, not a percentage: 1 of 3 gives 0.33. A whole of zero gives 0 instead of a division
 * by zero.
 */
export const share = (part: number, whole: number) => (whole > 0 ? round(part / whole) : 0)

/** Groupings that everything with a day has. */
export const TIME_GROUPINGS: Grouping<{ day: string }>[] = [
  { name: 'day', title: '날짜별', keyOf: ({ day }) => day, order: 'key' },
  { name: 'week', title: '주별', keyOf: ({ day }) => dayText(mondayOf(parseDay(day)!)), order: 'key' },
  { name: 'month', title: '월별', keyOf: ({ day }) => monthText(parseDay(day)!), order: 'key' },
  {
    name: 'weekday',
    title: '요일별',
    // Sunday is first in WEEKDAYS but moves to the end here, so the table runs from Monday to
    // Sunday.
    keyOf: ({ day }) => WEEKDAYS[weekdayOf(parseDay(day)!)]!,
    order: [...WEEKDAYS.slice(1), WEEKDAYS[0]!],
  },
]

function groupBy<Entry>(entries: readonly Entry[], { keyOf, order }: Grouping<Entry>, measure: Measure<Entry>) {
  const groups = new Map<string, Entry[]>()
  for (const entry of entries) {
    const key = keyOf(entry)
    if (key === null) continue
    const group = groups.get(key)
    if (group) group.push(entry)
    else groups.set(key, [entry])
  }
  // Groups come from the entries, so a day or other key without entries has no row, not even one
  // with zero.
  const rows = [...groups].map(([key, group]) => ({ key, value: measure.of(group) }))
  if (order === 'key') return rows.sort((one, other) => one.key.localeCompare(other.key))
  // A key that is missing from the order has index -1 and lands before the listed ones.
  if (order) return rows.sort((one, other) => order.indexOf(one.key) - order.indexOf(other.key))
  return rows.sort((one, other) => other.value - one.value)
}

/** One tool for each measure and grouping, and two more for each measure over time. */
export function analysisTools<Entry extends { day: string }>(subject: Subject<Entry>): ShopTool[] {
  const { prefix, category, measures, groupings, read } = subject
  // Takes the first time grouping, so "day" must stay at the head of TIME_GROUPINGS for the
  // outlier search.
  const [byDay] = TIME_GROUPINGS
  const shared = { category, scope: 'shop:read', properties: PERIOD } as const

  return measures.flatMap((measure) => {
    const subjectTitle = `${subject.title} ${measure.title}`.trim()
    const grouped = groupings.map((grouping): ShopTool => {
      const title = `${grouping.title} ${subjectTitle}`
      return {
        ...shared,
        name: `get_${prefix}${measure.name}_by_${grouping.name}`,
        title,
        description: `기간 안의 ${title} 표를 줍니다.`,
        run(call) {
          const { from, to, text } = periodOf(call)
          const entries = read(call.shop, from, to)
          const rows = groupBy(entries, grouping, measure).map(({ key, value }) => ({
            [grouping.name]: key,
            [measure.name]: value,
          }))
          // The total is measured over the entries directly. It includes those that the grouping
          // left out, and for a ratio it differs from the sum of the rows.
          return { message: `${text}의 ${title} 표예요.`, data: { period: text, total: measure.of(entries), rows } }
        },
      }
    })
    return [
      ...grouped,
      {
        ...shared,
        name: `compare_${prefix}${measure.name}_with_previous_period`,
        title: `${subjectTitle} 이전 기간 비교`,
        description: `${subjectTitle} 값을 바로 앞의 같은 길이 기간과 비교합니다.`,
        run(call) {
          const { from, to, text } = periodOf(call)
          const now = measure.of(read(call.shop, from, to))
          // The period of the same length just before this one. For days 10 to 16, it runs from 10
          // - 6 - 1 = 3 to 9, which is seven days again.
          const previous = measure.of(read(call.shop, from - (to - from) - 1, from - 1))
          // From 80 to 120 is a change of 50 percent. With nothing to compare against, the change
          // is null rather than infinite.
          const change = previous === 0 ? null : round(((now - previous) / previous) * 100)
          const data = { period: text, current: now, previous, changePercent: change }
          return { message: `${text}의 ${subjectTitle} 값을 이전 기간과 비교했어요.`, data }
        },
      },
      {
        ...shared,
        name: `find_${prefix}${measure.name}_outliers`,
        title: `${subjectTitle} 이상치 찾기`,
        description: `${subjectTitle} 값이 평소와 크게 다른 날을 찾습니다.`,
        run(call) {
          const { from, to, text } = periodOf(call)
          const days = groupBy(read(call.shop, from, to), byDay!, measure)
          // The divisor is at least 1, so a period without entries has a mean of 0 and no
          // outliers.
          const mean = sum(days, ({ value }) => value) / Math.max(1, days.length)
          const spread = Math.sqrt(sum(days, ({ value }) => (value - mean) ** 2) / Math.max(1, days.length))
          // An outlier is more than two standard deviations from the mean. With nine days at 10
          // and one at 40, the mean is 13 and the spread 9, so 40 is 27 away and passes the limit
          // of 18. Equal days have a spread of 0 and none passes.
          const outliers = days.filter(({ value }) => Math.abs(value - mean) > 2 * spread)
          const rows = outliers.map(({ key, value }) => ({ day: key, [measure.name]: value }))
          return {
            message: `평소와 다른 날이 ${rows.length}일 있어요.`,
            data: { period: text, average: round(mean), rows },
          }
        },
      },
    ]
  })
}
