import type { ToolsItem, TranscriptItem, TranscriptToolCall } from '../transcript.js'

const FINAL = new Set(['completed', 'failed', 'cancelled'])

export const isOpenCall = (call: TranscriptToolCall): boolean => !FINAL.has(call.status)

/** The first line of a call's title: a shell call's title is its whole script. */
export const shortTitle = (call: TranscriptToolCall): string => call.title.trim().split(/\r?\n/, 1)[0] ?? ''

/** The progress of a group of tool calls; `ms` is set once all have ended. */
export function summarizeTools({ calls, startedAt, endedAt }: ToolsItem) {
  const count = (status: string) => calls.filter((call) => call.status === status).length
  const running = calls.filter(isOpenCall).length
  return {
    total: calls.length,
    done: count('completed'),
    failed: count('failed'),
    running,
    ms: running === 0 && endedAt !== null ? endedAt - startedAt : null,
  }
}

export const waitsForUser = (items: readonly TranscriptItem[]) =>
  items.some((item) => item.kind === 'ask' && item.status === 'pending')

/** The line under the conversation while a turn runs. `delay`: what the agent has reported to wait for. */
export function turnActivity(items: readonly TranscriptItem[], delay = ''): string {
  if (waitsForUser(items)) return '답을 기다리는 중…'
  if (delay) return delay
  // Thoughts, and messages that were sent into the running turn or are queued behind it, don't show what the agent is
  // doing.
  const last = items.findLast((item) => item.kind !== 'thought' && !(item.kind === 'user' && item.tag))
  if (last?.kind === 'agent') return '답하는 중…'
  const open = last?.kind === 'tools' ? last.calls.filter(isOpenCall) : []
  if (open.length > 1) return `도구 ${open.length}개 실행 중…`
  if (!open[0]) return '생각하는 중…'
  return `${shortTitle(open[0]) || '도구'} 실행 중…`
}
