import { fieldsOf } from '../../shared/read-value.js'
import type { AgentUpdate, SubagentStatus } from '../../shared/sessions.js'

/** OpenCode reports a subagent only as a call of its tool "task", which lasts as long as the subagent works. */
export function createSubagentTracker(emit: (update: AgentUpdate) => void) {
  /** The names of the running ones, by call id. */
  const running = new Map<string, string>()

  const report = (id: string, name: string, status: SubagentStatus) =>
    emit({ sessionUpdate: 'subagent_activity', subagent: { id, name, status } })

  return {
    observe(update: AgentUpdate) {
      if (update.sessionUpdate !== 'tool_call_update') return
      const { toolCallId: id, status, title } = update
      const known = running.get(id)
      if (known === undefined && status === 'in_progress' && fieldsOf(update.rawInput).subagent_type) {
        running.set(id, title ?? '')
        report(id, title ?? '', 'running')
      } else if (known !== undefined && (status === 'completed' || status === 'failed')) {
        running.delete(id)
        report(id, known, status)
      }
    },
    /** The turn has ended, and its subagents with it. */
    stop() {
      for (const [id, name] of running) report(id, name, 'stopped')
      running.clear()
    },
  }
}
