import type { FigmaLogin, FigmaStatus } from '../../sessions/agent-session-options.js'
import { FigmaLoginRefusal, isFigmaMcpUrl, LOGIN_TIMEOUT_MS, waitForConnected } from '../../sessions/figma-mcp.js'
import { textOr } from '../../shared/read-value.js'
import type { CodexRpcChannel } from './codex-rpc.js'
import type { ConfigAnswer, ServerStatusAnswer } from './protocol.js'

/** Returns the names and addresses of the MCP servers in the user's own settings, as they apply to a folder. */
export async function readConfiguredServers(rpc: CodexRpcChannel, cwd: string) {
  const { config }: ConfigAnswer = await rpc.request('config/read', { includeLayers: false, cwd })
  return Object.entries(config?.mcp_servers ?? {}).map(([name, server]) => ({ name, url: server?.url }))
}

/** Signs Codex in to the Figma server of its own settings. `channel` returns null while there is no session. */
export function createFigmaConnector(channel: () => CodexRpcChannel | null, cwd: string) {
  let login: { name: string; finish(success: boolean): void } | null = null

  /** Found by its address: the desktop app's local server may have the name, and can't sign in. */
  async function serverName(rpc: CodexRpcChannel): Promise<string | null> {
    return (await readConfiguredServers(rpc, cwd)).find(({ url }) => isFigmaMcpUrl(url))?.name ?? null
  }

  async function status(): Promise<FigmaStatus> {
    const rpc = channel()
    if (!rpc) return 'needs-auth'
    const name = await serverName(rpc)
    if (!name) return 'unsupported'
    const { data = [] }: ServerStatusAnswer = await rpc.request('mcpServerStatus/list', { detail: 'toolsAndAuthOnly' })
    const authStatus = data.find((server) => server.name === name)?.authStatus
    return authStatus === 'oAuth' || authStatus === 'bearerToken' ? 'connected' : 'needs-auth'
  }

  return {
    status,

    async startLogin(): Promise<FigmaLogin> {
      const rpc = channel()
      if (!rpc) throw new FigmaLoginRefusal('에이전트 세션이 없어요.')
      const name = await serverName(rpc)
      if (!name) throw new FigmaLoginRefusal('Codex 설정에 피그마 서버가 없어요. 새 대화에서 다시 시도해 주세요.')
      if ((await status()) === 'connected') return { authUrl: null, done: Promise.resolve(true) }

      login?.finish(false)
      const polling = new AbortController()
      const notified = new Promise<boolean>((resolve) => {
        login = {
          name,
          finish(success) {
            login = null
            polling.abort()
            resolve(success)
          },
        }
      })
      const { authorizationUrl }: { authorizationUrl?: unknown } = await rpc.request('mcpServer/oauth/login', {
        name,
        timeoutSecs: LOGIN_TIMEOUT_MS / 1_000,
      })
      const polled = waitForConnected(status, { signal: polling.signal })
      return {
        authUrl: textOr(authorizationUrl, null),
        done: Promise.race([notified, polled]),
      }
    },

    /** Codex reports how a login has ended. */
    loginCompleted(name: unknown, success: unknown) {
      if (login && login.name === name) login.finish(success === true)
    },

    dispose() {
      login?.finish(false)
    },
  }
}
