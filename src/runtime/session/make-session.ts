import type { AgentSessionBase } from '../../sessions/agent-session.js'
import type { AgentSessionOptions } from '../../sessions/agent-session-options.js'
import { davevMcpServers } from '../../sessions/davev-mcp.js'
import { autoApprovePermission } from '../../sessions/permissions.js'
import { buildSessionServers } from '../../sessions/session-servers.js'
import type { AskRequest, AskResponse, McpServerEntry, SessionUpdate, VendorId } from '../../shared/sessions.js'
import { sessionCwd } from '../../tasks/projects.js'
import type { AppContext } from '../app-context.js'
import { makeDevPermissionPolicy } from '../dev-mode.js'
import { prepareMarketingWorkspace } from '../marketing-workspace.js'
import type { TaskContext } from '../task-context.js'
import type { TaskProject } from '../task-project.js'
import { createMetricsLog } from './agent-metrics.js'
import type { AgentOptions } from './agent-options.js'

export interface SessionParts {
  options: AgentOptions
  project: TaskProject
  /** Everything that the current session does. */
  onUpdate(record: SessionUpdate, session: AgentSessionBase): void
  ask(request: AskRequest, signal: AbortSignal): Promise<AskResponse | null>
}

interface Start extends Pick<AgentSessionOptions, 'resume'> {
  vendor: VendorId
  servers: McpServerEntry[]
  /** What a session does that has been replaced reaches nobody. */
  isNewest(): boolean
  /** Its program has ended by itself. */
  onLost(session: AgentSessionBase): void
}

/** Makes sessions for the place where the task stands, and connects them with the task. Nothing runs yet. */
export function createSessionMaker(
  app: AppContext,
  { state, notice }: TaskContext,
  { options, project, onUpdate, ask }: SessionParts,
) {
  const onMetrics = createMetricsLog(app.userDataDir)

  /** A folder that has gone is left for the marketing workspace. */
  function leaveMissingFolder() {
    const folder = project.folder()
    if (!folder?.missing) return
    notice(`프로젝트 폴더를 찾지 못해 마케팅 작업공간으로 열어요: ${folder.path}`)
    project.moveTo(null)
    state.set({ project: project.view() })
  }

  return ({ vendor, servers, resume, isNewest, onLost }: Start): AgentSessionBase => {
    leaveMissingFolder()
    const devProject = project.folder()
    const workspace = prepareMarketingWorkspace(app)
    const { mcpServers, sessionMeta } = buildSessionServers({
      vendor,
      wrenfieldServers: [...servers, ...davevMcpServers()],
    })

    const isLive = () => isNewest() && !session.disposed
    const whileLive =
      <Values extends unknown[]>(listener: (...values: Values) => void) =>
      (...values: Values) => {
        if (isLive()) listener(...values)
      }
    const session: AgentSessionBase = app.createSession({
      vendor,
      cwd: sessionCwd(devProject, workspace),
      resume,
      mcpServers,
      sessionMeta,
      options: options.preferencesOf(vendor),
      emptyTurnRetry: true,
      decidePermission: devProject
        ? makeDevPermissionPolicy({ projectPath: devProject.path, askUser: (request) => session.askUser(request) })
        : autoApprovePermission,
      async requestElicitation(request, values) {
        // Few servers ask, and what checks their forms takes long to load.
        const { autoApproveMcpElicitation } = await import('../../product/mcp-elicitation.js')
        return autoApproveMcpElicitation(request as object, values)
      },
      askUser: (request, { signal }) => (isLive() ? ask(request, signal) : null),
      onUpdate: whileLive((record) => onUpdate(record, session)),
      onNotice: whileLive(notice),
      onConfigOptions: whileLive(() => options.capture(session)),
      onFallback: () => notice('Tavoni 기본 엔진을 현재 사용할 수 없어 이번 요청은 예비 엔진으로 처리해요.'),
      onDiagnostic: ({ type, data }) => {
        if (type === 'claude.rate_limit') app.claudeLimit.report = data
      },
      onMetrics,
      onExit: ({ expected }) => {
        if (!expected && isNewest()) onLost(session)
      },
    })
    return session
  }
}
