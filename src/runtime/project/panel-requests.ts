/*
 * Answers the change panel's requests by running them on an Ade for the folder that the task works
 * in now. Status and diff go straight to it, also while a command runs; changes and commands first
 * pass runningId and then the folder guard. Starting a command is answered with its id at once,
 * and its output and end follow as chat messages under that id. Until the end, runningId turns
 * away further changes and commands.
 */
import { setImmediate } from 'node:timers/promises'
import { type Ade, createAde } from '../../ade/ade.js'
import { STILL_RUNNING } from '../../ade/command-runner.js'
import { buildCliEnv } from '../../sessions/child-environment.js'
import { searchPathComplete } from '../../sessions/search-path.js'
import { messageOf } from '../../shared/message-of.js'
import { fieldsOf } from '../../shared/read-value.js'
import { type Result, refuse } from '../../shared/result.js'
import type { VendorId } from '../../shared/sessions.js'
import type { TaskParts } from '../features/task-parts.js'
import type { FolderGuard } from './folder-guard.js'
import type { ProjectFolder } from './task-project.js'

const COMMAND_RUNS = '명령이 실행 중이에요. 끝나길 기다리거나 중지를 눌러 주세요. 서버는 터미널에서 실행해 주세요.'

/** Handles the change panel's requests. */
export function handlePanelRequests(
  { task, project, requests }: Pick<TaskParts, 'task' | 'project' | 'requests'>,
  effectiveProject: () => Promise<ProjectFolder | null>,
  guard: FolderGuard,
) {
  let ade: (Ade & { vendor: VendorId }) | null = null
  let runningId: string | null = null
  let runSeq = 0
  const cancel = () => ade?.cancel() ?? false

  async function currentAde() {
    const folder = await effectiveProject()
    if (!folder || folder.missing) return null
    await searchPathComplete()
    const { vendor } = task.state.get()
    // The Ade is kept between requests until the folder or the vendor changes. The old one must be
    // cancelled before it is replaced, since cancel reaches only the present one.
    if (ade?.projectPath !== folder.path || ade.vendor !== vendor) {
      cancel()
      ade = { ...createAde({ projectPath: folder.path, env: buildCliEnv(vendor) }), vendor }
    }
    return ade
  }

  type Operation<Data> = (ade: Ade) => Data | Promise<Data>

  // Errors thrown by the lookup or the operation become refusals, so the panel gets a Result
  // either way.
  async function withAde<Data extends object>(operation: Operation<Data>): Promise<Result<Data>> {
    try {
      const current = await currentAde()
      return current ? { ok: true, ...(await operation(current)) } : refuse('개발 프로젝트를 먼저 골라 주세요.')
    } catch (error) {
      return refuse(messageOf(error))
    }
  }

  /** A commit would take what the command has half written. The agent doesn't wait: the command may be a server. */
  const mutate = <Data extends object>(operation: Operation<Data>, isCommand = false) =>
    runningId ? refuse(COMMAND_RUNS) : guard.change(() => withAde(operation), isCommand)

  async function runCommand(current: Ade, id: string, command: unknown) {
    // Set before the first await, so it already holds when the guard lets go of the folder; no
    // other change can slip in between.
    runningId = id
    const result = await current
      .exec(command, { onOutput: (chunk) => task.sendToChat('agent.onAdeOutput', { id, ...chunk }) })
      .catch((error) => refuse(messageOf(error)))
    // The page must receive the command's id before its end, also when it is refused at once.
    await setImmediate()
    // Cleared before the page hears of the end, so that a request it sends in reply is not
    // refused.
    runningId = null
    task.sendToChat('agent.onAdeDone', { id, ...result })
  }

  requests.handle('agent.adeStatus', () => withAde((current) => current.status()))
  requests.handle('agent.adeDiff', (_event, file) => withAde((current) => current.diff(file)))
  requests.handle('agent.adeCommit', (_event, message) => mutate((current) => current.commit(message)))
  requests.handle('agent.adeBranch', (_event, name) =>
    project.worktree
      ? refuse('별도 작업 공간에서는 브랜치를 바꿀 수 없어요. 현재 작업 브랜치에서 계속해 주세요.')
      : mutate((current) => current.createBranch(name)),
  )
  requests.handle('agent.adePr', (_event, request) => mutate((current) => current.createPr(fieldsOf(request))))
  requests.handle('agent.adeRun', (_event, command) => {
    // Checked ahead of mutate, whose refusal would lack the id of the running command.
    if (runningId) return { ...refuse(STILL_RUNNING), runningId }
    return mutate((current) => {
      const id = String(++runSeq)
      // Not awaited: the guard is held only while the command starts, and the id is returned
      // before the command ends.
      void runCommand(current, id, command)
      return { id }
    }, true)
  })
  // Needs no folder: a command that has broken its own worktree must still be stoppable.
  requests.handle('agent.adeCancel', () => ({ ok: true, cancelled: cancel() }))

  return { cancel }
}
