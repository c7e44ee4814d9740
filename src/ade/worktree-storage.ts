import { randomUUID } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, readFileSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import { flushFolder, writeFileAtomically } from '../base/atomic-file.js'
import { messageOf } from '../shared/message-of.js'
import { fieldsOf } from '../shared/read-value.js'
import {
  directoryRealPath,
  isAbsolutePath,
  isPlainFolder,
  orFail,
  pathExists,
  requirePlainFolder,
  samePath,
} from './real-paths.js'

export const SCHEMA_VERSION = 1
export const LOCK_NAME = '.registry-lock'
export const HASH_RE = /^[0-9a-f]{40,64}$/i
export const ORIGIN_REFS = 'refs/remotes/origin/'
const ID_RE = /^[A-Za-z0-9][A-Za-z0-9-]{0,127}$/
const NOT_PREPARED = '작업 격리 저장소를 준비하지 못했어요.'

const lockMessage = (root: string) =>
  `다른 격리 작업이 진행 중이거나 잠금이 남아 있어요. 다른 앱 실행과 작업이 없는지 확인하고 앱을 종료한 뒤 잠금을 수동으로 확인해 주세요. 잠금 경로: ${join(root, LOCK_NAME)}`

export interface WorktreeMetadata {
  schemaVersion: typeof SCHEMA_VERSION
  taskId: string
  status: 'creating' | 'ready'
  projectPath: string
  commonDir: string
  worktreePath: string
  branch: string
  createdAt: string
  baseRef: string
  baseCommit: string
}

export function requireTaskId(taskId: unknown) {
  if (typeof taskId !== 'string' || !ID_RE.test(taskId)) throw new Error('작업 식별자가 올바르지 않아요.')
}

/** Derived from the task's id alone, so a damaged record can't point to another folder. */
export function taskPaths(root: string, taskId: string) {
  requireTaskId(taskId)
  const folder = join(root, taskId)
  return {
    taskId,
    folder,
    metadata: join(folder, 'metadata.json'),
    worktreePath: join(folder, 'worktree'),
    branch: `feature/wrenfield-task-${taskId}`,
  }
}
export type TaskPaths = ReturnType<typeof taskPaths>

export function isReadyRecord(value: unknown, paths: TaskPaths): value is WorktreeMetadata {
  const { schemaVersion, taskId, status, projectPath, commonDir, worktreePath, branch, baseRef, baseCommit } =
    fieldsOf(value)
  return (
    schemaVersion === SCHEMA_VERSION &&
    taskId === paths.taskId &&
    status === 'ready' &&
    isAbsolutePath(projectPath) &&
    isAbsolutePath(commonDir) &&
    isAbsolutePath(worktreePath) &&
    samePath(worktreePath, paths.worktreePath) &&
    branch === paths.branch &&
    typeof baseRef === 'string' &&
    baseRef.startsWith(ORIGIN_REFS) &&
    typeof baseCommit === 'string' &&
    HASH_RE.test(baseCommit)
  )
}

export function readMetadata({ metadata }: TaskPaths): unknown {
  if (!lstatSync(metadata).isFile()) throw new Error('unexpected metadata file')
  return JSON.parse(readFileSync(metadata, 'utf8'))
}

export function writeMetadata({ folder, metadata }: TaskPaths, record: WorktreeMetadata) {
  orFail('작업 격리 정보를 저장하지 못했어요. 생성된 작업 공간을 보존했어요.', () => {
    if (pathExists(metadata) && !lstatSync(metadata).isFile()) throw new Error('unexpected metadata file')
    const temporary = join(folder, `.metadata-${randomUUID()}.tmp`)
    writeFileAtomically(metadata, `${JSON.stringify(record)}\n`, { temporary })
  })
  try {
    flushFolder(folder)
  } catch {
    // The record itself is complete.
  }
}

/** Manages the folder of all task worktrees, and the lock that all running instances of the app share. */
export function createWorktreeStorage(userDataDir: string) {
  let root: string | null = null
  const candidate = () => join(directoryRealPath(userDataDir, NOT_PREPARED), 'task-worktrees')

  function plain(path: string) {
    if (!isPlainFolder(path)) throw new Error('unexpected root')
    return path
  }

  /** A root that was moved, replaced or deleted is never recreated, and a link in its place never followed. */
  function verified(path: string) {
    requirePlainFolder(path, '작업 격리 저장소 경로가 변경되었어요. 기존 작업을 확인해 주세요.')
    return path
  }

  /** Null while the root doesn't exist. Creates nothing. */
  function findRoot() {
    root ??= orFail(NOT_PREPARED, () => {
      const path = existsSync(userDataDir) ? candidate() : null
      return path && pathExists(path) ? plain(path) : null
    })
    return root && verified(root)
  }

  function ensureRoot() {
    root ??= orFail(NOT_PREPARED, () => {
      mkdirSync(userDataDir, { recursive: true, mode: 0o700 })
      const path = candidate()
      if (!pathExists(path)) mkdirSync(path, { recursive: true, mode: 0o700 })
      return plain(path)
    })
    return verified(root)
  }

  /** Fails at once when the lock is taken. The user has to remove a lock that a killed process left behind. */
  async function withLock<Value>(operation: (root: string) => Value | Promise<Value>): Promise<Value> {
    const folder = ensureRoot()
    const lock = join(folder, LOCK_NAME)
    const taken = orFail(lockMessage(folder), () => {
      mkdirSync(lock, { mode: 0o700 })
      return lstatSync(lock, { bigint: true })
    })
    try {
      return await operation(folder)
    } finally {
      try {
        const found = lstatSync(lock, { bigint: true })
        if (found.isDirectory() && found.dev === taken.dev && found.ino === taken.ino) rmdirSync(lock)
      } catch (error) {
        console.warn('[worktrees] 잠금을 풀지 못했어요:', messageOf(error))
      }
    }
  }

  return { findRoot, ensureRoot, withLock }
}
