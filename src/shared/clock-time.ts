/** Formatted by hand: the locale data of some runtimes contains "PM" for Korean too. */
const timeOfDay = (hour: number, minute: number, hourDigits: number) =>
  `${hour < 12 ? '오전' : '오후'} ${String(hour % 12 || 12).padStart(hourDigits, '0')}:${String(minute).padStart(2, '0')}`

/** Returns, for example, "오후 3:05", for texts that have little room. */
export const shortClockTime = (hour: number, minute: number) => timeOfDay(hour, minute, 1)

/** Returns, for example, "오후 03:05". */
export const clockTime = (time: Date) => timeOfDay(time.getHours(), time.getMinutes(), 2)

/** Returns, for example, "12. 27." */
export const dayLabel = (time: Date) => `${time.getMonth() + 1}. ${time.getDate()}.`
