import { assertQuorlixAccess } from '../../drivers/quorlix-engine.js'
import { mcpStartOutcome } from '../../product/mcp-connection-policy.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import { type PendingResume, takePendingResume } from '../../sessions/resume-context.js'
import type { createSubagentActivity } from '../../sessions/subagent-activity.js'
import { startWithin } from '../../setup/start-failures.js'
import type { AppContext } from '../app-context.js'
import type { TaskContext } from '../task-context.js'
import type { TaskShop } from '../task-shop.js'
import { createSessionMaker, type SessionParts } from './make-session.js'
import { createShopReturn } from './shop-return.js'
import { NO_TOOLS, openShopServers, WRENFIELD } from './shop-servers.js'
import { createStartReport } from './start-report.js'

/** A saved id goes to the agent's program as a value, and a file may hold anything. */
const SESSION_ID = /^[A-Za-z0-9._:-]{1,128}$/

interface Parts extends SessionParts {
  shop: Pick<TaskShop, 'link' | 'identity'>
  subagents: ReturnType<typeof createSubagentActivity>
  /** The shop's tools can be had again: a session that had to start without them should be replaced. */
  onShopBack(): void
}

/** Holds the task's one agent session and replaces it. Starts run one after the other, and the newest one wins. */
export function createTaskSessions(app: AppContext, task: TaskContext, parts: Parts) {
  const { options, subagents, shop } = parts
  const { state, notice } = task
  const makeSession = createSessionMaker(app, task, parts)
  const report = createStartReport(task)
  const shopReturn = createShopReturn(shop, (isSignedIn) => {
    if (!isSignedIn) return state.set({ wrenfield: { ...NO_TOOLS, error: null } })
    notice('렌필드가 다시 연결됐어요.')
    parts.onShopBack()
  })
  /** Of the last start that was asked for. What belongs to an earlier one no longer counts. */
  let newest = 0
  let queue = Promise.resolve()
  let pendingResume: PendingResume | null = null
  let opening: AgentSessionBase | null = null
  let current: AgentSessionBase | null = null

  function end() {
    opening?.dispose()
    current?.dispose()
    opening = null
    current = null
  }

  function lose(session: AgentSessionBase, error = '에이전트 프로세스가 종료됐어요.') {
    // A start tells of its failure itself.
    if (session !== current) return
    current = null
    // Its turn ends first, as one that has failed.
    setImmediate(() => session.dispose())
    subagents.stopRunning()
    state.set({ agent: { status: 'closed', mcpConnected: false, error } })
  }

  async function open(isNewest: () => boolean, resume: { sessionId: string } | null, retried = false): Promise<void> {
    const { vendor } = state.get()
    state.set({ agent: { status: 'starting', mcpConnected: false, error: null }, wrenfield: { status: 'checking' } })
    const { servers, isAway } = await openShopServers(shop, task)
    if (!isNewest()) return

    const session = makeSession({ vendor, servers, resume, isNewest, onLost: lose })
    opening = session
    options.follow(session)
    await startWithin(session)
    if (!isNewest()) return session.dispose()

    const hasTools = servers.length > 0
    const connected = session.usedMcpNames.includes(WRENFIELD)
    const outcome = mcpStartOutcome({ expected: hasTools, connected, retried })
    if (outcome === 'retry') {
      notice('렌필드 도구 연결을 다시 시도하는 중이에요.')
      end()
      return open(isNewest, resume, true)
    }
    if (vendor === 'opencode') await alignModel(session)
    if (!isNewest()) return session.dispose()

    opening = null
    current = session
    options.capture(session)
    state.set({
      agent: { status: 'ready', mcpConnected: connected, error: null },
      wrenfield: hasTools ? { status: 'connected', source: shop.link.source, error: null } : NO_TOOLS,
    })
    report.started(session, { lacksShopTools: outcome === 'degraded' })
    if (isAway) shopReturn.wait()
    if (hasTools) void countTools(isNewest)
  }

  async function countTools(isNewest: () => boolean) {
    const toolCount = await shop.link.count()
    if (!isNewest()) return
    state.set({ wrenfield: { toolCount } })
    if (toolCount !== null) return
    notice('렌필드 서버가 답하지 않아 쇼핑몰 도구 없이 시작했어요. 서버가 돌아오면 다시 연결할게요.')
    shopReturn.wait()
  }

  async function alignModel(session: AgentSessionBase) {
    try {
      await options.alignOpencodeModel(session)
    } catch (error) {
      // Another one takes its place: nothing has gone wrong.
      if (session.disposed) return
      console.warn('[opencode] 기본 모델 설정 실패:', (error as Error).message)
      notice('OpenCode 모델을 기본값으로 바꾸지 못했어요. 모델 메뉴에서 다시 골라 주세요.')
    }
  }

  /** The free engine may be used only on some computers, and with the user's consent. Null: nothing stands against it. */
  function refusal(): string | null {
    if (state.get().vendor !== 'quorlix') return null
    try {
      assertQuorlixAccess(app.onboarding)
      return null
    } catch (error) {
      return (error as Error).message
    }
  }

  function refuse(error: string) {
    notice(error)
    state.set({ agent: { status: 'consent_required', mcpConnected: false, error } })
  }

  return {
    /** The session that takes prompts; null while none is ready. */
    get current() {
      return current
    },
    /** The session that can go on with this conversation another day; one that was never asked knows nothing of it. */
    knownId: () => (current && (current.prompted || current.resumed) ? current.sessionId : null),
    /** The shop's tools are missing, and may come back. */
    awaitShop: shopReturn.wait,
    refusal,
    /** The session has given up: the user may open another one. */
    lose,
    /** Resolves when no start is under way. */
    async settled() {
      let last: Promise<void>
      do {
        last = queue
        await last
      } while (last !== queue)
    },
    /** Another one with every start: tells whether a session still is the task's. */
    get number() {
      return newest
    },
    /** The next start takes over this session of the agent. */
    resumeNext(sessionId: string) {
      if (SESSION_ID.test(sessionId)) pendingResume = { sessionId, gen: newest + 1 }
    },

    /** Replaces the session, when its time has come. Never fails: how it went stands in the task's state. */
    start(time?: Promise<unknown>): Promise<void> {
      newest += 1
      const number = newest
      const isNewest = () => number === newest && !task.closed
      shopReturn.stop()
      subagents.stopRunning()
      // Nobody waits for it any more, so nobody has to wait until it gives up.
      opening?.dispose()
      queue = queue.then(async () => {
        const taken = takePendingResume(pendingResume, number)
        pendingResume = taken.pending
        await time
        if (!isNewest()) return
        try {
          end()
          const refused = refusal()
          if (refused) refuse(refused)
          else await open(isNewest, taken.resume)
        } catch (error) {
          if (!isNewest()) return
          end()
          report.failed(error)
        }
      })
      return queue
    },

    dispose() {
      newest += 1
      shopReturn.stop()
      subagents.stopRunning()
      end()
    },
  }
}

export type TaskSessions = ReturnType<typeof createTaskSessions>
