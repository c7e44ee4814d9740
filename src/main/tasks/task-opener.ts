import { resolveTaskIsolation } from '../../ade/task-isolation.js'
import type { TaskWorktreeManager } from '../../ade/task-worktree.js'
import { failureData } from '../../base/failures.js'
import type { Services } from '../../runtime/services.js'
import type { OpenResult, TaskList, TaskRuntime, TaskStart } from '../../runtime/task-interfaces.js'
import { searchPathComplete } from '../../sessions/search-path.js'
import { isTaskId } from '../../shared/ids.js'
import { messageOf } from '../../shared/message-of.js'
import { refuse } from '../../shared/result.js'
import type { ConversationRecord, ProjectView } from '../../shared/tasks.js'
import { projectRefusal } from '../../tasks/projects.js'
import { TASK_NOT_FOUND } from '../../tasks/tasks.js'
import type { OpeningFocus } from '../window/opening-focus.js'
import { removeProject } from './project-removal.js'
import type { TaskRegistry } from './task-registry.js'

/** A task that isn't ready by then is reported to diagnostics. */
const START_WATCH_MS = 60_000

export interface TaskRequest {
  id?: string
  record?: ConversationRecord
  projectId?: string | null
  parentTaskId?: string
  /** The new task gets a git worktree of its own. */
  isolated?: boolean
}

type Prepared = Pick<TaskStart, 'record' | 'worktree'>

const CLOSING = '앱을 종료하고 있어요.'

/** Opens tasks: new ones, stored ones, and those that are open already. */
export function createTaskOpener(
  { conversations, projects, recordUrgent }: Pick<Services, 'conversations' | 'projects' | 'recordUrgent'>,
  tasks: TaskRegistry,
  worktrees: TaskWorktreeManager,
  openingFocus: OpeningFocus,
  createRuntime: (tasks: TaskList, start: TaskStart) => TaskRuntime,
) {
  const openingTasks = new Map<string, Promise<OpenResult>>()

  /** A hidden page would keep the keyboard: the next task's chat gets it. */
  const chatHasFocus = () => tasks.activeRuntime?.chatPage?.isFocused() ?? false

  /** Child tasks and their parents depend on sharing one folder. */
  const isLinked = (record: ConversationRecord) => Boolean(record.parentTaskId) || tasks.hasChildTasks(record.id)

  async function prepareIsolated(id: string, request: TaskRequest, project: ProjectView | null): Promise<Prepared> {
    if (!project || request.record)
      throw new Error('개발 프로젝트를 선택한 새 작업에서만 별도 작업 공간을 만들 수 있어요.')
    const { id: projectId, path: projectPath } = project
    if (!projectPath) {
      throw new Error('분류 폴더에서는 별도 작업 공간을 만들 수 없어요. 경로가 있는 공간 폴더에서 만들어 주세요.')
    }
    // A checkout may run programs of the user's own, such as git-lfs.
    await searchPathComplete()
    const worktree = await worktrees.create({
      taskId: id,
      projectPath,
      validateProject() {
        if (projects.get(projectId)?.path === projectPath) return
        throw new Error('프로젝트가 목록에서 삭제되어 작업 공간을 만들 수 없어요.')
      },
    })
    const saved = conversations.save({
      id,
      projectId,
      projectPath,
      isolated: true,
      worktreePath: worktree.worktreePath,
      worktreeBranch: worktree.branch,
      parentTaskId: request.parentTaskId,
      items: [],
      createOnly: true,
    })
    if (!saved.saved) throw new Error('격리 작업 정보를 저장하지 못했어요. 작업 공간은 보존했어요.')
    return { record: saved.record, worktree }
  }

  /** Verifies a stored task's worktree. An isolated task and a child get their record before their first message. */
  async function prepare(id: string, request: TaskRequest, project: ProjectView | null): Promise<Prepared> {
    const { record, parentTaskId, projectId = null } = request
    if (request.isolated) return prepareIsolated(id, request, project)
    if (record) {
      // On another branch the agent refuses to work, but the conversation can be read and its terminal used.
      const isolation = { manager: worktrees, id, record, project, anyBranch: true }
      return { record, worktree: await resolveTaskIsolation(isolation) }
    }
    const projectPath = project?.path ?? null
    const saved = conversations.save({ id, projectId, projectPath, parentTaskId, items: [], createOnly: true })
    if (!saved.saved) throw new Error('하위 작업 정보를 저장하지 못했어요.')
    return { record: saved.record, worktree: null }
  }

  async function start(taskStart: TaskStart): Promise<OpenResult> {
    const { id, record } = taskStart
    const previous = tasks.activeRuntime
    const isWriting = chatHasFocus()
    const runtime = createRuntime(taskList, taskStart)
    tasks.activateRuntime(runtime)
    const first = tasks.runtimes.size === 1
    // A new task begins with a message. For an existing one, the focus stays in the task list until the user clicks.
    if (isWriting || !record?.items?.length) openingFocus.begin(runtime)
    const watch = setTimeout(() => {
      if (!runtime.closed) recordUrgent('task.start-timeout', { stage: runtime.startStage, first })
    }, START_WATCH_MS)
    watch.unref()
    try {
      await runtime.ready
      if (tasks.activeRuntime === runtime) runtime.activate()
      return { ok: true, id }
    } catch (error) {
      // A task that the user closed meanwhile has not failed.
      if (!runtime.closed) {
        recordUrgent('task.start-failed', failureData(error, { stage: runtime.startStage, first }))
        runtime.activity.fail()
        runtime.dispose()
        // Otherwise the window would stay empty, and the title bar's buttons would have no handler.
        if (tasks.activeRuntime === runtime && previous && !previous.closed) tasks.activateRuntime(previous)
      }
      return refuse(messageOf(error))
    } finally {
      clearTimeout(watch)
      void runtime.chatReady.then(() => openingFocus.end(runtime))
    }
  }

  async function addTask(request: TaskRequest = {}): Promise<OpenResult> {
    const { record, projectId = null } = request
    if (tasks.closing) return refuse(CLOSING)
    if (request.id !== undefined && !isTaskId(request.id)) return refuse(TASK_NOT_FOUND)
    const project = projectId ? projects.get(projectId) : null
    const refusal = projectId && !record ? projectRefusal(project) : null
    if (refusal) return refuse(refusal)
    const id = request.id ?? conversations.newId()
    try {
      if (record && projectId && !project && isLinked(record)) {
        return refuse('연결된 작업의 프로젝트를 찾지 못했어요. 기존 프로젝트를 복구해 주세요.')
      }
      if (!record && !request.isolated && !request.parentTaskId) {
        return await start({ id, projectId, record: null, worktree: null })
      }
      tasks.creations.add(request)
      const prepared = await prepare(id, request, project).finally(() => tasks.creations.delete(request))
      if (tasks.closing) return refuse(request.isolated ? `${CLOSING} 생성된 작업 공간은 보존했어요.` : CLOSING)
      return await start({ id, projectId, ...prepared })
    } catch (error) {
      return refuse(messageOf(error))
    }
  }

  async function openTaskOnce(id: string): Promise<OpenResult> {
    const runtime = tasks.runtimeById(id)
    if (!runtime) {
      const record = conversations.load(id)
      // The file's name is the id: a copied file still contains the id of its original.
      return record
        ? addTask({ id, record: { ...record, id }, projectId: record.projectId ?? null })
        : refuse(TASK_NOT_FOUND)
    }
    if (runtime.closed) return refuse('이 작업을 준비하지 못했어요. 새 작업을 열어 주세요.')
    const isWriting = chatHasFocus()
    tasks.activateRuntime(runtime)
    if (isWriting || !conversations.head(id)?.count) openingFocus.begin(runtime)
    try {
      await runtime.ready
    } catch (error) {
      return refuse(messageOf(error))
    }
    if (tasks.activeRuntime === runtime) runtime.activate()
    void runtime.chatReady.then(() => openingFocus.end(runtime))
    return { ok: true, id }
  }

  /** Concurrent calls for one task share one result. */
  async function openTask(id: unknown): Promise<OpenResult> {
    if (!isTaskId(id)) return refuse(TASK_NOT_FOUND)
    const known = openingTasks.get(id)
    if (known) {
      // The user may have switched to another task meanwhile: the last click wins.
      const runtime = tasks.runtimeById(id)
      if (runtime && !runtime.closed) tasks.activateRuntime(runtime)
      return known
    }
    const opening = openTaskOnce(id).finally(() => openingTasks.delete(id))
    openingTasks.set(id, opening)
    return opening
  }

  const { register, ownPage, isActive, present, hasChildTasks, broadcastTaskState, scheduleTaskState } = tasks
  const taskList: TaskList = {
    register,
    ownPage,
    isActive,
    present,
    hasChildTasks,
    broadcastTaskState,
    scheduleTaskState,
    addTask,
    openTask,
    removeProject: (id) => removeProject({ conversations, projects, tasks, worktrees }, id),
  }

  return {
    addTask,
    isOpening: (id: string) => openingTasks.has(id),
    openTask,
  }
}

export type TaskOpener = ReturnType<typeof createTaskOpener>
