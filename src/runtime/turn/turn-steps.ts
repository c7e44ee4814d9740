import type { TurnOutcome } from '../features/task-features.js'
import { runStep } from '../run-step.js'
import type { TaskContext } from '../task-context.js'

/** The order in which features handle the begin, the end and the stop of a turn. */
export function createTurnSteps(task: TaskContext, { onTurnEnd }: { onTurnEnd(): void }) {
  const { activity, state, features } = task

  /** Shows in all windows that the agent is running, and permits its tools. */
  function open() {
    activity.begin()
    state.set({ turn: { running: true, unseen: false } })
    void runStep('browser', () => features().browser.begin())
  }

  async function close(failed: boolean) {
    if (task.closed) return
    const { ade, browser, screen } = features()
    activity.finish(failed)
    state.set({ turn: { running: false, unseen: !task.isVisible() } })
    void runStep('ade', () => ade.endTurn())
    await runStep('browser', () => browser.cancel())
    onTurnEnd()
    await runStep('screen', () => screen.endTurn())
  }

  return {
    /** Returns why the agent can't accept a text now, or null. Throws when the task's worktree is unusable. */
    async refusal(): Promise<string | null> {
      const { ade } = features()
      const refusal = ade.turnRefusal()
      if (refusal) return refusal
      await ade.checkWorktree()
      // The change panel may have started a command meanwhile.
      return ade.turnRefusal()
    },

    begin(turn: { text: string; attachments: unknown }) {
      const { setup, computer, diagnostics, review } = features()
      void runStep('setup', () => setup.beginTurn(turn))
      void runStep('computer', () => computer.beginTurn())
      void runStep('hub', () => features().hub.beginTurn())
      void runStep('diagnostics', () => diagnostics.beginTurn(turn))
      void runStep('review', () => review.beginTurn(turn))
      open()
    },

    fail(error: unknown) {
      void runStep('diagnostics', () => features().diagnostics.recordError(error))
    },

    async end(outcome: TurnOutcome) {
      const { review, diagnostics } = features()
      void runStep('review', () => review.endTurn(outcome))
      await close(outcome.failed)
      void runStep('diagnostics', () => diagnostics.endTurn(outcome))
    },

    /** A turn that the agent opens for a steering text is in no review and no diagnostics. */
    beginSteered: open,
    endSteered: close,

    /** Revokes the tools' permission first, without waiting for the agent. */
    async stop(cancelAgent: () => Promise<void> | undefined) {
      const { diagnostics, computer, video, browser } = features()
      void runStep('diagnostics', () => diagnostics.record('turn.cancel'))
      activity.cancel()
      void runStep('computer', () => computer.cancelPending())
      void runStep('video', () => video.cancelAll())
      await Promise.all([runStep('browser', () => browser.cancel()), cancelAgent()])
    },
  }
}

export type TurnSteps = ReturnType<typeof createTurnSteps>
