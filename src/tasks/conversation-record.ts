import { isTaskId } from '../shared/ids.js'
import type { ConversationRecord } from '../shared/tasks.js'
import type { TranscriptItem } from '../shared/transcript.js'

const UNTITLED = '새 작업'
const TITLE_LENGTH = 60
const CUSTOM_TITLE_LENGTH = 80

/** What a caller knows of a conversation when it saves it. Fields left out stay as they are stored, where noted. */
export interface ConversationChange {
  id: string
  items: TranscriptItem[]
  vendor?: ConversationRecord['vendor']
  model?: string | null
  modelName?: string | null
  /** With its path, kept when left out. */
  projectId?: string | null
  projectPath?: string | null
  /** Kept when left out or empty: a session that is still opening has no identifier yet. */
  sessionId?: string | null
  /** This and all below are kept when left out. */
  isolated?: boolean
  worktreePath?: string | null
  worktreeBranch?: string | null
  /** Accepted only with the first save. */
  parentTaskId?: string
  relationshipRoot?: boolean
  pinned?: boolean
  tenantId?: string
  tenantName?: string | null
  /** Now when left out. */
  updatedAt?: number
}

type Stored = Partial<Omit<ConversationRecord, 'items'>>

const textOr = <Other>(value: unknown, other: Other) => (typeof value === 'string' ? value : other)
const oneLine = (text: unknown) =>
  String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()

/** Makes the title of a conversation from the first message. */
export function makeTitle(text: unknown): string {
  const line = oneLine(text)
  return line.length > TITLE_LENGTH ? `${line.slice(0, TITLE_LENGTH - 1)}…` : line
}

const isUserItem = (item: unknown): item is { kind: 'user'; id?: unknown; text?: unknown } =>
  typeof item === 'object' && item !== null && (item as { kind?: unknown }).kind === 'user'
export const hasUserItem = (items: unknown): items is TranscriptItem[] => Array.isArray(items) && items.some(isUserItem)

function titleFromItems(items: unknown): string {
  const first = Array.isArray(items) ? items.find(isUserItem) : undefined
  return first ? makeTitle(first.text) : UNTITLED
}

/** A stored time, or null for what isn't one. */
export function timeOf(value: unknown): number | null {
  const time = Number(value)
  return Number.isFinite(time) && time > 0 ? time : null
}

/** The stored session, as long as the task stays in its folder: resumed elsewhere, it would go on working in the old one. */
export const sessionIn = (stored: Stored | null, projectPath: unknown) =>
  textOr(stored?.projectPath, null) === textOr(projectPath, null) ? stored?.sessionId || null : null

/** What a save stores: the caller's fields over the stored ones. Null refuses the save. */
export function nextRecord(stored: Stored | null, change: ConversationChange, now: number): ConversationRecord | null {
  const { id, items, parentTaskId } = change
  if (parentTaskId !== undefined) {
    if (!isTaskId(parentTaskId) || parentTaskId === id) return null
    if (stored && stored.parentTaskId !== parentTaskId) return null
  }
  const parent = stored?.parentTaskId || parentTaskId
  const relationshipRoot = change.relationshipRoot === true || stored?.relationshipRoot === true
  const isolated = change.isolated === undefined ? stored?.isolated === true : change.isolated === true
  // An ordinary task gets its file with its first message: one that was opened and left empty leaves nothing behind.
  if (!hasUserItem(items) && !isolated && !parent && !relationshipRoot) return null

  const worktreePath = textOr(change.worktreePath, stored?.worktreePath)
  const worktreeBranch = textOr(change.worktreeBranch, stored?.worktreeBranch)
  const project = change.projectId === undefined ? stored : change
  const customTitle = stored?.customTitle
  return {
    id,
    vendor: change.vendor ?? null,
    model: change.model ?? null,
    modelName: change.modelName ?? null,
    sessionId: change.sessionId || sessionIn(stored, project?.projectPath),
    projectId: textOr(project?.projectId, null),
    projectPath: textOr(project?.projectPath, null),
    ...(isolated && {
      isolated: true,
      ...(worktreePath !== undefined && { worktreePath }),
      ...(worktreeBranch !== undefined && { worktreeBranch }),
    }),
    ...(parent && { parentTaskId: parent }),
    ...(relationshipRoot && { relationshipRoot: true }),
    pinned: typeof change.pinned === 'boolean' ? change.pinned : stored?.pinned === true,
    ...pinnedShop(stored, change, now),
    createdAt: stored?.createdAt ?? now,
    updatedAt: timeOf(change.updatedAt) ?? now,
    ...(customTitle && { customTitle }),
    title: customTitle || titleFromItems(items),
    items,
  }
}

function pinnedShop(stored: Stored | null, { tenantId, tenantName }: ConversationChange, now: number) {
  if (typeof tenantId === 'string' && tenantId) {
    return { tenantId, tenantName: textOr(tenantName, null), pinnedAt: stored?.pinnedAt ?? now }
  }
  if (!stored?.tenantId) return {}
  return { tenantId: stored.tenantId, tenantName: stored.tenantName || null, pinnedAt: stored.pinnedAt }
}

/** The record under the name that the user gave; an empty name brings back the one from the first message. */
export function renamedRecord({ customTitle: _, ...record }: ConversationRecord, name: unknown): ConversationRecord {
  const title = [...oneLine(name)].slice(0, CUSTOM_TITLE_LENGTH).join('')
  return title ? { ...record, customTitle: title, title } : { ...record, title: titleFromItems(record.items) }
}
