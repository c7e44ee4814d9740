import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRunning } from '../../base/is-running.js'
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf, parseJson, textOr } from '../../shared/read-value.js'

const FLUSH_LINES = 100
const FLUSH_MS = 1_000
const APP_SESSION_ID = /[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}/

/** An open turn. Its events are kept as JSON lines, so that closing it doesn't serialize them all at once. */
export interface DiagnosticTurn {
  id: string
  events: string[]
  startedAt: string
  conversationId: string | null
  agentSessionId: string | null
}

/** Writes the events of open turns to the disk, so that the next start can recover a turn that a crash interrupted. */
export function createTurnFiles(
  folder: string,
  appSessionId: string,
  { now, warn }: { now: () => number; warn(error: unknown): void },
) {
  const pathOf = (id: string) => join(folder, `${id}.jsonl`)
  const ownerFile = (session: string) => join(folder, `${session}.pid`)

  /** Without its file a turn is still recorded; only a crash loses it. */
  function attempt(write: () => void) {
    try {
      write()
    } catch (error) {
      warn(error)
    }
  }

  /** A second running instance of the app may still be writing it. */
  function isInUse(name: string) {
    const session = APP_SESSION_ID.exec(name)?.[0]
    if (!session || session === appSessionId) return session !== undefined
    try {
      const pid = Number(readFileSync(ownerFile(session), 'utf8'))
      return pid > 0 && pid !== process.pid && isRunning(pid)
    } catch {
      return false
    }
  }

  function readLeftover(name: string): DiagnosticTurn {
    let events: string[] = []
    try {
      events = readFileSync(join(folder, name), 'utf8').split('\n').filter(parseJson)
    } catch (error) {
      console.warn('[diagnostics] 남은 기록을 읽지 못했어요:', messageOf(error))
    }
    const { at } = fieldsOf(parseJson(events[0] ?? ''))
    const startedAt = textOr(at, new Date(now()).toISOString())
    return { id: name.slice(0, -'.jsonl'.length), events, startedAt, conversationId: null, agentSessionId: null }
  }

  return {
    open(id: string, conversationId: string | null = null) {
      attempt(() => {
        mkdirSync(folder, { recursive: true, mode: 0o700 })
        writeFileSync(ownerFile(appSessionId), String(process.pid), { mode: 0o600 })
        writeFileSync(pathOf(id), '', { mode: 0o600 })
      })
      let written = 0
      let lastFlushAt = now()
      const events: string[] = []

      function flushTurnFile() {
        const lines = events.slice(written)
        written = events.length
        if (lines.length > 0) attempt(() => appendFileSync(pathOf(id), `${lines.join('\n')}\n`, { mode: 0o600 }))
        lastFlushAt = now()
      }

      const turn: DiagnosticTurn = {
        id,
        events,
        startedAt: new Date(now()).toISOString(),
        conversationId,
        agentSessionId: null,
      }
      return Object.assign(turn, {
        flushTurnFile,
        writeEvent(line: string) {
          events.push(line)
          // A large event is written at once: a hundred of them in one write would block the app.
          const isDue = events.length - written >= FLUSH_LINES || now() - lastFlushAt >= FLUSH_MS
          if (isDue || line.length > 64 * 1024) flushTurnFile()
        },
      })
    },

    remove: (id: string) => rmSync(pathOf(id), { force: true }),
    /** Asynchronous, since deleting many megabytes takes the disk a while. */
    removeLarge: (id: string) => rm(pathOf(id), { force: true }),

    /** The turns of earlier runs that ended without closing them. */
    leftovers(): DiagnosticTurn[] {
      if (!existsSync(folder)) return []
      const names = readdirSync(folder).filter((name) => !isInUse(name))
      for (const name of names) if (name.endsWith('.pid')) rmSync(join(folder, name), { force: true })
      return names.filter((name) => name.endsWith('.jsonl')).map(readLeftover)
    },
  }
}

export type OpenTurn = ReturnType<ReturnType<typeof createTurnFiles>['open']>
