import type { TaskWorktreeManager } from '../../ade/task-worktree.js'
import type { Services } from '../../runtime/services.js'
import { messageOf } from '../../shared/message-of.js'
import { type Result, refuse } from '../../shared/result.js'
import { UNKNOWN_PROJECT } from '../../tasks/projects.js'
import type { TaskRegistry } from './task-registry.js'

interface ProjectRemovalDependencies extends Pick<Services, 'conversations' | 'projects'> {
  tasks: TaskRegistry
  worktrees: TaskWorktreeManager
}

const HAS_ISOLATED = '별도 작업 공간을 사용하는 작업이 있어 프로젝트를 목록에서 뺄 수 없어요.'

/** Why a project can't be removed from the list; null when it can. */
function refusalOf({ tasks, conversations }: ProjectRemovalDependencies, id: string): string | null {
  const pending = [...tasks.creations].filter(({ projectId }) => projectId === id)
  const open = tasks.present().filter((runtime) => runtime.projectId === id)
  if (pending.some(({ isolated }) => isolated) || conversations.hasIsolatedProject(id)) return HAS_ISOLATED
  if (pending.some(({ parentTaskId }) => parentTaskId) || conversations.hasRelatedProject(id)) {
    return '연결된 상위·하위 작업이 있어 프로젝트를 목록에서 뺄 수 없어요.'
  }
  if (open.some((runtime) => runtime.state().isolated)) return HAS_ISOLATED
  return open.some((runtime) => runtime.busy()) ? '이 프로젝트의 실행 중인 작업을 먼저 중지해 주세요.' : null
}

/** A category is only a name: without it, its tasks belong to the marketing workspace again. */
function emptyCategory({ tasks, conversations }: ProjectRemovalDependencies, id: string) {
  for (const task of conversations.list()) if (task.projectId === id) conversations.setProject(task.id, null, null)
  for (const runtime of tasks.present()) if (runtime.state().projectId === id) runtime.listUnder(null)
}

/** Removes a project from the list, unless a task depends on it. Its folder is never changed. */
export async function removeProject(dependencies: ProjectRemovalDependencies, id: unknown): Promise<Result> {
  const project = typeof id === 'string' ? dependencies.projects.get(id) : null
  if (!project) return refuse(UNKNOWN_PROJECT)
  const remove = () => {
    const refusal = refusalOf(dependencies, project.id)
    if (refusal) return refuse(refusal)
    const removed = dependencies.projects.remove(project.id)
    if (removed.ok && !project.path) emptyCategory(dependencies, project.id)
    return removed
  }
  try {
    return project.path ? await dependencies.worktrees.withProjectRemoval(project.path, remove) : remove()
  } catch (error) {
    return refuse(messageOf(error))
  }
}
