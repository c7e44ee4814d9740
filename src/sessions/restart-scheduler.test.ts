/*
 * Checks that requests made during a turn become one restart at its end, while a request outside a
 * turn restarts at once.
 */
import { expect, it, vi } from 'vitest'
import { createRestartScheduler } from './restart-scheduler.js'

it('restarts once, after the running turn', () => {
  let running = true
  const restart = vi.fn()
  const scheduler = createRestartScheduler({ isTurnRunning: () => running, restart })
  for (let request = 0; request < 3; request++) scheduler.request()
  expect(restart).not.toHaveBeenCalled()
  running = false
  scheduler.onTurnEnd()
  // The first call has cleared the pending request, so this one does nothing.
  scheduler.onTurnEnd()
  expect(restart).toHaveBeenCalledTimes(1)
  scheduler.request()
  expect(restart).toHaveBeenCalledTimes(2)
})
