interface Clock {
  now(): number
  setTimeout(callback: () => void, delay: number): unknown
  clearTimeout(timer: never): void
}

/**
 * Gathers changed items and hands them over together, at most once in a window. The first one after a quiet spell goes at
 * once. Plain timers, not frames: a hidden page draws and saves too.
 */
export function createStreamScheduler<Item>(
  onFlush: (items: Item[]) => void,
  {
    delayMs = 60,
    now = () => performance.now(),
    setTimeout = (callback, delay) => globalThis.setTimeout(callback, delay),
    clearTimeout = (timer) => globalThis.clearTimeout(timer),
  }: Partial<Clock> & { delayMs?: number } = {},
) {
  let pending = new Set<Item>()
  let timer: unknown = null
  let lastFlush = Number.NEGATIVE_INFINITY

  function handOver() {
    const items = [...pending]
    pending = new Set()
    if (items.length > 0) onFlush(items)
  }

  function stop() {
    if (timer !== null) clearTimeout(timer as never)
    timer = null
    lastFlush = Number.NEGATIVE_INFINITY
  }

  return {
    schedule(item: Item) {
      pending.add(item)
      if (timer !== null) return
      const time = now()
      const rest = lastFlush + delayMs - time
      if (rest <= 0) {
        handOver()
        lastFlush = time
        return
      }
      timer = setTimeout(() => {
        timer = null
        handOver()
        lastFlush = now()
      }, rest)
    },

    /** Hands over at once; the next item after it goes at once too. */
    flushNow() {
      stop()
      handOver()
    },

    /** Forgets what waits. */
    reset() {
      stop()
      pending = new Set()
    },
  }
}
