import { firstCharacters } from '../shared/cut-text.js'
import { isTaskId } from '../shared/ids.js'
import { fieldsOf, listOf, textOr } from '../shared/read-value.js'
import type { ConversationRecord } from '../shared/tasks.js'
import type { AttachedFile, TranscriptItem } from '../shared/transcript.js'

const UNTITLED = '새 작업'
const TITLE_LENGTH = 60
const CUSTOM_TITLE_LENGTH = 80

/** What a caller passes to save a conversation. Where noted, an omitted field keeps its stored value. */
export interface ConversationChange {
  id: string
  items: TranscriptItem[]
  vendor?: ConversationRecord['vendor']
  model?: string | null
  modelName?: string | null
  /** Kept, together with its path, when omitted. */
  projectId?: string | null
  projectPath?: string | null
  /** Kept when omitted or empty: a session that is still opening has no identifier yet. */
  sessionId?: string | null
  /** The folder that the session runs in. Defaults to the project's. */
  sessionPath?: string | null
  /** This and all below are kept when omitted. */
  isolated?: boolean
  worktreePath?: string | null
  worktreeBranch?: string | null
  /** Accepted only with the first save. */
  parentTaskId?: string
  relationshipRoot?: boolean
  pinned?: boolean
  tenantId?: string
  tenantName?: string | null
  shopWorkspace?: boolean
  readOutside?: boolean
  memberId?: string
  memberFrom?: number
  /** Defaults to now. */
  updatedAt?: number
}

type Stored = Partial<Omit<ConversationRecord, 'items'>>

const oneLine = (text: unknown) =>
  String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()

/** Makes the title of a conversation from the first message. */
export function makeTitle(text: unknown): string {
  const line = oneLine(text)
  return line.length > TITLE_LENGTH ? `${line.slice(0, TITLE_LENGTH - 1)}…` : line
}

const isUserItem = (item: unknown): item is { kind: 'user'; text?: unknown; files?: unknown } =>
  fieldsOf(item).kind === 'user'
export const hasUserItem = (items: unknown): items is TranscriptItem[] => Array.isArray(items) && items.some(isUserItem)

/** `current` is the stored title, which stays: the first messages of a long conversation are no longer stored. */
export function titleFromItems(items: unknown, current = UNTITLED): string {
  const messages = Array.isArray(items) ? items.filter(isUserItem) : []
  const files = messages.flatMap((message) => listOf(message.files) as Partial<AttachedFile>[])
  const fileNames = files.map((file) => !file?.screen && file?.name)
  // A conversation that begins with a picture is named after it until there are words.
  if (current !== UNTITLED && !fileNames.some((name) => name && makeTitle(name) === current)) return current
  const names = [...messages.map(({ text }) => text), ...fileNames]
  return makeTitle(names.find((name) => typeof name === 'string' && name.trim()) || UNTITLED)
}

/** Returns a stored time, or null for an invalid one. */
export function timeOf(value: unknown): number | null {
  const time = Number(value)
  return Number.isFinite(time) && time > 0 ? time : null
}

/** The folder in which the stored session can be resumed. */
export const sessionPathOf = ({ sessionPath, projectPath }: Stored): string | null =>
  textOr(sessionPath === undefined ? projectPath : sessionPath, null)

/** The session's fields in a record that belongs to `projectPath`. */
function sessionFields(sessionId: string | null, sessionPath: string | null, projectPath: string | null) {
  return { sessionId, ...(sessionId && sessionPath !== projectPath && { sessionPath }) }
}

/** Moves a task. Its session stays with the folder that it ran in, for the day on which the task returns. */
export function movedRecord(
  { sessionPath, ...record }: ConversationRecord,
  toId: unknown,
  toPath: unknown,
): ConversationRecord {
  const projectPath = textOr(toPath, null)
  return {
    ...record,
    ...sessionFields(record.sessionId, sessionPathOf({ ...record, sessionPath }), projectPath),
    projectId: textOr(toId, null),
    projectPath,
  }
}

/** Nobody may resume the agent session of another member, and no agent can resume another one's. */
const isOthersSession = (stored: Stored | null, { memberId, vendor }: ConversationChange) =>
  Boolean(stored?.memberId && memberId && stored.memberId !== memberId) || Boolean(vendor && stored?.vendor !== vendor)

/** Returns the record to store: the caller's fields over the stored ones. Null refuses the save. */
export function nextRecord(stored: Stored | null, change: ConversationChange, now: number): ConversationRecord | null {
  const { id, items, parentTaskId } = change
  if (parentTaskId !== undefined) {
    if (!isTaskId(parentTaskId) || parentTaskId === id) return null
    if (stored && stored.parentTaskId !== parentTaskId) return null
  }
  const parent = stored?.parentTaskId || parentTaskId
  const relationshipRoot = change.relationshipRoot === true || stored?.relationshipRoot === true
  const isolated = change.isolated === undefined ? stored?.isolated === true : change.isolated === true
  // An ordinary task gets its file with its first message: one that was only opened leaves no file.
  if (!hasUserItem(items) && !isolated && !parent && !relationshipRoot) return null

  const worktreePath = textOr(change.worktreePath, stored?.worktreePath)
  const worktreeBranch = textOr(change.worktreeBranch, stored?.worktreeBranch)
  const project = change.projectId === undefined ? stored : change
  const projectPath = textOr(project?.projectPath, null)
  const session = change.sessionId
    ? sessionFields(change.sessionId, change.sessionPath === undefined ? projectPath : change.sessionPath, projectPath)
    : sessionFields(
        isOthersSession(stored, change) ? null : stored?.sessionId || null,
        sessionPathOf(stored ?? {}),
        projectPath,
      )
  const customTitle = stored?.customTitle
  return {
    id,
    vendor: change.vendor ?? null,
    model: change.model ?? null,
    modelName: change.modelName ?? null,
    ...session,
    projectId: textOr(project?.projectId, null),
    projectPath,
    ...(isolated && {
      isolated: true,
      ...(worktreePath !== undefined && { worktreePath }),
      ...(worktreeBranch !== undefined && { worktreeBranch }),
    }),
    ...(parent && { parentTaskId: parent }),
    ...(relationshipRoot && { relationshipRoot: true }),
    pinned: typeof change.pinned === 'boolean' ? change.pinned : stored?.pinned === true,
    ...pinnedShop(stored, change, now),
    ...((change.shopWorkspace ?? stored?.shopWorkspace) && { shopWorkspace: true as const }),
    ...((change.readOutside || stored?.readOutside) && { readOutside: true as const }),
    ...memberOf(change.memberId ? change : stored),
    createdAt: stored?.createdAt ?? now,
    updatedAt: timeOf(change.updatedAt) ?? now,
    ...(customTitle && { customTitle }),
    title: customTitle || titleFromItems(items, stored?.title || UNTITLED),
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

const memberOf = (source: Pick<Stored, 'memberId' | 'memberFrom'> | null) =>
  source?.memberId ? { memberId: source.memberId, ...(source.memberFrom && { memberFrom: source.memberFrom }) } : {}

/** Applies the user's title; an empty one restores the title from the first message. */
export function renamedRecord({ customTitle: _, ...record }: ConversationRecord, name: unknown): ConversationRecord {
  const title = firstCharacters(oneLine(name), CUSTOM_TITLE_LENGTH)
  return title ? { ...record, customTitle: title, title } : { ...record, title: titleFromItems(record.items) }
}
