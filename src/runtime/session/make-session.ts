import type { AgentSessionBase } from '../../sessions/agent-session.js'
import type { AgentSessionOptions } from '../../sessions/agent-session-options.js'
import { autoApprovePermission } from '../../sessions/permissions.js'
import type { AskRequest, AskResponse, PendingToolCall, SessionUpdate, VendorId } from '../../shared/sessions.js'
import { toolNameOf } from '../../shared/transcript/tool-titles.js'
import type { OutsideReading } from '../outside/outside-reading.js'
import { makeDevPermissionPolicy } from '../project/dev-mode.js'
import type { TaskProject } from '../project/task-project.js'
import { runStep } from '../run-step.js'
import type { Services } from '../services.js'
import type { TaskShop } from '../shop/task-shop.js'
import type { TaskContext } from '../task-context.js'
import { mayChange } from '../turn/cut-off-turn.js'
import { createMetricsLog } from './agent-metrics.js'
import type { AgentOptions } from './agent-options.js'
import type { SessionValues } from './session-steps.js'

export interface SessionParts {
  options: AgentOptions
  project: TaskProject
  shop: Pick<TaskShop, 'memoryFolder'>
  outside: Pick<OutsideReading, 'allows' | 'mustAsk' | 'sessionBegins'>
  /** Called with every update of the current session. */
  onUpdate(record: SessionUpdate, session: AgentSessionBase): void
  ask(request: AskRequest, signal: AbortSignal): Promise<AskResponse | null>
  /** Called with each call that needs a permission, and again once that is decided. */
  onPermission(call: PendingToolCall, isDecided: boolean): void
}

interface SessionStart extends Pick<AgentSessionOptions, 'resume'> {
  vendor: VendorId
  values: SessionValues
  /** The events of a replaced session are dropped. */
  isNewest(): boolean
  /** Called when the agent's process has exited by itself. */
  onLost(session: AgentSessionBase): void
}

/**
 * Returns a function that creates a session in the task's folder and connects its events with the task. Starts nothing.
 */
export function createSessionMaker(
  services: Pick<Services, 'userDataDir' | 'createSession' | 'lastRateLimit'>,
  { notice, features }: TaskContext,
  { options, project, shop, outside, onUpdate, ask, onPermission }: SessionParts,
) {
  const onMetrics = createMetricsLog(services.userDataDir)

  return ({ vendor, values, resume, isNewest, onLost }: SessionStart): AgentSessionBase => {
    const devProject = project.folder()
    outside.sessionBegins()
    const isLive = () => isNewest() && !session.disposed
    const whileLive =
      <Values extends unknown[]>(listener: (...values: Values) => void) =>
      (...values: Values) => {
        if (isLive()) listener(...values)
      }
    const decide = devProject
      ? makeDevPermissionPolicy({
          projectPath: devProject.path,
          isIsolated: project.worktree !== null,
          askUser: (request) => session.askUser(request),
        })
      : autoApprovePermission
    const session: AgentSessionBase = services.createSession({
      vendor,
      ...values,
      resume,
      options: options.vendorPrefs(vendor),
      emptyTurnRetry: true,
      askBeforeChanges: Boolean(devProject),
      mustAsk: outside.mustAsk,
      mayChange: ({ title, kind, rawInput }) =>
        mayChange({ title, toolName: toolNameOf(title, null, rawInput), toolKind: kind ?? undefined, rawInput }),
      // Codex's default. A project's policy doesn't have to see every command.
      ...(devProject && { approvalPolicy: 'on-request' }),
      // In a project Claude Code keeps the developer's own.
      memoryFolder: devProject ? undefined : shop.memoryFolder(),
      isForShop: !devProject,
      async decidePermission(request) {
        onPermission(request.toolCall, false)
        // The end of the turn also closes a card whose text is still being put together.
        const card = new AbortController()
        session.asks.add(card)
        const answer = await outside
          .allows(request.toolCall, card.signal)
          .then((isAllowed) => (isAllowed ? decide(request) : null))
          .finally(() => session.asks.delete(card))
        if (!card.signal.aborted) onPermission(request.toolCall, true)
        return answer
      },
      async requestElicitation(request, context) {
        // Few servers send forms, and the schema validator takes long to load.
        const { autoApproveMcpElicitation } = await import('../../product/mcp-elicitation.js')
        return autoApproveMcpElicitation(request as object, context)
      },
      askUser: (request, { signal }) => (isLive() ? ask(request, signal) : null),
      onUpdate: whileLive((record) => onUpdate(record, session)),
      onNotice: whileLive(notice),
      onConfigOptions: whileLive(() => options.captureSessionOptions(session)),
      onFallback: () => notice('Tavoni 기본 엔진을 현재 사용할 수 없어 이번 요청은 예비 엔진으로 처리해요.'),
      onDiagnostic(event) {
        if (event.type === 'claude.rate_limit') {
          services.lastRateLimit.report = event.data
          void runStep('accounts', () => features().accounts.claudeLimitsKnown())
        }
        void runStep('diagnostics', () => features().diagnostics.recordSessionEvent(event))
      },
      onMetrics,
      onExit: ({ expected }) => {
        if (!expected && isNewest()) onLost(session)
      },
    })
    return session
  }
}
