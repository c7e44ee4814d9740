import { fieldsOf } from '../../shared/read-value.js'
import type { AgentUpdate } from '../../shared/sessions.js'
import { planEntries } from '../claude/tool-info.js'

/**
 * OpenCode stores its to-do list with a tool and sends no plans. Returns the plan that such a completed call has set.
 */
export function planOfTodos(update: AgentUpdate): AgentUpdate | null {
  if (update.sessionUpdate !== 'tool_call_update' || update.status !== 'completed') return null
  const { todos } = fieldsOf(fieldsOf(update.rawOutput).metadata)
  return Array.isArray(todos) ? { sessionUpdate: 'plan', entries: planEntries(todos) } : null
}

/** OpenCode reports a command as completed whatever its exit code. Other agents report such a call as failed. */
export function withExitStatus(update: AgentUpdate): AgentUpdate {
  if (update.sessionUpdate !== 'tool_call_update' || update.status !== 'completed') return update
  const { exit } = fieldsOf(fieldsOf(update.rawOutput).metadata)
  return typeof exit === 'number' && exit !== 0 ? { ...update, status: 'failed' } : update
}
