/** Days as the shops count them: whole days in Korean time, numbered from 1970-01-01. */
export const DAY_MS = 86_400_000
const KOREA_MS = 9 * 3_600_000

/** A moment as a date whose UTC fields are the Korean ones. */
export const koreanTime = (time: number) => new Date(time + KOREA_MS)
export const dayOf = (time: number) => Math.floor((time + KOREA_MS) / DAY_MS)
export const startOfDay = (day: number) => day * DAY_MS - KOREA_MS
export const dayText = (day: number) => new Date(day * DAY_MS).toISOString().slice(0, 10)
export const monthText = (day: number) => dayText(day).slice(0, 7)
/** 0 is Sunday. */
export const weekdayOf = (day: number) => new Date(day * DAY_MS).getUTCDay()
export const mondayOf = (day: number) => day - ((weekdayOf(day) + 6) % 7)

/** Reads a day written as 2026-06-14; null when there is no such day. */
export function parseDay(text: string) {
  if (!/^\d{4}-\d{2}-\d{2}$/.test(text)) return null
  const time = Date.parse(`${text}T00:00:00Z`)
  const day = time / DAY_MS
  return Number.isNaN(time) || dayText(day) !== text ? null : day
}

/** The first and last day of the month that is `months` after the one of `day`. */
export function monthAround(day: number, months = 0) {
  const date = new Date(day * DAY_MS)
  const first = Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + months, 1) / DAY_MS
  const last = Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + months + 1, 0) / DAY_MS
  return { first, last, month: new Date(first * DAY_MS).getUTCMonth() + 1 }
}
