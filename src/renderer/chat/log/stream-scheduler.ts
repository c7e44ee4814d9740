interface Clock {
  now(): number
  setTimeout(callback: () => void, delay: number): unknown
  clearTimeout(timer: never): void
}

/**
 * Collects changed items and emits them together, at most once per window. The first one after a pause is emitted at
 * once. Uses timers, not animation frames: a hidden page draws and saves too.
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

    /** Emits at once; the next item after it is emitted at once too. */
    flushNow() {
      stop()
      handOver()
    },

    /** Drops the pending items. */
    reset() {
      stop()
      pending = new Set()
    },
  }
}
