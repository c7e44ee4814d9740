import { EventEmitter } from 'node:events'
import { BRIDGE_CHANNEL } from '../../src/shared/bridge/transport.js'
import type {
  MenuItem,
  MessageBoxOptions,
  Rectangle,
  Shell,
  WindowOpenHandler,
  WindowOptions,
} from '../../src/shell/shell.js'
import { skipOnboarding } from './skip-onboarding.js'

const noBounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 }

const createSession = () => ({
  cookies: Object.assign(new EventEmitter(), { get: async () => [], set: async () => {}, flushStore: async () => {} }),
  storagePath: null,
  on() {},
  setPermissionRequestHandler() {},
  setPermissionCheckHandler() {},
  setDevicePermissionHandler() {},
  clearData: async () => {},
  resolveProxy: async () => 'DIRECT',
  protocol: { handle() {} },
})

/** A page that loads nothing: tests raise its events and read what it was sent. */
export class FakePage extends EventEmitter {
  static last = 0
  readonly id = ++FakePage.last
  readonly sent: unknown[][] = []
  readonly mainFrame = { url: '', executeJavaScript: async (): Promise<unknown> => null }
  readonly session = createSession()
  readonly debugger = Object.assign(new EventEmitter(), { isAttached: () => true, sendCommand: async () => ({}) })
  destroyed = false
  reloads = 0
  /** A person has typed or clicked in it. */
  isInUse = false
  private windowHandler: WindowOpenHandler = () => ({ action: 'deny' })

  constructor(readonly partition?: string) {
    super()
  }
  isDestroyed = () => this.destroyed
  close() {
    if (this.destroyed) return
    this.destroyed = true
    this.emit('destroyed')
  }
  getURL = () => this.mainFrame.url
  getTitle = () => ''
  async loadURL(url: string) {
    this.mainFrame.url = url
  }
  async loadFile(path: string, { hash = '' } = {}) {
    this.mainFrame.url = `file://${path}${hash && `#${hash}`}`
  }
  reload() {
    this.reloads++
  }
  stop() {}
  isLoading = () => true
  isLoadingMainFrame = () => false
  static focused: FakePage | null = null
  focus() {
    FakePage.focused = this
  }
  isFocused = () => FakePage.focused === this
  executeJavaScript = async (): Promise<unknown> => null
  closeDialogs() {}
  zoomLevel = 0
  getZoomLevel = () => this.zoomLevel
  setZoomLevel(level: number) {
    this.zoomLevel = level
  }
  setIgnoreMenuShortcuts() {}
  send(...message: unknown[]) {
    this.sent.push(message)
  }
  setWindowOpenHandler(handler: WindowOpenHandler) {
    this.windowHandler = handler
  }
  openWindow = ({ url }: { url: string }) => this.windowHandler({ url, referrer: { url: '' } })
  /** The payloads of all events with one name that a page has received. */
  received = (name: string) => this.sent.filter(([, target]) => target === name).map(([, , payload]) => payload)
}

export class FakeView {
  readonly webContents: FakePage
  bounds = noBounds
  visible = true
  constructor({ webPreferences = {} }: { webPreferences?: { partition?: string } } = {}) {
    this.webContents = new FakePage(webPreferences.partition)
  }
  setBounds(bounds: Rectangle) {
    this.bounds = bounds
  }
  getBounds = () => this.bounds
  setVisible(visible: boolean) {
    this.visible = visible
  }
  getVisible = () => this.visible
  setBackgroundColor() {}
}

export class FakeWindow extends EventEmitter {
  readonly views: FakeView[] = []
  options: WindowOptions = {}
  content: Rectangle = { x: 100, y: 50, width: 1440, height: 900 }
  destroyed = false
  readonly contentView = {
    addChildView: (view: FakeView) => {
      this.contentView.removeChildView(view)
      this.views.push(view)
    },
    removeChildView: (view: FakeView) => {
      if (this.views.includes(view)) this.views.splice(this.views.indexOf(view), 1)
    },
  }
  isDestroyed = () => this.destroyed
  isFocused = () => true
  minimized = false
  isMinimized = () => this.minimized
  restore() {
    this.minimized = false
  }
  shown = true
  show() {
    this.shown = true
  }
  focus() {}
  getContentBounds = () => this.content
  setBackgroundColor() {}
  close() {
    if (this.destroyed) throw new TypeError('Object has been destroyed')
    if (isPrevented(this, 'close')) return
    this.destroyed = true
    this.emit('closed')
  }
}

/** Emits a preventable event. Returns true if a listener has prevented it. */
export function isPrevented(emitter: EventEmitter, name: string, details: object = {}) {
  let prevented = false
  emitter.emit(name, { ...details, preventDefault: () => (prevented = true) })
  return prevented
}

/** A desktop without a screen, for tests of what the app does with one. */
export function createFakeShell({ userDataDir, firstStart = false }: { userDataDir: string; firstStart?: boolean }) {
  if (userDataDir && !firstStart) skipOnboarding(userDataDir)
  const windows: FakeWindow[] = []
  const ipcMain = new EventEmitter()
  const app = Object.assign(new EventEmitter(), {
    isPackaged: true,
    getVersion: () => '1.2.3',
    getPath: () => userDataDir,
    isAccessibilitySupportEnabled: () => false,
    quits: 0,
    relaunches: 0,
    relaunch: () => void app.relaunches++,
    quit() {
      if (isPrevented(app, 'before-quit')) return
      for (const window of windows) if (!window.destroyed) window.close()
      if (windows.every(({ destroyed }) => destroyed)) app.quits++
    },
  })
  const questions: (MessageBoxOptions & { answer: (response: number) => void })[] = []
  const opened: string[] = []
  /** The menus that were opened. */
  const popped: MenuItem[][] = []
  let applicationMenu: MenuItem[] = []
  const cursor = { x: 0, y: 0 }
  const nativeTheme = Object.assign(new EventEmitter(), { themeSource: 'light', shouldUseDarkColors: false })

  const shell = {
    app,
    BaseWindow: class extends FakeWindow {
      constructor(options: WindowOptions = {}) {
        super()
        this.options = options
        this.shown = options.show !== false
        windows.push(this)
        this.on('closed', () => {
          if (windows.every(({ destroyed }) => destroyed)) app.emit('window-all-closed')
        })
      }
      override close() {
        // As on macOS, whether or not the window then closes.
        for (const sheet of windows) if (sheet.options.parent === this) sheet.shown = false
        super.close()
      }
    },
    WebContentsView: class extends FakeView {
      constructor(options?: { webPreferences?: { partition?: string } }) {
        super(options)
        app.emit('web-contents-created', {}, this.webContents)
      }
    },
    ipcMain,
    session: { defaultSession: createSession(), fromPartition: createSession },
    nativeTheme,
    dialog: {
      showMessageBox: (_window: unknown, options: MessageBoxOptions) =>
        new Promise((resolve) => questions.push({ ...options, answer: (response) => resolve({ response }) })),
      showErrorBox() {},
    },
    Notification: { isSupported: () => false },
    Menu: {
      buildFromTemplate: (items: MenuItem[]) => Object.assign([...items], { popup: () => popped.push(items) }),
      setApplicationMenu(menu: MenuItem[]) {
        applicationMenu = menu
      },
    },
    shell: { openExternal: async (url: string) => void opened.push(url) },
    screen: { getCursorScreenPoint: () => cursor },
    systemPreferences: {
      getAnimationSettings: () => ({ shouldRenderRichAnimation: false }),
    },
  }

  /** Sends a page's request; resolves with the app's response. */
  async function ask(page: FakePage, name: string, ...values: unknown[]) {
    const id = crypto.randomUUID()
    ipcMain.emit(BRIDGE_CHANNEL, { sender: page, senderFrame: page.mainFrame }, name, values, id)
    for (;;) {
      const answer = page.sent.find(([, target]) => target === id)
      if (answer) return answer[2]
      await new Promise(setImmediate)
    }
  }
  const notify = (page: FakePage, name: string, ...values: unknown[]) =>
    void ipcMain.emit(BRIDGE_CHANNEL, { sender: page, senderFrame: page.mainFrame }, name, values)

  /** Presses the keys of a menu item. */
  function press(accelerator: string) {
    const items = applicationMenu.flatMap(({ submenu }) => submenu ?? [])
    items.find((item) => item.accelerator === accelerator)?.click?.()
  }

  return {
    ...{ shell: shell as unknown as Shell, app, windows, questions, opened, popped, cursor, nativeTheme },
    ...{ ask, notify, press },
  }
}
