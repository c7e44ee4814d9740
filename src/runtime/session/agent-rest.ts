import type { TaskSessions } from './task-sessions.js'

const UNUSED_MS = 10 * 60_000

/**
 * Ends the agent of a task that nobody uses: its program takes 100 to 400 MB of memory. It resumes its session when the
 * task is shown or gets a request.
 */
export function createAgentRest({ rest, wake }: Pick<TaskSessions, 'rest' | 'wake'>, isIdle: (ms: number) => boolean) {
  let timer: NodeJS.Timeout | undefined

  return {
    shown() {
      clearInterval(timer)
      timer = undefined
      wake()
    },
    /** May be called again while the task is hidden. */
    hidden() {
      timer ??= setInterval(() => isIdle(UNUSED_MS) && rest(), UNUSED_MS).unref()
    },
    dispose: () => clearInterval(timer),
  }
}
