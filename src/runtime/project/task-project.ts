import type { TaskWorktree } from '../../ade/task-worktree.js'
import type { AppState } from '../../shared/app-state.js'
import { messageOf } from '../../shared/message-of.js'
import type { ProjectView } from '../../shared/tasks.js'
import type { ProjectRegistry } from '../../tasks/projects.js'

/** A folder in which an agent, the change panel and the terminal work. */
export interface ProjectFolder {
  path: string
  missing: boolean
}

/** Holds the project that a task works in, and the one under which the rail lists it. They differ after a drag. */
export function createTaskProject(projects: ProjectRegistry, initialId: string | null, worktree: TaskWorktree | null) {
  let id = initialId
  let listedId = initialId
  let worktreeError: string | null = null
  const find = (wanted: string | null): ProjectView | null => (wanted ? projects.get(wanted) : null)
  const current = () => find(id)
  /** Whether the agent already works in the folder of this project, category or (null) the marketing workspace. */
  const isHere = (wanted: string | null) =>
    (wanted === null || find(wanted) !== null) && (find(wanted)?.path ?? null) === (current()?.path ?? null)
  const isolation = () => ({ isolated: worktree !== null, worktreePath: worktree?.worktreePath ?? null, worktreeError })

  return {
    get id() {
      return id
    },
    current,
    /** Where the agent works. Null for a category, which has no folder: the marketing workspace is used instead. */
    folder(): ProjectFolder | null {
      // An isolated task keeps its worktree, whatever happens to the project.
      if (worktree) return { path: worktree.worktreePath, missing: false }
      const project = current()
      return project?.path ? { path: project.path, missing: project.missing } : null
    },
    moveTo(next: string | null) {
      id = next
      listedId = next
    },

    /** For the rail and the stored conversation. A removed project has no path here: the stored one names it. */
    listing() {
      const listed = find(listedId)
      return { projectId: listedId, projectPath: listedId && !listed ? undefined : (listed?.path ?? null) }
    },
    /** The agent keeps its folder until the task is opened again. Categories have none, so the task moves at once. */
    listUnder(next: string | null) {
      listedId = next
      if (isHere(next)) id = next
    },
    isHere,

    worktree,
    isolation,
    /** The error of the last check; null when that passed. */
    get worktreeError() {
      return worktreeError
    },
    setWorktreeError(error: string | null) {
      worktreeError = error
    },

    /** Records that the project is in use: the list begins with those used last. */
    noteUse() {
      try {
        if (id) projects.touch(id)
      } catch (error) {
        console.warn('[projects] 마지막 사용 시각을 저장하지 못했어요:', messageOf(error))
      }
    },
    view: (): NonNullable<AppState['project']> => ({ current: current(), list: projects.list(), ...isolation() }),
  }
}

export type TaskProject = ReturnType<typeof createTaskProject>
