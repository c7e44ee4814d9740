import type { MenuItem, MessageBoxOptions, OpenDialogOptions, Rectangle, SaveDialogOptions } from '../shell.js'

/** A view as the live window draws it: its place, and a line to its page. */
export interface DrawnView {
  readonly id: number
  /** Within its window's content. */
  readonly bounds: Rectangle
  readonly visible: boolean
  /** A CSS colour; "#00000000" lets the views below show through. */
  readonly background: string
  /** Sends a DevTools command to the view's page. */
  call<Result = unknown>(method: string, parameters?: object): Promise<Result>
  /** Listens to a DevTools event of the view's page; returns the way to stop. */
  on<Event = unknown>(method: string, listener: (event: Event) => void): () => void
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

export interface LiveWindowEvents {
  /** The page that draws the window has another size (content pixels). */
  resize(size: { width: number; height: number }): void
  /** The person at the screen works in this window now, or in none. */
  focus(windowId: number | null): void
  /** A view got the keyboard. */
  focusView(viewId: number | null): void
  /** The person asks to close a window. */
  close(windowId: number): void
}

/** The one page on loopback that shows all windows of the app and passes mouse, keys and composed text on to them. */
export interface LiveWindow {
  /** Holds the random key that lets a browser in. */
  readonly url: string
  /** Called after every change of a window, a view, their order or their places. */
  draw(windows: readonly DrawnWindow[]): void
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
}) => Promise<LiveWindow>
