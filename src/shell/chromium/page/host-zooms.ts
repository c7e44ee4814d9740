/** Zoom factors of one partition, by host; by URL for URLs without a host. */
export function createHostZooms() {
  const factors = new Map<string, number>()
  const listeners = new Set<() => void>()
  const keyOf = (url: string) => URL.parse(url)?.hostname || url

  return {
    get: (url: string) => factors.get(keyOf(url)) ?? 1,
    set(url: string, factor: number) {
      factors.set(keyOf(url), factor)
      for (const listener of listeners) listener()
    },
    onChange(listener: () => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
