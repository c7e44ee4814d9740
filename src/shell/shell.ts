/**
 * The desktop platform as the app uses it: Electron's own names and meanings, and nothing that the app doesn't need.
 * `electron.ts` exports Electron's module; `chromium/` provides the same on plain Node with an installed
 * Chromium. Everything else takes what it needs of this as a parameter.
 */
export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

/** For removing a listener of any event. */
// biome-ignore lint/suspicious/noExplicitAny: it takes what its event brings
export type AnyListener = (...values: any[]) => void

export interface ShellEvent {
  preventDefault(): void
  readonly defaultPrevented: boolean
}

export interface ShellApp {
  readonly isPackaged: boolean
  readonly dock?: { setIcon(icon: string): void; setBadge(text: string): void; hide(): void }
  getVersion(): string
  getAppPath(): string
  getPath(name: 'userData' | 'temp' | 'home' | 'downloads'): string
  setPath(name: 'userData', path: string): void
  /** Whether a screen reader, or something like it, reads the app's pages. */
  isAccessibilitySupportEnabled(): boolean
  whenReady(): Promise<void>
  /** Ends the app in order: before-quit, then the windows close. */
  quit(): void
  /** Ends the app at once, without any event. */
  exit(code?: number): void
  /**
   * Returns false when another running copy of the app uses the same data folder. That one emits `second-instance`, and
   * this one has to end.
   */
  requestSingleInstanceLock(): boolean
  /** Starts the app again once this run has ended. */
  relaunch(): void
  on(event: 'second-instance', listener: () => void): unknown
  on(event: 'window-all-closed', listener: () => void): unknown
  on(event: 'web-contents-created', listener: (event: ShellEvent, webContents: ShellWebContents) => void): unknown
  on(event: 'before-quit', listener: (event: ShellEvent) => void): unknown
  on(
    event: 'child-process-gone',
    listener: (
      event: ShellEvent,
      details: { type: string; reason: string; exitCode: number; name?: string; serviceName?: string },
    ) => void,
  ): unknown
}

export interface ShellCookie {
  name: string
  value: string
  domain?: string
  path?: string
  secure?: boolean
  httpOnly?: boolean
  /** Seconds since the epoch; absent for a cookie that ends with the session. */
  expirationDate?: number
  session?: boolean
  hostOnly?: boolean
  sameSite: 'unspecified' | 'no_restriction' | 'lax' | 'strict'
}

export interface ShellCookies {
  get(filter: { url?: string; name?: string; domain?: string }): Promise<ShellCookie[]>
  set(details: {
    url: string
    name?: string
    value?: string
    domain?: string
    path?: string
    secure?: boolean
    httpOnly?: boolean
    expirationDate?: number
    sameSite?: 'unspecified' | 'no_restriction' | 'lax' | 'strict'
  }): Promise<void>
  remove(url: string, name: string): Promise<void>
  flushStore(): Promise<void>
  on(
    event: 'changed',
    listener: (event: ShellEvent, cookie: ShellCookie, cause: string, removed: boolean) => void,
  ): unknown
  removeListener(
    event: 'changed',
    listener: (event: ShellEvent, cookie: ShellCookie, cause: string, removed: boolean) => void,
  ): unknown
}

export interface PermissionRequestDetails {
  requestingUrl: string
  isMainFrame: boolean
  /** For "media": the microphone, the camera or both. */
  mediaTypes?: ('audio' | 'video')[]
}

export interface PermissionCheckDetails {
  requestingUrl?: string
  isMainFrame: boolean
  mediaType?: 'audio' | 'video' | 'unknown'
}

export interface ShellDownload {
  /** Empty until the user has chosen it. */
  getSavePath(): string
  cancel(): void
  /** "interrupted" comes once, for a download that could go on. It isn't done until it is cancelled, after the event. */
  on(event: 'updated', listener: (event: ShellEvent, state: 'progressing' | 'interrupted') => void): unknown
  once(event: 'done', listener: (event: ShellEvent, state: 'completed' | 'cancelled' | 'interrupted') => void): unknown
}

export interface ShellSession {
  /** The partition's folder; null for one that lives in memory. */
  readonly storagePath: string | null
  readonly cookies: ShellCookies
  readonly protocol: {
    handle(scheme: string, handler: (request: Request) => Response | Promise<Response>): void
  }
  /** Without a handler, every request is granted. */
  setPermissionRequestHandler(
    handler:
      | ((
          webContents: ShellWebContents,
          permission: string,
          callback: (granted: boolean) => void,
          details: PermissionRequestDetails,
        ) => void)
      | null,
  ): void
  /** What a page may do without being asked about. */
  setPermissionCheckHandler(
    handler:
      | ((
          webContents: ShellWebContents | null,
          permission: string,
          requestingOrigin: string,
          details: PermissionCheckDetails,
        ) => boolean)
      | null,
  ): void
  /** Which HID, serial and USB devices a page may use. */
  setDevicePermissionHandler(
    handler: ((details: { deviceType: 'hid' | 'serial' | 'usb'; origin: string }) => boolean) | null,
  ): void
  /** A page starts a download. The user is asked where to save it, unless the listener prevents that. */
  on(
    event: 'will-download',
    listener: (event: ShellEvent, item: ShellDownload, webContents: ShellWebContents) => void,
  ): unknown
  /** Removes the partition's cookies and storage. */
  clearData(): Promise<void>
  /** The system's proxies for an address, such as "PROXY host:8080; DIRECT". */
  resolveProxy(url: string): Promise<string>
}

export interface ShellFrame {
  readonly url: string
}

/** The sender of a page's message. `senderFrame` is null when the frame no longer exists. */
export interface ShellMessageEvent {
  readonly sender: ShellWebContents
  readonly senderFrame: ShellFrame | null
}

export interface ShellSyncMessageEvent extends ShellMessageEvent {
  returnValue: unknown
}

export interface NavigationDetails extends ShellEvent {
  readonly url: string
  readonly isMainFrame: boolean
}

/** What was clicked with the right mouse button. */
export interface ContextMenuParams {
  isEditable: boolean
  selectionText: string
  editFlags: Record<'canUndo' | 'canRedo' | 'canCut' | 'canCopy' | 'canPaste' | 'canSelectAll', boolean>
}

export interface ShellDebugger {
  attach(protocolVersion?: string): void
  detach(): void
  isAttached(): boolean
  sendCommand(method: string, params?: unknown, sessionId?: string): Promise<unknown>
  on(event: 'detach', listener: (event: ShellEvent, reason: string) => void): unknown
  on(
    event: 'message',
    listener: (event: ShellEvent, method: string, params: unknown, sessionId: string) => void,
  ): unknown
  removeListener(event: 'detach' | 'message', listener: AnyListener): unknown
}

export interface ShellImage {
  toPNG(): Buffer
  isEmpty(): boolean
  getSize(): { width: number; height: number }
  /** With only one of them the other follows. */
  resize(size: { width?: number; height?: number }): ShellImage
}

export interface WindowRequest {
  url: string
  /** The URL of the requesting frame; empty when the referrer policy withholds it. */
  referrer: { url: string }
}

/**
 * Refuses a window that a page wants to open, or makes a view of it and answers its page. The options' `webContents` is
 * what the page has opened, for the view's constructor; without it the view has to load the address itself.
 */
export type WindowOpenHandler = (details: WindowRequest) =>
  | { action: 'deny' }
  | {
      action: 'allow'
      outlivesOpener: true
      // biome-ignore lint/suspicious/noExplicitAny: both are a ShellWebContents; see "parent" of a window
      createWindow(options: { webContents?: any; title?: string }): any
    }

export interface NavigationEntry {
  url: string
  title: string
  /** Scroll position and form values, in a form of the platform's own. */
  pageState?: string
}

/** On a destroyed page, everything throws except `id`, `isDestroyed` and the listener methods. */
export interface ShellWebContents {
  /** Stable for the life of the page; never reused. */
  readonly id: number
  readonly session: ShellSession
  /** Its `executeJavaScript` runs at once. */
  readonly mainFrame: ShellFrame & Pick<ShellWebContents, 'executeJavaScript'>
  readonly debugger: ShellDebugger
  isDestroyed(): boolean
  /** Runs the page's `beforeunload` handler only with `waitForBeforeUnload`. The page may then stay open. */
  close(options?: { waitForBeforeUnload: boolean }): void
  getURL(): string
  getTitle(): string
  loadURL(url: string): Promise<void>
  loadFile(path: string, options?: { hash?: string }): Promise<void>
  /** Closes the boxes of the page's dialogs. They stay when a tool has answered the dialog over the debugger. */
  closeDialogs(): void
  reload(): void
  stop(): void
  isLoading(): boolean
  isLoadingMainFrame(): boolean
  focus(): void
  isFocused(): boolean
  send(channel: string, ...values: unknown[]): void
  /** Waits until the page has loaded a document and has stopped loading: forever, for a file that never arrives. */
  executeJavaScript(code: string, userGesture?: boolean): Promise<unknown>
  /** Of a hidden view the picture may be empty, or the call may fail. */
  capturePage(area?: Rectangle): Promise<ShellImage>
  /** While this is set, the page receives the keys of the menu's shortcuts. */
  setIgnoreMenuShortcuts(ignore: boolean): void
  setZoomLevel(level: number): void
  getZoomLevel(): number
  readonly navigationHistory: {
    canGoBack(): boolean
    canGoForward(): boolean
    goBack(): void
    goForward(): void
    getAllEntries(): NavigationEntry[]
    getActiveIndex(): number
    /** Forgets all entries but the current one. */
    clear(): void
    /** For a page that has loaded nothing yet. Resolves when the entry at `index`, or the last one, has loaded. */
    restore(options: { entries: NavigationEntry[]; index?: number }): Promise<void>
  }
  /** Called for every window that the page wants to open. Without a handler, the window opens. */
  setWindowOpenHandler(handler: WindowOpenHandler): void
  on(
    event: 'will-navigate' | 'will-frame-navigate' | 'will-redirect',
    listener: (details: NavigationDetails) => void,
  ): unknown
  on(
    event: 'did-start-navigation',
    listener: (details: {
      readonly url: string
      readonly isMainFrame: boolean
      readonly isSameDocument: boolean
    }) => void,
  ): unknown
  /** The response code is -1 for a page that no server has sent. */
  on(event: 'did-navigate', listener: (event: ShellEvent, url: string, httpResponseCode: number) => void): unknown
  on(event: 'did-navigate-in-page', listener: (event: ShellEvent, url: string, isMainFrame: boolean) => void): unknown
  on(
    event: 'did-fail-load',
    listener: (event: ShellEvent, code: number, description: string, url: string, isMainFrame: boolean) => void,
  ): unknown
  on(event: 'did-finish-load' | 'dom-ready' | 'did-stop-loading' | 'did-start-loading', listener: () => void): unknown
  /** The page's `beforeunload` handler wants to stay. It does, unless the listener prevents that. */
  on(event: 'will-prevent-unload', listener: (event: ShellEvent) => void): unknown
  /** The page has asked for a text by `prompt()`, which is not supported. The question may be unknown. */
  on(event: 'prompt-canceled', listener: (event: ShellEvent, question: string) => void): unknown
  on(event: 'before-mouse-event', listener: (event: ShellEvent, mouse: { type: string }) => void): unknown
  on(
    event: 'before-input-event',
    listener: (event: ShellEvent, input: { type: string; key: string; control?: boolean; meta?: boolean }) => void,
  ): unknown
  /** The platform itself shows no context menu. Not emitted when the page has prevented it. */
  on(event: 'context-menu', listener: (event: ShellEvent, params: ContextMenuParams) => void): unknown
  on(event: 'page-title-updated', listener: (event: ShellEvent, title: string) => void): unknown
  on(
    event: 'console-message',
    listener: (details: { readonly message: string; readonly level: string }) => void,
  ): unknown
  on(
    event: 'render-process-gone',
    listener: (event: ShellEvent, details: { reason: string; exitCode: number }) => void,
  ): unknown
  on(event: 'unresponsive' | 'destroyed' | 'focus' | 'blur', listener: () => void): unknown
  removeListener(event: string, listener: AnyListener): unknown
}

export interface WebPreferences {
  preload?: string
  partition?: string
  /** Instead of a partition's name. */
  // biome-ignore lint/suspicious/noExplicitAny: a ShellSession; see "parent" of a window
  session?: any
  sandbox?: boolean
  contextIsolation?: boolean
  nodeIntegration?: boolean
  /** False keeps the page of a hidden view "visible", with its animation frames and timers. */
  backgroundThrottling?: boolean
  /** From a page's second dialog on, the user can refuse the next ones, with a control named by the message. */
  safeDialogs?: boolean
  safeDialogsMessage?: string
  /** Unless this is false, the page takes the keyboard focus whenever it navigates. */
  focusOnNavigation?: boolean
}

/** A view as a child of a window. */
export interface ShellArea {
  setBounds(bounds: Rectangle): void
  getBounds(): Rectangle
  setVisible(visible: boolean): void
  getVisible(): boolean
  setBackgroundColor(color: string): void
}

export interface ShellView extends ShellArea {
  readonly webContents: ShellWebContents
}

export interface WindowOptions {
  width?: number
  height?: number
  /** `width` and `height` are those of the content, without the frame. */
  useContentSize?: boolean
  minWidth?: number
  minHeight?: number
  title?: string
  show?: boolean
  backgroundColor?: string
  autoHideMenuBar?: boolean
  icon?: string
  titleBarStyle?: 'default' | 'hidden'
  trafficLightPosition?: { x: number; y: number }
  titleBarOverlay?: { color?: string; symbolColor?: string; height?: number }
  // biome-ignore lint/suspicious/noExplicitAny: a ShellWindow; the compiler can't see that constructors only get windows of their own platform
  parent?: any
  modal?: boolean
  resizable?: boolean
  minimizable?: boolean
  maximizable?: boolean
  fullscreenable?: boolean
}

export interface ShellWindow {
  readonly id: number
  readonly contentView: {
    /** Later views are drawn above earlier ones; adding a view again raises it. */
    addChildView(view: ShellArea): void
    removeChildView(view: ShellArea): void
  }
  isDestroyed(): boolean
  isFocused(): boolean
  isMinimized(): boolean
  restore(): void
  show(): void
  focus(): void
  close(): void
  destroy(): void
  getContentBounds(): Rectangle
  setBackgroundColor(color: string): void
  setTitleBarOverlay(options: { color?: string; symbolColor?: string; height?: number }): void
  /** The window is about to close and stays open when the listener prevents it. */
  on(event: 'close', listener: (event: ShellEvent) => void): unknown
  on(event: 'closed' | 'focus' | 'blur' | 'resize' | 'move', listener: () => void): unknown
  /** Windows only: the user logs off, or the computer shuts down. Neither `close` nor `before-quit` follows. */
  on(event: 'session-end', listener: () => void): unknown
  on(event: 'enter-full-screen' | 'leave-full-screen', listener: () => void): unknown
  removeListener(event: string, listener: AnyListener): unknown
}

export interface MessageBoxOptions {
  type?: 'none' | 'info' | 'error' | 'question' | 'warning'
  message: string
  detail?: string
  buttons?: string[]
  defaultId?: number
  cancelId?: number
  /** Closes the box as if the user had cancelled it. */
  signal?: AbortSignal
}

export interface FileFilter {
  name: string
  extensions: string[]
}

export interface OpenDialogOptions {
  title?: string
  defaultPath?: string
  filters?: FileFilter[]
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'createDirectory')[]
}

export interface SaveDialogOptions {
  defaultPath?: string
}

export interface ShellDialog {
  showMessageBox(window: ShellWindow, options: MessageBoxOptions): Promise<{ response: number }>
  showErrorBox(title: string, content: string): void
  showOpenDialog(window: ShellWindow, options: OpenDialogOptions): Promise<{ canceled: boolean; filePaths: string[] }>
  showSaveDialog(window: ShellWindow, options: SaveDialogOptions): Promise<{ canceled: boolean; filePath: string }>
}

export interface MenuItem {
  label?: string
  role?:
    | 'appMenu'
    | 'editMenu'
    | 'windowMenu'
    | 'togglefullscreen'
    | 'undo'
    | 'redo'
    | 'cut'
    | 'copy'
    | 'paste'
    | 'selectAll'
    | 'about'
    | 'services'
    | 'hide'
    | 'hideOthers'
    | 'unhide'
    | 'minimize'
    | 'zoom'
    | 'front'
  type?: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio'
  accelerator?: string
  enabled?: boolean
  checked?: boolean
  visible?: boolean
  click?: () => void
  submenu?: MenuItem[]
}

export interface ShellMenu {
  /** Opens it at the mouse pointer, in the focused window. */
  popup(): void
}

export interface ShellNotification {
  show(): void
  on(event: 'click', listener: () => void): unknown
}

export interface ShellTray {
  setToolTip(text: string): void
  popUpContextMenu(menu?: ShellMenu): void
  on(event: 'click' | 'right-click', listener: () => void): unknown
  destroy(): void
}

/** Sizes and bounds are in points. */
export interface ShellDisplay {
  id: number
  size: { width: number; height: number }
  scaleFactor: number
  bounds: Rectangle
}

export interface SchemePrivileges {
  standard?: boolean
  secure?: boolean
  stream?: boolean
  supportFetchAPI?: boolean
}

export interface Shell {
  readonly app: ShellApp
  readonly BaseWindow: new (options?: WindowOptions) => ShellWindow
  readonly WebContentsView: new (options?: {
    webPreferences?: WebPreferences
    // biome-ignore lint/suspicious/noExplicitAny: a ShellWebContents that a page has opened; see "parent" of a window
    webContents?: any
  }) => ShellView
  readonly session: { readonly defaultSession: ShellSession; fromPartition(partition: string): ShellSession }
  readonly protocol: {
    registerSchemesAsPrivileged(
      schemes: {
        scheme: string
        privileges: SchemePrivileges
      }[],
    ): void
  }
  readonly ipcMain: {
    /** One-way messages. For a synchronous query, the listener sets `returnValue`. */
    on(channel: string, listener: (event: ShellSyncMessageEvent, ...values: unknown[]) => void): unknown
  }
  readonly nativeTheme: {
    themeSource: 'system' | 'light' | 'dark'
    readonly shouldUseDarkColors: boolean
    on(event: 'updated', listener: () => void): unknown
  }
  readonly dialog: ShellDialog
  readonly Menu: {
    buildFromTemplate(items: MenuItem[]): ShellMenu
    setApplicationMenu(menu: ShellMenu | null): void
  }
  readonly shell: {
    openExternal(url: string): Promise<void>
    /** Resolves with an empty string, or with the system's error message. */
    openPath(path: string): Promise<string>
  }
  readonly safeStorage: {
    isEncryptionAvailable(): boolean
    encryptString(text: string): Buffer
    decryptString(data: Buffer): string
  }
  readonly screen: {
    getCursorScreenPoint(): { x: number; y: number }
    getPrimaryDisplay(): ShellDisplay
    /** The display that shows most of the rectangle. */
    getDisplayMatching(rectangle: Rectangle): ShellDisplay
  }
  readonly desktopCapturer: {
    /** A picture of each display, scaled to fit the size in pixels. */
    getSources(options: {
      types: 'screen'[]
      thumbnailSize: { width: number; height: number }
    }): Promise<{ display_id: string; thumbnail: ShellImage }[]>
  }
  readonly systemPreferences: {
    getAnimationSettings(): { shouldRenderRichAnimation: boolean }
    /** macOS only. With `prompt` the system asks the user for the permission. */
    isTrustedAccessibilityClient(prompt: boolean): boolean
    getMediaAccessStatus(media: 'microphone' | 'screen'): string
    askForMediaAccess(media: 'microphone'): Promise<boolean>
  }
  readonly Notification: {
    new (options?: { title?: string; body?: string }): ShellNotification
    isSupported(): boolean
  }
  readonly nativeImage: {
    createFromPath(path: string): ShellImage
  }
  readonly Tray: new (
    // biome-ignore lint/suspicious/noExplicitAny: a ShellImage; see "parent" of a window
    image: any,
  ) => ShellTray
}
