import { fieldsOf, isRecord } from '../shared/read-value.js'
import { type SubagentStatus, VENDOR_IDS } from '../shared/sessions.js'
import type { SubagentEntry } from '../shared/tasks.js'

const VENDORS: readonly string[] = [...VENDOR_IDS, 'openrouter']
const ACTIVE: readonly string[] = ['running', 'paused']
const STATUSES: readonly unknown[] = [...ACTIVE, 'completed', 'failed', 'stopped']

const CONTROL = /[\u0000-\u001f\u007f]/g
export const isActive = ({ status }: { status: string }) => ACTIVE.includes(status)
const isId = (value: unknown): value is string =>
  typeof value === 'string' &&
  value !== '' &&
  value.length <= 128 &&
  value.trim() === value &&
  value.search(CONTROL) < 0

function cleaned(value: unknown, limit: number): string | undefined {
  if (typeof value !== 'string') return undefined
  return value.replace(CONTROL, ' ').trim().slice(0, limit) || undefined
}

/** The subagents of a task's agent, as the task rail shows them. All reported values are untrusted input. */
export function createSubagentActivity({
  limit = 100,
  onChange = () => {},
}: {
  limit?: number
  onChange?(): void
} = {}) {
  const rows = new Map<string, SubagentEntry>()

  function makeRoom(): boolean {
    if (rows.size < limit) return true
    const oldestFinished = [...rows.values()].find((row) => !isActive(row))
    return oldestFinished !== undefined && rows.delete(oldestFinished.id)
  }

  return {
    /**
     * Handles an update of a session with the given vendor. Returns false if it was refused and nothing has changed.
     */
    update(update: unknown, { vendor }: { vendor?: string } = {}): boolean {
      const { sessionUpdate, subagent } = fieldsOf(update)
      if (sessionUpdate !== 'subagent_activity' || !isRecord(subagent)) return false
      const { id } = subagent
      if (!isId(id) || !STATUSES.includes(subagent.status)) return false
      const status = subagent.status as SubagentStatus

      const earlier = rows.get(id)
      const reopens = earlier && !isActive(earlier) && ACTIVE.includes(status)
      // A late progress report doesn't reactivate a finished subagent. Only its own restart does.
      if (reopens && !(status === 'running' && subagent.restarted === true)) return false
      if (!earlier && !makeRoom()) return false

      const values = {
        vendor: vendor && VENDORS.includes(vendor) ? vendor : earlier?.vendor,
        model: cleaned(subagent.model, 120) ?? earlier?.model,
        detail: cleaned(subagent.detail, 300) ?? earlier?.detail,
      }
      const known = Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined))
      rows.set(id, { id, name: cleaned(subagent.name, 120) ?? earlier?.name ?? '하위 에이전트', status, ...known })
      onChange()
      return true
    },

    /** The agent has exited, so its running subagents have stopped. */
    stopRunning() {
      const active = [...rows.values()].filter(isActive)
      for (const row of active) rows.set(row.id, { ...row, status: 'stopped' })
      if (active.length > 0) onChange()
    },

    list: (): SubagentEntry[] => [...rows.values()].map((row) => ({ ...row })),
  }
}
