import { setTimeout as wait } from 'node:timers/promises'
import type { FigmaLogin, FigmaStatus } from '../../sessions/agent-session-options.js'
import {
  FIGMA_MCP_URL,
  FIGMA_SERVER_NAME,
  FigmaLoginRefusal,
  isFigmaMcpUrl,
  waitForConnected,
} from '../../sessions/figma-mcp.js'
import { textOr } from '../../shared/read-value.js'
import type { ClaudeQuery } from './sdk.js'

const LONGEST_PAUSE_MS = 1_000

/**
 * Adds a Figma server to a running Claude and handles its login. The connector of the user's own account has priority:
 * a second server with the same address would hide it. `currentQuery` returns null once the session is closed.
 */
export function createFigmaConnector(currentQuery: () => ClaudeQuery | null, { checkEveryMs = 2_000 } = {}) {
  const closed = new AbortController()
  let ready: Promise<void> | null = null
  let login: AbortController | null = null

  async function servers() {
    const all = (await currentQuery()?.mcpServerStatus?.()) ?? []
    return all.filter(({ name, config }) => {
      return /figma/i.test(name) || isFigmaMcpUrl(config && 'url' in config ? config.url : null)
    })
  }

  async function addIfMissing(settleMs: number) {
    const query = currentQuery()
    if (!query?.mcpServerStatus || !query.setMcpServers) return
    const deadline = performance.now() + settleMs
    while (true) {
      if (currentQuery() !== query || (await servers()).length > 0) return
      const left = deadline - performance.now()
      if (left <= 0) break
      await wait(Math.min(LONGEST_PAUSE_MS, left), undefined, { signal: closed.signal, ref: false })
    }
    // `setMcpServers` doesn't affect the servers given at the start, so only the added one is listed.
    if (currentQuery() === query) {
      await query.setMcpServers({ [FIGMA_SERVER_NAME]: { type: 'http', url: FIGMA_MCP_URL } })
    }
  }

  async function status(): Promise<FigmaStatus> {
    await ready
    const found = (await servers()).map((server) => server.status)
    if (found.includes('connected')) return 'connected'
    return found.includes('pending') ? 'pending' : 'needs-auth'
  }

  return {
    status,

    /** Checks in the background whether the account provides a connector, and adds a server if none appears in time. */
    attach(settleMs: number) {
      // Claude works without it, and a login retries.
      ready = addIfMissing(settleMs).catch(() => {})
    },

    async startLogin(): Promise<FigmaLogin> {
      const query = currentQuery()
      if (!query?.mcpAuthenticate)
        throw new FigmaLoginRefusal('이 Claude 버전은 앱에서 피그마 로그인을 지원하지 않아요.')
      await ready
      let found = await servers()
      if (found.length === 0) {
        await addIfMissing(0)
        found = await servers()
      }
      if (found.some((server) => server.status === 'connected')) return { authUrl: null, done: Promise.resolve(true) }
      const target = found.find((server) => server.status === 'needs-auth') ?? found[0]
      if (!target) throw new FigmaLoginRefusal('피그마 서버를 붙이지 못했어요.')

      const { authUrl, callbackExpected } = (await query.mcpAuthenticate(target.name)) ?? {}
      login?.abort()
      login = new AbortController()
      let checks = 0
      /** Claude isn't notified of a login that ends on the vendor's own page. Only a new connection detects it. */
      const reconnect = async () => {
        if (++checks % 3 === 0 && currentQuery() === query) await query.reconnectMcpServer?.(target.name)
      }
      const signal = AbortSignal.any([login.signal, closed.signal])
      const onTick = callbackExpected === false ? reconnect : undefined
      return {
        authUrl: textOr(authUrl, null),
        done: waitForConnected(status, { intervalMs: checkEveryMs, signal, onTick }),
      }
    },

    dispose() {
      closed.abort()
    },
  }
}
