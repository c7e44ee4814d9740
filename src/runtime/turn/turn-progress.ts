import { setTimeout as wait } from 'node:timers/promises'
import type { createLoopGuard } from '../../sessions/loop-guard.js'
import { fieldsOf } from '../../shared/read-value.js'
import type { AskRequest, PendingToolCall, SessionUpdate } from '../../shared/sessions.js'
import { createTranscript } from '../../shared/transcript/transcript-model.js'
import { isOpenCall } from '../../shared/transcript/turn-activity.js'
import { STEERED, type TranscriptToolCall } from '../../shared/transcript.js'

type LoopGuard = ReturnType<typeof createLoopGuard>

const QUIET_MS = 2_000
/** Shorter than any pause between two calls. */
const POLL_MS = 25
const LONGEST_WAIT_MS = 10 * 60_000
const LONGEST_CALL_MS = 5_000

/** Tracks the agent's updates during a turn: some agents report the end of a steered turn while they still answer. */
export function createTurnWatch({ isOver }: { isOver(): boolean }) {
  let activeLoopGuard: LoopGuard | null = null
  let steered = false
  let lastUpdateAt = 0
  /** The turn as the page shows it. */
  let turn = createTranscript()
  /** Calls whose permission is open, also after a stop: they don't run. */
  const undecided = new Set<PendingToolCall>()
  let callsEnd: Promise<void> | null = null

  const calls = () => turn.items.flatMap((item) => (item.kind === 'tools' ? item.calls : []))

  async function until(isMet: () => boolean, limitMs: number) {
    const latest = performance.now() + limitMs
    while (!isOver() && !isMet() && performance.now() < latest) await wait(POLL_MS)
  }

  return {
    begin(turnGuard: LoopGuard) {
      activeLoopGuard = turnGuard
      steered = false
      turn = createTranscript()
      undecided.clear()
    },
    end() {
      activeLoopGuard = null
    },

    trackUpdate({ update }: SessionUpdate, { isStopped }: { isStopped: boolean }) {
      if (update.sessionUpdate === 'subagent_activity') {
        // Codex reports no call for it.
        const { id, name, status } = update.subagent
        if (isStopped && status === 'stopped')
          turn.apply({ sessionUpdate: 'tool_call_update', toolCallId: id, title: name })
        return
      }
      lastUpdateAt = performance.now()
      // A stopped agent reports as failed what it no longer waits for. It may have been done.
      if (!isStopped || !('status' in update) || update.status !== 'failed') turn.apply(update)
      if ('toolCallId' in update && update.toolCallId) activeLoopGuard?.observe(update)
    },
    trackAsk: (askId: string, request: AskRequest) => void turn.addAsk(askId, request),
    trackPermission(call: PendingToolCall, isDecided: boolean) {
      if (isDecided) undecided.delete(call)
      else undecided.add(call)
    },
    /** What the turn has done so far. */
    items() {
      for (const { toolCallId } of undecided) {
        // Codex doesn't always name the call for which it asks.
        const call = calls().findLast(({ id }) => !toolCallId || id === toolCallId)
        if (call) call.status = 'failed'
      }
      return turn.items
    },
    /** The last answer exactly as the page shows it; empty when something else stands below it. */
    answer(): string {
      const last = turn.items.findLast(({ kind }) => kind !== 'user')
      return last?.kind === 'agent' ? last.markdown : ''
    },

    /** A user's message is now below the answer, which may still finish its paragraph above it. */
    interrupt: () => void turn.addUser('', STEERED),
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
      turn.closeOpenCalls()
      lastUpdateAt = performance.now()
    },

    /** Resolves when there was no update for a while and no tool is running, or when the turn is over. */
    waitForTurnQuiet: () =>
      until(() => !calls().some(isOpenCall) && performance.now() - lastUpdateAt >= QUIET_MS, LONGEST_WAIT_MS),

    /** Resolves when no call runs, or after some seconds: once for all who wait, so that none overtakes another. */
    waitForCalls() {
      // Others are still being written. A subagent would go on making changes.
      const isAwaited = ({ status, rawInput }: TranscriptToolCall) =>
        status === 'in_progress' && !fieldsOf(rawInput).subagent_type
      callsEnd ??= until(() => !calls().some(isAwaited), LONGEST_CALL_MS).finally(() => {
        callsEnd = null
      })
      return callsEnd
    },
  }
}

export type TurnWatch = ReturnType<typeof createTurnWatch>
