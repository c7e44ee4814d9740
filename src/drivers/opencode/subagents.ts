import { fieldsOf, textOr } from '../../shared/read-value.js'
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
      const { toolCallId: id, status, rawInput } = update
      const { subagent_type: type, description } = fieldsOf(rawInput)
      const name = running.get(id) ?? textOr(description, '')
      if (status === 'in_progress' && type && !running.has(id)) {
        running.set(id, name)
        report(id, name, 'running')
      } else if ((status === 'completed' || status === 'failed') && running.delete(id)) report(id, name, status)
    },
    /** The turn has ended, and its subagents with it. */
    stop() {
      for (const [id, name] of running) report(id, name, 'stopped')
      running.clear()
    },
  }
}
