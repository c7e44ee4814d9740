import { canDragTask, type SubagentEntry, type TaskItem } from '../../shared/tasks.js'
import { relativeTime } from '../shared/relative-time.js'
import { type AgentIdentity, agentIdentity } from './agent-identity.js'

/** Everything that a task row shows, so that a row is redrawn only when one of these values has changed. */
export interface TaskRow {
  id: string
  title: string
  status: string
  statusText: string
  agent: AgentIdentity | null
  details: string
  time: string
  /** Tooltip and accessible description. */
  label: string
  active: boolean
  pinned: boolean
  hasUnseenResult: boolean
  canDrag: boolean
  canReorder: boolean
  /** Whether its children are shown; null when it has none. */
  expanded: boolean | null
}

export interface SubagentRow {
  name: string
  status: string
  statusText: string
  agent: AgentIdentity
  details: string
  label: string
}

const joined = (parts: unknown[]) => parts.filter(Boolean).join(' · ')

export function taskRow(
  task: TaskItem,
  at: {
    activeId: string | null
    isPinnedList: boolean
    isRoot: boolean
    expanded: boolean | null
    /** The list has tasks for other shops, too. */
    namesShop: boolean
  },
): TaskRow {
  const agent = task.vendor || task.model ? agentIdentity(task) : null
  const canReorder = at.isPinnedList && at.isRoot
  const workspace = task.isolated ? '별도 작업 공간' : task.projectId ? '프로젝트 폴더' : null
  const trouble = task.worktreeError ? '복구 필요' : null
  return {
    id: task.id,
    title: task.title,
    status: task.status,
    statusText: task.statusText,
    agent,
    // Omits what the headings and the parent above the row already show.
    details: joined([
      // First, since a narrow row cuts off the end.
      trouble,
      at.namesShop && task.tenantName,
      at.isRoot && task.parentTaskId && '하위 작업',
      !at.isPinnedList && task.pinned && '고정',
      task.statusText,
      at.isPinnedList && task.projectName,
      task.isolated && workspace,
    ]),
    time: relativeTime(task.updatedAt),
    label: joined([
      task.title,
      task.tenantName,
      agent?.title,
      task.projectName,
      workspace,
      task.worktreePath,
      trouble,
      task.statusText,
      canReorder && '끌어서 고정 순서 바꾸기',
    ]),
    active: task.active || task.id === at.activeId,
    pinned: task.pinned,
    hasUnseenResult: task.unseen && task.status !== 'waiting',
    canDrag: canDragTask(task),
    canReorder,
    expanded: at.expanded,
  }
}

const SUBAGENT_STATUS: Record<string, [status: string, text: string]> = {
  running: ['running', '실행 중'],
  paused: ['paused', '일시정지'],
  completed: ['completed', '완료'],
  failed: ['error', '실패'],
  stopped: ['stopped', '중단됨'],
}

export function subagentRow(entry: SubagentEntry): SubagentRow {
  const [status, statusText] = SUBAGENT_STATUS[entry.status] ?? ['idle', '상태 확인 중']
  const name = entry.name?.trim() || '서브에이전트'
  const detail = entry.detail?.trim()
  const agent = agentIdentity(entry)
  return {
    name,
    status,
    statusText,
    agent,
    details: joined([statusText, detail]),
    label: joined([name, statusText, agent.title, detail]),
  }
}
