import { lstatSync, mkdirSync, readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join, normalize } from 'node:path'
import { messageOf } from '../shared/message-of.js'
import { isRecord } from '../shared/read-value.js'
import { isAbsolutePath, isPlainFolder, orFail, pathExists, realPath, samePath } from './real-paths.js'
import { createWorktreeGit } from './worktree-git.js'
import {
  createWorktreeStorage,
  isReadyRecord,
  LOCK_NAME,
  readMetadata,
  requireTaskId,
  SCHEMA_VERSION,
  type TaskPaths,
  taskPaths,
  type WorktreeMetadata,
  writeMetadata,
} from './worktree-storage.js'

export interface TaskWorktree {
  taskId: string
  projectPath: string
  worktreePath: string
  branch: string
  baseRef: string
  baseCommit: string
  status: 'ready'
}

interface Creation {
  taskId: string
  projectPath: string
  /** The remote's default branch when left out. */
  baseRef?: string | null
  /** Runs inside the lock, before anything else; throws to refuse. */
  validateProject?(): unknown
}

interface WorktreeQuery {
  taskId: string
  projectPath?: string
  /** Accepts the verified folder on another branch too, in which the user can repair that. */
  anyBranch?: boolean
}

const KEEP_AND_REPAIR = '기존 작업 공간을 보존하고 복구해 주세요.'
const DAMAGED = `작업 격리 정보가 손상되었어요. ${KEEP_AND_REPAIR}`
const SYSTEM_FILES = ['.DS_Store', 'Thumbs.db']
const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code
const interruptedMessage = ({ worktreePath, branch }: TaskPaths) =>
  `중단된 작업 공간 준비 기록이 있어요. 워크트리 경로: ${worktreePath}, 예상 브랜치: ${branch}. 기존 작업을 확인한 뒤 복구해 주세요.`

function makeTaskFolder(folder: string) {
  try {
    mkdirSync(folder, { mode: 0o700 })
  } catch (cause) {
    const exists = '이미 이 작업의 격리 공간이 있어요. 기존 작업을 확인해 주세요.'
    throw new Error(codeOf(cause) === 'EEXIST' ? exists : '작업 격리 폴더를 만들지 못했어요.', { cause })
  }
}

function locateProject(path: string) {
  const unknown = '프로젝트 폴더를 확인하지 못해 삭제할 수 없어요.'
  if (!isAbsolutePath(path)) throw new Error(unknown)
  try {
    return { path: realPath(path), missing: false }
  } catch (cause) {
    if (codeOf(cause) !== 'ENOENT') throw new Error(unknown, { cause })
    return { path: normalize(path), missing: true }
  }
}

/** Throws when a record belongs to the project, or when that can't be ruled out. */
function requireNoWorktrees(root: string, project: ReturnType<typeof locateProject>) {
  for (const name of orFail('격리 작업 목록을 확인하지 못해 프로젝트를 삭제할 수 없어요.', () => readdirSync(root))) {
    if (name === LOCK_NAME || (SYSTEM_FILES.includes(name) && lstatSync(join(root, name)).isFile())) continue
    const paths = taskPaths(root, name)
    const record = orFail(
      `격리 작업 기록이 손상되었거나 준비 중이어서 프로젝트를 삭제할 수 없어요. 기존 작업을 복구해 주세요. 작업 폴더: ${paths.folder}`,
      () => {
        const value = isPlainFolder(paths.folder) && readMetadata(paths)
        if (!isReadyRecord(value, paths)) throw new Error('invalid metadata')
        return value
      },
    )
    if (project.missing) {
      throw new Error(
        `프로젝트 폴더를 찾지 못해 격리 작업과의 연결을 확인할 수 없어요. 기존 작업을 보존하고 폴더를 복구해 주세요. 작업 공간: ${paths.worktreePath}`,
      )
    }
    if (samePath(record.projectPath, project.path)) {
      throw new Error(
        `이 프로젝트에 연결된 격리 작업이 있어 삭제할 수 없어요. 기존 작업을 보존해 주세요. 작업 공간: ${paths.worktreePath}`,
      )
    }
  }
}

/**
 * Creates a git worktree for each isolated task, and verifies it before every use. It never deletes one, and never
 * returns the project's folder in place of a worktree.
 */
export function createTaskWorktrees({
  userDataDir,
  gitPath = 'git',
  timeoutMs = 120_000,
  env = process.env,
}: {
  userDataDir: string
  gitPath?: string
  timeoutMs?: number
  env?: NodeJS.ProcessEnv
}) {
  if (!isAbsolutePath(userDataDir)) throw new Error('앱 데이터 경로가 올바르지 않아요.')
  const storage = createWorktreeStorage(userDataDir)
  const git = createWorktreeGit(gitPath, timeoutMs, env)

  async function verifyReady(
    project: unknown,
    record: unknown,
    paths: TaskPaths,
    anyBranch = false,
  ): Promise<TaskWorktree> {
    if (!isReadyRecord(record, paths)) throw new Error(DAMAGED)
    const projectPath = await git.verify(project, record, paths, anyBranch)
    const { taskId, worktreePath, branch } = paths
    const { baseRef, baseCommit } = record
    return { taskId, projectPath, worktreePath, branch, baseRef, baseCommit, status: 'ready' }
  }

  /** Null when the task has no folder here. */
  function findPaths(taskId: string): TaskPaths | null {
    requireTaskId(taskId)
    const root = storage.findRoot()
    const paths = root && taskPaths(root, taskId)
    if (!paths || !pathExists(paths.folder)) return null
    if (!isPlainFolder(paths.folder)) throw new Error('작업 격리 폴더 경로가 올바르지 않아요.')
    return paths
  }

  async function createLocked(root: string, { taskId, projectPath, baseRef, validateProject }: Creation) {
    await validateProject?.()
    const paths = taskPaths(root, taskId)
    const repository = await git.repository(projectPath)
    const base = await git.baseCommit(repository.projectPath, baseRef)
    // The fetch may have taken long.
    storage.ensureRoot()
    makeTaskFolder(paths.folder)
    const record: WorktreeMetadata = {
      schemaVersion: SCHEMA_VERSION,
      taskId,
      status: 'creating',
      ...repository,
      worktreePath: paths.worktreePath,
      branch: paths.branch,
      createdAt: new Date().toISOString(),
      ...base,
    }
    writeMetadata(paths, record)
    if (pathExists(paths.worktreePath)) throw new Error('작업 공간 경로가 이미 있어요. 기존 파일을 보존했어요.')
    await git.addWorktree(record)
    const ready: WorktreeMetadata = { ...record, status: 'ready' }
    await verifyReady(projectPath, ready, paths)
    writeMetadata(paths, ready)
    return verifyReady(projectPath, ready, paths)
  }

  return {
    create: (creation: Creation) => storage.withLock((root) => createLocked(root, creation)),

    /** Null when the task has no worktree folder. Throws when it has one and `projectPath` is missing. */
    async resolve({ taskId, projectPath, anyBranch }: WorktreeQuery): Promise<TaskWorktree | null> {
      const paths = findPaths(taskId)
      if (!paths) return null
      const record = orFail(`작업 격리 정보가 없거나 손상되었어요. ${KEEP_AND_REPAIR}`, () => readMetadata(paths))
      if (!isRecord(record)) throw new Error(DAMAGED)
      if (record.status !== 'ready') throw new Error(interruptedMessage(paths))
      return verifyReady(projectPath, record, paths, anyBranch)
    },

    /** Throws while the task's worktree exists: only the user may delete it. */
    checkRemoval(taskId: string) {
      const paths = findPaths(taskId)
      if (!paths || !pathExists(paths.worktreePath)) return
      throw new Error(`별도 작업 공간을 보존하려고 이 대화는 지울 수 없어요. 작업 공간: ${paths.worktreePath}`)
    },

    /** Removes the record of a worktree that the user has deleted, also from git, which would block its branch. */
    async forget(taskId: string) {
      const paths = findPaths(taskId)
      if (!paths || pathExists(paths.worktreePath)) return
      try {
        const record = readMetadata(paths)
        if (isReadyRecord(record, paths)) await git.forgetWorktree(record)
      } catch (error) {
        // The project may be gone, too.
        console.warn('[worktrees] Git에서 작업 공간 등록을 지우지 못했어요:', messageOf(error))
      }
      await rm(paths.folder, { recursive: true, force: true, maxRetries: 5 })
    },

    /** Runs `remove` inside the lock, when no worktree belongs to the project. */
    async withProjectRemoval<Value>(projectPath: string, remove: () => Value | Promise<Value>): Promise<Value> {
      const project = locateProject(projectPath)
      return storage.withLock((root) => {
        requireNoWorktrees(root, project)
        return remove()
      })
    },
  }
}

export type TaskWorktreeManager = ReturnType<typeof createTaskWorktrees>
