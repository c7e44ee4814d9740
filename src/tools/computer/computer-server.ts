import { withTimeout } from '../../base/with-timeout.js'
import { messageOf } from '../../shared/message-of.js'
import type { ScreenMcpServer } from '../server/mcp-server.js'

const START_LIMIT_MS = 5_000

type Closable = Pick<ScreenMcpServer, 'listen' | 'close' | 'rotateSecret' | 'cancelPending'>

/** Owns a task's only computer server: starts it on demand, and never returns one that was closed meanwhile. */
export function createComputerServerHolder<Server extends Closable>(makeServer: () => Server, isWanted: () => boolean) {
  let held: { server: Server; ready: Promise<Server | null>; listening: Promise<unknown>; cancel(): void } | null = null

  function closeComputerMcp() {
    if (!held) return
    const { server, listening, cancel } = held
    held = null
    // First, because it locks the agent out at once, whereas closing has to wait for the start.
    server.rotateSecret()
    cancel()
    listening
      .then(server.close, server.close)
      .catch((error) => console.warn(`[tasks] 자원 정리 실패: ${messageOf(error)}`))
  }

  function start() {
    const server = makeServer()
    const listening = Promise.resolve().then(server.listen)
    let cancel = () => {}
    const cancelled = new Promise<void>((resolve) => {
      cancel = resolve
    })
    const isHeld = () => held?.server === server
    const ready = withTimeout(Promise.race([listening, cancelled]), START_LIMIT_MS, '컴퓨터 도구 시작 시간 초과').then(
      () => {
        if (isHeld() && !isWanted()) closeComputerMcp()
        return isHeld() ? server : null
      },
      (error) => {
        if (isHeld()) closeComputerMcp()
        throw error
      },
    )
    return { server, ready, listening, cancel }
  }

  return {
    /** Null when the server is not, or no longer, wanted. After a failure the next call starts a new one. */
    ensureComputerMcp(): Promise<Server | null> {
      if (!isWanted()) return Promise.resolve(null)
      held ??= start()
      return held.ready
    },
    closeComputerMcp,
    rotateSecret: () => void held?.server.rotateSecret(),
    cancelPending: () => held?.server.cancelPending(),
  }
}
