import type { Services } from '../../runtime/services.js'
import { clearTaskPartition } from '../../runtime/views/task-partition.js'
import { isTaskId } from '../../shared/ids.js'
import type { Result } from '../../shared/result.js'
import type { TaskOpener } from './task-opener.js'
import type { TaskRegistry } from './task-registry.js'

interface Parts extends Pick<Services, 'conversations' | 'shell'> {
  tasks: TaskRegistry
  opener: Pick<TaskOpener, 'isOpening'>
}

/** Why a task can't be deleted now; null when it can. */
function refusalOf({ tasks, opener, conversations }: Parts, id: string): string | null {
  const runtime = tasks.runtimeById(id)
  if (opener.isOpening(id)) return '작업을 여는 중이에요. 준비가 끝난 뒤 다시 시도해 주세요.'
  if (tasks.hasChildTasks(id)) return '하위 작업이 있어 상위 작업을 지울 수 없어요.'
  if (runtime && !runtime.closed && runtime.busy()) return '실행 중인 작업은 지울 수 없어요. 먼저 작업을 중지해 주세요.'
  if (runtime && runtime === tasks.activeRuntime) {
    return '지금 열고 있는 작업은 지울 수 없어요. 새 작업을 시작한 뒤 지워 주세요.'
  }
  // Its files live in a folder that only this record names.
  const stored = conversations.load(id)
  if (!stored?.isolated) return null
  const place = stored.worktreePath ? ` 작업 공간: ${stored.worktreePath}` : ''
  return `별도 작업 공간을 보존하려고 이 대화는 지울 수 없어요.${place}`
}

/** Deletes a conversation, and closes its task when that is open behind another one. */
export function removeTask(parts: Parts, id: unknown): Result {
  const { tasks, conversations } = parts
  if (!isTaskId(id)) return { ok: false, error: '대화를 찾지 못했어요.' }
  try {
    const refusal = refusalOf(parts, id)
    if (refusal) return { ok: false, error: refusal }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
  const removed = conversations.remove(id)
  if (!removed.ok) return removed
  const runtime = tasks.runtimeById(id)
  if (runtime) {
    // Its page may still want to save.
    runtime.deleted = true
    runtime.dispose()
  }
  clearTaskPartition(parts.shell, id).catch((error) =>
    console.warn('[tasks] 지운 작업의 로그인을 정리하지 못했어요:', error.message),
  )
  tasks.broadcastTaskState()
  return removed
}
