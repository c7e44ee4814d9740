/** Returns, for example, "오후 3:05". Formatted by hand: the locale data of some runtimes contains "PM" for Korean too. */
export const clockLabel = (hour: number, minute: number) =>
  `${hour < 12 ? '오전' : '오후'} ${hour % 12 || 12}:${String(minute).padStart(2, '0')}`

export const clockTime = (time: Date) => clockLabel(time.getHours(), time.getMinutes())

/** Returns, for example, "12. 27. 오후 3:05". */
export const dayAndTime = (time: Date) => `${time.getMonth() + 1}. ${time.getDate()}. ${clockTime(time)}`
