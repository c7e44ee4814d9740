import { BAR_HEIGHT, type BrowserTabInfo, PRODUCT_TAB } from '../shared/browser.js'
import type { Rectangle, ShellArea } from '../shell/shell.js'
import { REACTION_MS } from '../tools/person-use.js'
import { createPanelPopups } from './panel-popups.js'
import { type BrowserHostOptions, createBrowserHost, type Execute, LOCAL_SCOPE } from './runtime/host.js'
import { partitionOf } from './runtime/tab-registry.js'
import { BLANK, createTabViews, type TabViewsOptions } from './tab-views.js'

const OPENING = '페이지를 여는 중이에요…'

export interface Toolbar {
  /** Null hides it. */
  place(bounds: Rectangle | null): void
  focusAddress(): void
}

export interface PanelTabsOptions extends TabViewsOptions {
  /** The web app's view, which shares the area with the tabs. */
  webView: Pick<ShellArea, 'setBounds' | 'setVisible'>
  toolbar: Toolbar
  isInChat?(): boolean
  /** The profile of tabs that are opened before the signed-in member is known. */
  initialScope?: string | null
  hostOptions?: Pick<BrowserHostOptions, 'searchOrigin' | 'now' | 'onAgentPage' | 'codeRule'>
}

/** Decides what fills a task's web area: the web app or a work tab, as the user or the agent's turn has chosen. */
export function createPanelTabs(options: PanelTabsOptions, onChange: () => void) {
  const { window, webView, toolbar } = options
  let opened = false
  let activeTabId = PRODUCT_TAB
  /** The work tab that `show` brings back. */
  let lastTabId = PRODUCT_TAB
  /** A notice about a tab is shown only while that tab is in front. */
  let notice: { text: string; tabId?: unknown } = { text: '' }
  let bounds: Rectangle | null = null
  let visible = false
  let scopeKey = options.initialScope || LOCAL_SCOPE
  let scopeRevision = 0
  let agentTurn = false
  /**
   * The user has chosen a tab in this turn, or writes in the page on screen: the agent no longer switches, or her next
   * keys would land in its page.
   */
  let userSelected = false
  /** When the user last clicked in the web area, or wrote anywhere: another page would take what she does next. */
  let usedAt = Number.NEGATIVE_INFINITY
  let disposed = false
  let knownTabs = new Set<string>()

  const popups = createPanelPopups({
    getHost: () => host,
    isActive: (id) => id === activeTabId,
    bringToFront: (id, isHers, isOpenerShown) =>
      isHers || (isOpenerShown && (userSelected || !agentTurn)) ? bringToFront(id) : follow(id),
    closeTab,
    // The user may have gone on to the chat since the pop-up was opened.
    focusTab: () => options.isInChat?.() || focusTab(),
    setNotice,
  })
  const views = createTabViews(options, {
    onChange: changed,
    onPersonUse: noteUse,
    mayOpenPopup: (opener) => !disposed && popups.mayOpen(opener),
    onPopup: popups.onOpen,
    onNavigation: (tab) => notice.tabId && host.getTab(String(notice.tabId))?.driver === tab && setNotice(''),
    // A page has something to say only of what is done in it, so it is in front.
    notice: (text, tabId = activeTabId) => setNotice(text, tabId),
    onPageClosed: closeDeadTabs,
  })
  const host = createBrowserHost({
    ...options.hostOptions,
    onChange: changed,
    async createTab({ partition }) {
      const { driver, ready } = views.create(partition)
      await ready
      return driver
    },
    keepTab: (id) => opened && id === activeTabId,
    canSleep: (id) => !popups.keepsAwake(id),
  })

  const isListed = (id: unknown): id is string => typeof id === 'string' && host.getTab(id) !== null
  const list = (): BrowserTabInfo[] =>
    host.list().map((tab) => ({
      ...tab,
      ...((!tab.url || tab.url === BLANK) && { url: BLANK, title: '새 탭' }),
      ...(views.isWaiting(host.getTab(tab.tabId)?.driver?.webContents) && { loading: true }),
    }))
  const activeTab = () => (opened && list().find(({ tabId }) => tabId === activeTabId)) || null
  const activePage = () => (opened && host.getTab(activeTabId)?.driver?.webContents) || null

  /** A pop-up without an address is not empty: its opener writes into it, a packing slip for instance. */
  const showsStartView = () => {
    const tab = activeTab()
    return tab?.url === BLANK && !tab.loading && !popups.isPopup(activeTabId)
  }

  function place() {
    const tab = activeTab()
    const isBlank = showsStartView()
    const bar = Math.min(BAR_HEIGHT, bounds?.height ?? 0)
    const below = bounds && { ...bounds, y: bounds.y + bar, height: bounds.height - bar }
    const shown = visible && bounds !== null
    // On a blank tab the toolbar draws its start view below the bar.
    toolbar.place(shown && opened && bounds ? { ...bounds, height: isBlank ? bounds.height : bar } : null)
    if (bounds && below) webView.setBounds(opened ? below : bounds)
    webView.setVisible(shown && !tab)
    views.place(below, shown && !isBlank ? activePage() : null)
  }

  /** Runs after every change of the host, of a page or of the panel itself. */
  function changed() {
    if (disposed) return
    if (activeTabId !== PRODUCT_TAB && !isListed(activeTabId)) {
      activeTabId = PRODUCT_TAB
      opened = false
    }
    const tabs = host.list()
    for (const { tabId, owner } of tabs) {
      if (knownTabs.has(tabId) || isInUse()) continue
      opened = true
      if (agentTurn && owner === 'agent') activeTabId = tabId
    }
    knownTabs = new Set(tabs.map(({ tabId }) => tabId))
    place()
    onChange()
  }

  function noteUse(isChoice = true) {
    usedAt = performance.now()
    userSelected ||= isChoice
  }
  /** The user has sent her message, and watches what becomes of it, or has gone on to another task. */
  const endUse = () => void (usedAt = Number.NEGATIVE_INFINITY)
  const isInUse = () => userSelected || performance.now() - usedAt < REACTION_MS

  function setNotice(text: string, tabId?: unknown) {
    notice = { text, tabId }
    changed()
  }

  function wakeTab(id: string) {
    const failed = '잠든 탭을 다시 열지 못했어요. 탭을 닫고 다시 열어 주세요.'
    host.touch(id).catch(() => isListed(id) && setNotice(failed, id))
  }

  function bringToFront(id: string) {
    opened = true
    activeTabId = id
    lastTabId = id
    wakeTab(id)
    changed()
  }

  function hide() {
    userSelected = true
    if (isListed(activeTabId)) lastTabId = activeTabId
    opened = false
    activeTabId = PRODUCT_TAB
    changed()
  }

  function show() {
    userSelected = true
    const last = isListed(lastTabId) ? lastTabId : (host.list().at(-1)?.tabId ?? PRODUCT_TAB)
    bringToFront(opened ? activeTabId : last)
  }

  function selectTab(id: unknown) {
    if (id === PRODUCT_TAB) hide()
    else if (!isListed(id)) return false
    else {
      userSelected = true
      bringToFront(id)
    }
    return true
  }

  async function closeTab(id: string, preferred?: string) {
    const ids = host.list().map(({ tabId }) => tabId)
    const at = ids.indexOf(id)
    if (at < 0) return
    popups.forget(id)
    const next = isListed(preferred) ? preferred : (ids[at - 1] ?? ids[at + 1] ?? PRODUCT_TAB)
    if (lastTabId === id) lastTabId = next
    const wasActive = activeTabId === id
    if (wasActive) {
      activeTabId = next
      opened &&= next !== PRODUCT_TAB
    }
    const closed = host.closeUserTab(id)
    if (wasActive) wakeTab(next)
    await closed
  }

  /** Closes the tabs of pages that have closed themselves. Those of another profile follow when it is shown again. */
  function closeDeadTabs() {
    if (disposed) return
    for (const { tabId } of host.list()) {
      if (host.getTab(tabId)?.driver?.webContents.isDestroyed()) popups.closeDeadTab(tabId)
    }
  }

  /** Returns a function that returns true while the panel still belongs to the same member and shop. */
  function watchScope() {
    const revision = scopeRevision
    return () => !disposed && revision === scopeRevision
  }

  function focusAddress() {
    if (visible) toolbar.focusAddress()
  }

  /** Focuses the work tab on screen; returns false when the web app is there. */
  function focusTab() {
    const tab = activeTab()
    const page = activePage()
    if (showsStartView()) focusAddress()
    else if (visible && page && !page.isDestroyed()) page.focus()
    return tab !== null
  }

  async function newTab() {
    if (disposed || window.isDestroyed()) return { ok: false, code: 'window_closed' }
    userSelected = true
    const isCurrent = watchScope()
    const { driver, ready } = views.create(partitionOf(host.binding().profileKey))
    const tabId = host.adoptTab(driver)
    bringToFront(tabId)
    // At once, since the user types without waiting for a page.
    focusAddress()
    const page = driver.webContents
    // An address that was entered meanwhile has priority.
    const isUsed = () => host.getTab(tabId)?.busy !== 0 || ![BLANK, ''].includes(page.getURL())
    const failed = await ready
      .then(() => (isUsed() ? undefined : page.loadURL(BLANK)))
      .then(
        () => false,
        () => !isUsed(),
      )
    if (!isCurrent() || !isListed(tabId)) return { ok: false, code: 'execution_canceled' }
    if (!failed) return { ok: true, tabId }
    setNotice('새 탭을 준비하지 못했어요. 탭을 닫고 다시 열어 주세요.', tabId)
    return { ok: false, code: 'tab_load_failed' }
  }

  /** Shows a tab that the agent works on, unless the user has chosen what to look at. Right after a click it waits. */
  function follow(id: unknown) {
    if (!isInUse() && isListed(id) && activeTab()?.tabId !== id) bringToFront(id)
  }

  const execute: Execute = async (tool, args, actor) => {
    const outcome = await host.execute(tool, args, actor)
    const { tabId, popup } = outcome.data ?? {}
    // A window that the step has opened comes to the front by itself.
    const isAgents = agentTurn && !actor?.user && !actor?.isReviewer
    if (isAgents && outcome.status === 'succeeded' && tool !== 'browser_close' && !popup) follow(tabId)
    return outcome
  }

  function contextFor(tabId: unknown, revision: unknown) {
    const tab = revision === scopeRevision && list().find((listed) => listed.tabId === tabId)
    return tab ? { tabId: tab.tabId, title: tab.title, url: tab.url, scopeRevision } : null
  }

  /** The members that the panel exposes unchanged. */
  const forPanel = {
    host: { ...host, execute },
    layout(area: Rectangle) {
      bounds = area
      if (!disposed) place()
    },
    setVisible(next: boolean) {
      visible = next
      if (!next) endUse()
      if (!disposed) place()
    },
    activeTab,
    /** Null for the web app, and for a blank tab, which the toolbar draws. */
    shownPage: () => (showsStartView() ? null : activePage()),
    pagesInUse: views.pagesInUse,
    noteUse,
    endUse,
    context: () => (opened ? contextFor(activeTabId, scopeRevision) : null),
    contextFor,
    selectTab,
    show,
    toggle() {
      if (opened) hide()
      else if (host.list().length === 0) void newTab()
      else show()
    },
    newTab,
    focusTab,
    saveCookies: views.saveCookies,
    begin() {
      agentTurn = true
      userSelected = false
      host.begin()
    },
  }

  return {
    ...forPanel,
    forPanel,
    /** Sets the first profile. Not part of the construction, since the host reports a change at once. */
    start: () => host.setScope(scopeKey),
    state: () => ({
      opened,
      activeTabId,
      tabs: list(),
      notice: ((notice.tabId ?? activeTabId) === activeTabId && notice.text) || (activeTab()?.loading ? OPENING : ''),
    }),
    isListed,
    /** Navigates a tab for the person; see `go` of its guard. A new or sleeping tab has nothing to lose. */
    go<Result>(id: unknown, start: () => Promise<Result | null>) {
      const page = isListed(id) && host.getTab(id)?.driver?.webContents
      const guard = page ? views.guardOf(page) : undefined
      return guard ? guard.go(start) : start()
    },
    /** For the person's own click: a page with unsaved input asks her first. */
    async closeAsked(id: string) {
      const page = host.getTab(id)?.driver?.webContents
      if (!page || (await views.guardOf(page)?.mayClose())) await closeTab(id)
    },
    watchScope,
    setNotice,
    bringToFront,
    follow,
    hide,
    closeTab,
    cancel() {
      agentTurn = false
      host.cancel()
    },
    /** False when nothing changes. Every reference to a tab is stale from now on. */
    setScope(key: string | null) {
      if ((key || LOCAL_SCOPE) === scopeKey) return false
      scopeKey = key || LOCAL_SCOPE
      scopeRevision += 1
      agentTurn = false
      activeTabId = PRODUCT_TAB
      lastTabId = PRODUCT_TAB
      notice = { text: '' }
      host.setScope(scopeKey)
      closeDeadTabs()
      changed()
      return true
    },
    async dispose() {
      disposed = true
      await Promise.all([views.saveCookies(), host.dispose()])
    },
  }
}

export type PanelTabs = ReturnType<typeof createPanelTabs>
