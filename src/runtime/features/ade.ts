import { resolveTaskIsolation } from '../../ade/task-isolation.js'
import type { TaskWorktreeManager } from '../../ade/task-worktree.js'
import { messageOf } from '../../shared/message-of.js'
import { handlePanelRequests } from '../project/panel-requests.js'
import { handleTerminalRequests } from '../project/terminal-requests.js'
import type { Services } from '../services.js'
import type { AdeFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

/** Gives a task its change panel and its terminal, and checks its worktree before every use. */
export function addAde(
  services: Pick<Services, 'shell' | 'userDataDir' | 'conversations'>,
  parts: Pick<TaskParts, 'task' | 'runtime' | 'tasks' | 'project' | 'requests' | 'cleanUp' | 'chat'>,
  manager: TaskWorktreeManager,
): AdeFeature {
  const { task, runtime, tasks, project, cleanUp } = parts

  function showError(error: string | null) {
    if (error === project.worktreeError || task.closed) return
    project.setWorktreeError(error)
    runtime.refreshProjects()
    tasks.broadcastTaskState()
  }

  async function checkWorktree() {
    if (!project.worktree) return
    try {
      const record = services.conversations.head(task.id)
      if (!(await resolveTaskIsolation({ manager, id: task.id, record, project: project.current() }))) {
        throw new Error('격리 작업 정보가 없어 작업을 중단했어요.')
      }
      if (project.current()?.missing) throw new Error('원본 프로젝트를 찾지 못해 별도 작업 공간을 열 수 없어요.')
      showError(null)
    } catch (error) {
      showError(messageOf(error))
      throw error
    }
  }

  /** The folder to work in, verified just now; null for the marketing workspace. */
  async function effectiveProject() {
    await checkWorktree()
    if (task.closed) throw new Error('작업을 닫았어요.')
    return project.folder()
  }

  const panel = handlePanelRequests(parts, effectiveProject)
  cleanUp.push(panel.cancel)
  const terminal = handleTerminalRequests(services, parts, effectiveProject)
  cleanUp.push(terminal.dispose)

  return {
    checkWorktree,
    turnRefusal: () => (panel.isBusy() ? '진행 중인 개발 작업이 끝난 뒤 요청해 주세요.' : null),
    projectSelected: terminal.closeForFolderChange,
    folderChanged: panel.cancel,
  }
}
