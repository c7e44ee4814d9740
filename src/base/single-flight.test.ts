/*
 * Checks with numbered outcomes that simultaneous calls share one run and that a finished run is
 * not reused.
 */
import { expect, test } from 'vitest'
import { singleFlight } from './single-flight.js'

test('callers share a run, and whoever hears its outcome can start the next', async () => {
  const outcomes: (() => string)[] = [
    () => {
      throw new Error('first')
    },
    () => 'second',
    () => 'third',
  ]
  let runs = 0
  const load = singleFlight(async () => {
    const outcome = outcomes[runs++]!
    await null
    return outcome()
  })
  // Both calls join the first run; the retry inside `catch` must already start the second, or it
  // would get `first` again.
  const retried = load().catch(() => load())
  await expect(load()).rejects.toThrow('first')
  expect(await retried).toBe('second')
  expect(await load()).toBe('third')
  expect(runs).toBe(3)
})

test('an operation that throws at once gives a failed result, not an exception', async () => {
  const broken = singleFlight(() => {
    throw new Error('at once')
  })
  await expect(broken()).rejects.toThrow('at once')
})
