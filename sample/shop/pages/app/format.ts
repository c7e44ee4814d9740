/*
 * Turns numbers, ISO times and day strings into the Korean text that the pages show. The
 * formatters are built once, when the module loads. Points in time are shown in Seoul time and
 * plain days are handled in UTC, so neither depends on the browser's own time zone.
 */
import { dayOf, dayText } from '../../data/calendar.js'

const numbers = new Intl.NumberFormat('ko-KR')
const inKorea = (options: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat('ko-KR', { timeZone: 'Asia/Seoul', ...options })
const times = inKorea({ month: 'long', day: 'numeric', weekday: 'short', hour: 'numeric', minute: '2-digit' })
const clock = inKorea({ hour: 'numeric', minute: '2-digit' })
const days = new Intl.DateTimeFormat('ko-KR', { timeZone: 'UTC', month: 'long', day: 'numeric', weekday: 'short' })

export const number = (value: number) => numbers.format(value)
export const won = (value: number) => `${numbers.format(value)}원`
/**
 * A whole of zero or less gives a dash instead of a division by zero; 1 of 8 gives 12.5%.
 */
export const percent = (part: number, whole: number) => (whole > 0 ? `${((part / whole) * 100).toFixed(1)}%` : '–')
export const ratio = (part: number, whole: number) => (whole > 0 ? `${(part / whole).toFixed(2)}배` : '–')
export const time = (iso: string) => times.format(new Date(iso))
/**
 * Read and formatted in UTC alike, so the day cannot shift to its neighbour.
 */
export const day = (text: string) => days.format(new Date(`${text}T00:00:00Z`))
/** Today's day in Korea, written as 2026-06-14, or the day `distance` days after it. */
export const today = (distance = 0) => dayText(dayOf(Date.now()) + distance)
export const shortDay = (text: string) => `${Number(text.slice(5, 7))}. ${Number(text.slice(8, 10))}.`

/** 1억 2,345만, 34만, 5,600: as long as a chart's edge allows. */
export function shortWon(value: number) {
  // 123,450,000 gives 1.2억, and 100,000,000 gives 1억 because the .0 is dropped.
  if (value >= 100_000_000) return `${(value / 100_000_000).toFixed(1).replace('.0', '')}억`
  // Rounded to the nearest 만: 345,600 gives 35만.
  if (value >= 10_000) return `${numbers.format(Math.round(value / 10_000))}만`
  return numbers.format(value)
}

/** The hour for today's messages, else the day. */
export function ago(iso: string) {
  const minutes = Math.floor((Date.now() - Date.parse(iso)) / 60_000)
  if (minutes < 1) return '방금'
  // Comes before the day check, so a message from 23:50 still reads 40분 전 at 00:30.
  if (minutes < 60) return `${minutes}분 전`
  const text = dayText(dayOf(Date.parse(iso)))
  return text === today() ? clock.format(new Date(iso)) : shortDay(text)
}
