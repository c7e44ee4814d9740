/*
 * Wires a task's change panel and terminal to its project folder, and hands out the folder only
 * after the worktree check has passed. The panel uses the strict check, which also records its
 * outcome on the project, while the terminal uses one that accepts any branch and records nothing.
 * Both clean up with the task.
 */
import { resolveTaskIsolation } from '../../ade/task-isolation.js'
import type { TaskWorktreeManager } from '../../ade/task-worktree.js'
import { messageOf } from '../../shared/message-of.js'
import { createFolderGuard } from '../project/folder-guard.js'
import { handlePanelRequests } from '../project/panel-requests.js'
import { handleTerminalRequests } from '../project/terminal-requests.js'
import type { Services } from '../services.js'
import type { AdeFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

/** Gives a task its change panel and its terminal, and checks its worktree before every use. */
export function addAde(
  services: Pick<Services, 'shell' | 'conversations'>,
  parts: Pick<TaskParts, 'task' | 'runtime' | 'tasks' | 'project' | 'requests' | 'cleanUp' | 'chat' | 'shop'>,
  manager: TaskWorktreeManager,
): AdeFeature {
  const { task, runtime, tasks, project, cleanUp } = parts

  // Null clears the error. An unchanged text returns early, so repeated checks don't broadcast
  // again.
  function showError(error: string | null) {
    if (error === project.worktreeError || task.closed) return
    project.setWorktreeError(error)
    runtime.refreshProjects()
    tasks.broadcastTaskState()
  }

  async function verifyWorktree(anyBranch = false) {
    // A task without a worktree has nothing to verify and passes.
    if (!project.worktree) return
    const record = services.conversations.head(task.id)
    if (!(await resolveTaskIsolation({ manager, id: task.id, record, project: project.current(), anyBranch }))) {
      throw new Error('격리 작업 정보가 없어 작업을 중단했어요.')
    }
    if (project.current()?.missing) throw new Error('원본 프로젝트를 찾지 못해 별도 작업 공간을 열 수 없어요.')
  }

  async function checkWorktree() {
    try {
      await verifyWorktree()
      showError(null)
    } catch (error) {
      // The error is shown and also thrown on, so that the caller stops instead of working in an
      // unverified folder.
      showError(messageOf(error))
      throw error
    }
  }

  /** The folder to work in, once `check` has verified it; null for the marketing workspace. */
  async function effectiveProject(check: () => Promise<void>) {
    await check()
    // The task may have been closed while the check was waiting, so this has to come after it.
    if (task.closed) throw new Error('작업을 닫았어요.')
    return project.folder()
  }

  const guard = createFolderGuard(parts)
  const panel = handlePanelRequests(parts, () => effectiveProject(checkWorktree), guard)
  cleanUp.push(panel.cancel)
  // The user repairs a changed branch there.
  const terminal = handleTerminalRequests(services, parts, () => effectiveProject(() => verifyWorktree(true)))
  cleanUp.push(terminal.dispose)

  return {
    checkWorktree,
    folderUse: guard.use,
    reportFiles: guard.reportFiles,
    endTurn: guard.workEnded,
    turnRefusal: guard.turnRefusal,
    projectSelected: terminal.closeForFolderChange,
    folderChanged: panel.cancel,
  }
}
