/*
 * Connects the bridge's task requests to the registry, the opener and the stored records. Requests
 * for a new or existing task go to the opener, while edits of the list run through `change`, which
 * broadcasts the result. A task can have an open runtime, a stored record or both: before its
 * first message there may be no record, and in the background it may have been closed. Edits that
 * touch both therefore write the record first and the runtime after, so a refusal leaves the open
 * task unchanged.
 */
import type { TaskWorktreeManager } from '../../ade/task-worktree.js'
import type { TurnLedger } from '../../review/turn-ledger.js'
import type { Services } from '../../runtime/services.js'
import type { OpenResult } from '../../runtime/task-interfaces.js'
import { isTaskId } from '../../shared/ids.js'
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf } from '../../shared/read-value.js'
import { type Result, refuse } from '../../shared/result.js'
import { moveTaskRecord, TASK_NOT_FOUND } from '../../tasks/tasks.js'
import type { TaskOpener } from './task-opener.js'
import type { TaskRegistry } from './task-registry.js'
import { removeTask } from './task-removal.js'

const NO_PARENT = '상위 작업을 찾지 못했어요.'

/**
 * Only the boolean true asks for isolation; a string such as "true" doesn't.
 */
const wantsIsolation = (options: unknown) => fieldsOf(options).isolated === true

/** Handles the requests about the task list, from the rail, the title bar and the chat pages. */
export function connectTaskRequests(
  {
    shell,
    bridge,
    conversations,
    projects,
    uiState,
    productLogin,
    userDataDir,
  }: Pick<Services, 'shell' | 'userDataDir' | 'bridge' | 'conversations' | 'projects' | 'uiState' | 'productLogin'>,
  {
    tasks,
    opener,
    worktrees,
    turnLedger,
  }: {
    tasks: TaskRegistry
    opener: TaskOpener
    worktrees: TaskWorktreeManager
    turnLedger: Pick<TurnLedger, 'remove'>
  },
) {
  /** Runs a change of the task list. On success the new list is broadcast at once, an exception becomes a refusal. */
  const change = <Outcome extends Result>(failure: string, run: () => Outcome): Outcome | Result => {
    try {
      // `run` has to be synchronous: a promise has no `ok`, and its rejection would get past this
      // catch.
      const outcome = run()
      if (outcome.ok) tasks.broadcastTaskState()
      return outcome
    } catch (error) {
      console.warn(`[tasks] ${failure}`, messageOf(error))
      return refuse(failure)
    }
  }

  bridge.handle('agent.listTasks', () => tasks.taskState())
  bridge.handle('agent.openTask', (_event, id) => opener.openTask(id))
  const removal = { shell, userDataDir, conversations, tasks, opener, worktrees, turnLedger }
  bridge.handle('agent.deleteConversation', (_event, id) => removeTask(removal, id))

  /** All tasks share one login, so all disconnect from the shop's tools. */
  bridge.handle('agent.disconnect', async () => {
    try {
      productLogin.forget()
      // One rejection is enough for the refusal, but the other tasks' disconnects still run on.
      await Promise.all(tasks.present().map((runtime) => runtime.disconnectWrenfield()))
      return { ok: true }
    } catch (error) {
      console.warn('[product] 연결을 해제하지 못했어요:', messageOf(error))
      return refuse('렌필드 연결을 해제하지 못했어요. 다시 시도해 주세요.')
    }
  })

  bridge.handle('agent.newTask', (_event, projectId, options): Promise<OpenResult> | OpenResult => {
    // An undefined project means the page named none, so the new task joins the active task's
    // project. Null is a choice of no project and is passed on as it is.
    const current = tasks.activeRuntime?.projectId
    return opener.addTask({
      projectId: projectId === undefined ? current : (projectId as string | null),
      isolated: wantsIsolation(options),
    })
  })

  bridge.handle('agent.newChildTask', (_event, parentTaskId, options): Promise<OpenResult> | OpenResult => {
    if (!isTaskId(parentTaskId)) return refuse(NO_PARENT)
    const runtime = tasks.runtimeById(parentTaskId)
    const record = conversations.head(parentTaskId)
    // An open parent needs no record yet, and a stored one needn't be open. A runtime that is
    // closed is refused even when a record exists.
    if (runtime?.closed || !(runtime ?? record)) return refuse(NO_PARENT)
    // While the parent is open its state decides, even if that says no project; the record counts
    // only without a runtime.
    const projectId = (runtime ? runtime.state().projectId : record?.projectId) ?? null
    const project = projectId ? projects.get(projectId) : null
    // A parent without a project passes here, and is refused below only if isolation is wanted.
    if (projectId && (!project || project.missing)) return refuse('상위 작업의 프로젝트를 찾지 못했어요.')
    const isolated = wantsIsolation(options)
    if (isolated && !project) return refuse('별도 작업 공간은 개발 프로젝트에서만 만들 수 있어요.')
    try {
      // A parent without a first message gets its record now.
      const root = conversations.ensureRecord({
        id: parentTaskId,
        projectId,
        projectPath: project?.path,
        pinned: runtime?.pinned,
      })
      if (!root.saved) return refuse('상위 작업 정보를 저장하지 못했어요.')
      // An absent project is read as null on both sides, so a parent without one matches.
      if ((root.record.projectId ?? null) !== projectId) return refuse('상위 작업의 프로젝트 정보가 일치하지 않아요.')
    } catch (error) {
      return refuse(messageOf(error))
    }
    return opener.addTask({ projectId, parentTaskId, isolated })
  })

  bridge.handle('agent.moveTask', (_event, id, toFolderId) =>
    change('작업을 옮기지 못했어요.', () => {
      const request = { id: id as string, toFolderId: toFolderId as string | null }
      const runtime = tasks.runtimeById(request.id)
      if (runtime && !conversations.head(request.id)) return refuse('첫 메시지를 보낸 뒤에 옮길 수 있어요.')
      const answer = moveTaskRecord(conversations, projects, request)
      // Follows the record, so a refused move leaves the open task where it was listed.
      if (answer.ok) runtime?.listUnder(request.toFolderId ?? null)
      return answer
    }),
  )

  bridge.handle('agent.setFolderOrder', (_event, ids) => {
    // An empty order is refused here, whereas the order of pinned tasks below may be empty.
    if (!Array.isArray(ids) || ids.length === 0) return refuse('폴더 순서를 확인해 주세요.')
    return change('폴더 순서를 저장하지 못했어요.', () => projects.setOrder(ids))
  })

  bridge.handle('agent.pinTask', (_event, id, pin) =>
    change('작업을 고정하지 못했어요.', () => {
      const pinned = Boolean(pin)
      const runtime = isTaskId(id) ? tasks.runtimeById(id) : undefined
      const record = isTaskId(id) ? conversations.head(id) : null
      if (!isTaskId(id) || !(runtime ?? record)) return refuse(TASK_NOT_FOUND)
      // Without a record the pin lives on the runtime alone, and `agent.newChildTask` hands it
      // over when it asks for the parent's record.
      if (record) {
        const stored = conversations.setPinned(id, pinned)
        if (!stored.ok) return stored
      }
      if (runtime) runtime.pinned = pinned
      // The pin itself is already set, so a failure here costs only the position and the request
      // still succeeds.
      try {
        // From [a, b, c], pinning c gives [c, a, b] and unpinning b gives [a, c]. Filtering first
        // keeps a task that is pinned twice from being listed twice.
        const others = uiState.pinOrder().filter((other) => other !== id)
        uiState.setPinOrder(pinned ? [id, ...others] : others)
      } catch (error) {
        console.warn('[tasks] 고정 순서를 저장하지 못했어요:', messageOf(error))
      }
      return { ok: true as const }
    }),
  )

  bridge.handle('agent.reorderPinnedTasks', (_event, ids) => {
    if (!Array.isArray(ids)) return refuse('순서를 바꾸지 못했어요.')
    return change('순서를 저장하지 못했어요.', () => {
      uiState.setPinOrder(ids)
      return { ok: true as const }
    })
  })

  bridge.handle('agent.renameTask', (_event, id, title): Result<{ title: string }> => {
    if (typeof title !== 'string') return refuse('이름이 올바르지 않아요.')
    const runtime = isTaskId(id) ? tasks.runtimeById(id) : undefined
    // Unlike a pin, a title needs a stored record, so an open task without one is told to send a
    // message first.
    if (!isTaskId(id) || !conversations.head(id)) {
      return refuse(runtime ? '첫 메시지를 보낸 뒤에 이름을 바꿀 수 있어요.' : TASK_NOT_FOUND)
    }
    // The title returned is the stored one, which the runtime takes over too. The cast is needed
    // because `change` may also return a plain Result, whose success carries no title.
    return change('이름을 바꾸지 못했어요.', () => {
      const stored = conversations.setTitle(id, title)
      if (!stored.ok) return stored
      if (runtime) runtime.title = stored.record.title
      return { ok: true as const, title: stored.record.title }
    }) as Result<{ title: string }>
  })
}
