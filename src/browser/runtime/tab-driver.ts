/** One tab as the command host and the panel use it. `driver/create-browser-driver.ts` implements it. */
import type { BrowserTabInfo } from '../../shared/browser.js'
import type { Caller } from '../../shared/tools.js'
import type { ShellWebContents } from '../../shell/shell.js'

/** Passed to every driver call of one command. */
export interface CommandContext extends Caller {
  signal: AbortSignal
  /** The command is the user's, not the agent's. */
  user: boolean
  /** A navigation is over as soon as the new page is there. */
  untilShown?: boolean
  /** Whether the agent's own code may run in a page with this address. Absent: in every page. */
  mayRunCode?(url: string): boolean
  /** Throws `execution_canceled` when the command may no longer run. */
  check(): void
  /** Checks, then marks the command as started. Called right before the first step that can change the page. */
  willChange(): void
}

export type BrowserDialog = NonNullable<BrowserTabInfo['dialog']>
export type TabInfo = Pick<BrowserTabInfo, 'url' | 'title' | 'dialog'>

export interface SnapshotOptions {
  /** The `snapshotId` of the tab's latest snapshot: asks for the difference to it. */
  since?: string
  ref?: string
  selector?: string
  interactive?: boolean
  maxDepth?: number
  /** In UTF-8 bytes. */
  maxChars?: number
}

export interface BrowserSnapshotItem {
  ref?: string
  role: string
  name: string
  props: Record<string, unknown>
  /** The address of the iframe that holds the element. */
  frame?: string
}

interface Started {
  popup?: { url: string; windowName: string; refused?: true }
  download?: { url: string; suggestedFilename: string }
  /** The action would have left the page, which has unsaved input and refused. */
  unsavedInput?: true
  /** The question of a `prompt()`, which the page got no answer to, or of a `confirm()` that was answered with no. */
  canceledPrompt?: string
}

/** Also reports what an earlier action has started late. */
export type BrowserSnapshot = TabInfo &
  Started & {
    documentGeneration: number
    items: BrowserSnapshotItem[]
    text: string
    mode: 'full' | 'diff'
    snapshotId: string
    removedRefs?: string[]
    diffTruncated?: true
  }

/** The arguments of `browser_act` once the contract has accepted them. The host carries out `navigate` itself. */
export type ActArguments =
  | { action: 'click'; ref: string }
  | { action: 'fill'; ref: string; text: string }
  | { action: 'select'; ref: string; value: string }
  | { action: 'upload'; ref: string; files: string[] }
  | { action: 'press'; key: string; ref?: string }
  | { action: 'scroll'; deltaY: number }
  | { action: 'back' | 'forward' | 'reload' }
  | { action: 'dialog'; accept: boolean; promptText?: string }
  | { action: 'evaluate'; code: string; frame?: string }
  | { action: 'clickText'; text: string; exact?: boolean; selector?: string; nth?: number; frame?: string }
  | { action: 'clickAt'; x: number; y: number }
  | {
      action: 'waitFor'
      selector?: string
      text?: string
      code?: string
      timeoutMs?: number
      intervalMs?: number
      frame?: string
    }

/** The element that received a click made of page events. */
export interface ClickTarget {
  ok: true
  tag: string
  text: string
  href: string
}

/** One entry of the trace that shows how a click succeeded, or why it failed. */
export interface RecoveryStep {
  step: string
  ok: boolean
  code?: string
  target?: ClickTarget
  localX?: number
  localY?: number
  x?: number
  y?: number
}

export type ActResult = Partial<TabInfo> &
  Started & {
    value?: unknown
    isolated?: true
    files?: number
    fileChooserFallback?: true
    x?: number
    y?: number
    matched?: true
    waitedMs?: number
    inputMode?: 'cdp' | 'dom' | 'keyboard'
    verification?: 'verified' | 'unverified'
    target?: ClickTarget
    recovery?: RecoveryStep[]
    documentChanged?: true
  }

/** How a navigation ended. An address without a page, such as a download, leaves the tab as it was. */
export interface Arrival {
  hasPage: boolean
  download?: ActResult['download']
}

/** Failures are thrown: as a `BrowserError`, or without a code when the protocol itself failed. */
export interface TabDriver {
  readonly webContents: ShellWebContents
  info(): TabInfo
  /** Reports also the dialogs of the agent's pop-up or its opener, since they stop both. */
  watchDialogs(related: TabDriver): Promise<void>
  /** A person has typed or clicked in the document since it arrived. */
  isInUse(): boolean
  /** A person has typed in it: it must not be taken away. */
  hasTyped(): boolean
  /** What the page does now may be the answer to a person's click or key. */
  hasJustActed(): boolean
  navigate(url: string, context: CommandContext): Promise<Arrival>
  snapshot(context: CommandContext, options?: SnapshotOptions): Promise<BrowserSnapshot>
  act(args: ActArguments, context: CommandContext): Promise<ActResult>
  /** A PNG in Base64. `cssPerPixel` turns its coordinates into those of `clickAt`; a page that hangs doesn't return it. */
  screenshot(context: CommandContext): Promise<{ png: string; cssPerPixel?: number }>
  /** The agent's turn has ended. */
  rest(): void
  /** Leaves the field that the agent has filled in, and gives the page time to save. */
  untilSaved(): Promise<unknown>
  /** Stops loading and rejects all pending work of the tab at once. After a look, only what loads already is stopped. */
  cancel(isLook?: boolean): void
  close(): void | Promise<void>
}

export interface DriverOptions {
  /** The tab's address, title or dialog may have changed. */
  onChange?: () => void
  /** A person clicks or types in the page. */
  onPersonUse?: (isWriting: boolean) => void
  /** Whether a window that the page asks for will open. */
  mayOpenPopup?: (url: string) => boolean
}

export type CreateBrowserDriver = (webContents: ShellWebContents, options?: DriverOptions) => TabDriver
