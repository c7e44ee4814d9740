/*
 * Watches a running turn by polling the local service and passes what it finds to the turn's
 * owner. Each round of watchTurn reads the pending permissions and the session states together. A
 * new retry goes to onRetry, and a permission of another session goes to decide, which asks the
 * owner and posts the reply while the loop runs on. hasBegun is a separate single query that needs
 * no watcher.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { messageOf } from '../../shared/message-of.js'
import { listOf } from '../../shared/read-value.js'
import type { PendingToolCall } from '../../shared/sessions.js'
import type { LocalService } from './local-service.js'
import type { RetryStatus } from './retry-status.js'
import { kindOf } from './tool-gate.js'

const POLL_MS = 400
const REPLY_MS = 5_000

interface WaitingPermission {
  id: string
  sessionID: string
  permission: string
  patterns?: string[]
  metadata?: Record<string, unknown>
}

/**
 * A bash call without a command string in its metadata gets its patterns joined: "git add ." and
 * "git commit" become "git add . && git commit".
 */
function toolCallOf({ id, permission, patterns = [], metadata }: WaitingPermission): PendingToolCall {
  const call = { toolCallId: id, status: 'pending', kind: kindOf(permission) } as const
  if (permission !== 'bash') return { ...call, title: [permission, ...patterns].join(' '), rawInput: { ...metadata } }
  const command = typeof metadata?.command === 'string' ? metadata.command : patterns.join(' && ')
  return { ...call, title: command, rawInput: { ...metadata, command } }
}

/** Returns whether a prompt that was sent at that time has reached its conversation; also true when nobody can say. */
export async function hasBegun(
  service: Pick<LocalService, 'request'>,
  { sessionId, cwd }: { sessionId: string; cwd: string },
  sentAt: number,
): Promise<boolean> {
  // An empty conversation gives false; a failed or late lookup gives true.
  const path = `/session/${sessionId}/message?limit=1&directory=${encodeURIComponent(cwd)}`
  return service
    .request<{ info: { time: { created: number } } }[]>(path, path, AbortSignal.timeout(REPLY_MS))
    .then((newest) => newest.some(({ info }) => info.time.created >= sentAt))
    .catch(() => true)
}

/**
 * Polls the local service, until `turnOver`, for what ACP doesn't report: the permission requests of subagents, and
 * that the model didn't answer, so that OpenCode waits and tries again.
 */
export async function watchTurn(
  service: Pick<LocalService, 'request'>,
  { sessionId, cwd }: { sessionId: string; cwd: string },
  owner: { requestPermission(toolCall: PendingToolCall): Promise<boolean>; onRetry(status: RetryStatus): void },
  turnOver: AbortSignal,
) {
  const inFolder = `?directory=${encodeURIComponent(cwd)}`
  // A failed read counts as no news, so one bad round doesn't end the watch.
  const read = <Answer>(path: string) =>
    service.request<Answer>(path + inFolder, path, turnOver).catch((): undefined => undefined)
  // A request may stay listed for many rounds while the user decides, and must be put to her once.
  const seen = new Set<string>()
  let lastAttempt: number | undefined

  async function decide(waiting: WaitingPermission) {
    // An approval that arrives after the turn has ended is sent as a rejection.
    const isAllowed = (await owner.requestPermission(toolCallOf(waiting))) && !turnOver.aborted
    const path = `/permission/${encodeURIComponent(waiting.id)}/reply${inFolder}`
    const body = { reply: isAllowed ? 'once' : 'reject' }
    // Has its own time limit instead of turnOver, so that this late rejection still goes out.
    await service
      .request(path, '거절됨', AbortSignal.timeout(REPLY_MS), { method: 'POST', body })
      .catch((error) => turnOver.aborted || console.warn('[acp] 하위 에이전트에 답하지 못했어요:', messageOf(error)))
  }

  while (await wait(POLL_MS, true, { signal: turnOver }).catch(() => false)) {
    const [permissions, states] = await Promise.all([
      read<WaitingPermission[]>('/permission'),
      read<Record<string, RetryStatus>>('/session/status'),
    ])
    if (turnOver.aborted) return
    const status = states?.[sessionId]
    if (status?.type === 'retry' && status.attempt !== lastAttempt) {
      // Each attempt is reported once. A busy state clears the number, so a later series that
      // starts at 1 again is reported too.
      lastAttempt = status.attempt
      owner.onRetry(status)
    } else if (status?.type === 'busy') lastAttempt = undefined
    for (const waiting of listOf(permissions)) {
      if (waiting.sessionID === sessionId || seen.has(waiting.id)) continue
      seen.add(waiting.id)
      // Not awaited, or an undecided user would hold up the polling.
      void decide(waiting)
    }
  }
}
