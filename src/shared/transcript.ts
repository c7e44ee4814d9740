import type { ReviewResult } from './reviews.js'
import type { AskRequest, PlanEntry, VendorId } from './sessions.js'

/** A conversation's items as they are stored. Names and kinds are a file format. */

export interface AttachedFile {
  name: string
  /** The local path, when the attachment has one. */
  source: string | null
  /** Only on the chip for the read screen. */
  screen?: true
}

export interface BrowserReference {
  tabId: string
  title: string
  hostname: string
}

/** Tag of a message that waits for the end of the running turn. */
export const WAITING = '대기'
/** Tag of a message that went into a running turn. */
export const STEERED = '끼어들기'
/** Tag of a message that no agent will get. */
export const DROPPED = '취소'

export interface UserItem {
  id: string
  kind: 'user'
  text: string
  /** `WAITING`, `STEERED` or `DROPPED`; null once its own turn has started. */
  tag?: string | null
  files?: AttachedFile[]
  browser?: BrowserReference
  /** Its turn is running. A stored one was cut off by the end of the app. */
  running?: true
}

export interface AgentItem {
  id: string
  kind: 'agent'
  markdown: string
  /** The recorded turn that this answer ends. */
  turnId?: string
}

export interface ThoughtItem {
  id: string
  kind: 'thought'
  text: string
}

export interface TranscriptToolCall {
  id: string
  title: string
  toolName: string
  toolKind: string
  status: string
  rawInput: unknown
  artifactPaths: string[]
  assetKeys: string[]
  startedAt: number
  endedAt: number | null
  browserTool?: string
  wrenfieldTool?: string
  videoJobs?: VideoJobState[]
}

/** The state of one video job as the shop's server reports it: the fields that a video card shows. */
export interface VideoJobState {
  jobId: number
  [detail: string]: string | number | boolean | null
}

export interface ToolsItem {
  id: string
  kind: 'tools'
  calls: TranscriptToolCall[]
  startedAt: number
  endedAt: number | null
  turnId?: string
}

export interface PlanItem {
  id: string
  kind: 'plan'
  entries: PlanEntry[]
}

export interface AskItem {
  id: string
  kind: 'ask'
  askId: string
  request: AskRequest
  status: 'pending' | 'answered' | 'cancelled'
  answerText: string | null
}

export interface ReviewItem {
  id: string
  kind: 'review'
  reviewId: string
  turnIds: string[]
  /** Who reviews. */
  vendor?: VendorId
  status: 'running' | 'done' | 'failed' | 'cancelled'
  result: ReviewResult | null
  reason: string | null
  message?: string
  dismissed: boolean
}

/** A line of the app's own below a turn: it was cut off there. */
export interface NoteItem {
  id: string
  kind: 'note'
  text: string
}

export type TranscriptItem = UserItem | AgentItem | ThoughtItem | ToolsItem | PlanItem | AskItem | ReviewItem | NoteItem
