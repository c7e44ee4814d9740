/*
 * Runs the setup window, a child of the main window, and the login view that can lie on top of its
 * page. `shown` holds the open window and `wrenfieldLoginView` the login, and the other functions
 * work from these two. `open` either creates the window or brings the existing one to the front,
 * and events go to the page through a buffer. Whichever task `setupOwner` names supplies the state
 * and gets the page's requests, so opening or closing a login can change the task behind the page.
 * Late callbacks compare their own window or page with the shared variable before they act.
 */
import type { Services } from '../../runtime/services.js'
import type { SetupWindow } from '../../runtime/setup/setup-window.js'
import type { TaskRuntime } from '../../runtime/task-interfaces.js'
import { createEventBuffer } from '../../runtime/views/event-buffer.js'
import { denyNavigation, guardWebNavigation } from '../../runtime/views/navigation-guard.js'
import { openNewWindowsOutside } from '../../runtime/views/new-windows.js'
import { ABORTED } from '../../runtime/views/offline-page.js'
import { reloadAfterCrash } from '../../runtime/views/reload-after-crash.js'
import type { SetupMode, SetupSection } from '../../shared/bridge/setup.js'
import type { SendEvent } from '../../shared/bridge/tables.js'
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf } from '../../shared/read-value.js'
import { type Result, refuse } from '../../shared/result.js'
import { type ThemeState, themeColors } from '../../shared/theme.js'
import { createLoginJourney } from '../../shared/web-rules.js'
import type { NavigationDetails, ShellView, ShellWebContents, ShellWindow } from '../../shell/shell.js'
import type { TaskRegistry } from '../tasks/task-registry.js'
import { showWindow } from '../window/window-frame.js'

/**
 * The largest size. `SMALLEST` is the lower limit, and between the two the window stays
 * `PARENT_MARGIN` smaller than its parent.
 */
export const SETUP_WINDOW = { width: 980, height: 720 }
const SMALLEST = { width: 760, height: 640 }
const PARENT_MARGIN = 40
/** The setup page's rail and footer stay usable beside and below the login view. */
export const LOGIN_EMBED = { railWidth: 200, footerHeight: 60 }

interface OpenWindow {
  window: ShellWindow
  view: ShellView
  page: ShellWebContents
  /** The mode that the page was last sent; null makes the next `open` send it again. */
  setupMode: SetupMode | null
  send: SendEvent
  hasLoaded: boolean
  /** macOS hides a sheet when its parent is asked to close, also when that then stays. */
  isHidden: boolean
}

/** The one window for onboarding and settings. It shows the task on screen, which also handles its requests. */
export function createSetupWindow(
  services: Pick<
    Services,
    'shell' | 'window' | 'bridge' | 'config' | 'onboarding' | 'getTheme' | 'pageFile' | 'preloadFile'
  >,
  tasks: Pick<TaskRegistry, 'routePage' | 'activeRuntime'>,
  { onOpen, onClosed }: { onOpen(): void; onClosed(): void },
  { platform = process.platform } = {},
) {
  const { shell, window: parent, bridge, config, onboarding, getTheme } = services
  let shown: OpenWindow | null = null
  let wrenfieldLoginView: { view: ShellView; page: ShellWebContents; task: TaskRuntime } | null = null

  /** A login in the window belongs to the task whose cookies it fills, also when another task comes on screen. */
  const setupOwner = () => wrenfieldLoginView?.task ?? tasks.activeRuntime
  const openExternal = (url: string) => void shell.shell.openExternal(url)

  // Without an open window the event is dropped, not kept for the next one.
  const send: SendEvent = (name, ...payload) => shown?.send(name, ...payload)
  function sendState() {
    const state = setupOwner()?.features?.setup.appState()
    if (state) send('agent.onState', state)
  }

  // Places the page over the whole content area and the login beside the rail and above the
  // footer. At 980 by 720 the login gets x 200, width 780 and height 660. The `Math.max` calls
  // keep a very small window from giving negative sizes.
  function layout() {
    if (!shown) return
    const { width, height } = shown.window.getContentBounds()
    const { railWidth, footerHeight } = LOGIN_EMBED
    shown.view.setBounds({ x: 0, y: 0, width, height })
    wrenfieldLoginView?.view.setBounds({
      x: railWidth,
      y: 0,
      width: Math.max(0, width - railWidth),
      height: Math.max(0, height - footerHeight),
    })
  }

  // Shows the login of `task` and resolves once its first load has ended. Without a window,
  // without a web page of the task or with a login already open it does nothing and still answers
  // ok, so ok does not prove that a new view was opened.
  async function openWrenfieldLoginEmbed(task: TaskRuntime): Promise<Result> {
    if (!shown || !task.webAppPage || wrenfieldLoginView) return { ok: true }
    // Uses the session of the task's own web page, so the cookies of the login land where that
    // page reads them.
    const view = new shell.WebContentsView({ webPreferences: { session: task.webAppPage.session } })
    const page = view.webContents
    // Set before the view is laid out and loaded, because `layout`, `drop` and `setupOwner` read
    // it.
    wrenfieldLoginView = { view, page, task }
    view.setBackgroundColor(themeColors(getTheme().wrenfieldResolved).background)
    const allowNavigation = createLoginJourney(config.wrenfieldUrl)
    const guard = (details: NavigationDetails) =>
      guardWebNavigation(details, { fromUrl: page.getURL(), allowNavigation, openExternal })
    page.on('will-navigate', guard)
    page.on('will-redirect', guard)
    openNewWindowsOutside(page, openExternal)
    // A blank view would cover the step's buttons, and no other could be opened.
    const drop = () => wrenfieldLoginView?.page === page && closeWrenfieldLoginEmbed()
    page.on('destroyed', drop)
    page.on('render-process-gone', drop)
    shown.window.contentView.addChildView(view)
    layout()
    try {
      await page.loadURL(new URL('/auth', config.wrenfieldUrl).href)
    } catch (error) {
      // Closing the login during the load can also make `loadURL` fail. Then the record no longer
      // matches and the failure is not reported. An aborted load is passed over too, and the view
      // stays.
      if (wrenfieldLoginView?.page === page && fieldsOf(error).errno !== ABORTED) {
        console.warn('[setup] 로그인 화면을 열지 못했어요:', messageOf(error))
        drop()
        return refuse('렌필드 로그인 화면을 열지 못했어요. 인터넷 연결을 확인하고 다시 눌러 주세요.')
      }
    }
    // Registered only now: a failure of the first load is reported above.
    page.on('did-fail-load', (_event, code, _description, _url, isMainFrame) => {
      // A frame inside the login page may fail without closing the login.
      if (isMainFrame && code !== ABORTED) drop()
    })
    return { ok: true }
  }

  function closeWrenfieldLoginEmbed() {
    if (!wrenfieldLoginView) return
    const { view, page } = wrenfieldLoginView
    // Cleared before the page is closed, since closing fires 'destroyed' and `drop` would
    // otherwise come back here. It also lets `sendState` below use the task on screen again.
    wrenfieldLoginView = null
    // When the window's 'closed' event leads here, there is no view left to remove, only the page
    // to close.
    if (shown && !shown.window.isDestroyed()) {
      shown.window.contentView.removeChildView(view)
      // The view had the focus.
      if (shown.window.isFocused()) shown.page.focus()
    }
    if (!page.isDestroyed()) page.close()
    sendState()
  }

  function create(mode: SetupMode, section?: SetupSection) {
    const room = parent.getContentBounds()
    // Limits each side on its own. A parent 1400 wide gives min(980, max(760, 1360)) = 980, and
    // one 700 wide gives min(980, max(760, 660)) = 760, wider than the parent.
    const sizeOf = (side: 'width' | 'height') =>
      Math.min(SETUP_WINDOW[side], Math.max(SMALLEST[side], room[side] - PARENT_MARGIN))
    const { background } = themeColors(getTheme().controlsResolved)
    const window = new shell.BaseWindow({
      width: sizeOf('width'),
      height: sizeOf('height'),
      useContentSize: true,
      parent,
      modal: platform === 'darwin',
      title: 'Wrenfield Desktop 설정',
      backgroundColor: background,
      autoHideMenuBar: true,
      resizable: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      show: false,
    })
    const view = new shell.WebContentsView({ webPreferences: { preload: services.preloadFile('app') } })
    const page = view.webContents
    // Runs when the page has loaded, and by then `opened` below is set. The first load gets its
    // mode from the hash, so the mode is sent only on later loads.
    const events = createEventBuffer(bridge, page, () => {
      if (shown !== opened) return
      sendState()
      // After a crash the page comes back with the address that it was first loaded with.
      if (opened.hasLoaded && opened.setupMode) send('setup.onMode', opened.setupMode)
      opened.hasLoaded = true
    })
    const opened: OpenWindow = {
      window,
      view,
      page,
      setupMode: mode,
      send: events.send,
      hasLoaded: false,
      isHidden: false,
    }
    // Must come before `layout`, which returns at once while `shown` is null.
    shown = opened
    view.setBackgroundColor(background)
    window.contentView.addChildView(view)
    layout()
    bridge.registerPage(page, 'setup')
    // Passed as a function, so the owner is looked up anew and not fixed to the task of this
    // moment.
    const stopRouting = tasks.routePage(page, setupOwner)
    denyNavigation(page, openExternal)
    reloadAfterCrash(page)

    window.on('resize', layout)
    // The login goes first, while `shown` is still set. After `shown` is null, the load callbacks
    // below see that their window is gone and leave it alone.
    window.on('closed', () => {
      closeWrenfieldLoginEmbed()
      shown = null
      stopRouting()
      if (!page.isDestroyed()) page.close()
      onClosed()
      if (!parent.isDestroyed()) parent.focus()
    })
    // The page has no hash for the other sections, only an event.
    const hash = section === 'voice' ? section : mode
    // Sent before the page is loaded; the buffer holds it until then.
    if (section && section !== 'voice') send('setup.onSection', section)
    page
      .loadFile(services.pageFile('setup'), { hash })
      .catch((error) => {
        if (shown === opened) console.warn('[setup] 설정 화면을 열지 못했어요:', messageOf(error))
      })
      .finally(() => {
        if (shown !== opened) return
        // Runs after a failed load too, so the user gets a window that can be closed instead of
        // nothing at all.
        window.show()
        page.focus()
      })
  }

  // Opens the window or reuses the one that is there. The wanted mode gives way to onboarding
  // until that is completed, and a section counts only in the settings.
  function open(wanted: SetupMode, wantedSection?: SetupSection) {
    if (parent.isDestroyed()) return
    onOpen()
    // Onboarding can't be finished from the settings, and no session starts before it is.
    const mode = onboarding.isCompleted() ? wanted : 'onboarding'
    const section = mode === 'settings' ? wantedSection : undefined
    if (!shown) return create(mode, section)
    sendState()
    // A change of mode also ends a login in progress, as its view would cover the new content.
    if (mode !== shown.setupMode) {
      closeWrenfieldLoginEmbed()
      shown.setupMode = mode
      send('setup.onMode', mode)
    }
    if (section) send('setup.onSection', section)
    shown.isHidden = false
    showWindow(shown.window)
  }

  parent.on('close', () => {
    if (shown && platform === 'darwin') shown.isHidden = true
  })

  const setupWindow: SetupWindow = {
    open,
    // The null differs from any mode, so the page gets 'setup.onMode' even if it already shows
    // onboarding.
    restartOnboarding() {
      if (shown) shown.setupMode = null
      open('onboarding')
    },
    close: () => shown?.window.close(),
    // The window is shown once its page has loaded.
    visibleWindow: () => (shown?.hasLoaded && !shown.isHidden ? shown.window : null),
    // During a login this is true for the task that logs in, also while another one is on screen.
    isOwner: (task) => shown !== null && setupOwner() === task,
    send,
    openWrenfieldLoginEmbed,
    closeWrenfieldLoginEmbed,
    hasLoginEmbed: (task) => wrenfieldLoginView?.task === task,
  }

  return {
    ...setupWindow,
    updateTheme(theme: ThemeState) {
      if (!shown) return
      // The window and its page take the colour of the controls, while the login view takes that
      // of the web page, which may differ.
      const { background } = themeColors(theme.controlsResolved)
      for (const surface of [shown.window, shown.view]) surface.setBackgroundColor(background)
      wrenfieldLoginView?.view.setBackgroundColor(themeColors(theme.wrenfieldResolved).background)
      send('appearance.onChanged', theme)
    },
  }
}
