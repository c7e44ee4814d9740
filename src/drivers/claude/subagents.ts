import type { AgentUpdate, SubagentRecord, SubagentStatus } from '../../shared/sessions.js'

/** Tools of Claude that start a subagent. */
export const AGENT_TOOLS: ReadonlySet<string> = new Set(['Agent', 'Task'])

/** The type of a task that is a subagent. */
const AGENT_TASK_TYPE = 'local_agent'
const DEFAULT_SUBAGENT_NAME = '서브에이전트'
const MAX_SUBAGENT_TASKS = 200
const MAX_AGENT_TOOL_LINKS = 100
const MAX_PENDING_AGENT_EVENTS = 32
/** How long a start without a known tool call is held. */
const PENDING_AGENT_TTL_MS = 30_000
const SUBAGENT_NAME_MAX = 120
const SUBAGENT_DETAIL_MAX = 300

type Fields = Readonly<Record<string, unknown>>

/** Returns an agent's text as one short line. */
export function plainText(value: unknown, max: number): string {
  if (typeof value !== 'string') return ''
  const line = value
    .replace(/[\u0000-\u001f\u007f]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  return line.length > max ? `${line.slice(0, max - 1)}…` : line
}

/** Returns what a call of the agent tool contains about its subagent, without the prompt, which is private. */
export function agentToolLink(input: Fields | null | undefined) {
  return {
    name: plainText(input?.name, SUBAGENT_NAME_MAX),
    subagentType: plainText(input?.subagent_type, SUBAGENT_NAME_MAX),
    model: plainText(input?.model, SUBAGENT_NAME_MAX),
    description: plainText(input?.description, SUBAGENT_DETAIL_MAX),
  }
}

interface SubagentTaskEntry {
  id: string
  name: string
  model: string
  /** What it was started for. */
  purpose: string
  detail: string
  status: SubagentStatus
  subagentType: string
  /** The tool call that started this task. Null if another task already has it. */
  toolId: string | null
}
/**
 * A change that a message reports. An empty detail keeps the previous one, or at the end, when that is only the last
 * progress, the purpose.
 */
interface Change {
  status?: SubagentStatus
  detail: string
}
interface PendingAgentStart {
  start: { task_id: string; tool_use_id: string; description: string }
  changes: Change[]
  expiresAt: number
}

const isActive = ({ status }: { status?: SubagentStatus }) => status === 'running' || status === 'paused'
const isFinal = (change: Change) => change.status !== undefined && !isActive(change)
const isId = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value !== '' && value.length <= longest && !/[\u0000-\u001f\u007f]/.test(value)

const NOTICE_STATUS = new Map<unknown, SubagentStatus>([
  ['completed', 'completed'],
  ['failed', 'failed'],
  ['stopped', 'stopped'],
])
const TASK_PATCH_STATUS = new Map<unknown, SubagentStatus>([
  ['running', 'running'],
  ['paused', 'paused'],
  ['completed', 'completed'],
  ['failed', 'failed'],
  ['killed', 'stopped'],
])

/** Parses the change that a message reports for a running task; null if there is none. */
function readChange({ subtype, summary, last_tool_name: tool, status, patch }: Fields): Change | null {
  const summaryLine = plainText(summary, SUBAGENT_DETAIL_MAX)
  if (subtype === 'task_progress') {
    const toolName = plainText(tool, SUBAGENT_NAME_MAX)
    return { detail: summaryLine || (toolName && `${toolName} 실행 중`) }
  }
  if (subtype === 'task_notification') {
    const final = NOTICE_STATUS.get(status)
    return final ? { status: final, detail: summaryLine } : null
  }
  if (typeof patch !== 'object' || patch === null) return null
  const { status: patchStatus, description, error } = patch as Fields
  const change: Change = {
    status: TASK_PATCH_STATUS.get(patchStatus),
    detail: plainText(description, SUBAGENT_DETAIL_MAX),
  }
  if (isFinal(change)) change.detail = plainText(error, SUBAGENT_DETAIL_MAX) || change.detail
  return change.status || change.detail ? change : null
}

/**
 * Tracks the subagents of one session. Claude reports several types of tasks; a task is a subagent if its type says so,
 * or if it was started by a call of the agent tool. Start and call may arrive in either order, so a start without a
 * type is held, together with its changes, until its call arrives.
 */
export function createSubagentTracker(emit: (update: AgentUpdate) => void, { now = Date.now } = {}) {
  const tasks = new Map<string, SubagentTaskEntry>()
  /** Tool calls without a task yet. */
  const links = new Map<string, ReturnType<typeof agentToolLink>>()
  const owners = new Map<string, SubagentTaskEntry>()
  const pendingStarts = new Map<string, PendingAgentStart>()
  let timer: NodeJS.Timeout | null = null

  const report = ({ id, name, status, model, detail }: SubagentTaskEntry) => {
    const subagent: SubagentRecord = { id, name, status, ...(model && { model }), ...(detail && { detail }) }
    emit({ sessionUpdate: 'subagent_activity', subagent })
  }

  function update(task: SubagentTaskEntry, change: Partial<SubagentTaskEntry>) {
    const changed = Object.entries(change).some(([key, value]) => task[key as keyof SubagentTaskEntry] !== value)
    Object.assign(task, change)
    if (changed) report(task)
  }
  const apply = (task: SubagentTaskEntry, { status = task.status, detail }: Change) => {
    const before = isActive({ status }) ? task.detail : task.purpose || task.detail
    update(task, { status, detail: detail || before })
  }

  function release(toolId: string | null | undefined) {
    if (toolId) pendingStarts.delete(toolId)
    if (pendingStarts.size > 0 || !timer) return
    clearTimeout(timer)
    timer = null
  }

  function dropExpired() {
    for (const [toolId, { expiresAt }] of pendingStarts) if (expiresAt <= now()) release(toolId)
  }

  function armTimer() {
    const [oldest] = pendingStarts.values()
    if (timer || !oldest) return
    timer = setTimeout(
      () => {
        timer = null
        dropExpired()
        armTimer()
      },
      Math.max(0, oldest.expiresAt - now()),
    )
    timer.unref()
  }

  const findPendingStart = (taskId: unknown) =>
    [...pendingStarts.values()].find(({ start }) => start.task_id === taskId)

  function hold(start: PendingAgentStart['start']) {
    if (pendingStarts.size >= MAX_AGENT_TOOL_LINKS) release(pendingStarts.keys().next().value)
    pendingStarts.set(start.tool_use_id, { start, changes: [], expiresAt: now() + PENDING_AGENT_TTL_MS })
    armTimer()
  }

  /** Removes a finished task when the list is full. A running one is never removed: its end would be lost. */
  function makeRoom() {
    if (tasks.size < MAX_SUBAGENT_TASKS) return true
    const finished = [...tasks.values()].find((task) => !isActive(task))
    if (!finished) return false
    tasks.delete(finished.id)
    if (finished.toolId) owners.delete(finished.toolId)
    return true
  }

  function started(message: Fields) {
    const { task_id: taskId, task_type: taskType } = message
    if (!isId(taskId, 128) || message.ambient === true || message.skip_transcript === true || tasks.has(taskId)) return
    dropExpired()
    const toolId = isId(message.tool_use_id, 256) ? message.tool_use_id : null
    const waiting = toolId ? pendingStarts.get(toolId) : undefined
    const sameTask = findPendingStart(taskId)
    const description = plainText(message.description, SUBAGENT_DETAIL_MAX)

    // One task with two tool calls: neither is reliable.
    if (sameTask && sameTask !== waiting) {
      release(sameTask.start.tool_use_id)
      return release(toolId)
    }
    const link = toolId ? links.get(toolId) : undefined
    const startType = plainText(message.subagent_type, SUBAGENT_NAME_MAX)
    if (typeof taskType === 'string' ? taskType !== AGENT_TASK_TYPE : !link && !startType) {
      if (typeof taskType === 'string') return release(toolId)
      if (toolId && !owners.has(toolId) && !waiting) {
        hold({ task_id: taskId, tool_use_id: toolId, description })
      }
      return
    }
    // Two tasks with one tool call: neither is reliable.
    if (waiting && waiting !== sameTask) return release(toolId)

    if (toolId) links.delete(toolId)
    if (!makeRoom()) return
    release(toolId)
    const subagentType = startType === 'fork' ? 'fork' : link?.subagentType || startType
    const purpose = description || waiting?.start.description || link?.description || ''
    const task: SubagentTaskEntry = {
      id: taskId,
      name: link?.name || link?.subagentType || startType || DEFAULT_SUBAGENT_NAME,
      // A fork uses the model of its parent, whatever the call contains.
      model: subagentType === 'fork' ? '' : (link?.model ?? ''),
      purpose,
      detail: purpose,
      status: 'running',
      subagentType,
      toolId: toolId && !owners.has(toolId) ? toolId : null,
    }
    tasks.set(taskId, task)
    if (task.toolId) owners.set(task.toolId, task)
    report(task)
    for (const change of waiting?.changes ?? []) if (isActive(task)) apply(task, change)
  }

  function changed(message: Fields) {
    const { task_id: taskId } = message
    const change = readChange(message)
    if (!change || typeof taskId !== 'string') return
    const task = tasks.get(taskId)
    if (task) {
      if (isActive(task)) apply(task, change)
      return
    }
    dropExpired()
    const changes = findPendingStart(taskId)?.changes
    if (!changes || changes.some(isFinal)) return
    if (changes.length >= MAX_PENDING_AGENT_EVENTS) changes.shift()
    changes.push(change)
  }

  return {
    /** Records a call of the agent tool by the main agent. */
    rememberAgentTool(toolId: string, input: Fields | null | undefined) {
      if (!toolId || toolId.length > 256) return
      dropExpired()
      const link = agentToolLink(input)
      const owner = owners.get(toolId)
      if (owner) {
        const isFork = link.subagentType === 'fork' || owner.subagentType === 'fork'
        update(owner, {
          name: link.name || link.subagentType || owner.name,
          model: isFork ? '' : link.model || owner.model,
          purpose: owner.purpose || link.description,
          detail: owner.detail || link.description,
        })
        return
      }
      if (!links.has(toolId) && links.size >= MAX_AGENT_TOOL_LINKS) links.delete(links.keys().next().value!)
      links.set(toolId, link)
      const waiting = pendingStarts.get(toolId)
      if (waiting) started(waiting.start)
    },

    /** Handles a "system" message about a task. */
    observe(message: Fields) {
      if (message.subtype === 'task_started') started(message)
      else changed(message)
    },

    /** The agent has exited, so its running subagents have stopped. */
    stop() {
      for (const task of tasks.values()) if (isActive(task)) apply(task, { status: 'stopped', detail: '' })
      for (const map of [tasks, links, owners, pendingStarts]) map.clear()
      release(null)
    },
  }
}
