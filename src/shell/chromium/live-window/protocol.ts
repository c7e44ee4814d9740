import type { ContextMenuParams, MenuItem } from '../../shell.js'

/**
 * The messages between the live window's server in the app and its clients, the pages that draw the window. Records are
 * sent as JSON, pictures as binary messages: a header of three 32-bit integers (view, sequence number, and 1 for a
 * picture that is smaller than its view and must be stretched), then the picture file.
 */
export const PICTURE_HEADER = 12

export interface Place {
  x: number
  y: number
  width: number
  height: number
}

export interface LayoutView extends Place {
  id: number
  visible: boolean
  background: string
}

export interface LayoutWindow {
  id: number
  parentId: number | null
  title: string
  background: string
  width: number
  height: number
  views: LayoutView[]
}

export interface Modifiers {
  alt: boolean
  ctrl: boolean
  meta: boolean
  shift: boolean
}

export type MouseButton = 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward'

export interface PointerInput {
  kind: 'moved' | 'pressed' | 'released'
  /** Relative to the view, in window pixels; outside of it during a drag. */
  x: number
  y: number
  button: MouseButton
  buttons: number
  clicks: number
  modifiers: Modifiers
}

export interface KeyInput {
  down: boolean
  key: string
  code: string
  keyCode: number
  location: number
  repeat: boolean
  /** The text that this key types, if any. */
  text: string
  modifiers: Modifiers
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'

/** A menu item as the client draws it; the server keeps its action. */
export interface MenuLine {
  id: number
  label: string
  shortcut: string
  role?: MenuItem['role']
  kind: 'normal' | 'separator' | 'checkbox' | 'radio' | 'submenu'
  enabled: boolean
  checked: boolean
  lines: MenuLine[]
}

export interface FolderEntry {
  name: string
  folder: boolean
}

export interface Listing {
  path: string
  parent: string | null
  entries: FolderEntry[]
  error: string
}

export interface FileType {
  name: string
  extensions: string[]
}

export type Question =
  | {
      kind: 'message'
      tone: 'none' | 'info' | 'error' | 'question' | 'warning'
      message: string
      detail: string
      buttons: string[]
      defaultId: number
      cancelId: number
    }
  | {
      kind: 'open'
      title: string
      button: string
      folders: boolean
      files: boolean
      several: boolean
      newFolder: boolean
      types: FileType[]
      /** The initial folder. */
      listing: Listing
      selected: string
    }
  | { kind: 'save'; title: string; button: string; listing: Listing; name: string }

/** A form field whose list or calendar is opened by the client's browser instead of the page's. */
export type Picker =
  | {
      kind: 'select'
      groups: { label: string | null; options: { label: string; disabled: boolean }[] }[]
      selected: number
    }
  | { kind: 'value'; type: string; value: string; min: string; max: string; step: string }

/** Reports of the view script. Positions are in window pixels, relative to the view. */
export type ViewReport =
  | { about: 'pointer'; cursor: string; title: string }
  /** The position of the caret; null when no text field has the focus. */
  | { about: 'caret'; place: Place | null; field: Place | null; color: string }
  | { about: 'picker'; id: number; place: Place | null; picker: Picker }
  | { about: 'menu'; params: ContextMenuParams }

export type ToPage =
  | { type: 'layout'; windows: LayoutWindow[]; scale: number; focused: number | null }
  | { type: 'view'; view: number; report: ViewReport }
  | { type: 'menu'; lines: MenuLine[] }
  | { type: 'pop-up-menu'; lines: MenuLine[] }
  | { type: 'question'; id: number; question: Question }
  | { type: 'listing'; id: number; listing: Listing }
  | { type: 'settled'; id: number }
  | { type: 'notice'; id: number; title: string; body: string }
  | { type: 'notice-gone'; id: number }
  | { type: 'clipboard'; text: string; html: string; picture: string }
  | { type: 'fullscreen' }
  | { type: 'ended' }

export type ToApp =
  | {
      type: 'client-state'
      width: number
      height: number
      scale: number
      dark: boolean
      reducedMotion: boolean
      /** The page is visible. */
      visible: boolean
      /** The page has the focus. */
      active: boolean
    }
  | { type: 'drawn'; view: number }
  | { type: 'cursor'; x: number; y: number }
  | { type: 'pointer'; view: number; input: PointerInput }
  | { type: 'leave'; view: number }
  | { type: 'wheel'; view: number; x: number; y: number; deltaX: number; deltaY: number; modifiers: Modifiers }
  | { type: 'key'; input: KeyInput }
  /** The current text of an IME composition; empty when it was cancelled. */
  | { type: 'compose'; text: string }
  | { type: 'commit'; text: string }
  | { type: 'paste'; text: string; html: string; files: string[] }
  | { type: 'drag'; view: number; kind: 'enter' | 'over' | 'leave'; x: number; y: number; files: boolean }
  | { type: 'drop'; view: number; x: number; y: number; text: string; files: string[] }
  | { type: 'picked'; view: number; id: number; value: number | string }
  | { type: 'menu'; id: number; popUp: boolean }
  | { type: 'answer'; id: number; answer: unknown }
  | { type: 'list'; id: number; path: string }
  | { type: 'new-folder'; id: number; path: string; name: string }
  | { type: 'notice'; id: number; clicked: boolean }
  | { type: 'close'; window: number }
