import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { writeFileAtomically } from '../base/atomic-file.js'
import { singleFlight } from '../base/single-flight.js'
import type { TokenSource, WrenfieldState } from '../shared/app-state.js'
import { messageOf } from '../shared/message-of.js'
import { refuse } from '../shared/result.js'
import type { McpServerEntry } from '../shared/sessions.js'
import type { ShellCookies } from '../shell/shell.js'
import { createWebTokenMint, fetchDesktopToken } from './login/desktop-token.js'
import { authorize } from './login/oauth.js'
import { type ProductLogin, TOKEN_FILE } from './login/product-login.js'
import { requestWithLogin } from './login/request-with-login.js'
import { createMcpConnectionPolicy } from './mcp-connection-policy.js'
import { countMcpTools, listMcpTools } from './mcp-probe.js'
import { createProxyProcess, type ProxyProcess } from './proxy-process.js'
import { shopPinFile } from './shop-pin.js'

/**
 * Opens the login page for the user, and returns a function that closes it. `closed` is called when the user closes it.
 */
export type OpenLoginWindow = (url: string, closed: (reason: Error) => void) => () => void

export interface ProductLinkOptions {
  config: { wrenfieldUrl: string; mcpUrl: string; mcpToken: string | null }
  login: ProductLogin
  /** The task's own folder. */
  folder: string
  /** The cookies of the task's web app. */
  cookies: Pick<ShellCookies, 'get'>
  /** A member has used the conversation: nobody else's consent gives it tools, unless the user asks for that. */
  hasMember?: boolean
  /** Whether the server has confirmed the member of the web app's present login. */
  isMemberKnown?: () => Promise<boolean>
  onState?: (change: Partial<WrenfieldState>) => void
  /** The server has ended the member's login, which changes no cookie. */
  onLoginEnded?: () => void
  proxy?: ProxyProcess
}

interface Token {
  accessToken: string
  source: TokenSource
  /** When to request the next one. */
  renewAt: number
}

const REQUEST_MS = 15_000
const RENEW_MS = 50 * 60_000
/** How often to check whether the token is about to expire. One long timer would stop while the computer sleeps. */
const CHECK_MS = 60_000
export const DISCONNECTED = { status: 'disconnected', source: null, toolCount: null } as const

/**
 * Provides one task's agent with the shop's tools: finds a login, runs the proxy, and renews the token before it
 * expires.
 */
export function createProductLink({
  config,
  login,
  folder,
  cookies,
  hasMember = false,
  isMemberKnown = async () => true,
  onState = () => {},
  onLoginEnded = () => {},
  ...options
}: ProductLinkOptions) {
  const { wrenfieldUrl, mcpUrl, mcpToken } = config
  const tokenFile = join(folder, TOKEN_FILE)
  const files = { tokenFile, shopFile: shopPinFile(folder), logFile: login.logFile }
  const proxy = options.proxy ?? createProxyProcess({ mcpUrl, ...files, renewToken })
  const closed = new AbortController()
  let current: Token | null = null
  let newestCheck = 0

  /** Called when the server has refused the token: the computer may have slept for longer than its life. */
  async function renewToken() {
    if (!current || current.source === 'config') return false
    current.renewAt = 0
    return renewInTime()
  }

  const isOff = login.preference.isDisabled()
  if (isOff) onState({ isOff })
  const policy = createMcpConnectionPolicy({
    disabled: isOff,
    webSessionPinned: hasMember,
    onDisabledChange(next) {
      login.preference.setDisabled(next)
      onState({ isOff: next })
    },
  })
  const canConnect = () => policy.canConnect() && !closed.signal.aborted

  /** Sends a request with this task's login to the web app's server. */
  async function request(
    path: string,
    { method = 'GET', signal, limitMs = REQUEST_MS }: { method?: string; signal?: AbortSignal; limitMs?: number } = {},
  ) {
    const limits = [AbortSignal.timeout(limitMs), closed.signal, signal].filter((entry) => entry !== undefined)
    try {
      return await requestWithLogin(cookies, new URL(path, wrenfieldUrl), { method, signal: AbortSignal.any(limits) })
    } catch (cause) {
      closed.signal.throwIfAborted()
      signal?.throwIfAborted()
      throw new Error('렌필드 서버에 연결하지 못했어요. 인터넷 연결을 확인해 주세요.', { cause })
    }
  }

  const mint = createWebTokenMint({
    canConnect,
    fetchToken: () => fetchDesktopToken(() => request('/api/mcp/desktop-token', { method: 'POST' })),
  })

  async function webToken(): Promise<Token | null> {
    const started = Date.now()
    const token = await mint.get()
    if (!token) return null
    // After five sixths of its life: fifty minutes of an hour.
    const renewAt = started + Math.min(RENEW_MS, ((token.expiresAt - started) * 5) / 6)
    return { accessToken: token.accessToken, source: 'web', renewAt }
  }

  async function storedToken(): Promise<Token | null> {
    const bundle = await login.freshToken()
    // `freshToken` refreshes the stored login in its last minute.
    return bundle && { accessToken: bundle.accessToken, source: 'oauth', renewAt: bundle.expiresAt - 60_000 }
  }

  async function chooseToken(): Promise<Token | null> {
    if (!canConnect()) return null
    if (mcpToken) return { accessToken: mcpToken, source: 'config', renewAt: Number.POSITIVE_INFINITY }
    const token = (await webToken()) ?? (policy.canFallbackToOAuth() ? await storedToken() : null)
    return canConnect() ? token : null
  }

  /** Gives the proxy a new token through its file. */
  function applyToken(token: Token) {
    writeFileAtomically(tokenFile, token.accessToken)
    current = token
    policy.selectSource(token.source)
    // Whoever has agreed to it may be another member, in whose name the tools would work once this login has ended.
    if (token.source === 'web') login.forget()
  }

  /** Removes all of a login: from the disk, and by ending the proxy. */
  function drop() {
    current = null
    rmSync(tokenFile, { force: true })
    return proxy.stop()
  }

  const currentMcpServers = singleFlight(async (): Promise<McpServerEntry[] | null> => {
    const token = await chooseToken()
    if (!token) {
      await drop()
      return null
    }
    applyToken(token)
    try {
      return [await proxy.start()]
    } catch (error) {
      // The user has disconnected meanwhile, and that ended the proxy.
      if (!canConnect()) return null
      throw error
    }
  })

  const renew = singleFlight(async () => {
    const ending = current
    if (!ending || Date.now() < ending.renewAt || !canConnect()) return false
    if (ending.source === 'web') mint.invalidate()
    const token = ending.source === 'web' ? await webToken() : await storedToken()
    // Another member may have just signed in, in whose name a running turn must not go on.
    if (token?.source === 'web' && !(await isMemberKnown())) return false
    if (current !== ending || !canConnect()) return false
    if (token) applyToken(token)
    else if (ending.source === 'web') onLoginEnded()
    return token !== null
  })
  const renewInTime = () =>
    renew().catch((error) => {
      console.warn('[product] 렌필드 토큰을 이어 가지 못했어요:', error.message)
      return false
    })
  const timer = setInterval(renewInTime, CHECK_MS)
  timer.unref()

  const probe = () => ({ mcpUrl, accessToken: current?.accessToken ?? null })

  /** Counts the tools that a login gets, with a second try; null when the server can't list them. */
  const countWith = async (asked: ReturnType<typeof probe>) =>
    (await countMcpTools(asked)) ?? (await countMcpTools(asked))
  const count = () => countWith(probe())
  const describeSilence = () =>
    `쇼핑몰 도구 서버(${new URL(mcpUrl).host})가 답하지 않아요. 주소를 확인하거나 잠시 뒤 다시 시도해 주세요.`

  /** What the tool server's answer says of the connection. */
  async function readToolCount(): Promise<Partial<WrenfieldState>> {
    const toolCount = await count()
    return toolCount === null ? { ...DISCONNECTED, error: describeSilence() } : { toolCount }
  }

  /** Gets a login by the user's consent on the server's own page. */
  async function authorizeIn(openWindow: OpenLoginWindow) {
    const givenUp = new AbortController()
    let closeWindow = () => {}
    try {
      const open = (url: string) => {
        closeWindow = openWindow(url, (reason) => givenUp.abort(reason))
      }
      login.save(await authorize(mcpUrl, open, undefined, AbortSignal.any([givenUp.signal, closed.signal])))
      policy.consented()
    } finally {
      closeWindow()
    }
  }

  return {
    canConnect,
    request,
    /** Returns the servers for a new session; null when no member is signed in. Rejects with a message for the user. */
    currentMcpServers,
    get source() {
      return current?.source ?? null
    },

    /** Checks the connection without a session, and reports the result unless a newer check has started. */
    async refreshWrenfieldState() {
      const number = ++newestCheck
      const report = (change: Partial<WrenfieldState>) => {
        if (number === newestCheck && !closed.signal.aborted) onState(change)
      }
      report({ status: 'checking' })
      try {
        if (!(await currentMcpServers())) return report({ ...DISCONNECTED, error: null })
        const source = current?.source ?? null
        report({ status: 'connected', source, error: null, ...(await readToolCount()) })
      } catch (error) {
        report({ ...DISCONNECTED, error: messageOf(error) })
      }
    },

    count,
    readToolCount,
    /** `tools` is null when the server can't list them; `isOutdated` when the login has changed meanwhile. */
    async listTools() {
      const asked = probe()
      const tools = await listMcpTools(asked)
      return { tools, isOutdated: asked.accessToken !== probe().accessToken }
    },

    /** Reverts an earlier disconnect: the next login connects the tools. */
    allow: () => policy.connect(),

    /** Connects the shop's tools on the user's request. */
    connect: singleFlight(async (openWindow: OpenLoginWindow) => {
      try {
        policy.connect()
        mint.invalidate()
        const token = await mint.get()
        if (!token) {
          await authorizeIn(openWindow)
          return { ok: true as const, notice: '렌필드 계정이 연결됐어요.' }
        }
        if ((await countWith({ mcpUrl, accessToken: token.accessToken })) === null) return refuse(describeSilence())
        return { ok: true as const, notice: '로그인된 세션으로 렌필드가 연결됐어요.' }
      } catch (error) {
        return refuse(messageOf(error))
      }
    }),

    /** Disconnects them on the user's request. The caller then starts a new session, which gets none. */
    async disconnect() {
      policy.disconnect()
      mint.invalidate()
      newestCheck++
      onState({ ...DISCONNECTED, error: null })
      await drop()
    },

    /** Requests the next token when the current one is about to expire. A timer calls it too. */
    renew,

    /**
     * Called before a request to the agent: the shop's data may have changed, and the token may have expired in a
     * sleep.
     */
    prepareTurn() {
      proxy.clearReadCache()
      // Another running copy of the app may have deleted the file as a leftover.
      if (current && !existsSync(tokenFile)) applyToken(current)
      return renew()
    },

    /** The words in which a card shows a call of the shop's tools. */
    describe: (call: { name: string; input: object }) => proxy.describe(call).catch(() => null),

    /** Makes the agent's lookups read again: the shop's data may have changed. */
    clearReadCache: () => proxy.clearReadCache(),

    /** Called when another member has signed in to the web app: a running turn keeps the token of the one before. */
    keepToken() {
      if (current?.source === 'web') current = null
    },

    /** Called when the web app's login may have changed. */
    webSessionChanged: () => mint.invalidate(),

    dispose() {
      if (closed.signal.aborted) return
      closed.abort(new Error('작업을 닫았어요.'))
      clearInterval(timer)
      void drop()
    },
  }
}

export type ProductLink = ReturnType<typeof createProductLink>
