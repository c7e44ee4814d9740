/**
 * Moves a value between 0 and 1 and hands it to `onFrame` on the way. `set` drops the pending
 * frame, then jumps to the target or starts a slide from the present value, in which each step
 * schedules the next until the time is up. After `dispose`, `set` does nothing.
 */
const SLIDE_MS = 200
export const FRAME_MS = 16

interface Clock {
  now(): number
  schedule(callback: () => void): unknown
  cancel(frame: unknown): void
}
const realClock: Clock = {
  now: () => performance.now(),
  schedule: (callback) => setTimeout(callback, FRAME_MS),
  cancel: (frame) => clearTimeout(frame as NodeJS.Timeout),
}

/** Slides the chat panel: 1 is open, 0 is closed. A reversal starts from where the panel is. */
export function createDrawerTransition(onFrame: (value: number) => void, start = 1, clock: Clock = realClock) {
  let value = start
  let frame: unknown = null
  let disposed = false

  const stop = () => {
    if (frame !== null) clock.cancel(frame)
    frame = null
  }

  return {
    get value() {
      return value
    },
    set(open: boolean, animate = true) {
      if (disposed) return
      stop()
      const target = open ? 1 : 0
      if (!animate || value === target) {
        value = target
        onFrame(value)
        return
      }
      const from = value
      // A reversal takes the full 200 ms too, however short its way.
      const began = clock.now()
      const step = () => {
        frame = null
        const time = Math.min(1, Math.max(0, (clock.now() - began) / SLIDE_MS))
        // Fast at first, then slower: from 1 to 0, 80 ms lead to 0.6 ** 3 = 0.216. The end takes
        // the target itself, since the panel can be resized only at exactly 1.
        value = time === 1 ? target : from + (target - from) * (1 - (1 - time) ** 3)
        // Scheduled first: the callback of this frame may reverse the direction.
        if (time < 1) frame = clock.schedule(step)
        onFrame(value)
      }
      onFrame(value)
      frame = clock.schedule(step)
    },
    dispose() {
      disposed = true
      stop()
    },
  }
}
