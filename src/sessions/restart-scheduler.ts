/** Delays a restart until the running turn has ended. Several requests cause one restart. */
export function createRestartScheduler({
  isTurnRunning,
  restart,
}: {
  isTurnRunning(): boolean
  restart(when: { atTurnEnd: boolean }): void
}) {
  let pending = false
  return {
    request() {
      if (isTurnRunning()) pending = true
      else restart({ atTurnEnd: false })
    },
    onTurnEnd() {
      if (!pending) return
      pending = false
      restart({ atTurnEnd: true })
    },
  }
}
