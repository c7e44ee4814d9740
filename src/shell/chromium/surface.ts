import type {
  ContextMenuParams,
  MenuItem,
  MessageBoxOptions,
  OpenDialogOptions,
  Rectangle,
  SaveDialogOptions,
} from '../shell.js'

/** A connection to the DevTools session of one page. */
export interface PageConnection {
  /** Sends a DevTools command to the page. Positions are in CSS pixels of the page, independent of zoom and scale. */
  call<Result = unknown>(method: string, parameters?: object): Promise<Result>
  /** Listens to a DevTools event of the page. Returns a function that removes the listener. */
  on<Event = unknown>(method: string, listener: (event: Event) => void): () => void
}

/** A view as the live window draws it: its position, and a connection to its page. */
export interface DrawnView extends PageConnection {
  readonly id: number
  /** Within its window's content. */
  readonly bounds: Rectangle
  readonly visible: boolean
  /** A CSS colour; "#00000000" lets the views below show through. */
  readonly background: string
  /** Window pixels for one CSS pixel of the page; 1 when left out. */
  readonly zoom?: number
  /** Nothing has been loaded yet. */
  readonly isBlank?: boolean
  /** One of the app's tools handles the page's file choosers at the moment, so no dialog opens. */
  readonly toolChoosesFiles?: boolean
  readonly ignoresMenuShortcuts?: boolean
}

/** A window of the app. The first one fills the live window page; its children are drawn inside it as sheets. */
export interface DrawnWindow {
  readonly id: number
  readonly parentId: number | null
  readonly title: string
  readonly background: string
  readonly width: number
  readonly height: number
  /** Lowest first. */
  readonly views: readonly DrawnView[]
}

/** The display settings of the system on which a client shows the window. */
export interface DisplaySettings {
  dark: boolean
  reducedMotion: boolean
  /** Device pixels for one window pixel. Views are drawn at the same scale, so that text stays sharp. */
  scale: number
}

export interface LiveWindowEvents {
  /** The page that draws the window has another size (content pixels). */
  resize(size: { width: number; height: number }): void
  /** The focused window has changed; null without any focus. */
  focus(windowId: number | null): void
  /** A view has received the keyboard focus. */
  focusView(viewId: number | null): void
  /** A view was clicked with the right mouse button. */
  contextMenu(viewId: number, params: ContextMenuParams): void
  /** The user has clicked a window's close button. */
  close(windowId: number): void
  displaySettings(displaySettings: DisplaySettings): void
}

/** The page on loopback that shows all windows of the app and forwards mouse, keyboard and IME input to them. */
export interface LiveWindow {
  /** Contains the random key that grants access. */
  readonly url: string
  /** Called after every change of a window or view, their order or their bounds. */
  draw(windows: readonly DrawnWindow[]): void
  /** The pointer's position, in pixels of the main window's content. */
  cursor(): { x: number; y: number }
  focusView(viewId: number): void
  setMenu(items: readonly MenuItem[] | null): void
  /** Opens a menu at the pointer. */
  popUpMenu(items: readonly MenuItem[]): void
  showMessageBox(windowId: number | null, options: MessageBoxOptions): Promise<{ response: number }>
  showOpenDialog(windowId: number, options: OpenDialogOptions): Promise<{ canceled: boolean; filePaths: string[] }>
  showSaveDialog(windowId: number, options: SaveDialogOptions): Promise<{ canceled: boolean; filePath: string }>
  showNotification(text: { title: string; body: string }, onClick: () => void): void
  close(): Promise<void>
}

export type CreateLiveWindow = (options: {
  width: number
  height: number
  events: LiveWindowEvents
  /** For copies of dropped files, which conversations still show after a restart. By default a temporary folder. */
  filesFolder?: string
  /**
   * Opens a page that no window shows, in the same browser as the views. The live window opens its clipboard page
   * there, since all pages of one browser share a clipboard.
   */
  openHiddenPage(url: string): Promise<PageConnection>
}) => Promise<LiveWindow>
