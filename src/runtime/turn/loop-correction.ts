import type { AgentSessionBase } from '../../sessions/agent-session.js'
import { createLoopGuard } from '../../sessions/loop-guard.js'
import type { TurnWatch } from './turn-progress.js'

const CORRECTION =
  '같은 도구를 같은 인자로 반복하고 있어요. 새 snapshot을 읽거나 다른 방법으로 진행하고, 그래도 막히면 지금까지 시도와 막힌 지점을 한 줄로 설명하세요.'

/**
 * Detects an agent that keeps failing with the same call: steers it to another way first, and cancels the turn in the
 * end. `stopped` receives the reason, for the user.
 */
export const createLoopCorrection = (
  session: AgentSessionBase,
  {
    notice,
    stopped,
    record,
    turnWatch,
  }: {
    notice(text: string): void
    stopped(reason: string): void
    record(type: string, data: object): void
    turnWatch: Pick<TurnWatch, 'steer'>
  },
) =>
  createLoopGuard({
    onSteer({ count }) {
      record('loop.steer', { count })
      if (!session.steeringSupported) return
      notice('같은 동작이 반복되어 다른 방법으로 진행하도록 안내했어요.')
      turnWatch.steer()
      session.steer(CORRECTION).catch(() => {})
    },
    // The notice leaves out the call's title, which can hold commands and addresses.
    onAbort({ count }) {
      record('loop.abort', { count })
      stopped(`같은 작업이 ${count}번 실패해 턴을 멈췄어요. 다른 방법으로 다시 시도해 주세요.`)
      // Not while the update that reports the failure is still being handled.
      setImmediate(() => {
        if (!session.disposed) session.cancel().catch(() => {})
      })
    },
  })
