import type { BrowserContext } from './browser.js'
import type { TaskCardEvent } from './task-cards.js'

/** A file on disk, or a pasted picture in base64. */
export type ChatAttachment = FileAttachment | { kind: 'data'; data: string; name: string; mime?: string }
export interface FileAttachment {
  kind: 'path'
  path: string
  name: string
}

export interface ChatSendOptions {
  /** The agent may read the shop's screen. */
  screen?: boolean
  /** null: no page; absent: the work browser's current page. */
  browser?: BrowserContext | null
  taskCardEvent?: TaskCardEvent | null
}

/**
 * `closed` is set when the session ended during the turn: false means that the request can be sent again. `notice`: what
 * the user should know about a turn that she has stopped.
 */
export type PromptRunResult =
  { stopReason: string; notice?: string; error?: undefined } | { error: string; closed?: boolean }
