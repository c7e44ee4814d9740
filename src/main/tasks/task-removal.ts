/*
 * Deletes a task: checks whether it may go, removes the stored conversation, then closes its
 * runtime if one is open and clears its turn ledger, folders, partition and worktree. The stored
 * conversation goes first, so a removal that is refused there leaves everything else as it was. Of
 * the cleanups, the worktree step alone is awaited before the result returns.
 */
import { rm } from 'node:fs/promises'
import type { TaskWorktreeManager } from '../../ade/task-worktree.js'
import type { TurnLedger } from '../../review/turn-ledger.js'
import { runStep } from '../../runtime/run-step.js'
import type { Services } from '../../runtime/services.js'
import { attachmentsFolder, taskFolder } from '../../runtime/task-folder.js'
import { clearTaskPartition } from '../../runtime/views/task-partition.js'
import { isTaskId } from '../../shared/ids.js'
import { messageOf } from '../../shared/message-of.js'
import { type Result, refuse } from '../../shared/result.js'
import type { TaskOpener } from './task-opener.js'
import type { TaskRegistry } from './task-registry.js'

interface TaskRemovalDependencies extends Pick<Services, 'conversations' | 'shell' | 'userDataDir'> {
  tasks: TaskRegistry
  opener: Pick<TaskOpener, 'isOpening'>
  worktrees: Pick<TaskWorktreeManager, 'checkRemoval' | 'forget'>
  turnLedger: Pick<TurnLedger, 'remove'>
}

const NOT_FOUND = '대화를 찾지 못했어요.'

/** Why a task can't be deleted now; null when it can. */
function refusalOf({ tasks, opener }: TaskRemovalDependencies, id: string): string | null {
  const runtime = tasks.runtimeById(id)
  if (opener.isOpening(id)) return '작업을 여는 중이에요. 준비가 끝난 뒤 다시 시도해 주세요.'
  if (tasks.hasChildTasks(id)) return '하위 작업이 있어 상위 작업을 지울 수 없어요.'
  // A runtime that is already closed doesn't block the removal, whatever busy() says.
  if (runtime && !runtime.closed && runtime.busy()) return '실행 중인 작업은 지울 수 없어요. 먼저 작업을 중지해 주세요.'
  if (runtime && runtime === tasks.activeRuntime) {
    return '지금 열고 있는 작업은 지울 수 없어요. 새 작업을 시작한 뒤 지워 주세요.'
  }
  return null
}

function checkRemoval(dependencies: TaskRemovalDependencies, id: unknown): Result {
  if (!isTaskId(id)) return refuse(NOT_FOUND)
  // The lookup of child tasks throws when a stored conversation can't be read, and the worktree
  // check can object only by throwing, as its return value is ignored. Both become a refusal,
  // before anything is deleted.
  try {
    const refusal = refusalOf(dependencies, id)
    if (refusal) return refuse(refusal)
    dependencies.worktrees.checkRemoval(id)
    return { ok: true }
  } catch (error) {
    return refuse(messageOf(error))
  }
}

/** Deletes a conversation, and closes its task when that is open in the background. */
export async function removeTask(dependencies: TaskRemovalDependencies, id: unknown): Promise<Result> {
  const { tasks, conversations } = dependencies
  const allowed = checkRemoval(dependencies, id)
  // Other ids were refused above; the second test narrows the type from unknown.
  if (!allowed.ok || !isTaskId(id)) return allowed
  const removed = conversations.remove(id)
  if (!removed.ok) return removed
  const runtime = tasks.runtimeById(id)
  if (runtime) {
    // Keeps its page from saving the conversation again.
    runtime.deleted = true
    // Taken out of the set first, so the list broadcast below no longer contains it.
    tasks.runtimes.delete(runtime)
    runtime.dispose()
  }
  void runStep('review', () => dependencies.turnLedger.remove(id))
  for (const folderOf of [taskFolder, attachmentsFolder]) {
    void runStep('task folder', () => rm(folderOf(dependencies.userDataDir, id), { recursive: true, force: true }))
  }
  clearTaskPartition(dependencies.shell, id).catch((error) =>
    console.warn('[tasks] 지운 작업의 로그인을 정리하지 못했어요:', error.message),
  )
  tasks.broadcastTaskState()
  // Comes after the broadcast, so the rail drops the task without waiting for the worktree.
  await runStep('worktree', () => dependencies.worktrees.forget(id))
  return removed
}
