import type { TaskStatus } from '../shared/tasks.js'

/** What one task is doing, as the rail and the title bar show it, and whether its user has seen the result. */
export function createTaskActivity({
  isVisible,
  onChange = () => {},
  now = Date.now,
  openedAt = now(),
}: {
  isVisible: () => boolean
  onChange?: () => void
  now?: () => number
  /** When a stored task was last active. Opening it doesn't change that. */
  openedAt?: number
}) {
  let status: TaskStatus = 'idle'
  let unseen = false
  let updatedAt = openedAt
  let cancelled = false
  /** How the last turn ended. A restart of the agent changes neither that nor its time. */
  let result: TaskStatus = 'idle'
  const questions = new Set<string>()

  function change(next: TaskStatus, { attention = false } = {}) {
    status = next
    updatedAt = now()
    if (attention && !isVisible()) unseen = true
    onChange()
  }

  return {
    get: () => ({ status, unseen, updatedAt }),
    starting() {
      if (status !== 'starting') result = status === 'completed' || status === 'stopped' ? status : 'idle'
      cancelled = false
      status = 'starting'
      onChange()
    },
    ready() {
      if (status !== 'starting') return
      status = result
      onChange()
    },
    begin() {
      cancelled = false
      unseen = false
      questions.clear()
      change('running')
    },
    ask(id: string) {
      questions.add(id)
      change('waiting', { attention: true })
    },
    answer(id: string) {
      questions.delete(id)
      if (status === 'waiting' && !questions.size) change('running')
    },
    finish(error = false) {
      questions.clear()
      if (cancelled) change('stopped')
      else change(error ? 'error' : 'completed', { attention: true })
    },
    /** An error after the user's stop is part of the stop. */
    fail() {
      if (!cancelled) change('error')
    },
    cancel() {
      cancelled = true
      questions.clear()
      change('stopped')
    },
    /** Marks a hidden task as unseen: something about its result has become known after the turn. */
    news() {
      if (unseen || isVisible()) return
      unseen = true
      onChange()
    },
    seen() {
      if (!unseen || !isVisible()) return
      unseen = false
      onChange()
    },
  }
}

export type TaskActivity = ReturnType<typeof createTaskActivity>
