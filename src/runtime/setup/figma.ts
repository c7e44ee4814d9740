/*
 * Asks the running agent session for its Figma status and lets it carry out the login. Requests
 * from the chat and from the setup window share one procedure and differ only in where progress is
 * sent. A login request is answered once the login has begun; its outcome follows as a progress
 * message. One variable marks the newest login, and results of a run that no longer holds it are
 * dropped.
 */
import type { FigmaLogin } from '../../sessions/agent-session-options.js'
import { FIGMA_MCP_URL, FigmaLoginRefusal } from '../../sessions/figma-mcp.js'
import { maskSecrets } from '../../sessions/mask-secrets.js'
import type { FigmaLoginProgress, FigmaState } from '../../shared/diagnosis.js'
import { messageOf } from '../../shared/message-of.js'
import { type Result, refuse } from '../../shared/result.js'
import { isWebAddress } from '../../shared/web-rules.js'
import type { TaskParts } from '../features/task-parts.js'
import type { Services } from '../services.js'
import type { SetupWindow } from './setup-window.js'

/** Handles the Figma status and login of a task's session. The agent stores the token, never the task. */
export function createFigma(
  { shell }: Pick<Services, 'shell'>,
  parts: Pick<TaskParts, 'task' | 'requests' | 'sessions' | 'requestRestart'>,
  window: Pick<SetupWindow, 'send'>,
) {
  const { task, requests, sessions } = parts
  /** Only the newest login sends its progress. */
  let figmaLoginRun: object | null = null
  // Null both when no session is ready and when the current one has been disposed but not yet
  // cleared.
  const liveSession = () => (sessions.current?.disposed ? null : sessions.current)

  async function figmaConnection(): Promise<FigmaState> {
    const session = liveSession()
    const { vendor, vendorLabel } = task.state.get()
    if (!session) return { status: vendor === 'quorlix' ? 'unsupported' : 'idle', vendorLabel: null }
    if (!FIGMA_MCP_URL.startsWith('https:')) return { status: 'sample', vendorLabel: null }
    // A status that can't be read counts as a missing login, so the user can still try one.
    return { status: await session.figmaStatus().catch(() => 'needs-auth' as const), vendorLabel }
  }

  async function runFigmaLogin(id: unknown, send: (progress: FigmaLoginProgress) => void): Promise<Result> {
    const session = liveSession()
    if (!session) return refuse('에이전트가 준비된 뒤 다시 눌러 주세요.')
    // The object itself identifies the run. Two logins with the same id, or both with null, are
    // still told apart.
    const run = { loginId: typeof id === 'string' ? id : null }
    figmaLoginRun = run

    function finish(isConnected: boolean) {
      // Stops a superseded or cancelled run. Clearing the marker next also makes a second call do
      // nothing.
      if (figmaLoginRun !== run) return
      figmaLoginRun = null
      send({ ...run, phase: isConnected ? 'done' : 'failed' })
      if (!isConnected) return
      task.sendToChat('agent.onFigmaChanged')
      // Only Claude loads new tools into a running session.
      if (session === liveSession() && session?.opts.vendor !== 'claude') parts.requestRestart()
    }

    let login: FigmaLogin
    try {
      login = await session.startFigmaLogin()
    } catch (error) {
      // Clears only its own mark: a newer login may have begun during the await.
      if (figmaLoginRun === run) figmaLoginRun = null
      if (error instanceof FigmaLoginRefusal) return refuse(error.message)
      console.warn('[figma] 로그인을 시작하지 못했어요:', maskSecrets(messageOf(error)))
      return refuse('피그마 로그인을 시작하지 못했어요.')
    }
    const { authUrl: url, browserOpened, done } = login
    // A login may come without an address, and it may have been cancelled while it was starting;
    // in both cases no browser is opened and no `url` phase is sent.
    if (url && figmaLoginRun === run) {
      // The address comes from the agent, and `openExternal` hands it to the operating system, so
      // only web addresses are passed on.
      if (!browserOpened && isWebAddress(url)) {
        shell.shell.openExternal(url).catch((error) => console.warn('[figma] 브라우저를 열지 못했어요:', error.message))
      }
      send({ ...run, phase: 'url', url })
    }
    // Not awaited, so the request returns while the user is still logging in. A rejection ends the
    // run as failed.
    done.then(finish, () => finish(false))
    return { ok: true }
  }

  requests.handle('agent.figmaStatus', figmaConnection)
  requests.handle('setup.figmaStatus', figmaConnection)
  requests.handle('agent.figmaLogin', (_event, id) =>
    runFigmaLogin(id, (progress) => task.sendToChat('agent.onFigmaLoginProgress', progress)),
  )
  requests.handle('setup.figmaLogin', (_event, id) =>
    runFigmaLogin(id, (progress) => window.send('setup.onFigmaLoginProgress', progress)),
  )
  requests.handle('agent.cancelFigmaLogin', () => {
    // With the mark gone, the pending run's `finish` returns before it sends progress or requests
    // a restart.
    figmaLoginRun = null
    return { ok: true }
  })

  return {
    /** Offers the login when the session lacks it. The request that mentioned Figma doesn't wait for this. */
    async checkFigmaConnection() {
      const session = liveSession()
      // Undefined without a session and null after a failure; neither matches a case below, so
      // nothing is shown.
      const status = await session?.figmaStatus().catch(() => null)
      // The answer belongs to the session that was asked, so it is dropped if another took its
      // place meanwhile.
      if (session !== liveSession()) return
      const { vendor, vendorLabel } = task.state.get()
      if (status === 'needs-auth') task.sendToChat('agent.onFigmaRequired', { vendor, vendorLabel })
      if (status === 'unsupported') {
        task.notice(`${vendorLabel}에서는 아직 피그마를 연결할 수 없어요. Claude·Codex·OpenCode로 바꾸면 쓸 수 있어요.`)
      }
    },
  }
}
