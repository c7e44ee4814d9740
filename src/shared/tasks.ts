import type { SubagentRecord, VendorId } from './sessions.js'
import type { TranscriptItem } from './transcript.js'

/** One stored conversation. Imported records may lack fields or have others. */
export interface ConversationRecord {
  id: string
  vendor: VendorId | null
  model: string | null
  modelName: string | null
  sessionId: string | null
  /** The folder that the session ran in, when the task has been moved to another one since. */
  sessionPath?: string | null
  /** The folder in the task list; null is the marketing workspace. */
  projectId: string | null
  projectPath: string | null
  isolated?: true
  worktreePath?: string
  worktreeBranch?: string
  parentTaskId?: string
  /** Stored before its first message, for a child task or for unsent text; such a record may have no items. */
  relationshipRoot?: true
  pinned: boolean
  tenantId?: string
  tenantName?: string | null
  pinnedAt?: number
  /** Its agent works in the folder of its shop; without this, in the old one for all shops. */
  shopWorkspace?: true
  /** It has read what strangers may have written. Never taken back. */
  readOutside?: true
  /** The member whose agent may read it, from this item on: earlier ones were another member's. */
  memberId?: string
  memberFrom?: number
  createdAt: number
  updatedAt: number
  customTitle?: string
  title: string
  items: TranscriptItem[]
}

export type ConversationMeta = Omit<ConversationRecord, 'items'> & { count: number }

export interface ProjectRecord {
  id: string
  name: string
  /** null for a category folder. */
  path: string | null
  lastUsedAt: number | null
  createdAt: number
  order?: number
}

export interface ProjectView {
  id: string
  name: string
  path: string | null
  order: number | null
  lastUsedAt: number | null
  missing: boolean
}

export type TaskStatus = 'starting' | 'running' | 'waiting' | 'completed' | 'stopped' | 'error' | 'idle'

/** One subagent of a task's agent. */
export interface SubagentEntry extends Omit<SubagentRecord, 'restarted'> {
  /** Of the session that reported it: "claude", "codex", "opencode", "openrouter" or "quorlix". */
  vendor?: string
}

/** The state that a running task reports to the task list. */
export interface TaskRuntimeState {
  id: string
  title: string | null
  vendor: VendorId | null
  model: string | null
  projectId: string | null
  projectPath?: string | null
  parentTaskId: string | null
  /** The shop that it is for. Absent until one is known. */
  tenantName?: string | null
  subagents: SubagentEntry[]
  isolated: boolean
  worktreePath: string | null
  worktreeError: string | null
  pinned: boolean
  status: TaskStatus
  unseen: boolean
  updatedAt: number
}

export interface TaskItem {
  id: string
  title: string
  vendor: string | null
  model: string | null
  projectId: string | null
  projectName: string
  projectPath: string | null
  updatedAt: number
  pinned: boolean
  parentTaskId: string | null
  /** The shop that it is for. */
  tenantName: string | null
  subagents: SubagentEntry[]
  isolated: boolean
  worktreePath: string | null
  worktreeError: string | null
  active: boolean
  status: TaskStatus
  unseen: boolean
  statusText: string
  count: number
}

export interface TaskGroup {
  id: string | null
  name: string
  path: string | null
  missing: boolean
  tasks: TaskItem[]
  latestAt: number
  runningCount: number
  attentionCount: number
}

export interface TaskView {
  activeId: string | null
  active: TaskItem | null
  running: boolean
  runningCount: number
  attentionCount: number
  pinned: TaskItem[]
  groups: TaskGroup[]
  projects: { id: string; name: string; path: string | null; missing: boolean }[]
  total: number
}

export const needsAttention = (task: TaskItem): boolean =>
  task.status === 'waiting' || task.status === 'error' || task.unseen

export const allTasks = (view: TaskView): TaskItem[] => [...view.pinned, ...view.groups.flatMap((group) => group.tasks)]

/** What goes on in all tasks; empty when nothing does. */
export const activityText = ({ runningCount, attentionCount }: Pick<TaskView, 'runningCount' | 'attentionCount'>) =>
  [runningCount > 0 && `${runningCount}개 실행 중`, attentionCount > 0 && `${attentionCount}개 확인 필요`]
    .filter(Boolean)
    .join(' · ')

/** With tasks for several shops, each row names its own. */
export const hasSeveralShops = (tasks: readonly { tenantName?: string | null }[]): boolean =>
  new Set(tasks.map((task) => task.tenantName).filter(Boolean)).size > 1

/** A task in a separate workspace can't be moved: its files are bound to its project. */
export function canDragTask(task: unknown): boolean {
  const { id, isolated } = (task ?? {}) as { id?: unknown; isolated?: unknown }
  return typeof id === 'string' && isolated !== true
}
