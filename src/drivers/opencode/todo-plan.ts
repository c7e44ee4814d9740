import type { AgentUpdate } from '../../shared/sessions.js'
import { planEntries } from '../claude/tool-info.js'

/**
 * OpenCode stores its to-do list with a tool and sends no plans. Returns the plan that such a completed call has set.
 */
export function planOfTodos(update: AgentUpdate): AgentUpdate | null {
  if (update.sessionUpdate !== 'tool_call_update' || update.status !== 'completed') return null
  const { metadata } = (update.rawOutput ?? {}) as { metadata?: { todos?: unknown } }
  return Array.isArray(metadata?.todos) ? { sessionUpdate: 'plan', entries: planEntries(metadata.todos) } : null
}
