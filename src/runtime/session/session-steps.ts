import { once } from 'node:events'
import { assertQuorlixAccess } from '../../drivers/quorlix/quorlix-engine.js'
import type { AgentSessionBase } from '../../sessions/agent-session.js'
import type { SessionInit } from '../../sessions/agent-session-options.js'
import { davevMcpServers } from '../../sessions/davev-mcp.js'
import { buildSessionServers } from '../../sessions/session-servers.js'
import { messageOf } from '../../shared/message-of.js'
import type { VendorId } from '../../shared/sessions.js'
import { sessionCwd } from '../../tasks/projects.js'
import type { StartRefusal } from '../features/task-features.js'
import { prepareMarketingWorkspace } from '../project/marketing-workspace.js'
import type { TaskProject } from '../project/task-project.js'
import { runStep } from '../run-step.js'
import type { Services } from '../services.js'
import { openShopServers } from '../shop/shop-servers.js'
import type { TaskShop } from '../shop/task-shop.js'
import type { TaskContext } from '../task-context.js'

/** The order in which features take part in a session start. */
export function createSessionSteps(
  services: Pick<Services, 'shell' | 'userDataDir' | 'onboarding'>,
  task: TaskContext,
  { project, shop }: { project: TaskProject; shop: Pick<TaskShop, 'link' | 'identity' | 'workspace'> },
) {
  const { state, notice, features } = task

  /** The free engine may be used only on some computers, and with the user's consent. */
  function consentRefusal(): Required<StartRefusal> | null {
    if (state.get().vendor !== 'quorlix') return null
    try {
      assertQuorlixAccess(services.onboarding)
      return null
    } catch (error) {
      return { status: 'consent_required', error: messageOf(error) }
    }
  }

  /** Moves the task from a missing folder to the marketing workspace. */
  function leaveMissingFolder() {
    const folder = project.folder()
    if (!folder?.missing) return
    notice(`프로젝트 폴더를 찾지 못해 마케팅 작업공간으로 열어요: ${folder.path}`)
    project.moveTo(null)
    state.set({ project: project.view() })
  }

  return {
    consentRefusal,

    /** Called when the session is about to be replaced or closed. */
    beforeReplace() {
      void runStep('browser', () => features().browser.cancel())
    },

    async refusal(vendor: VendorId): Promise<StartRefusal | null> {
      const { ade, accounts, setup } = features()
      try {
        await ade.checkWorktree()
      } catch (error) {
        // Not a matter of the agent's login: the user repairs the folder, and then opens a new session.
        return { status: 'closed', error: messageOf(error) }
      }
      return accounts.startRefusal(vendor) ?? setup.startRefusal() ?? consentRefusal()
    },

    /**
     * Collects what a session starts with; null when a newer start has superseded it. The last session is closed by
     * now.
     */
    async prepare(vendor: VendorId, isCurrent: () => boolean, replaced: AbortSignal) {
      const { accounts, screen, computer, browser, diagnostics, review } = features()
      // Codex may need minutes for this. Another agent doesn't wait for it.
      const account = await Promise.race([accounts.prepareSession(vendor), once(replaced, 'abort').then(() => null)])
      if (!account || !isCurrent()) return null

      // Before any entry is returned: a process of the last session that is still running loses its access.
      screen.rotateSecret()
      computer.rotateSecret()
      await browser.restart()

      const shopServers = await openShopServers(shop, task)
      if (!isCurrent()) return null
      // Some agents read their skills only when they start.
      await features().hub.skillsSettled()
      if (!isCurrent()) return null
      const computerEntry = await computer.mcpServerEntry(isCurrent)
      const browserEntry = await browser.mcpServerEntry()
      const screenEntry = await screen.mcpServerEntry()
      if (!isCurrent()) return null
      const servers = [...shopServers.servers, ...davevMcpServers(), browserEntry, computerEntry].filter((one) => !!one)
      const { mcpServers, sessionMeta } = buildSessionServers({ vendor, wrenfieldServers: servers, screenEntry })

      leaveMissingFolder()
      const cwd = sessionCwd(project.folder(), prepareMarketingWorkspace(services, shop.workspace()))
      const isPrivate = Boolean(computerEntry || diagnostics.isPrivate())
      review.sessionPrepared({ servers, screenEntry, cwd, vendor, isPrivate })
      return { shopServers, values: { ...account, cwd, mcpServers, sessionMeta, privateDiagnostics: isPrivate } }
    },

    /** Throws when a started session is unusable. */
    check: (session: AgentSessionBase) => features().accounts.checkSession(session),

    started(vendor: VendorId, session: AgentSessionBase, init: SessionInit) {
      const { review, diagnostics, accounts } = features()
      review.rememberReviewReadiness(vendor, true)
      void runStep('accounts', () => accounts.sessionStarted(session, init))
      void runStep('diagnostics', () => diagnostics.sessionStarted(session))
    },

    /** Returns true when the failed executable was quarantined, so that a retry uses another one. */
    shouldRetry: (session: AgentSessionBase, error: unknown) => features().setup.quarantine(session, error),

    failed() {
      const { vendor, agent } = state.get()
      features().accounts.sessionFailed(vendor)
      if (agent.status === 'login_required') features().review.rememberReviewReadiness(vendor, false)
    },
  }
}

export type SessionSteps = ReturnType<typeof createSessionSteps>
/** The features' part of a session's options. */
export type SessionValues = NonNullable<Awaited<ReturnType<SessionSteps['prepare']>>>['values']
