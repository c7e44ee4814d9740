import { messageOf } from '../../shared/message-of.js'
import { refuse } from '../../shared/result.js'
import type { ProjectView } from '../../shared/tasks.js'
import { projectRefusal } from '../../tasks/projects.js'
import type { TaskIpcScope } from '../../tasks/request-router.js'
import type { TaskProject } from '../project/task-project.js'
import type { Services } from '../services.js'
import type { TaskSessions } from '../session/task-sessions.js'
import type { TaskContext } from '../task-context.js'
import type { TaskConversation } from '../task-conversation.js'
import type { TaskList } from '../task-interfaces.js'

const LONGEST_NAME = 50
const REMOVED = '프로젝트를 목록에서 빼서 마케팅 작업공간으로 여는 중…'

interface ProjectRequestDependencies {
  tasks: TaskList
  project: TaskProject
  sessions: TaskSessions
  conversation: TaskConversation
  parentTaskId: string | null
}

/** Returns the wanted name, with a number appended when it is taken. */
function freeName(wanted: unknown, taken: readonly string[]) {
  const base =
    String(wanted ?? '')
      .trim()
      .slice(0, LONGEST_NAME) || '새 분류'
  let name = base
  for (let number = 2; taken.includes(name); number++) name = `${base} ${number}`
  return name
}

function openingNotice(project: ProjectView | null) {
  if (!project) return '마케팅 작업공간으로 여는 중…'
  if (project.path) return `${project.name} 프로젝트로 여는 중…`
  return `${project.name} 분류로 여는 중… 마케팅 작업공간에서 돌아가요`
}

/** Handles the requests about the task's project and the list of projects. */
export function handleProjectRequests(
  services: Pick<Services, 'shell' | 'window' | 'projects' | 'conversations'>,
  task: TaskContext,
  requests: TaskIpcScope,
  parts: ProjectRequestDependencies,
) {
  const { projects, shell } = services
  const { tasks, project, sessions, conversation, parentTaskId } = parts
  const { state, notice } = task

  /** Sends the changed project list to all tasks' pages and to the task rail. */
  function broadcastProjects() {
    for (const runtime of tasks.present()) runtime.refreshProjects()
    tasks.broadcastTaskState()
  }

  /**
   * Stores the task's project at once: the next start of the app and new child tasks read it, also when no message
   * follows.
   */
  function storeProject() {
    project.listUnder(project.id)
    try {
      services.conversations.setProject(task.id, project.id, project.current()?.path ?? null)
    } catch (error) {
      console.warn('[tasks] 작업의 프로젝트를 저장하지 못했어요:', messageOf(error))
    }
  }

  /** Another folder needs a new session, which doesn't know the conversation. */
  function moveTo(id: string | null, text: string) {
    if (id !== project.id) task.features().ade.folderChanged()
    conversation.handOver()
    project.moveTo(id)
    project.noteUse()
    const started = sessions.startSession()
    notice(text, started)
    return started
  }

  /** A stored conversation stays in the rail's section of the removed folder, like those that are not open. */
  function leaveRemovedProject() {
    const { projectId } = project.listing()
    void moveTo(null, REMOVED)
    if (conversation.record()) project.listUnder(projectId)
  }

  requests.handle('agent.listProjects', project.view)

  requests.handle('agent.addProject', async () => {
    const { canceled, filePaths } = await shell.dialog.showOpenDialog(services.window, {
      title: '프로젝트 폴더 고르기',
      defaultPath: shell.app.getPath('home'),
      properties: ['openDirectory', 'createDirectory'],
    })
    const [path] = filePaths
    if (canceled || !path) return { ok: false, canceled: true }
    const added = projects.add(path)
    if (added.ok) broadcastProjects()
    return added
  })

  requests.handle('agent.addFolder', (_event, name) => {
    const taken = projects.list().map((one) => one.name)
    const added = projects.addFolder(freeName(name, taken))
    if (added.ok) broadcastProjects()
    return added
  })

  requests.handle('agent.removeProject', async (_event, id) => {
    const removed = await tasks.removeProject(id)
    if (!removed.ok) return removed
    // A task that was dragged to another folder stays listed there.
    if (project.id === id && project.listing().projectId === id) {
      void moveTo(null, REMOVED)
      storeProject()
    }
    for (const runtime of tasks.present()) if (runtime.projectId === id) runtime.leaveRemovedProject()
    broadcastProjects()
    return removed
  })

  requests.handle('agent.selectProject', async (_event, id) => {
    const target = typeof id === 'string' && id ? projects.get(id) : null
    const refusal = id ? projectRefusal(target) : null
    if (refusal) return refuse(refusal)
    const next = target?.id ?? null
    if (project.worktree && next !== project.id) {
      return refuse('별도 작업 공간의 프로젝트는 바꿀 수 없어요. 다른 프로젝트에서 새 작업을 시작해 주세요.')
    }
    if (next === project.id && sessions.current) {
      // The task was dragged to another project, while its agent has stayed in this folder.
      if (project.listing().projectId !== next) {
        storeProject()
        broadcastProjects()
      }
      return { ok: true }
    }
    try {
      const isLinked = parentTaskId !== null || tasks.hasChildTasks(task.id)
      if (next !== project.id && isLinked) return refuse('연결된 상위·하위 작업의 프로젝트는 바꿀 수 없어요.')
    } catch (error) {
      return refuse(messageOf(error))
    }
    // Between categories only the name changes: the agent goes on.
    if (sessions.current && project.isHere(next)) {
      project.moveTo(next)
      project.noteUse()
      storeProject()
      broadcastProjects()
      return { ok: true }
    }
    // The running turn stays where it is.
    if (state.get().turn.running) return tasks.addTask({ projectId: next })
    const started = moveTo(next, openingNotice(target))
    task.features().ade.projectSelected()
    storeProject()
    broadcastProjects()
    await started
    return { ok: true }
  })

  return { leaveRemovedProject }
}
