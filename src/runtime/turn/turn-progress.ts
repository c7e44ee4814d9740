import { setTimeout as wait } from 'node:timers/promises'
import type { createLoopGuard } from '../../sessions/loop-guard.js'
import type { SessionUpdate } from '../../shared/sessions.js'

type LoopGuard = ReturnType<typeof createLoopGuard>

const QUIET_MS = 2_000
const POLL_MS = 250
const LONGEST_WAIT_MS = 10 * 60_000

const hasEnded = (status: unknown) => status === 'completed' || status === 'failed'

/** Tracks the agent's updates during a turn: some agents report the end of a steered turn while they still answer. */
export function createTurnWatch({ isOver }: { isOver(): boolean }) {
  let activeLoopGuard: LoopGuard | null = null
  let steered = false
  let lastUpdateAt = 0
  const pending = new Set<string>()

  return {
    begin(turnGuard: LoopGuard) {
      activeLoopGuard = turnGuard
      steered = false
      pending.clear()
    },
    end() {
      activeLoopGuard = null
    },

    trackUpdate({ update }: SessionUpdate) {
      lastUpdateAt = performance.now()
      if (!('toolCallId' in update) || !update.toolCallId) return
      activeLoopGuard?.observe(update)
      if (hasEnded(update.status)) pending.delete(update.toolCallId)
      else if (update.sessionUpdate === 'tool_call') pending.add(update.toolCallId)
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
      pending.clear()
      lastUpdateAt = performance.now()
    },

    /** Resolves when there was no update for a while and no tool is running, or when the turn is over. */
    async waitForTurnQuiet() {
      const latest = performance.now() + LONGEST_WAIT_MS
      const isQuiet = () => pending.size === 0 && performance.now() - lastUpdateAt >= QUIET_MS
      while (!isOver() && !isQuiet() && performance.now() < latest) await wait(POLL_MS)
    },
  }
}

export type TurnWatch = ReturnType<typeof createTurnWatch>
