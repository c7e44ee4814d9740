import { mcpStartOutcome } from '../../product/mcp-connection-policy.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import { type PendingResume, takePendingResume } from '../../sessions/resume-context.js'
import type { createSubagentActivity } from '../../sessions/subagent-activity.js'
import { startWithin } from '../../setup/start-failures.js'
import { messageOf } from '../../shared/message-of.js'
import type { StartRefusal } from '../features/task-features.js'
import type { Services } from '../services.js'
import { createShopReconnect } from '../shop/shop-reconnect.js'
import { NO_TOOLS, WRENFIELD } from '../shop/shop-servers.js'
import type { TaskShop } from '../shop/task-shop.js'
import type { TaskContext } from '../task-context.js'
import { createSessionMaker, type SessionParts } from './make-session.js'
import { RefusedStart } from './refused-start.js'
import { createSessionSteps } from './session-steps.js'
import { createStartReport } from './start-report.js'

/** A saved id goes to the agent's program as a value, and a file may hold anything. */
const SESSION_ID = /^[A-Za-z0-9._:-]{1,128}$/
const EXITED = '에이전트 프로세스가 종료됐어요.'

type Resume = { sessionId: string } | null

interface Parts extends SessionParts {
  shop: Pick<TaskShop, 'link' | 'identity'>
  subagents: ReturnType<typeof createSubagentActivity>
  /** The shop's tools can be had again: a session that had to start without them should be replaced. */
  onShopReconnect(): void
}

/** Holds the task's one agent session and replaces it. Starts run one after the other, and the newest one wins. */
export function createTaskSessions(
  services: Pick<Services, 'shell' | 'userDataDir' | 'onboarding' | 'createSession' | 'lastRateLimit'>,
  task: TaskContext,
  parts: Parts,
) {
  const { options, subagents, shop } = parts
  const { state, notice } = task
  const makeSession = createSessionMaker(services, task, parts)
  const steps = createSessionSteps(services, task, parts)
  const report = createStartReport(task)
  let hadShopTools = false
  const shopReconnect = createShopReconnect(shop, (isSignedIn) => {
    if (!isSignedIn) return state.set({ wrenfield: { ...NO_TOOLS, error: null } })
    notice(hadShopTools ? '렌필드가 다시 연결됐어요.' : '렌필드가 연결됐어요.')
    parts.onShopReconnect()
  })
  /** Of the last start that was asked for. What belongs to an earlier one no longer counts. */
  let startGen = 0
  let startChain = Promise.resolve()
  let pendingResume: PendingResume | null = null
  let opening: AgentSessionBase | null = null
  let current: AgentSessionBase | null = null

  function end() {
    opening?.dispose()
    current?.dispose()
    opening = null
    current = null
  }

  function lose(session: AgentSessionBase, error = EXITED) {
    // A start tells of its failure itself.
    if (session !== current) return
    current = null
    // Its turn ends first, as one that has failed.
    setImmediate(() => session.dispose())
    subagents.stopRunning()
    state.set({ agent: { status: 'closed', mcpConnected: false, error } })
  }

  async function doStartSession(isNewest: () => boolean, resume: Resume, retried = false): Promise<void> {
    const { vendor } = state.get()
    state.set({ agent: { status: 'starting', mcpConnected: false, error: null }, wrenfield: { status: 'checking' } })
    const prepared = await steps.prepare(vendor, isNewest)
    if (!prepared) return
    const { servers, isUnreachable } = prepared.product

    const session = makeSession({ vendor, values: prepared.values, resume, isNewest, onLost: lose })
    opening = session
    options.follow(session)
    const init = await startWithin(session)
    if (!isNewest()) return session.dispose()

    const hasTools = servers.length > 0
    hadShopTools ||= hasTools
    const connected = session.usedMcpNames.includes(WRENFIELD)
    const outcome = mcpStartOutcome({ expected: hasTools, connected, retried })
    if (outcome === 'retry') {
      notice('렌필드 도구 연결을 다시 시도하는 중이에요.')
      end()
      return doStartSession(isNewest, resume, true)
    }
    if (vendor === 'opencode') await alignModel(session)
    if (!isNewest()) return session.dispose()
    if (session.exited) throw new Error(EXITED)
    steps.check(session)

    opening = null
    current = session
    steps.started(vendor, session, init)
    options.captureSessionOptions(session)
    state.set({
      agent: { status: 'ready', mcpConnected: connected, error: null },
      wrenfield: hasTools ? { status: 'connected', source: shop.link.source, error: null } : NO_TOOLS,
    })
    report.ready({
      mcpConnected: connected,
      agentCapabilities: init.agentCapabilities,
      steering: session.steeringSupported,
      account: state.get().agent.account,
    })
    report.started(session, { lacksShopTools: outcome === 'degraded' })
    if (isUnreachable) shopReconnect.start()
    if (hasTools) void countTools(isNewest)
  }

  async function countTools(isNewest: () => boolean) {
    const toolCount = await shop.link.count()
    if (!isNewest()) return
    state.set({ wrenfield: { toolCount } })
    if (toolCount !== null) return
    notice('렌필드 서버가 답하지 않아 쇼핑몰 도구 없이 시작했어요. 서버가 돌아오면 다시 연결할게요.')
    shopReconnect.start()
  }

  /** A silent tool server may be why the start has failed: then its return brings another one. */
  async function checkToolsAfterFailure(isNewest: () => boolean) {
    const toolCount = await shop.link.count()
    if (!isNewest()) return
    state.set({ wrenfield: toolCount === null ? NO_TOOLS : { toolCount } })
    if (toolCount === null) shopReconnect.start()
  }

  async function alignModel(session: AgentSessionBase) {
    try {
      await task.features().accounts.settlePlan(session)
      await options.applyOpencodeModel(session)
    } catch (error) {
      // Another one takes its place: nothing has gone wrong.
      if (session.disposed) return
      console.warn('[opencode] 기본 모델 설정 실패:', messageOf(error))
      notice('OpenCode 모델을 기본값으로 바꾸지 못했어요. 모델 메뉴에서 다시 골라 주세요.')
    }
  }

  function showRefusal({ status, error }: StartRefusal) {
    if (error) notice(error)
    if (status) state.set({ agent: { status, mcpConnected: false, error: error ?? null } })
  }

  async function tryStart(isNewest: () => boolean, resume: Resume): Promise<void> {
    try {
      end()
      const refusal = await steps.refusal(state.get().vendor)
      if (!isNewest()) return
      if (refusal) showRefusal(refusal)
      else await doStartSession(isNewest, resume)
    } catch (error) {
      if (!isNewest()) return
      const failed = opening
      end()
      if (error instanceof RefusedStart) showRefusal(error.refusal)
      // Still the same start: the next program takes over the same saved session.
      else if (failed && steps.shouldStartAgain(failed, error)) return tryStart(isNewest, resume)
      else report.failed(error, { isPrivate: failed?.privateDiagnostics })
      const { source } = shop.link
      state.set({ wrenfield: source ? { status: 'connected', source } : NO_TOOLS })
      if (source) void checkToolsAfterFailure(isNewest)
      steps.failed()
    }
  }

  /** From here on, what the last session or a start under way does no longer counts. */
  function nextGeneration() {
    startGen += 1
    shopReconnect.stop()
    subagents.stopRunning()
  }

  /** Replaces the session, when its time has come. Never fails: how it went stands in the task's state. */
  function startSession(time?: Promise<unknown>): Promise<void> {
    nextGeneration()
    steps.beforeReplace()
    const gen = startGen
    const isNewest = () => gen === startGen && !task.closed
    // Nobody waits for it any more, so nobody has to wait until it gives up.
    opening?.dispose()
    startChain = startChain
      .then(async () => {
        const taken = takePendingResume(pendingResume, gen)
        pendingResume = taken.pending
        await time
        if (isNewest()) await tryStart(isNewest, taken.resume)
      })
      // The later starts wait behind this one.
      .catch((error) => console.error('[session] 시작을 마치지 못했어요:', messageOf(error)))
    return startChain
  }

  return {
    /** The session that takes prompts; null while none is ready. */
    get current() {
      return current
    },
    /** The session that is ready, or the one that still starts. */
    get newest() {
      return opening ?? current
    },
    /** The session that can go on with this conversation another day; one that was never asked knows nothing of it. */
    knownId: () => (current && (current.prompted || current.resumed) ? current.sessionId : null),
    /** The shop's tools are missing, and may come back. */
    reconnectShop: shopReconnect.start,
    consentRefusal: steps.consentRefusal,
    /** The session has given up: the user may open another one. */
    lose,
    /** Resolves when no start is under way. */
    async settled() {
      let last: Promise<void>
      do {
        last = startChain
        await last
      } while (last !== startChain)
    },
    /** Another one with every start: tells whether a session still is the task's. */
    get startGen() {
      return startGen
    },
    /** The next start takes over this session of the agent. */
    resumeNext(sessionId: string) {
      if (SESSION_ID.test(sessionId)) pendingResume = { sessionId, gen: startGen + 1 }
    },

    startSession,
    /** Closes the session at once, and starts no other. */
    invalidateCurrentSession() {
      nextGeneration()
      steps.beforeReplace()
      end()
      report.ready({ mcpConnected: false, refreshing: true })
      state.set({ agent: { status: 'refreshing', mcpConnected: false } })
    },

    dispose() {
      nextGeneration()
      end()
    },
  }
}

export type TaskSessions = ReturnType<typeof createTaskSessions>
