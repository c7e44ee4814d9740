import { waitForChildExit } from '../base/wait-for-child-exit.js'
import { withTimeout } from '../base/with-timeout.js'
import { CodexAppServerSession } from '../drivers/codex/codex-app-server-session.js'
import { createAgentSession } from '../drivers/create-agent-session.js'
import type { AgentSessionBase } from '../sessions/agent-session.js'
import type { AgentSessionOptions } from '../sessions/agent-session-options.js'
import { autoApprovePermission } from '../sessions/permissions.js'
import { buildSessionServers } from '../sessions/session-servers.js'
import { messageOf } from '../shared/message-of.js'
import type { AgentUpdate, McpServerEntry, PermissionRequest } from '../shared/sessions.js'
import { answerAfter } from '../shared/transcript/answer-so-far.js'
import { makeReviewCodexHome } from './review-codex-home.js'
import { gateServers } from './review-mcp-gate.js'
import { createReviewPermission, type ReviewVendor } from './review-policy.js'

const EXIT_MS = 7_000

/** The options that prevent each agent from writing with its own tools. */
const LOCKDOWN: Record<ReviewVendor, Partial<AgentSessionOptions>> = {
  claude: { strictMcp: true },
  codex: { sandbox: 'read-only', approvalPolicy: 'on-request' },
  opencode: { reviewReadOnly: true },
}

/** The account that a reviewer runs on. */
export interface ReviewAccount extends Pick<AgentSessionOptions, 'env' | 'binPath' | 'opencodeAccountId'> {
  /** Where the reviewer's own Codex home is made, and the login file that is linked into it. */
  codex?: { home: string; login: string }
}

export interface ReviewSessionOptions extends ReviewAccount, Pick<AgentSessionOptions, 'cwd' | 'options'> {
  vendor: ReviewVendor
  /** The reviewer reaches these through read-only gates. */
  servers: readonly McpServerEntry[]
  screenName?: string
  /** Closes the session, also while it starts. */
  signal?: AbortSignal
  /** Without it the start may take as long as it needs. */
  readySeconds?: number
  onUpdate?(update: AgentUpdate): void
  onPermission?(request: PermissionRequest, decision: string): void
}

/** Starts an agent that can read but not write. `dispose`, or a failed start, removes all that was created for it. */
export async function openReviewSession(
  {
    vendor,
    servers,
    screenName,
    codex,
    env,
    signal,
    readySeconds,
    onUpdate,
    onPermission,
    ...values
  }: ReviewSessionOptions,
  { createSession } = { createSession: createAgentSession },
) {
  const gate = await gateServers(servers)
  const reviewPermission = createReviewPermission({ servers: gate.servers.map(({ name }) => name) })
  let home: ReturnType<typeof makeReviewCodexHome> | undefined
  let session: AgentSessionBase | undefined
  let disposal: Promise<void> | undefined
  let answer = ''

  async function cleanUp() {
    const child = session instanceof CodexAppServerSession ? session.rpc?.child : undefined
    session?.dispose()
    await gate.close()
    try {
      // Codex writes to its home until it has exited.
      if (child) await waitForChildExit(child, EXIT_MS)
    } catch (error) {
      console.warn('[review] Codex가 끝나기를 기다리지 못했어요:', messageOf(error))
    }
    home?.remove()
  }
  const dispose = () => (disposal ??= cleanUp())

  function decidePermission(request: PermissionRequest) {
    const decision = reviewPermission(request)
    onPermission?.(request, decision)
    // OpenCode has ids of its own for its options.
    return decision === 'allow' ? autoApprovePermission(request) : decision
  }

  try {
    signal?.throwIfAborted()
    signal?.addEventListener('abort', dispose)
    home = codex && makeReviewCodexHome(codex.home, codex.login)
    const { mcpServers, sessionMeta } = buildSessionServers({
      vendor,
      wrenfieldServers: gate.servers.filter(({ name }) => name !== screenName),
      screenEntry: gate.servers.find(({ name }) => name === screenName),
    })
    const reviewer = createSession({
      ...values,
      ...LOCKDOWN[vendor],
      vendor,
      mcpServers,
      sessionMeta,
      env: { ...env, ...home?.env },
      privateDiagnostics: true,
      decidePermission,
      askUser: () => null,
      onUpdate({ update }) {
        answer = answerAfter(answer, update)
        onUpdate?.(update)
      },
    })
    session = reviewer
    const late = `검수 세션이 ${readySeconds}초 안에 준비되지 않았어요.`
    await (readySeconds ? withTimeout(reviewer.start(), readySeconds * 1_000, late) : reviewer.start())
    return {
      async ask(text: string) {
        answer = ''
        await reviewer.prompt(text)
        return answer
      },
      dispose,
    }
  } catch (error) {
    await dispose()
    throw error
  }
}
