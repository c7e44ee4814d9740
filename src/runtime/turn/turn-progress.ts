import { setTimeout as wait } from 'node:timers/promises'
import type { createLoopGuard } from '../../sessions/loop-guard.js'
import type { SessionUpdate } from '../../shared/sessions.js'

type LoopGuard = ReturnType<typeof createLoopGuard>

const QUIET_MS = 2_000
/** Shorter than any pause between two calls. */
const POLL_MS = 25
const LONGEST_WAIT_MS = 10 * 60_000
const LONGEST_CALL_MS = 5_000

const hasEnded = (status: unknown) => status === 'completed' || status === 'failed'

/** Tracks the agent's updates during a turn: some agents report the end of a steered turn while they still answer. */
export function createTurnWatch({ isOver }: { isOver(): boolean }) {
  let activeLoopGuard: LoopGuard | null = null
  let steered = false
  let lastUpdateAt = 0
  /** The calls that run, without those that the agent still writes. */
  const running = new Set<string>()
  let callsEnd: Promise<void> | null = null

  async function until(isMet: () => boolean, limitMs: number) {
    const latest = performance.now() + limitMs
    while (!isOver() && !isMet() && performance.now() < latest) await wait(POLL_MS)
  }

  return {
    begin(turnGuard: LoopGuard) {
      activeLoopGuard = turnGuard
      steered = false
      running.clear()
    },
    end() {
      activeLoopGuard = null
    },

    trackUpdate({ update }: SessionUpdate) {
      lastUpdateAt = performance.now()
      if (!('toolCallId' in update) || !update.toolCallId) return
      activeLoopGuard?.observe(update)
      if (hasEnded(update.status)) running.delete(update.toolCallId)
      else if (update.status === 'in_progress') running.add(update.toolCallId)
    },

    /** The user has steered the turn: the agent's answer to that belongs to the turn. */
    steer() {
      steered = true
      lastUpdateAt = performance.now()
    },
    get steered() {
      return steered
    },
    /** The agent has opened a turn by itself, for a steering text. */
    restart() {
      running.clear()
      lastUpdateAt = performance.now()
    },

    /** Resolves when there was no update for a while and no tool is running, or when the turn is over. */
    waitForTurnQuiet: () =>
      until(() => running.size === 0 && performance.now() - lastUpdateAt >= QUIET_MS, LONGEST_WAIT_MS),

    /** Resolves when no call runs, or after some seconds: once for all who wait, so that none overtakes another. */
    waitForCalls() {
      callsEnd ??= until(() => running.size === 0, LONGEST_CALL_MS).finally(() => {
        callsEnd = null
      })
      return callsEnd
    },
  }
}

export type TurnWatch = ReturnType<typeof createTurnWatch>
