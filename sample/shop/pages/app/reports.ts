/*
 * Shows a report for a kind, a unit and a range of days, with filters above its table and a CSV
 * download. The query holds all the choices, with defaults where it is silent. They are gathered
 * in one URLSearchParams object that serves the report request, the download link and the
 * navigation to another range. A filter never changes the table in place: it calls choose or go.
 */
import { dayOf, dayText, mondayOf, monthAround } from '../../data/calendar.js'
import type { Report, ReportCell } from '../../data/records.js'
import { dateField, dateInput, isDay } from './date-field.js'
import { el, icon } from './element.js'
import { day, number, today, won } from './format.js'
import { choices, empty, field, heading, linkButton, select } from './parts.js'
import { read } from './requests.js'
import type { View } from './router.js'

/** Days of the week and month so far, and of the ones before. */
function presets(): [string, string, string][] {
  const now = dayOf(Date.now())
  const monday = mondayOf(now)
  const lastMonth = monthAround(now, -1)
  // Days are whole numbers here, so plain arithmetic moves between them. Both ends are included:
  // monday - 7 to monday - 1 is seven days, and now - 89 to now is ninety.
  const periods: [string, number, number][] = [
    ['이번 주', monday, now],
    ['지난주', monday - 7, monday - 1],
    ['이번 달', monthAround(now).first, now],
    ['지난달', lastMonth.first, lastMonth.last],
    ['최근 90일', now - 89, now],
  ]
  return periods.map(([name, from, to]) => [name, dayText(from), dayText(to)])
}

function cellText(value: ReportCell, kind: Report['columns'][number]['kind']) {
  // A missing value gets a dash, while 0 is formatted like other numbers.
  if (value === null) return '–'
  // Only text written exactly like 2026-06-14 is shown as a day; other text stays as it is.
  if (typeof value === 'string') return /^\d{4}-\d{2}-\d{2}$/.test(value) ? day(value) : value
  return kind === 'won' ? won(value) : kind === 'ratio' ? `${value.toFixed(2)}배` : number(value)
}

function reportTable({ title, columns, rows, totals }: Report) {
  // Serves the totals and the rows alike. Values are matched to columns by position, so a row must
  // not be longer than columns.
  const cells = (row: ReportCell[]) =>
    row.map((value, index) => {
      const { kind } = columns[index]!
      return el(
        index === 0 ? 'th' : 'td',
        { class: kind === 'text' ? '' : 'number', scope: index === 0 && 'row' },
        cellText(value, kind),
      )
    })
  const head = columns.map(({ name, kind }) => el('th', { scope: 'col', class: kind === 'text' ? '' : 'number' }, name))
  return el(
    'div',
    { class: 'table report', tabindex: 0, role: 'region', 'aria-label': `${title} 리포트` },
    el(
      'table',
      {},
      el('thead', {}, el('tr', {}, ...head), el('tr', { class: 'totals' }, ...cells(totals))),
      el('tbody', {}, ...rows.map((row) => el('tr', {}, ...cells(row)))),
    ),
  )
}

export const showReports: View = async ({ query, signal, choose, go }) => {
  const periodList = presets()
  const kind = query.get('kind') ?? 'sales'
  // The unit buttons appear only for sales, but the unit is sent with every kind.
  const unit = query.get('unit') ?? 'day'
  // Index 2 is the current month, so the default range runs from its first day to today.
  // Reordering presets would change this default.
  const from = query.get('from') ?? periodList[2]![1]
  const to = query.get('to') ?? today()
  const search = new URLSearchParams({ kind, unit, from, to })
  const report = await read<Report>(`/api/reports?${search}`, signal)

  // Changes only the days in search, so kind and unit survive the navigation.
  const chooseDays = (start: string, end: string) => {
    search.set('from', start)
    search.set('to', end)
    go(`/reports?${search}`)
  }
  // Gives -1 for a range that fits no preset, which is the value of the option for choosing
  // freely. When two presets cover the same days, as in a month that began this Monday, the
  // earlier one is selected.
  const known = periodList.findIndex(([, start, end]) => start === from && end === to)
  const period = select(
    'period',
    [...periodList.map(([name], index) => [String(index), name] as [string, string]), ['-1', '직접 고르기']],
    String(known),
  )
  period.addEventListener('change', () => {
    // The free choice looks up index -1 and finds nothing, so the focus moves to the start date
    // instead. That input is declared further down, but it exists by the time a change arrives.
    const chosen = periodList[Number(period.value)]
    if (chosen) chooseDays(chosen[1], chosen[2])
    else start.focus()
  })
  const start = dateInput('from', from)
  const end = dateInput('to', to)
  for (const input of [start, end]) {
    // Nothing is loaded until both inputs pass isDay, so a half-entered range does not navigate.
    input.addEventListener('change', () => isDay(start.value) && isDay(end.value) && chooseDays(start.value, end.value))
  }

  return {
    title: '리포트',
    content: [
      heading(
        '리포트',
        `${day(report.from)}부터 ${day(report.to)}까지`,
        el(
          'a',
          { class: 'button', href: `/api/reports/csv?${search}`, download: true },
          icon('download'),
          'CSV로 받기',
        ),
      ),
      el(
        'div',
        { class: 'filters' },
        choices(
          'kind',
          '리포트',
          [
            ['sales', '매출'],
            ['products', '상품'],
            ['coupons', '쿠폰'],
            ['ads', '광고'],
          ],
          kind,
          (value) => choose('kind', value),
        ),
        kind === 'sales' &&
          choices(
            'unit',
            '묶는 단위',
            [
              ['day', '일'],
              ['week', '주'],
              ['month', '월'],
            ],
            unit,
            (value) => choose('unit', value),
          ),
        field('기간', period),
        dateField('시작일', start),
        dateField('종료일', end),
      ),
      report.rows.length > 0
        ? reportTable(report)
        : empty('이 기간에는 기록이 없어요', '다른 기간을 골라 보세요.', linkButton('/reports', '이번 달 보기')),
    ],
  }
}
