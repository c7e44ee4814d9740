import { mcpStartOutcome } from '../../product/mcp-connection-policy.js'
import { DISCONNECTED } from '../../product/product-link.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import { type PendingResume, takePendingResume } from '../../sessions/resume-context.js'
import type { createSubagentActivity } from '../../sessions/subagent-activity.js'
import { describeCause, startWithin } from '../../setup/start-failures.js'
import { messageOf } from '../../shared/message-of.js'
import { SHOP_SERVER } from '../../shared/transcript/tool-titles.js'
import type { StartRefusal } from '../features/task-features.js'
import type { Services } from '../services.js'
import { createShopReconnect } from '../shop/shop-reconnect.js'
import type { TaskShop } from '../shop/task-shop.js'
import type { TaskContext } from '../task-context.js'
import type { TaskConversation } from '../task-conversation.js'
import { createSessionMaker, type SessionParts } from './make-session.js'
import { RefusedStart } from './refused-start.js'
import { createSessionSteps } from './session-steps.js'
import { createStartReport } from './start-report.js'

/** A saved id is passed to the agent's program as an argument, and a file may hold anything. */
const SESSION_ID = /^[A-Za-z0-9._:-]{1,128}$/
const EXITED = '에이전트 프로세스가 종료됐어요.'
const STARTED_WITHOUT_TOOLS = '렌필드 서버가 답하지 않아 쇼핑몰 도구 없이 시작했어요. 서버가 돌아오면 다시 연결할게요.'

type Resume = { sessionId: string } | null

/** The agent's own session of the conversation, while none is ready. */
interface SavedSession {
  sessionId: string
  /** `conversation.part` at that time. */
  part: number
  /** Where it has worked. Null for a stored conversation, whose folder was compared when the task opened. */
  cwd: string | null
  /** A start that resumed it has failed for no known cause. After a second one it is given up. */
  hasFailed?: boolean
}

interface TaskSessionsOptions extends SessionParts {
  shop: Pick<TaskShop, 'link' | 'identity' | 'workspace' | 'memoryFolder'>
  conversation: Pick<TaskConversation, 'part' | 'handOver' | 'hasResumeContext'>
  subagents: ReturnType<typeof createSubagentActivity>
  /** The shop's tools are available again: a session that had to start without them should be replaced. */
  onShopReconnect(): void
}

/** Owns the task's one agent session and replaces it. Starts run one after the other, and the newest one wins. */
export function createTaskSessions(
  services: Pick<Services, 'shell' | 'userDataDir' | 'onboarding' | 'createSession' | 'lastRateLimit'>,
  task: TaskContext,
  parts: TaskSessionsOptions,
) {
  const { options, subagents, shop, conversation } = parts
  const { state, notice } = task
  const makeSession = createSessionMaker(services, task, parts)
  const steps = createSessionSteps(services, task, parts)
  const report = createStartReport(task)
  let hadShopTools = false
  const shopReconnect = createShopReconnect(shop, (isSignedIn) => {
    if (!isSignedIn) return state.set({ wrenfield: { ...DISCONNECTED, error: null } })
    notice(hadShopTools ? '렌필드가 다시 연결됐어요.' : '렌필드가 연결됐어요.')
    parts.onShopReconnect()
  })
  /** The generation of the last requested start. Results of earlier ones are dropped. */
  let startGen = 0
  let startChain = Promise.resolve()
  /** Aborted by the request for the next start. */
  let replaced = new AbortController()
  let pendingResume: PendingResume | null = null
  let opening: AgentSessionBase | null = null
  let current: AgentSessionBase | null = null
  /** Kept until a session is ready, so that the start after a failed one resumes it, too. */
  let saved: SavedSession | null = null
  /** `conversation.part` when the last start was prepared. */
  let preparedFor = 0
  /** Nothing starts until `wake`. */
  let isResting = false

  function disposeSessions() {
    opening?.dispose()
    current?.dispose()
    opening = null
    current = null
  }

  function lose(session: AgentSessionBase, error = EXITED) {
    // A start reports its failure itself.
    if (session !== current) return
    current = null
    // Its turn ends first, as one that has failed.
    setImmediate(() => session.dispose())
    subagents.stopRunning()
    state.set({ agent: { status: 'closed', mcpConnected: false, error } })
  }

  /** The running session was started for another member. */
  const isOfOtherMember = () => preparedFor !== conversation.part
  /** The id with which the session can be resumed later; null for one that has had no prompt. */
  const resumableId = () => (current && (current.prompted || current.resumed) ? current.sessionId : null)
  const knownId = () => (isOfOtherMember() ? null : resumableId())

  async function doStartSession(isNewest: () => boolean, wanted: Resume, retried = false): Promise<void> {
    const { vendor } = state.get()
    state.set({ agent: { status: 'starting', mcpConnected: false, error: null }, wrenfield: { status: 'checking' } })
    const prepared = await steps.prepare(vendor, isNewest, replaced.signal)
    if (!prepared) return
    preparedFor = conversation.part
    // Another member may have signed in since. And no session can follow the task to another folder.
    const isSame = saved?.part === preparedFor && (saved.cwd ?? prepared.values.cwd) === prepared.values.cwd
    const resume = isSame ? wanted : null
    const { servers, isUnreachable } = prepared.shopServers

    const session = makeSession({ vendor, values: prepared.values, resume, isNewest, onLost: lose })
    opening = session
    options.follow(session)
    const init = await startWithin(session)
    if (!isNewest()) return session.dispose()

    const hasTools = servers.length > 0
    hadShopTools ||= hasTools
    const connected = session.usedMcpNames.includes(SHOP_SERVER)
    const outcome = mcpStartOutcome({ expected: hasTools, connected, retried })
    if (outcome === 'retry') {
      disposeSessions()
      const restarted = doStartSession(isNewest, resume, true)
      notice('렌필드 도구 연결을 다시 시도하는 중이에요.', restarted)
      return restarted
    }
    if (vendor === 'opencode') await alignModel(session)
    if (!isNewest()) return session.dispose()
    if (session.exited) throw new Error(EXITED)
    steps.check(session)

    opening = null
    current = session
    // Another member's session is resumed if that member comes back before anything else is asked.
    if (saved?.part === preparedFor) saved = null
    steps.started(vendor, session, init)
    options.captureSessionOptions(session)
    state.set({
      agent: { status: 'ready', mcpConnected: connected, error: null },
      wrenfield: hasTools ? { status: 'connected', source: shop.link.source, error: null } : DISCONNECTED,
    })
    report.ready({
      mcpConnected: connected,
      agentCapabilities: init.agentCapabilities,
      steering: session.steeringSupported,
      account: state.get().agent.account,
    })
    report.started(session, { lacksShopTools: outcome === 'degraded' })
    if (isUnreachable) shopReconnect.start()
    if (hasTools) void checkTools(isNewest, STARTED_WITHOUT_TOOLS)
  }

  /** Without an answer from the tools' server, another start follows when it responds. */
  async function checkTools(isNewest: () => boolean, missing?: string) {
    const answer = await shop.link.readToolCount()
    if (!isNewest()) return
    state.set({ wrenfield: answer })
    if (answer.toolCount !== null) return
    if (missing) notice(missing)
    shopReconnect.start()
  }

  async function alignModel(session: AgentSessionBase) {
    try {
      await task.features().accounts.settlePlan(session)
      await options.applyOpencodeModel(session)
    } catch (error) {
      // It has been replaced, so this is no failure.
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
      disposeSessions()
      const refusal = await steps.refusal(state.get().vendor)
      if (!isNewest()) return
      if (refusal) showRefusal(refusal)
      else await doStartSession(isNewest, resume)
    } catch (error) {
      if (!isNewest()) return
      const failed = opening
      disposeSessions()
      if (error instanceof RefusedStart) showRefusal(error.refusal)
      // Still the same start: the next executable resumes the same saved session.
      else if (failed && steps.shouldRetry(failed, error)) return tryStart(isNewest, resume)
      else report.failed(error, { isPrivate: failed?.privateDiagnostics })
      // Once a known cause is mended, such as a missing login or a broken settings file, the session can be resumed.
      const { agent, vendorLabel } = state.get()
      if (failed?.opts.resume && agent.status === 'failed' && !describeCause(error, vendorLabel)) {
        saved = saved?.hasFailed ? null : saved && { ...saved, hasFailed: true }
      }
      const { source } = shop.link
      state.set({ wrenfield: source ? { status: 'connected', source } : DISCONNECTED })
      if (source) void checkTools(isNewest)
      steps.failed()
    }
  }

  /** Supersedes the last session and any running start. */
  function nextGeneration() {
    startGen += 1
    shopReconnect.stop()
    subagents.stopRunning()
  }

  /** Replaces the session, once `ready` resolves. Never fails: the task's state holds the result. */
  function startSession(ready?: Promise<unknown>): Promise<void> {
    nextGeneration()
    steps.beforeReplace()
    const gen = startGen
    const isNewest = () => gen === startGen && !task.closed
    if (pendingResume?.gen !== gen) saved = null
    // No caller needs that session any more, so the new start doesn't wait for its time limit.
    opening?.dispose()
    replaced.abort()
    replaced = new AbortController()
    startChain = startChain
      .then(async () => {
        const taken = takePendingResume(pendingResume, gen)
        pendingResume = taken.pending
        await ready
        if (isNewest() && !isResting) await tryStart(isNewest, taken.resume)
      })
      // A rejection would block the later starts.
      .catch((error) => console.error('[session] 시작을 마치지 못했어요:', messageOf(error)))
    return startChain
  }

  function keepCurrent() {
    const sessionId = resumableId()
    if (current && sessionId) saved = { sessionId, part: preparedFor, cwd: current.opts.cwd }
  }

  /** Closes the session at once, without starting another. */
  function invalidateCurrentSession() {
    keepCurrent()
    nextGeneration()
    steps.beforeReplace()
    disposeSessions()
    report.ready({ mcpConnected: false, refreshing: true })
    state.set({ agent: { status: 'refreshing', mcpConnected: false } })
  }

  /**
   * Replaces the session by one that remembers the conversation: the agent resumes its own session, or gets a summary
   * when it can't.
   */
  async function continueSession(ready?: Promise<unknown>) {
    keepCurrent()
    const hasUnreadSummary = !saved && conversation.hasResumeContext()
    if (saved) pendingResume = { sessionId: saved.sessionId, gen: startGen + 1 }
    const started = startSession(ready)
    const gen = startGen
    await started
    if (gen === startGen && current && !current.resumed && !hasUnreadSummary) conversation.handOver()
  }

  return {
    /** The session that accepts prompts; null while none is ready. */
    get current() {
      return current
    },
    /** The session that is starting, or else the one that is ready. */
    get newest() {
      return opening ?? current
    },
    /** The id with which this conversation can be resumed later. */
    knownId,
    isOfOtherMember,
    /** The shop's tools are missing: polls until they are available. */
    reconnectShop: shopReconnect.start,
    consentRefusal: steps.consentRefusal,
    /** Called when the session has failed for good: the user may open another one. */
    lose,
    /** Resolves when no start is running. */
    async settled() {
      let last: Promise<void>
      do {
        last = startChain
        await last
      } while (last !== startChain)
    },
    /** Incremented by every start. Compare it after an await to detect a superseded session. */
    get startGen() {
      return startGen
    },
    /** Makes the next start resume this session of the agent. */
    resumeNext(sessionId: string) {
      if (!SESSION_ID.test(sessionId)) return
      pendingResume = { sessionId, gen: startGen + 1 }
      saved = { sessionId, part: conversation.part, cwd: null }
    },

    startSession,
    continueSession,
    invalidateCurrentSession,

    /** Ends the agent until `wake`. */
    rest() {
      if (isResting) return
      isResting = true
      invalidateCurrentSession()
    },
    wake() {
      if (!isResting) return
      isResting = false
      void continueSession()
    },

    dispose() {
      nextGeneration()
      disposeSessions()
    },
  }
}

export type TaskSessions = ReturnType<typeof createTaskSessions>
