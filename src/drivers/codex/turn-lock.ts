import { setTimeout as wait } from 'node:timers/promises'
import { createEarlyEvents, type EarlyEvent } from './early-events.js'
import { isId, type NotificationFields, type TurnRecord } from './protocol.js'

/** How long the server may take to say which turn it has started. */
export const TURN_START_TIMEOUT_MS = 30_000
const MOST_ENTRIES = 100

/** One turn of the session, from its request to its end. */
export interface CodexTurn {
  /** Known from the answer to the request that started it, and from nothing else. */
  id: string | null
  readonly locked: Promise<void>
  /** Aborted when the turn ends or the user stops it. The reason is a sentence for her. */
  readonly over: AbortController
  readonly overOrLocked: Promise<void>
}
/** What a server request says of the turn it belongs to. */
export interface TurnReference {
  threadId?: unknown
  turnId?: unknown
}

interface Effects {
  threadId(): string | null
  isSubagentTurn(reference: TurnReference): boolean
  interrupt(turnId: string): void
  /** Takes an event that came before the turn's id, as if it came now. */
  replay(event: EarlyEvent): void
}

function remember(ids: Set<string>, id: string) {
  ids.delete(id)
  ids.add(id)
  if (ids.size > MOST_ENTRIES) ids.delete(ids.values().next().value!)
}

/**
 * Keeps turns apart while messages of the server overtake each other. What comes before a turn's id is held back and
 * shown, in order, once the id is known; a turn that was given up and starts all the same is stopped.
 */
export function createTurnLock(
  { threadId, isSubagentTurn, interrupt, replay }: Effects,
  { holdMs = TURN_START_TIMEOUT_MS + 1_000, waitMs = TURN_START_TIMEOUT_MS + 1_000 } = {},
) {
  let current: (CodexTurn & { lock(): void }) | null = null
  const early = createEarlyEvents(holdMs)
  /** Ends that came before the id, by turn. */
  const completions = new Map<string, TurnRecord>()
  const finished = new Set<string>()
  /** The server may still start a turn that we have given up. */
  let abandoned = false
  const startedEarly = new Set<string>()
  let waiting = 0

  const forget = () => {
    early.reset()
    completions.clear()
    startedEarly.clear()
  }

  function isCurrent(params: TurnReference, turn: CodexTurn | null = current): boolean {
    if (!turn || turn !== current || turn.over.signal.aborted || turn.id === null) return false
    return params.threadId === threadId() ? params.turnId === turn.id : isSubagentTurn(params)
  }

  /** The server has begun a turn. One that nobody waits for any more is stopped. */
  function started(id: unknown) {
    if (!isId(id)) return
    if (id === current?.id) {
      // A stop that came before the turn had really begun was refused.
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
    isCurrent,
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

    /** The server has named the turn. Answers its end when that has come already, and "overflowed" when it is lost. */
    lock(turn: CodexTurn, id: string): TurnRecord | 'overflowed' | null {
      if (!current || turn !== current) {
        // It ended while the server took its time. A stop is refused until the turn has really begun, so it may have to
        // be repeated then.
        abandoned = true
        started(id)
        abandoned = true
        return null
      }
      current.id = id
      // The server puts a request into a turn of its own that still runs.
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

    /** The request for a turn has failed, or nobody waits for its answer any more. */
    abandon() {
      abandoned = true
    },

    /** Whether an event of a turn may be handled now. One that is early is held. */
    admits(method: string, params: NotificationFields): boolean {
      const { turnId } = params
      if (!current || !isId(turnId)) return false
      if (current.id !== null) return turnId === current.id
      if (!current.over.signal.aborted && !finished.has(turnId)) early.add({ method, params })
      return false
    },

    /** Whether the running turn has ended with this. An end that is early is kept for later. */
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

    /** Waits until a request of the server can be told to be of this turn, or of none. */
    async waitFor(params: TurnReference, turn: CodexTurn | null): Promise<boolean> {
      if (!turn || turn !== current || turn.over.signal.aborted) return false
      if ((params.threadId !== threadId() && !isSubagentTurn(params)) || !isId(params.turnId)) return false
      if (turn.id === null) {
        if (waiting >= MOST_ENTRIES) return false
        waiting++
        await Promise.race([turn.overOrLocked, wait(waitMs, undefined, { ref: false })])
        waiting--
      }
      return isCurrent(params, turn)
    },
  }
}

export type TurnLock = ReturnType<typeof createTurnLock>
