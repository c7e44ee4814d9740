import { randomUUID } from 'node:crypto'
import type { BrowserContext, BrowserPanelState } from '../shared/browser.js'
import { changeDetector } from '../shared/change-detector.js'
import { onDemand } from '../shared/on-demand.js'
import type { McpServerOptions } from '../tools/server/mcp-server.js'
import { createBrowserServer } from './browser-server.js'
import { type Cafe24Login, createCafe24Login, type FetchCafe24Credentials } from './cafe24-login.js'
import { createPanelActions } from './panel-actions.js'
import { createPanelTabs, type PanelTabsOptions } from './panel-tabs.js'
import { createBrowserRepl } from './runtime/repl-manager.js'

export interface BrowserPanelOptions extends PanelTabsOptions {
  /** Both are called only when their value differs from the last one. */
  onStateChange?(state: BrowserPanelState): void
  onContextChange?(context: BrowserContext | null): void
  version?: string
  fetchCafe24Credentials?: FetchCafe24Credentials | null
  cafe24LoginUrl?: string
  /** Returns why the agent may not use a tool, or null. */
  refusal?: McpServerOptions['refusal']
  /** The Figma file that an address shows. */
  figmaFileKeyOf(address: string): string | null
}

/** The work browser of one task: its tabs, the agent's tool server with the script worker, and the Cafe24 login. */
export function createBrowserPanel(options: BrowserPanelOptions, { createRepl } = { createRepl: createBrowserRepl }) {
  const { version = '1.0.0', fetchCafe24Credentials: fetchCredentials, figmaFileKeyOf, shell, refusal } = options
  // Pages redraw for every event, and most changes of the host alter nothing that they draw.
  const stateChanged = changeDetector()
  const contextChanged = changeDetector(null)
  const tabs = createPanelTabs(options, () => {
    const context = tabs.context()
    if (contextChanged(context)) options.onContextChange?.(context)
    const newState = state()
    if (stateChanged(newState)) options.onStateChange?.(newState)
  })
  const { host } = tabs
  const state = (): BrowserPanelState => ({ ...tabs.state(), cafe24: Boolean(fetchCredentials) })
  tabs.start()

  const repl = createRepl({ host })
  const login = fetchCredentials
    ? createCafe24Login({ host, fetchCredentials, loginUrl: options.cafe24LoginUrl })
    : null
  const agentLogin: Cafe24Login | null =
    login &&
    (async (call) => {
      const result = await login({ ...call, forAgent: true })
      tabs.follow(result.tabId)
      return result
    })
  const server = createBrowserServer({ host, repl, cafe24Login: agentLogin, version, refusal, shell })
  const listen = onDemand(server.listen)
  /** By file: a tool call arrives again as its update, and must not open two tabs. */
  const figmaOpenings = new Map<string, Promise<{ ok: boolean; tabId?: string }>>()
  let disposing: Promise<unknown> | null = null

  const noticeCleanupFailure = () => tabs.setNotice('브라우저 워커 정리를 확인하지 못했어요. 앱을 다시 시작해 주세요.')

  function cancel() {
    server.cancelPending()
    tabs.cancel()
    return repl.cancel().catch(noticeCleanupFailure)
  }

  async function openFigma(fileKey: string, url: string) {
    const isCurrent = tabs.watchScope()
    const tabId =
      host.list().find((tab) => figmaFileKeyOf(tab.url) === fileKey)?.tabId ??
      (await host.execute('browser_open', { url, commandId: randomUUID() }, { user: true })).data?.tabId
    if (!isCurrent() || !tabs.isListed(tabId)) return { ok: false }
    tabs.follow(tabId)
    return { ok: true, tabId }
  }

  return {
    ...tabs.forPanel,
    state,
    act: createPanelActions(tabs, login),

    /** Shows the file that the agent works on in Figma. */
    showFigma({ fileKey, url }: { fileKey: string; url: string }) {
      const opening = figmaOpenings.get(fileKey) ?? openFigma(fileKey, url).finally(() => figmaOpenings.delete(fileKey))
      figmaOpenings.set(fileKey, opening)
      return opening
    },

    /** Ends the agent's turn. Never rejects. */
    cancel,
    /** For a new agent session: resets the script variables and locks out the last session's process. */
    async restart() {
      server.rotateSecret()
      await cancel()
      await repl.reset()
    },
    setScope(key: string | null) {
      if (!tabs.setScope(key)) return
      server.cancelPending()
      repl.reset().catch(noticeCleanupFailure)
    },
    async mcpServerEntry() {
      if (disposing) throw new Error('작업을 닫았어요.')
      await listen()
      return server.mcpServerEntry()
    },
    async dispose() {
      disposing ??= Promise.all([tabs.dispose(), repl.dispose(), server.close()])
      await disposing
    },
  }
}
