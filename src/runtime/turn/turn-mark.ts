import type { TaskContext } from '../task-context.js'

/** Shows everywhere that the agent works on something, and that it has finished. */
export function createTurnMark(task: TaskContext, { onEnd }: { onEnd(): void }) {
  const { activity, state } = task
  return {
    begin() {
      activity.begin()
      state.set({ turn: { running: true, unseen: false } })
    },
    end(failed: boolean) {
      if (task.closed) return
      activity.finish(failed)
      state.set({ turn: { running: false, unseen: !task.isVisible() } })
      onEnd()
    },
  }
}

export type TurnMark = ReturnType<typeof createTurnMark>
