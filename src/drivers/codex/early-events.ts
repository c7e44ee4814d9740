import type { NotificationFields } from './protocol.js'

const MOST_EVENTS = 100
const TURN_BUFFER_MAX_BYTES = 2 * 1024 * 1024
const TURN_EVENT_MAX_BYTES = 256 * 1024

export interface EarlyEvent {
  method: string
  params: NotificationFields
}

/**
 * Buffers the events of a turn whose id isn't known yet, within limits. Beyond them everything is dropped: half an
 * answer would look like a whole one.
 */
export function createEarlyEvents(timeoutMs: number) {
  let held: EarlyEvent[] = []
  let bytes = 0
  let overflowed = false
  let timer: NodeJS.Timeout | undefined

  const clear = () => {
    held = []
    bytes = 0
    clearTimeout(timer)
    timer = undefined
  }
  const overflow = () => {
    overflowed = true
    clear()
  }

  return {
    get overflowed() {
      return overflowed
    },
    overflow,
    clear,
    reset() {
      overflowed = false
      clear()
    },
    add(event: EarlyEvent) {
      if (overflowed) return
      const size = Buffer.byteLength(JSON.stringify(event.params))
      if (size > TURN_EVENT_MAX_BYTES || held.length >= MOST_EVENTS || bytes + size > TURN_BUFFER_MAX_BYTES)
        return overflow()
      held.push(event)
      bytes += size
      timer ??= setTimeout(overflow, timeoutMs).unref()
    },
    take(): EarlyEvent[] {
      const events = held
      clear()
      return events
    },
  }
}
