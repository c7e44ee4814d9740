/*
 * Turns stored conversations, live states and folders into the single view that the interface
 * draws, and moves a stored task between folders. `buildTaskView` first merges the two sources by
 * id, then finds the folder and status of each merged record, and files the resulting item under a
 * group or among the pins while it updates the group's counters. Sorting comes last, when the
 * lists and the latest times are complete. Input lists may be missing or hold malformed entries;
 * those without a string id are skipped.
 */
import { basename } from 'node:path'
import { type AgentStatus, FAILED_STATUSES } from '../shared/app-state.js'
import { onDemand } from '../shared/on-demand.js'
import { listOf, textOr } from '../shared/read-value.js'
import { type Result, refuse } from '../shared/result.js'
import {
  type ConversationMeta,
  needsAttention,
  type ProjectView,
  type TaskGroup,
  type TaskItem,
  type TaskRuntimeState,
  type TaskStatus,
  type TaskView,
} from '../shared/tasks.js'
import type { ConversationStore } from './conversation-store.js'
import type { ProjectRegistry } from './projects.js'

export { canDragTask } from '../shared/tasks.js'

/**
 * The keys also serve as the list of known statuses: `taskStatus` ignores a status that isn't
 * among them.
 */
const STATUS_TEXT: Readonly<Record<TaskStatus, string>> = {
  starting: '시작 중',
  running: '실행 중',
  waiting: '입력 필요',
  completed: '완료',
  stopped: '중단됨',
  error: '실행 실패',
  idle: '대기',
}
/**
 * Names the section with the `null` id, and also stands in where a task has neither a named
 * project nor a usable path.
 */
const MARKETING = '마케팅 작업공간'
export const TASK_NOT_FOUND = '작업을 찾지 못했어요.'
const collator = onDemand(() => new Intl.Collator())

export interface TaskViewInput {
  conversations?: ConversationMeta[]
  /** In the registry's order. */
  projects?: ProjectView[]
  activeConversationId?: string | null
  turnRunning?: boolean
  agentStatus?: AgentStatus
  runtimeStates?: Partial<TaskRuntimeState>[]
  /** Identifiers of pinned tasks, the top one first. */
  pinOrder?: string[]
}

/** A stored conversation, a running task, or both in one. */
type MergedTask = { id: string } & Partial<Omit<ConversationMeta, 'id' | 'isolated'>> &
  Partial<Omit<TaskRuntimeState, 'id'>>

const hasId = (value: { id?: unknown } | null | undefined): value is { id: string } => typeof value?.id === 'string'
const isRunning = (task: TaskItem) => task.status === 'starting' || task.status === 'running'

/** Builds the one record that the task rail and the title bar draw. */
export function buildTaskView(input: TaskViewInput = {}): TaskView {
  const activeId = input.activeConversationId ?? null
  const projects = listOf(input.projects).filter(hasId) as ProjectView[]
  // Filled with the registered folders first, so that a folder without tasks still gets its
  // section.
  const groups = new Map<string | null, TaskGroup>()
  const pinned: TaskItem[] = []
  for (const project of projects) groups.set(project.id, newGroup(project.id, project))

  // Holds pinned and unpinned tasks alike; the totals and the active task are taken from here.
  const items: TaskItem[] = []
  for (const record of mergeTasks(input).values()) {
    const project = projectOf(record, projects)
    // A removed folder keeps its section under its path's name. A removed category has no name left.
    const groupId = project?.id ?? ((record.projectPath && record.projectId) || null)
    const task = taskItem(record, { project, groupId, activeId, status: taskStatus(record, input) })
    // Unregistered groups are created when their first task turns up, and that task's path gives
    // the group its name. Later tasks with the same group id don't rename it.
    const group = groups.get(groupId) ?? newGroup(groupId, project, record)
    groups.set(groupId, group)
    group.latestAt = Math.max(group.latestAt, task.updatedAt)
    if (isRunning(task)) group.runningCount++
    if (needsAttention(task)) group.attentionCount++
    // A pinned task leaves its folder's list, but still counts there.
    const list = task.pinned ? pinned : group.tasks
    list.push(task)
    items.push(task)
  }

  // Registered folders keep the order they came in. The remaining groups follow, latest activity
  // first, with the name deciding between equal times.
  const registered = new Set<string | null>(projects.map((project) => project.id))
  const others = [...groups.values()].filter((group) => !registered.has(group.id))
  others.sort((a, b) => b.latestAt - a.latestAt || collator().compare(a.name, b.name))
  for (const group of groups.values()) group.tasks.sort(compareTasks)

  const runningCount = items.filter(isRunning).length
  return {
    activeId,
    active: (activeId !== null && items.find((task) => task.id === activeId)) || null,
    running: runningCount > 0,
    runningCount,
    attentionCount: items.filter(needsAttention).length,
    pinned: sortPinned(pinned, listOf(input.pinOrder)),
    groups: [...projects.map((project) => groups.get(project.id)!), ...others],
    projects: projects.map(({ id, name, path, missing }) => ({
      id,
      name: name || (path && basename(path)) || id,
      path: path ?? null,
      missing: Boolean(missing),
    })),
    total: items.length,
  }
}

/** A running task's state has priority over the stored record, except for what only the user changes. */
function mergeTasks({ conversations, runtimeStates }: TaskViewInput): Map<string, MergedTask> {
  // Starts from the stored records, so the map also contains conversations that aren't running. A
  // live state with the same id then overrides them field by field.
  const merged = new Map<string, MergedTask>()
  for (const saved of listOf(conversations)) if (hasId(saved)) merged.set(saved.id, saved)
  for (const state of listOf(runtimeStates)) {
    if (!hasId(state)) continue
    const saved = merged.get(state.id)
    // An `undefined` field means that the state has nothing to say, and spreading it would wipe
    // out the stored value. `null` passes the filter and does override.
    const live = Object.fromEntries(Object.entries(state).filter(([, value]) => value !== undefined))
    // The pin and the count come from the stored record when there is one. A task without a record
    // takes its pin from the live state and has a count of 0.
    merged.set(state.id, {
      ...saved,
      ...live,
      id: state.id,
      pinned: Boolean((saved ?? (state as MergedTask)).pinned),
      count: saved?.count ?? 0,
    })
  }
  return merged
}

function projectOf({ projectId, projectPath }: MergedTask, projects: ProjectView[]): ProjectView | undefined {
  // A project id decides alone: if it is no longer registered, the path isn't tried. The caller
  // then sees no project and can give the removed folder its own section.
  if (projectId) return projects.find((project) => project.id === projectId)
  return projectPath ? projects.find((project) => project.path === projectPath) : undefined
}

function projectName(project: ProjectView | undefined, path: unknown): string {
  if (project?.name) return project.name
  // `basename` of `/` is empty, in which case the path itself is the name.
  return (typeof path === 'string' && (basename(path) || path)) || MARKETING
}

const newGroup = (id: string | null, project?: ProjectView, record?: MergedTask): TaskGroup => ({
  id,
  name: id === null ? MARKETING : projectName(project, record?.projectPath),
  path: project?.path ?? textOr(record?.projectPath, null),
  missing: Boolean(project?.missing),
  tasks: [],
  latestAt: 0,
  runningCount: 0,
  attentionCount: 0,
})

function taskStatus(record: MergedTask, { activeConversationId, turnRunning, agentStatus }: TaskViewInput): TaskStatus {
  // `hasOwn` keeps out names inherited from `Object.prototype`, such as `toString`, which a plain
  // `in` check would accept.
  if (record.status && Object.hasOwn(STATUS_TEXT, record.status)) return record.status
  // From here on the status is inferred from the turn and the agent, which belong to the active
  // conversation, so other tasks are idle. A running turn outranks a failed agent.
  if (record.id !== activeConversationId) return 'idle'
  if (turnRunning) return 'running'
  return agentStatus && FAILED_STATUSES.includes(agentStatus) ? 'error' : 'idle'
}

function taskItem(
  record: MergedTask,
  at: { project: ProjectView | undefined; groupId: string | null; activeId: string | null; status: TaskStatus },
): TaskItem {
  const { project, status } = at
  // The worktree's path and error are passed on just for isolated tasks; for others they become
  // `null` even if the record has them.
  const isolated = record.isolated === true
  const unseen = Boolean(record.unseen)
  return {
    id: record.id,
    title: textOr(record.title, '').trim() || '새 작업',
    vendor: textOr(record.vendor, null),
    model: textOr(record.model, null),
    projectId: at.groupId,
    projectName: projectName(project, record.projectPath),
    projectPath: project?.path ?? textOr(record.projectPath, null),
    updatedAt: Number(record.updatedAt) || 0,
    pinned: Boolean(record.pinned),
    parentTaskId: textOr(record.parentTaskId, null),
    tenantName: textOr(record.tenantName, null),
    subagents: listOf(record.subagents),
    isolated,
    worktreePath: isolated ? textOr(record.worktreePath, null) : null,
    worktreeError: isolated ? textOr(record.worktreeError, null) : null,
    active: record.id === at.activeId,
    status,
    unseen,
    statusText: STATUS_TEXT[status] + (unseen && status !== 'waiting' ? ' · 미확인' : ''),
    count: record.count ?? 0,
  }
}

/**
 * Newest first; equal times fall back to the title.
 */
const compareTasks = (a: TaskItem, b: TaskItem) => b.updatedAt - a.updatedAt || collator().compare(a.title, b.title)

/** Tasks that the user has placed come first, in that order. */
function sortPinned(tasks: TaskItem[], order: unknown[]): TaskItem[] {
  // Duplicates must go before ranking, or a later copy would overwrite the rank of the first.
  // `ghost`, `b`, `b` becomes two ids, which gives `b` rank 1.
  const ids = [...new Set(order)]
  const ranks = new Map(ids.map((id, rank) => [id, rank]))
  // A task that isn't in the order ranks behind the listed ones: with two ids it gets 2. Such
  // tasks tie and are then sorted by time.
  const rankOf = (task: TaskItem) => ranks.get(task.id) ?? ids.length
  return tasks.sort((a, b) => rankOf(a) - rankOf(b) || compareTasks(a, b))
}

/** Moves a stored task into a folder, or out of every folder. */
export function moveTaskRecord(
  conversations: Pick<ConversationStore, 'head' | 'setProject'>,
  projects: Pick<ProjectRegistry, 'get'>,
  { id, toFolderId = null }: { id: string; toFolderId?: string | null },
): Result {
  const record = conversations.head(id)
  if (!record) return refuse(TASK_NOT_FOUND)
  if (record.isolated === true) return refuse('별도 작업 공간은 옮길 수 없어요.')
  // A `null` target means out of every folder and needs no lookup, which keeps it apart from an id
  // that isn't registered.
  const folder = toFolderId === null ? null : projects.get(toFolderId)
  if (toFolderId !== null && !folder) return refuse('폴더를 찾지 못했어요.')
  // The id and the path are stored together, because `projectOf` uses the path when a record has
  // no project id.
  const moved = conversations.setProject(id, folder?.id ?? null, folder?.path ?? null)
  return moved.ok ? { ok: true } : refuse(moved.error || '작업 이동을 저장하지 못했어요.')
}
