import { withTimeout } from '../../base/with-timeout.js'
import { browserContextPrefix, captureBrowserContext } from '../../browser/browser-chat-context.js'
import { createBrowserPanel } from '../../browser/browser-panel.js'
import { type FetchCafe24Credentials, readCafe24Credentials } from '../../browser/cafe24-login.js'
import { browserError } from '../../browser/runtime/browser-error.js'
import { createBrowserDriver } from '../../browser/runtime/driver/create-browser-driver.js'
import { createAgentConsoleOpener } from '../../hub/agent-console-opener.js'
import { figmaFileKeyOf, figmaViewTarget } from '../../sessions/figma-mcp.js'
import { PRODUCT_TAB } from '../../shared/browser.js'
import { fieldsOf } from '../../shared/read-value.js'
import { refuse } from '../../shared/result.js'
import type { Caller } from '../../shared/tools.js'
import type { ShellWebContents } from '../../shell/shell.js'
import { watchPerson } from '../../tools/person-use.js'
import { REFUSED } from '../outside/outside-reading.js'
import { runStep } from '../run-step.js'
import type { Services } from '../services.js'
import { createToolbarView } from '../views/toolbar-view.js'
import type { BrowserFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

/** The user waits no longer than this for the shop to identify the signed-in member. */
const IDENTITY_MS = 2_000

/** Gives a task its work browser, on the profile of the member and shop that are signed in to its web app. */
export function addBrowser(
  services: Pick<
    Services,
    'shell' | 'window' | 'bridge' | 'config' | 'uiState' | 'pageFile' | 'preloadFile' | 'getTheme'
  >,
  parts: Pick<
    TaskParts,
    'task' | 'runtime' | 'tasks' | 'taskWindow' | 'requests' | 'cleanUp' | 'webApp' | 'shop' | 'ownView' | 'outside'
  >,
): BrowserFeature {
  const { shell, window, config } = services
  const { task, runtime, tasks, taskWindow, requests, cleanUp, webApp, shop, outside } = parts
  /** Member and shop; undefined until the server has responded. */
  let identityKey: string | null | undefined

  function refuseOtherShop() {
    const other = shop.otherShop()
    if (!other) return
    throw browserError(
      'other_shop',
      `이 대화는 '${other.own}' 일을 하는데 화면에는 '${other.shown}' 쇼핑몰이 열려 있어요. '${other.own}' 쇼핑몰을 연 뒤 다시 시도해 주세요.`,
    )
  }

  const fetchCafe24Credentials: FetchCafe24Credentials = async ({ signal, forAgent }) => {
    if (forAgent) refuseOtherShop()
    const response = await shop.link.request('/api/desktop/cafe24-login', { method: 'POST', signal })
    const credentials = await readCafe24Credentials(response)
    // Right after a switch the profile may still be that of the previous member or shop.
    if (identityKey !== `${credentials.memberId}:${credentials.tenantId}`) {
      throw browserError('identity_changing', '렌필드 계정·쇼핑몰을 바꾸는 중이에요. 잠시 뒤 다시 시도해 주세요.')
    }
    // The user may have opened another one meanwhile.
    if (forAgent) refuseOtherShop()
    return credentials
  }

  /** Calls with code for a stranger's page. That page may move itself to the shop's, or hold one. */
  const strangersCode = new WeakSet<object>()

  /** Asks the user before the agent runs a script or sends a file, once the conversation has read a stranger's page. */
  async function refusal(tool: string, args: Record<string, unknown>, { signal }: Caller) {
    const page = panel.host.list().find(({ tabId }) => tabId === args.tabId)?.url ?? ''
    const isUpload = tool === 'browser_act' && args.action === 'upload'
    // With the user's login it could do all that the shop's own page does. A stranger's page runs its own anyway.
    const isPageScript = tool === 'browser_act' && args.code !== undefined && outside.isOwnPage(page)
    if (args.code !== undefined && !isPageScript) strangersCode.add(args)
    if (tool !== 'browser_run' && !isUpload && !isPageScript) return null
    const use = isUpload
      ? { kind: 'upload', rawInput: { files: args.files, page } }
      : { kind: isPageScript ? 'page-script' : 'script', rawInput: { ...args, page } }
    const call = { toolCallId: '', title: tool, status: 'pending', ...use } as const
    return (await outside.allows(call, signal)) ? null : REFUSED
  }

  const isInChat = () => runtime.chatPage?.isFocused() ?? false
  const toolbar = createToolbarView(services, parts.ownView, isInChat, (isWriting) => panel.noteUse(isWriting))
  const panel = createBrowserPanel({
    shell,
    window,
    webView: webApp.view,
    toolbar,
    isInChat,
    createDriver: createBrowserDriver,
    initialScope: services.uiState.browserScope(),
    hostOptions: {
      searchOrigin: config.searchOrigin,
      onAgentPage: (url, { isReviewer }) => isReviewer || outside.notePage(url),
      codeRule: (args) =>
        strangersCode.has(args) ? (url) => !(outside.isAsking() && outside.isOwnPage(url)) : undefined,
    },
    refusal,
    version: shell.app.getVersion(),
    fetchCafe24Credentials,
    cafe24LoginUrl: config.cafe24LoginUrl,
    figmaFileKeyOf,
    onContextChange: (context) => task.sendToChat('agent.onBrowserContext', context),
    onStateChange(state) {
      toolbar.draw(state)
      if (tasks.isActive(runtime)) taskWindow.send('agent.onBrowserState', state)
    },
  })
  cleanUp.push(panel.dispose)
  const isAgents = () => false
  /** The last thing that the user has done in the chat. With it she may have emptied the message box, but not sent it. */
  let isWriting = false
  watchPerson(runtime.chatPage!, isAgents, (writes) => (isWriting = writes) && panel.noteUse(false))

  /** A tab that opens before the member is known would be lost when the panel switches to the member's profile. */
  async function waitForIdentity() {
    if (identityKey !== undefined) return
    shop.identity.check()
    await withTimeout(shop.identity.settled(), IDENTITY_MS, '렌필드 서버가 제때 답하지 않았어요.').catch((error) =>
      console.warn('[browser] 로그인을 확인하지 못했어요:', error.message),
    )
  }

  async function act(action: unknown) {
    const { type } = fieldsOf(action)
    if (type === 'new-tab') await waitForIdentity()
    const answer = await panel.act(action)
    const hasArrived = (type === 'open' || type === 'navigate') && answer.status === 'succeeded'
    if (hasArrived && toolbar.isFocused()) panel.focusTab()
    return answer
  }

  const openAgentConsole = createAgentConsoleOpener({
    async execute(tool, args, actor) {
      await waitForIdentity()
      const outcome = await panel.host.execute(tool, args, actor)
      const tabId = outcome.data?.tabId
      if (outcome.status === 'succeeded') panel.selectTab(tabId)
      return outcome
    },
    openExternal: (url) => void shell.shell.openExternal(url),
  })

  requests.handle('browser.getState', panel.state)
  requests.handle('browser.act', (_event, action) => act(action))
  requests.handle('agent.browserAction', (_event, action) => act(action))
  requests.on('agent.toggleBrowser', () => void waitForIdentity().then(panel.toggle))
  requests.on('agent.openBrowser', panel.show)
  requests.handle('agent.browserContext', panel.context)
  requests.on('agent.draftChanged', (_event, hasDraft) => hasDraft || isWriting || panel.endUse())
  requests.handle('agent.selectBrowser', (_event, reference) => {
    // A stored message's reference has no revision: it matches its tab while that is open.
    const { tabId, scopeRevision } = fieldsOf(reference)
    const isLive = scopeRevision === undefined || panel.contextFor(tabId, scopeRevision)
    if (isLive && panel.selectTab(tabId)) return { ok: true }
    return refuse('참조한 페이지 탭이 닫혔거나 고객사가 바뀌었어요.')
  })

  return {
    layout(area) {
      panel.layout(area)
      panel.setVisible(true)
    },
    hide: () => panel.setVisible(false),
    activate: () => taskWindow.send('agent.onBrowserState', panel.state()),
    updateTheme: toolbar.updateTheme,
    pages() {
      const page = panel.activeTab() ? panel.shownPage() : webApp.page
      return [toolbar.shownPage(), page].filter((shown) => shown && !shown.isDestroyed()) as ShellWebContents[]
    },
    pagesInUse: panel.pagesInUse,
    noteUse: panel.noteUse,
    endUse: panel.endUse,
    showWebApp: () => void panel.selectTab(PRODUCT_TAB),
    openAgentConsole,
    setIdentity(key) {
      identityKey = key
      panel.setScope(key && `${new URL(config.wrenfieldUrl).origin}:${key}`)
    },
    restart: panel.restart,
    mcpServerEntry: panel.mcpServerEntry,
    captureBrowserContext: (reference) => captureBrowserContext(panel, reference),
    browserContextPrefix: (tab) => browserContextPrefix(panel, tab, outside.isStrangersPage),
    saveCookies: panel.saveCookies,
    begin: panel.begin,
    cancel: panel.cancel,
    observe({ update }) {
      const target = figmaViewTarget(update)
      if (target) void runStep('figma', () => panel.showFigma(target))
    },
  }
}
