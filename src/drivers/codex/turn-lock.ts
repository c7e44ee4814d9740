import { setTimeout as wait } from 'node:timers/promises'
import { createEarlyEvents, type EarlyEvent } from './early-events.js'
import { isId, type NotificationFields, type TurnRecord } from './protocol.js'

/** How long to wait for the id of a started turn. */
export const TURN_START_TIMEOUT_MS = 30_000
const MOST_ENTRIES = 100

/** One turn of the session, from its request to its end. */
export interface CodexTurn {
  /** Taken only from the response to the request that started the turn. */
  id: string | null
  readonly locked: Promise<void>
  /** Aborted when the turn ends or the user stops it. The reason is a message for the user. */
  readonly over: AbortController
  readonly overOrLocked: Promise<void>
}
/** The ids in a server request that identify its turn. */
export interface TurnReference {
  threadId?: unknown
  turnId?: unknown
}

interface TurnLockEffects {
  threadId(): string | null
  isSubagentTurn(reference: TurnReference): boolean
  interrupt(turnId: string): void
  /** Handles a buffered event. */
  replay(event: EarlyEvent): void
}

function remember(ids: Set<string>, id: string) {
  ids.delete(id)
  ids.add(id)
  if (ids.size > MOST_ENTRIES) ids.delete(ids.values().next().value!)
}

/**
 * Assigns the server's messages to turns, although they can overtake each other. Events that arrive before a turn's id
 * are buffered and replayed, in order, once the id is known; an abandoned turn that starts all the same is stopped.
 */
export function createTurnLock(
  { threadId, isSubagentTurn, interrupt, replay }: TurnLockEffects,
  { holdMs = TURN_START_TIMEOUT_MS + 1_000, waitMs = TURN_START_TIMEOUT_MS + 1_000 } = {},
) {
  let current: (CodexTurn & { lock(): void }) | null = null
  const early = createEarlyEvents(holdMs)
  /** End events that arrived before the id, by turn. */
  const completions = new Map<string, TurnRecord>()
  const finished = new Set<string>()
  /** The server may still start a turn that was abandoned. */
  let abandoned = false
  const startedEarly = new Set<string>()
  let waiting = 0

  const forget = () => {
    early.reset()
    completions.clear()
    startedEarly.clear()
  }

  function isCurrentTurnRequest(params: TurnReference, turn: CodexTurn | null = current): boolean {
    if (!turn || turn !== current || turn.over.signal.aborted || turn.id === null) return false
    return params.threadId === threadId() ? params.turnId === turn.id : isSubagentTurn(params)
  }

  /** The server has begun a turn. An abandoned one is stopped. */
  function started(id: unknown) {
    if (!isId(id)) return
    if (id === current?.id) {
      // A stop sent before the turn had begun was refused.
      if (current.over.signal.aborted) interrupt(id)
      return
    }
    if (!abandoned) return
    if (current && finished.has(id)) return
    if (current?.id === null) {
      if (startedEarly.size < MOST_ENTRIES) startedEarly.add(id)
      return
    }
    abandoned = false
    interrupt(id)
  }

  return {
    get current(): CodexTurn | null {
      return current
    },
    isCurrentTurnRequest,
    isSubagentTurn,
    started,

    begin(): CodexTurn {
      forget()
      const over = new AbortController()
      let lock = () => {}
      const locked = new Promise<void>((resolve) => {
        lock = resolve
      })
      const ended = new Promise<void>((resolve) => {
        over.signal.addEventListener('abort', () => resolve(), { once: true })
      })
      current = { id: null, locked, over, overOrLocked: Promise.race([locked, ended]), lock }
      return current
    },

    /**
     * The turn's id is known. Returns its end event if that has already arrived, or "overflowed" if buffered events
     * were lost.
     */
    lock(turn: CodexTurn, id: string): TurnRecord | 'overflowed' | null {
      if (!current || turn !== current) {
        // The turn ended before the server responded. A stop is refused until the turn has begun, so it may have to be
        // repeated then.
        abandoned = true
        started(id)
        abandoned = true
        return null
      }
      current.id = id
      // The server may add the request to a turn that still runs there, and return that turn's id.
      finished.delete(id)
      const stopped = turn.over.signal.aborted
      if (early.overflowed && !stopped) {
        interrupt(id)
        return 'overflowed'
      }
      for (const event of early.take()) if (!stopped && event.params.turnId === id) replay(event)
      current.lock()

      const others = [...startedEarly].filter((other) => other !== id && !finished.has(other))
      startedEarly.clear()
      if (abandoned && others.length > 0) {
        abandoned = false
        for (const other of others) interrupt(other)
      }
      const completion = completions.get(id) ?? null
      completions.clear()
      return completion
    },

    /** The request for a turn has failed, or its response is no longer awaited. */
    abandon() {
      abandoned = true
    },

    /** True if an event of a turn may be handled now. An early one is buffered. */
    admits(method: string, params: NotificationFields): boolean {
      const { turnId } = params
      if (!current || !isId(turnId)) return false
      if (current.id !== null) return turnId === current.id
      if (!current.over.signal.aborted && !finished.has(turnId)) early.add({ method, params })
      return false
    },

    /** True if this event ends the running turn. An early one is stored. */
    completed({ id, status, error }: TurnRecord): boolean {
      if (!current || !isId(id) || finished.has(id)) return false
      if (current.id === null) {
        if (!completions.has(id) && completions.size >= MOST_ENTRIES) early.overflow()
        else completions.set(id, { id, status, error })
        return false
      }
      return id === current.id
    },

    /** The user stops the turn. It still runs until the server confirms that. */
    stop(reason: string) {
      early.clear()
      current?.over.abort(reason)
    },

    end(reason: string) {
      forget()
      if (current?.id) remember(finished, current.id)
      current?.over.abort(reason)
      current = null
    },

    /** Waits until the turn of a server request can be determined. Resolves with false if it isn't the running one. */
    async waitForCurrentTurn(params: TurnReference, turn: CodexTurn | null): Promise<boolean> {
      if (!turn || turn !== current || turn.over.signal.aborted) return false
      if ((params.threadId !== threadId() && !isSubagentTurn(params)) || !isId(params.turnId)) return false
      if (turn.id === null) {
        if (waiting >= MOST_ENTRIES) return false
        waiting++
        await Promise.race([turn.overOrLocked, wait(waitMs, undefined, { ref: false })])
        waiting--
      }
      return isCurrentTurnRequest(params, turn)
    },
  }
}

export type TurnLock = ReturnType<typeof createTurnLock>
