import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isInside } from '../../base/path-containment.js'
import { type Result, refuse } from '../../shared/result.js'
import type { FolderUse } from '../features/task-features.js'
import type { TaskParts } from '../features/task-parts.js'

/**
 * Keeps turns and the change panel's changes apart in each folder: a commit must not take an agent's half-written file,
 * nor a branch change move the agent's work. Several tasks may work in one folder.
 */
export function createFolderGuard({
  task,
  runtime,
  tasks,
  project,
}: Pick<TaskParts, 'task' | 'runtime' | 'tasks' | 'project'>) {
  let isChanging = false

  const use = (): FolderUse => ({
    path: project.folder()?.path ?? null,
    hasTurn: task.state.get().turn.running,
    isChanging,
  })

  /** Unlike a command, a commit also takes what lies in the folders of the project, but not a repository in it. */
  function sharesFiles(other: string | null, isCommand: boolean) {
    const { path } = use()
    if (!path || !other) return false
    const isPartOf = (outer: string, inner: string) => isInside(outer, inner, false) && !existsSync(join(inner, '.git'))
    return path === other || (!isCommand && (isPartOf(path, other) || isPartOf(other, path)))
  }

  function neighbours(isCommand = false) {
    const others = tasks.present().flatMap((one) => (one === runtime || one.closed ? [] : (one.features?.ade ?? [])))
    return others.filter((ade) => sharesFiles(ade.folderUse().path, isCommand))
  }

  const reportFiles = () => task.sendToChat('agent.onFolderFiles')
  /** A commit takes the whole folder, so every panel that shows it must list what is there now. */
  function workEnded() {
    reportFiles()
    for (const ade of neighbours()) ade.reportFiles()
  }

  function changeRefusal(isCommand: boolean) {
    if (isChanging || use().hasTurn) return '진행 중인 에이전트 작업이나 명령이 끝난 뒤 실행해 주세요.'
    const isTaken = neighbours(isCommand).some((ade) => ade.folderUse().hasTurn || ade.folderUse().isChanging)
    return isTaken ? '같은 폴더에서 다른 작업이 실행 중이에요. 끝난 뒤 실행해 주세요.' : null
  }

  return {
    use,
    reportFiles,
    workEnded,
    turnRefusal: () =>
      [use(), ...neighbours().map((ade) => ade.folderUse())].some((one) => one.isChanging)
        ? '진행 중인 개발 작업이 끝난 뒤 요청해 주세요.'
        : null,

    async change<Data extends object>(operation: () => Promise<Result<Data>>, isCommand: boolean) {
      const refusal = changeRefusal(isCommand)
      if (refusal) return refuse(refusal)
      isChanging = true
      try {
        return await operation()
      } finally {
        isChanging = false
        workEnded()
      }
    },
  }
}

export type FolderGuard = ReturnType<typeof createFolderGuard>
