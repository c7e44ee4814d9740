/** Returns, for example, "오후 03:05". Formatted by hand: the locale data of some runtimes contains "PM" for Korean too. */
export function clockTime(time: Date): string {
  const digits = [time.getHours() % 12 || 12, time.getMinutes()].map((part) => String(part).padStart(2, '0'))
  return `${time.getHours() < 12 ? '오전' : '오후'} ${digits.join(':')}`
}
