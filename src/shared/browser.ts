/** Records of the work browser that its toolbar, the title bar and the chat page draw. */

/** Identifies the web app wherever a tab id is expected. */
export const PRODUCT_TAB = 'wrenfield'
/** Height of the toolbar, in pixels. */
export const BAR_HEIGHT = 52

export interface BrowserTabInfo {
  tabId: string
  profileId: string
  url: string
  title: string
  /** An open script dialog, which blocks the page. */
  dialog?: { type: string; message: string; defaultPrompt?: string }
  sleeping?: true
  /** The user waits for the tab's next page. */
  loading?: true
  owner: 'agent' | 'user'
  /** Whether the agent opened the tab in the current command generation. */
  owned: boolean
  /** A command's outcome is uncertain; the tab waits for its clean-up. */
  blocked: boolean
}

export interface BrowserPanelState {
  opened: boolean
  activeTabId: string
  tabs: BrowserTabInfo[]
  notice: string
  /** The Cafe24 login is offered. */
  cafe24: boolean
}

export interface BrowserPanelAction {
  type: 'new-tab' | 'select' | 'hide' | 'cafe24-login' | 'close' | 'open' | 'navigate' | 'back' | 'forward' | 'reload'
  tabId?: string
  url?: string
}

/** The outcome of a work browser command. "unknown": a change may have happened, so the command must not be repeated. */
export interface BrowserOutcome {
  status: 'succeeded' | 'failed' | 'canceled' | 'unknown'
  code?: string
  message?: string
  data?: Record<string, unknown>
}
export type BrowserActionAnswer =
  BrowserOutcome | { ok: boolean; code?: string; status?: string; message?: string; tabId?: string; url?: string }

/** A request's reference to a work tab. */
export interface BrowserContext {
  tabId: string
  title: string
  url: string
  /** Incremented with every change of member or shop, so that older references no longer match. */
  scopeRevision: number
}
