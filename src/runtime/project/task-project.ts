import type { AppState } from '../../shared/app-state.js'
import type { ProjectView } from '../../shared/tasks.js'
import type { ProjectRegistry } from '../../tasks/projects.js'

/** Knows the folder that a task stands in. */
export function createTaskProject(projects: ProjectRegistry, initialId: string | null) {
  let id = initialId
  const current = (): ProjectView | null => (id ? projects.get(id) : null)
  return {
    get id() {
      return id
    },
    current,
    /** Where the agent works; a category has no folder, and the marketing workspace takes its place. */
    folder(): (ProjectView & { path: string }) | null {
      const project = current()
      return project?.path ? (project as ProjectView & { path: string }) : null
    },
    moveTo(next: string | null) {
      id = next
    },
    /** The agent works here now: folders used last stand first in the list. */
    noteUse() {
      try {
        if (id) projects.touch(id)
      } catch (error) {
        console.warn('[projects] 마지막 사용 시각을 저장하지 못했어요:', (error as Error).message)
      }
    },
    view: (): NonNullable<AppState['project']> => ({
      current: current(),
      list: projects.list(),
      isolated: false,
      worktreePath: null,
      worktreeError: null,
    }),
  }
}

export type TaskProject = ReturnType<typeof createTaskProject>
