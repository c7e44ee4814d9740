const MINUTE = 60_000

/** The time since a moment, in a word or two; after a week, its month and day. Empty without a moment. */
export function relativeTime(stamp: number | null | undefined): string {
  if (!stamp) return ''
  const minutes = Math.floor((Date.now() - stamp) / MINUTE)
  if (minutes < 1) return '방금'
  if (minutes < 60) return `${minutes}분 전`
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return `${hours}시간 전`
  const days = Math.floor(hours / 24)
  if (days < 7) return `${days}일 전`
  const date = new Date(stamp)
  return `${date.getMonth() + 1}/${date.getDate()}`
}
