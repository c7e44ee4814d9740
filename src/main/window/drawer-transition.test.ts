/*
 * Drives the transition with a clock that stands still until `pass` moves it, so that each slide
 * gives exact values without waiting.
 */
import { expect, test } from 'vitest'
import { createDrawerTransition } from './drawer-transition.js'

/** A fake clock, advanced frame by frame. */
function createClock() {
  let time = 0
  let next: { callback: () => void } | null = null
  return {
    now: () => time,
    schedule: (callback: () => void) => (next = { callback }),
    cancel: (frame: unknown) => {
      if (next === frame) next = null
    },
    pending: () => next !== null,
    pass(duration: number) {
      for (const end = time + duration; time < end; ) {
        time = Math.min(end, time + 16)
        const due = next
        // Emptied before the call, since the callback schedules the next frame itself.
        next = null
        due?.callback()
      }
    },
  }
}

test('a panel turned around on its way starts from where it is and ends exactly', () => {
  const clock = createClock()
  const frames: number[] = []
  const panel = createDrawerTransition((value) => frames.push(value), 1, clock)
  panel.set(false)
  clock.pass(80)
  const reached = panel.value
  // 80 of 200 ms are 0.4 of the time, which leaves (1 - 0.4) ** 3 = 0.216 of the way.
  expect(reached).toBeCloseTo(0.6 ** 3)
  panel.set(true)
  expect(frames.at(-1)).toBe(reached)
  // Thirteen frames of 16 ms: the twelfth, at 192 ms, is still short of 200, and the last lands on
  // the target.
  clock.pass(208)
  expect([panel.value, clock.pending()]).toEqual([1, false])
  expect(frames.slice(1).every((value) => value >= 0 && value <= 1)).toBe(true)
})

test('without animation it jumps, and after its end no frame runs', () => {
  const clock = createClock()
  const frames: number[] = []
  const panel = createDrawerTransition((value) => frames.push(value), 1, clock)
  panel.set(false, false)
  expect([frames, clock.pending()]).toEqual([[0], false])
  panel.set(true)
  panel.dispose()
  clock.pass(300)
  panel.set(false)
  // One 0 comes from the jump, the other from the start of the slide that `dispose` cuts off.
  expect(frames).toEqual([0, 0])
})
