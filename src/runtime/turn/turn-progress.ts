import { setTimeout as wait } from 'node:timers/promises'
import type { createLoopGuard } from '../../sessions/loop-guard.js'
import { fieldsOf } from '../../shared/read-value.js'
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
  /** The status of each open call: those that don't run yet are still being written. */
  const open = new Map<string, unknown>()
  let callsEnd: Promise<void> | null = null

  async function until(isMet: () => boolean, limitMs: number) {
    const latest = performance.now() + limitMs
    while (!isOver() && !isMet() && performance.now() < latest) await wait(POLL_MS)
  }

  return {
    begin(turnGuard: LoopGuard) {
      activeLoopGuard = turnGuard
      steered = false
      open.clear()
    },
    end() {
      activeLoopGuard = null
    },

    trackUpdate({ update }: SessionUpdate) {
      lastUpdateAt = performance.now()
      if (!('toolCallId' in update) || !update.toolCallId) return
      activeLoopGuard?.observe(update)
      if (hasEnded(update.status)) open.delete(update.toolCallId)
      // No text that stops the turn waits for a subagent, which would go on making changes.
      else if (fieldsOf(update.rawInput).subagent_type) open.set(update.toolCallId, 'delegated')
      else if (update.status) open.set(update.toolCallId, update.status)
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
      open.clear()
      lastUpdateAt = performance.now()
    },

    /** Resolves when there was no update for a while and no tool is running, or when the turn is over. */
    waitForTurnQuiet: () =>
      until(() => open.size === 0 && performance.now() - lastUpdateAt >= QUIET_MS, LONGEST_WAIT_MS),

    /** Resolves when no call runs, or after some seconds: once for all who wait, so that none overtakes another. */
    waitForCalls() {
      callsEnd ??= until(() => ![...open.values()].includes('in_progress'), LONGEST_CALL_MS).finally(() => {
        callsEnd = null
      })
      return callsEnd
    },
  }
}

export type TurnWatch = ReturnType<typeof createTurnWatch>
