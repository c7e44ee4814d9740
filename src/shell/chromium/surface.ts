import type { MenuItem, MessageBoxOptions, OpenDialogOptions, Rectangle, SaveDialogOptions } from '../shell.js'

/** A line to the DevTools session of one page. */
export interface PageLine {
  /** Sends a DevTools command to the page. Places are in CSS pixels of the page, whatever its zoom and scale. */
  call<Result = unknown>(method: string, parameters?: object): Promise<Result>
  /** Listens to a DevTools event of the page; returns the way to stop. */
  on<Event = unknown>(method: string, listener: (event: Event) => void): () => void
}

/** A view as the live window draws it: its place, and a line to its page. */
export interface DrawnView extends PageLine {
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
  /** One of the app's tools answers the page's file choosers for now; the user is not asked. */
  readonly toolChoosesFiles?: boolean
}

/** A window of the app. The first one fills the live window page; its children stand in it as sheets. */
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

/** What the browser that draws the window tells of the system it runs on. */
export interface Surroundings {
  dark: boolean
  reducedMotion: boolean
  /** Device pixels for one window pixel. Views are drawn at the same scale, so that text stays sharp. */
  scale: number
}

export interface LiveWindowEvents {
  /** The page that draws the window has another size (content pixels). */
  resize(size: { width: number; height: number }): void
  /** The person at the screen works in this window now, or in none. */
  focus(windowId: number | null): void
  /** A view got the keyboard. */
  focusView(viewId: number | null): void
  /** The person asks to close a window. */
  close(windowId: number): void
  surroundings(surroundings: Surroundings): void
  /** A menu item was chosen whose role the live window can't carry out itself: zoom and quit. */
  role(role: 'zoomIn' | 'zoomOut' | 'resetZoom' | 'quit', viewId: number | null): void
}

/** The one page on loopback that shows all windows of the app and passes mouse, keys and composed text on to them. */
export interface LiveWindow {
  /** Holds the random key that lets a browser in. */
  readonly url: string
  /** Called after every change of a window, a view, their order or their places. */
  draw(windows: readonly DrawnWindow[]): void
  /** In pixels of the main window's content. */
  cursor(): { x: number; y: number }
  focusView(viewId: number): void
  setMenu(items: readonly MenuItem[] | null): void
  showMessageBox(windowId: number | null, options: MessageBoxOptions): Promise<{ response: number }>
  showOpenDialog(windowId: number, options: OpenDialogOptions): Promise<{ canceled: boolean; filePaths: string[] }>
  showSaveDialog(windowId: number, options: SaveDialogOptions): Promise<{ canceled: boolean; filePath: string }>
  showNotification(text: { title: string; body: string }, on: { click(): void; close(): void }): { close(): void }
  readClipboard(): Promise<string>
  writeClipboard(text: string): Promise<void>
  close(): Promise<void>
}

export type CreateLiveWindow = (options: {
  width: number
  height: number
  events: LiveWindowEvents
  /**
   * Opens a page that no window shows, in the same browser as the views. The live window keeps its clipboard page
   * there, since all pages of one browser share a clipboard.
   */
  openHiddenPage(url: string): Promise<PageLine>
}) => Promise<LiveWindow>
