import type { Readable, Writable } from 'node:stream'

interface Message {
  id?: number
  method?: string
  params?: object
  result?: unknown
  error?: { message: string }
  sessionId?: string
}

/** Receives every event of a session and its child sessions; `sessionId` is empty for the session's own. */
export type AnyEventListener = (method: string, parameters: object, sessionId: string) => void

/** A DevTools protocol session with a page, a frame, a worker or the browser itself. */
export interface DevToolsSession {
  /** Empty for the browser. */
  readonly id: string
  call<Result = unknown>(method: string, parameters?: object): Promise<Result>
  /** Returns a function that removes the listener. */
  on<Event = unknown>(method: string, listener: (event: Event) => void): () => void
  onAny(listener: AnyEventListener): () => void
  /** Calls the listener once when either side has closed the session. */
  onEnd(listener: () => void): void
  /** Closes the session. Pending commands fail at once. */
  end(): void
}

interface OpenSession extends DevToolsSession {
  readonly parent: OpenSession | null
  answer(message: Message): void
  dispatch(method: string, parameters: object, from: string): void
}

interface Command {
  resolve(result: unknown): void
  reject(error: Error): void
}

/** A DevTools protocol connection over a pair of pipes: JSON messages, each terminated by a zero byte. */
export function createDevToolsConnection(output: Writable, input: Readable) {
  const sessions = new Map<string, OpenSession>()
  let lastCommand = 0

  function openSession(id: string, parent: OpenSession | null): OpenSession {
    const waiting = new Map<number, Command>()
    const listeners = new Map<string, Set<(event: never) => void>>()
    const anyListeners = new Set<AnyEventListener>()
    const endListeners: (() => void)[] = []
    let ended = false

    const session: OpenSession = {
      id,
      parent,
      call<Result>(method: string, parameters: object = {}) {
        return new Promise<Result>((resolve, reject) => {
          if (ended) return reject(new Error('No target available'))
          waiting.set(++lastCommand, { resolve: resolve as Command['resolve'], reject })
          const message = { id: lastCommand, method, params: parameters, sessionId: id || undefined }
          output.write(`${JSON.stringify(message)}\0`)
        })
      },
      on(method, listener) {
        const those = listeners.get(method) ?? new Set()
        listeners.set(method, those.add(listener))
        return () => void those.delete(listener)
      },
      onAny(listener) {
        anyListeners.add(listener)
        return () => void anyListeners.delete(listener)
      },
      onEnd(listener) {
        if (ended) listener()
        else endListeners.push(listener)
      },
      answer({ id: command, result, error }) {
        const asked = waiting.get(command!)
        waiting.delete(command!)
        if (error) asked?.reject(new Error(error.message))
        else asked?.resolve(result)
      },
      dispatch(method, parameters, from) {
        if (!from) for (const listener of listeners.get(method) ?? []) listener(parameters as never)
        for (const listener of anyListeners) listener(method, parameters, from)
        parent?.dispatch(method, parameters, from || id)
      },
      end() {
        if (ended) return
        ended = true
        sessions.delete(id)
        for (const other of [...sessions.values()]) if (other.parent === session) other.end()
        for (const { reject } of waiting.values()) reject(new Error('target closed while handling command'))
        waiting.clear()
        for (const listener of endListeners) listener()
      },
    }
    sessions.set(id, session)
    return session
  }

  const browser = openSession('', null)

  function receive(text: string) {
    const message: Message = JSON.parse(text)
    const session = sessions.get(message.sessionId ?? '')
    // A late message for a closed session.
    if (!session) return
    if (message.id !== undefined) return session.answer(message)
    const parameters = (message.params ?? {}) as { sessionId?: string }
    const opened = message.method === 'Target.attachedToTarget' ? parameters.sessionId : undefined
    if (opened && !sessions.has(opened)) openSession(opened, session)
    session.dispatch(message.method!, parameters, '')
    if (message.method === 'Target.detachedFromTarget') sessions.get(parameters.sessionId!)?.end()
  }

  let parts: Buffer[] = []
  input.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end))
      const text = parts.length === 1 ? parts[0]!.toString() : Buffer.concat(parts).toString()
      parts = []
      start = end + 1
      receive(text)
    }
    if (start < chunk.length) parts.push(chunk.subarray(start))
  })
  input.once('close', () => browser.end())
  // A failed write is reported by the close of the connection.
  output.on('error', () => {})

  return {
    browser: browser as DevToolsSession,
    /** A session that a "Target.attachedToTarget" event has announced. */
    session(id: string): DevToolsSession | undefined {
      return sessions.get(id)
    },
  }
}

export type DevToolsConnection = ReturnType<typeof createDevToolsConnection>
