import { assertQuorlixAccess, describeQuorlixError } from '../../drivers/quorlix-engine.js'
import { mcpStartOutcome } from '../../product/mcp-connection-policy.js'
import { autoApproveMcpElicitation } from '../../product/mcp-elicitation.js'
import { profiledUrl } from '../../product/search-profile.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import { davevCliMissing, davevMcpServers } from '../../sessions/davev-mcp.js'
import { autoApprovePermission } from '../../sessions/permissions.js'
import { type PendingResume, takePendingResume } from '../../sessions/resume-context.js'
import { buildSessionServers } from '../../sessions/session-servers.js'
import type { createSubagentActivity } from '../../sessions/subagent-activity.js'
import { describeStartFailure, startWithin } from '../../setup/start-failures.js'
import { optionLabel } from '../../shared/option-words.js'
import type { AskRequest, AskResponse, McpServerEntry, SessionUpdate, VendorId } from '../../shared/sessions.js'
import { sessionCwd } from '../../tasks/projects.js'
import type { AppContext } from '../app-context.js'
import { makeDevPermissionPolicy } from '../dev-mode.js'
import { prepareMarketingWorkspace } from '../marketing-workspace.js'
import type { TaskContext } from '../task-context.js'
import type { TaskProject } from '../task-project.js'
import type { TaskShop } from '../task-shop.js'
import { createMetricsLog } from './agent-metrics.js'
import type { AgentOptions } from './agent-options.js'

const WRENFIELD = 'wrenfield'
const SESSION_ID = /^[A-Za-z0-9._:-]{1,128}$/
const NO_TOOLS = { status: 'disconnected', source: null, toolCount: null } as const
type Resume = ReturnType<typeof takePendingResume>['resume']

interface Parts {
  options: AgentOptions
  project: TaskProject
  shop: Pick<TaskShop, 'link' | 'identity'>
  subagents: ReturnType<typeof createSubagentActivity>
  /** Everything that the current session does. */
  onUpdate(record: SessionUpdate, session: AgentSessionBase): void
  ask(request: AskRequest, signal: AbortSignal): Promise<AskResponse | null>
}

/** Holds the task's one agent session and replaces it. Starts run one after the other, and the newest one wins. */
export function createTaskSessions(app: AppContext, task: TaskContext, parts: Parts) {
  const { options, project, subagents } = parts
  const { link, identity } = parts.shop
  const { state, notice } = task
  const onMetrics = createMetricsLog(app.userDataDir)
  /** The number of the last start or end that was asked for. What belongs to an earlier one no longer counts. */
  let newest = 0
  let queue = Promise.resolve()
  let opening: AgentSessionBase | null = null
  let current: AgentSessionBase | null = null
  let pendingResume: PendingResume | null = null
  let toldOfDavev = false

  function end() {
    opening?.dispose()
    current?.dispose()
    opening = null
    current = null
  }

  /** Without the shop's tools the agent starts all the same. */
  async function shopServers(vendor: VendorId): Promise<McpServerEntry[]> {
    try {
      const servers = await link.servers()
      if (!servers) state.set({ wrenfield: { ...NO_TOOLS, error: null } })
      return (servers ?? []).map((server) =>
        'url' in server && server.name === WRENFIELD ? { ...server, url: profiledUrl(vendor, server.url) } : server,
      )
    } catch (error) {
      const { message } = error as Error
      notice(`렌필드 연결 실패: ${message}`)
      state.set({ wrenfield: { ...NO_TOOLS, error: message } })
      return []
    }
  }

  function workingFolder() {
    const folder = project.folder()
    if (folder?.missing) {
      notice(`프로젝트 폴더를 찾지 못해 마케팅 작업공간으로 열어요: ${folder.path}`)
      project.moveTo(null)
      state.set({ project: project.view() })
    }
    return sessionCwd(project.folder(), prepareMarketingWorkspace(app))
  }

  function makeSession(vendor: VendorId, servers: McpServerEntry[], resume: Resume, isNewest: () => boolean) {
    const cwd = workingFolder()
    const devProject = project.folder()
    const { usedMcpNames: _, ...mcp } = buildSessionServers({
      vendor,
      wrenfieldServers: [...servers, ...davevMcpServers()],
    })
    const isLive = () => isNewest() && !session.disposed
    const session: AgentSessionBase = app.createSession({
      vendor,
      cwd,
      resume,
      ...mcp,
      options: options.preferencesOf(vendor),
      emptyTurnRetry: true,
      onUpdate: (record) => {
        if (isLive()) parts.onUpdate(record, session)
      },
      decidePermission: devProject
        ? makeDevPermissionPolicy({ projectPath: devProject.path, askUser: (request) => session.askUser(request) })
        : autoApprovePermission,
      requestElicitation: (request, values) => autoApproveMcpElicitation(request as object, values),
      askUser: (request, { signal }) => (isLive() ? parts.ask(request, signal) : null),
      onNotice: (text) => {
        if (isLive()) notice(text)
      },
      onFallback: () => notice('Tavoni 기본 엔진을 현재 사용할 수 없어 이번 요청은 예비 엔진으로 처리해요.'),
      onConfigOptions: () => {
        if (isLive()) options.capture(session)
      },
      onDiagnostic: ({ type, data }) => {
        if (type === 'claude.rate_limit') app.claudeLimit.report = data
      },
      onMetrics,
      onExit: ({ expected }) => {
        if (expected || !isNewest() || current !== session) return
        subagents.stopRunning()
        current = null
        state.set({ agent: { status: 'closed', mcpConnected: false, error: '에이전트 프로세스가 종료됐어요.' } })
      },
    })
    return session
  }

  async function open(number: number, resume: Resume, retried = false): Promise<void> {
    const isNewest = () => number === newest && !task.closed
    if (!isNewest()) return
    end()
    const { vendor } = state.get()
    if (vendor === 'quorlix') assertQuorlixAccess(app.onboarding)
    state.set({ agent: { status: 'starting', mcpConnected: false, error: null }, wrenfield: { status: 'checking' } })
    // The shop's tools must know for which shop they work.
    const [servers] = await Promise.all([shopServers(vendor), identity.note()])
    if (!isNewest()) return

    const session = makeSession(vendor, servers, resume, isNewest)
    opening = session
    options.follow(session)
    await startWithin(session)
    if (!isNewest()) return session.dispose()
    const connected = session.usedMcpNames.includes(WRENFIELD)
    const outcome = mcpStartOutcome({ expected: servers.length > 0, connected, retried })
    if (outcome === 'retry') {
      notice('렌필드 도구 연결을 다시 시도하는 중이에요.')
      return open(number, resume, true)
    }
    opening = null
    current = session
    await tellReady(session, { hasTools: servers.length > 0, connected, isDegraded: outcome === 'degraded', isNewest })
  }

  async function tellReady(
    session: AgentSessionBase,
    {
      hasTools,
      connected,
      isDegraded,
      isNewest,
    }: Record<'hasTools' | 'connected' | 'isDegraded', boolean> & {
      isNewest(): boolean
    },
  ) {
    const { vendor, vendorLabel } = state.get()
    if (isDegraded) {
      notice(
        `${vendorLabel} 세션에 렌필드 도구를 싣지 못했어요. 개인 MCP 설정에 같은 이름의 서버가 있으면 제거한 뒤 새 대화를 열어 주세요. 이번 대화는 도구 없이 진행돼요.`,
      )
    } else if (!toldOfDavev && davevCliMissing()) {
      toldOfDavev = true
      notice('Davev를 쓰려면 Zizad 설정 › Developers에서 CLI를 설치해 주세요. 설치하면 새 대화부터 연결돼요.')
    }
    state.set({
      agent: { status: 'ready', mcpConnected: connected, error: null },
      wrenfield: hasTools ? { status: 'connected', source: link.source, error: null } : NO_TOOLS,
    })
    options.capture(session)
    if (hasTools) {
      void link.count().then((toolCount) => {
        if (isNewest()) state.set({ wrenfield: { toolCount } })
      })
    }
    if (vendor === 'opencode') {
      try {
        await options.alignOpencodeModel(session)
        if (isNewest()) options.capture(session)
      } catch (error) {
        console.warn('[opencode] 기본 모델 설정 실패:', (error as Error).message)
        if (isNewest()) notice('OpenCode 모델을 기본값으로 바꾸지 못했어요. 모델 메뉴에서 다시 골라 주세요.')
      }
    }
    if (!isNewest()) return
    const { modelFallback, optionErrors, configOptions } = session
    if (modelFallback) {
      notice(
        `Codex가 ${modelFallback.from ?? '기본'} 모델을 아직 몰라 ${modelFallback.to} 모델로 시작했어요. 모델 메뉴에서 바꿀 수 있어요.`,
      )
    }
    for (const [id, message] of Object.entries(optionErrors)) {
      const option = configOptions.find((one) => one.id === id)
      notice(
        id === 'model'
          ? `모델을 바꾸지 못했어요: ${message}`
          : `${(option && optionLabel(option)) || id} 설정을 바꾸지 못했어요: ${message}`,
      )
    }
  }

  function tellFailure(error: unknown) {
    const { vendor, vendorLabel, agent } = state.get()
    const isRefused = vendor === 'quorlix' && agent.status !== 'starting'
    const failure =
      vendor === 'quorlix'
        ? { code: 'handshake_failed', message: isRefused ? (error as Error).message : describeQuorlixError(error) }
        : describeStartFailure(error, vendorLabel)
    const status = isRefused ? 'consent_required' : failure.code === 'login_required' ? 'login_required' : 'failed'
    notice(failure.message)
    state.set({ agent: { status, mcpConnected: false, error: failure.message } })
  }

  return {
    /** The session that takes prompts; null while none is ready. */
    get current() {
      return current
    },
    /** Changes with every session that was asked for. */
    get number() {
      return newest
    },

    /** The next start takes over this session of the agent. */
    resumeNext(sessionId: string) {
      // It goes to the agent's program as a value; a file may hold anything.
      if (SESSION_ID.test(sessionId)) pendingResume = { sessionId, gen: newest + 1 }
    },

    /** Replaces the session. Never fails: how it went stands in the task's state. */
    start(): Promise<void> {
      if (task.closed) return Promise.resolve()
      subagents.stopRunning()
      newest += 1
      const number = newest
      // Nobody waits for it any more, so nobody has to wait until it gives up.
      opening?.dispose()
      queue = queue.then(async () => {
        const taken = takePendingResume(pendingResume, number)
        pendingResume = taken.pending
        try {
          await open(number, taken.resume)
        } catch (error) {
          if (number !== newest || task.closed) return
          end()
          tellFailure(error)
        }
      })
      return queue
    },

    dispose() {
      subagents.stopRunning()
      newest += 1
      end()
    },
  }
}

export type TaskSessions = ReturnType<typeof createTaskSessions>
