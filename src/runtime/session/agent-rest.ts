import type { TaskSessions } from './task-sessions.js'

const UNUSED_MS = 10 * 60_000

/**
 * Ends the agent of a task that the user has only looked at: its program takes 100 to 300 MB of memory. It starts again
 * when the task is shown or gets a request.
 */
export function createAgentRest({ rest, wake }: Pick<TaskSessions, 'rest' | 'wake'>) {
  let timer: NodeJS.Timeout | undefined
  let wasAsked = false

  function shown() {
    clearTimeout(timer)
    timer = undefined
    wake()
  }

  return {
    shown,
    /** May be called again while the task is hidden. */
    hidden() {
      if (!wasAsked) timer ??= setTimeout(rest, UNUSED_MS).unref()
    },
    asked() {
      wasAsked = true
      shown()
    },
    dispose: () => clearTimeout(timer),
  }
}

export type AgentRest = ReturnType<typeof createAgentRest>
