import { emptyWindows, guardDownloads } from '../base/guard-downloads.js'
import { SAFE_DIALOGS } from '../base/safe-dialogs.js'
import { messageOf } from '../shared/message-of.js'
import { isWebAddress } from '../shared/web-rules.js'
import type { Rectangle, Shell, ShellSession, ShellView, ShellWebContents, ShellWindow } from '../shell/shell.js'
import { ABORTED, adviceFor } from '../tools/page-load.js'
import { type CookieKeeper, keepSessionCookies } from './browser-session-cookies.js'
import { guardLeaving, type LeavingGuard } from './leaving.js'
import { messageFor } from './runtime/driver/refusals.js'
import type { CreateBrowserDriver, TabDriver } from './runtime/tab-driver.js'

export const BLANK = 'about:blank'
/** Most pages arrive sooner, and need no word about it. */
const WAIT_MS = 400

const NO_PROMPT = '이 페이지의 입력 창은 앱에서 열 수 없어요. 다른 브라우저에서 하세요.'

const TAB_PREFERENCES = {
  sandbox: true,
  contextIsolation: true,
  nodeIntegration: false,
  // A page that the agent loads must not take the keyboard from the chat.
  focusOnNavigation: false,
  ...SAFE_DIALOGS,
}

export interface TabViewsOptions {
  shell: Pick<Shell, 'WebContentsView' | 'safeStorage' | 'dialog'>
  window: ShellWindow
  createDriver: CreateBrowserDriver
}

/** The views of a panel's tabs: pages without a bridge, without permissions, and on the web only. */
export function createTabViews(
  { shell, window, createDriver }: TabViewsOptions,
  listeners: {
    onChange(): void
    onPersonUse(isWriting: boolean): void
    mayOpenPopup(opener: TabDriver): boolean
    onPopup(popup: TabDriver, opener: TabDriver): void
    /** The page is being replaced, or its next one has arrived. */
    onNavigation(tab: TabDriver): void
    /** Shown until the page is left, or with null also afterwards. */
    notice(text: string, tabId?: string | null): void
    /** A page has closed itself. */
    onPageClosed(): void
  },
) {
  const views = new Map<ShellWebContents, ShellView>()
  const guards = new WeakMap<ShellWebContents, LeavingGuard>()
  const waiting = new Set<ShellWebContents>()
  const keepers = new Map<ShellSession, CookieKeeper>()
  /** A page needs a size to be read and clicked, also in a task that is not shown. */
  let bounds: Rectangle = { x: 0, y: 0, width: 1024, height: 720 }

  function keeperOf(session: ShellSession) {
    const known = keepers.get(session)
    if (known) return known
    session.setPermissionRequestHandler((_page, _permission, answer) => answer(false))
    session.setPermissionCheckHandler(() => false)
    session.setDevicePermissionHandler(() => false)
    guardDownloads(session, window, shell.dialog)
    const keeper = keepSessionCookies(session, shell.safeStorage)
    keepers.set(session, keeper)
    return keeper
  }

  /** Reports a page that takes long to arrive. */
  function watchWait(page: ShellWebContents) {
    let timer: NodeJS.Timeout | undefined
    function end() {
      clearTimeout(timer)
      if (waiting.delete(page)) listeners.onChange()
    }
    page.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
      if (!isMainFrame || isSameDocument) return
      clearTimeout(timer)
      timer = setTimeout(() => {
        waiting.add(page)
        listeners.onChange()
      }, WAIT_MS).unref()
    })
    page.on('did-navigate', end)
    page.on('did-stop-loading', end)
    page.on('destroyed', end)
  }

  function openPopup(opener: TabDriver, url: string, webContents?: ShellWebContents) {
    // The view replaces the preferences of the page that it adopts.
    const adopted = { webContents, webPreferences: TAB_PREFERENCES }
    const created = { webPreferences: { ...TAB_PREFERENCES, session: opener.webContents.session } }
    const popup = add(new shell.WebContentsView(webContents ? adopted : created), opener)
    listeners.onPopup(popup, opener)
    if (url !== BLANK) emptyWindows.add(popup.webContents)
    // A failed load is visible in the tab.
    if (!webContents) popup.webContents.loadURL(url).catch(() => {})
    return popup.webContents
  }

  function add(view: ShellView, opener?: TabDriver): TabDriver {
    const page = view.webContents
    view.setVisible(false)
    view.setBounds(bounds)
    // Pages without a background expect white.
    view.setBackgroundColor('#ffffff')
    views.set(page, view)
    keeperOf(page.session)
    window.contentView.addChildView(view)

    watchWait(page)
    // A pop-up counts as blank until its first page has arrived.
    page.on('did-navigate', listeners.onChange)
    page.on('did-navigate', () => listeners.onNavigation(tab))
    page.on('did-navigate', () => emptyWindows.delete(page))
    page.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame && !isSameDocument) listeners.onNavigation(tab)
    })
    page.on('did-fail-load', (_event, code, failure, _url, isMainFrame) => {
      if (!isMainFrame || code === ABORTED || !view.getVisible()) return
      // After a person's click, the platform leaves a white page without a word. Commands report their own failures.
      if (tab.isInUse() || opener?.isInUse()) listeners.notice(adviceFor(failure) ?? messageFor('navigation_failed'))
    })
    page.on('will-navigate', (details) => isWebAddress(details.url) || details.preventDefault())
    const mayOpenPopup = (url: string) => (url === BLANK || isWebAddress(url)) && listeners.mayOpenPopup(tab)
    page.setWindowOpenHandler(({ url }) => {
      if (!mayOpenPopup(url)) return { action: 'deny' }
      return {
        action: 'allow',
        outlivesOpener: true,
        createWindow: ({ webContents }) => openPopup(tab, url, webContents),
      }
    })

    const driver = createDriver(page, {
      onChange: listeners.onChange,
      onPersonUse: listeners.onPersonUse,
      mayOpenPopup,
    })
    const tab: TabDriver = {
      ...driver,
      close() {
        views.delete(page)
        if (!window.isDestroyed()) window.contentView.removeChildView(view)
        return driver.close()
      },
    }
    page.on('prompt-canceled', () => tab.hasJustActed() && listeners.notice(NO_PROMPT, null))
    page.on('destroyed', () => views.has(page) && listeners.onPageClosed())
    guards.set(
      page,
      guardLeaving(page, {
        window,
        dialog: shell.dialog,
        isInUse: driver.isInUse,
        isPersonLeaving: driver.hasJustActed,
        notice: listeners.notice,
      }),
    )
    return tab
  }

  return {
    /** The first page must wait for `ready`: then the profile's saved logins are restored. */
    create(partition: string) {
      const driver = add(new shell.WebContentsView({ webPreferences: { ...TAB_PREFERENCES, partition } }))
      return { driver, ready: keeperOf(driver.webContents.session).ready }
    },

    /** The tab has been waiting for its next page for a while. */
    isWaiting: (page?: ShellWebContents) => page !== undefined && waiting.has(page),
    guardOf: (page: ShellWebContents) => guards.get(page),
    /** The pages in which a person has typed or clicked, of every profile. */
    pagesInUse: () => [...views.keys()].filter((page) => !page.isDestroyed() && guards.get(page)?.isInUse()),

    /** Sets the bounds of every view, and shows at most one. */
    place(area: Rectangle | null, shown: ShellWebContents | null) {
      bounds = area ?? bounds
      for (const [page, view] of views) {
        if (page.isDestroyed()) continue
        view.setBounds(bounds)
        view.setVisible(page === shown)
      }
    },

    /** Writes the logins to the disk; the session cookies synchronously. */
    async saveCookies() {
      for (const keeper of keepers.values()) keeper.save()
      const warn = (error: unknown) => console.warn('[browser] 쿠키를 저장하지 못했어요:', messageOf(error))
      await Promise.all([...keepers.keys()].map(({ cookies }) => cookies.flushStore().catch(warn)))
    },
  }
}
