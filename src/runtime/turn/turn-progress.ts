import { setTimeout as wait } from 'node:timers/promises'
import type { createLoopGuard } from '../../sessions/loop-guard.js'
import type { SessionUpdate } from '../../shared/sessions.js'

type LoopGuard = ReturnType<typeof createLoopGuard>

const QUIET_MS = 2_000
const LOOK_EVERY_MS = 250
const LONGEST_WAIT_MS = 10 * 60_000

const hasEnded = (status: unknown) => status === 'completed' || status === 'failed'

/** Follows what the agent does during a turn: some end a turn that was steered while its answer still goes on. */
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

    /** A text went into the turn; what the agent says to it belongs to the turn. */
    steer() {
      steered = true
      lastUpdateAt = performance.now()
    },
    get steered() {
      return steered
    },
    /** A turn has begun that nobody waits for. */
    restart() {
      pending.clear()
      lastUpdateAt = performance.now()
    },

    /** Resolves when the agent has said nothing for a while and none of its tools runs, or when the turn is over. */
    async waitForTurnQuiet() {
      const latest = performance.now() + LONGEST_WAIT_MS
      const isQuiet = () => pending.size === 0 && performance.now() - lastUpdateAt >= QUIET_MS
      while (!isOver() && !isQuiet() && performance.now() < latest) await wait(LOOK_EVERY_MS)
    },
  }
}

export type TurnWatch = ReturnType<typeof createTurnWatch>
