/*
 * Compares what a conversation's stored record says about its worktree with what the worktree
 * manager finds on disk, and hands the worktree out only when project, path and branch all match.
 * Disagreement throws in both directions: a folder for a task that isn't marked isolated is
 * refused, as is a marked task without a folder.
 */
import { resolve } from 'node:path'
import type { ConversationMeta, ProjectView } from '../shared/tasks.js'
import type { TaskWorktree, TaskWorktreeManager } from './task-worktree.js'

interface IsolationCheck {
  manager: Pick<TaskWorktreeManager, 'resolve'>
  id: string
  record: Pick<ConversationMeta, 'isolated' | 'projectId' | 'projectPath' | 'worktreePath' | 'worktreeBranch'> | null
  project: Pick<ProjectView, 'id' | 'path'> | null
  anyBranch?: boolean
}

const refusal = (reason: string) => new Error(`${reason} 작업 공간을 확인해 주세요.`)

/** Returns a stored task's verified worktree, or null. Throws when conversation and worktree registry disagree. */
export async function resolveTaskIsolation({
  manager,
  id,
  record,
  project,
  anyBranch,
}: IsolationCheck): Promise<TaskWorktree | null> {
  if (!record) return null
  const { isolated, projectId, projectPath, worktreePath, worktreeBranch } = record
  if (isolated !== undefined && typeof isolated !== 'boolean') throw refusal('격리 작업 정보가 올바르지 않아요.')
  if (!isolated) {
    if (await manager.resolve({ taskId: id })) throw refusal('격리 작업 기록이 일치하지 않아요.')
    return null
  }
  const isSameProject =
    project?.path && projectPath && project.id === projectId && resolve(project.path) === resolve(projectPath)
  if (!isSameProject || typeof worktreePath !== 'string' || typeof worktreeBranch !== 'string') {
    throw refusal('격리 작업의 프로젝트 정보가 없거나 달라졌어요.')
  }
  // The returned branch is the one that belongs to the task, not the one checked out, so the
  // comparison below also holds with `anyBranch`.
  const worktree = await manager.resolve({ taskId: id, projectPath, anyBranch })
  if (!worktree || resolve(worktree.worktreePath) !== resolve(worktreePath) || worktree.branch !== worktreeBranch) {
    throw refusal('격리 작업 공간 정보가 일치하지 않아요.')
  }
  return worktree
}
