import { existsSync, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, isAbsolute, join, relative } from 'node:path'
import { keepDamagedFile, readJsonFile } from '../base/atomic-file.js'
import { changeFile } from '../base/change-file.js'
import { isInside, isInsideReal, resolveReal } from '../base/path-containment.js'
import { isTaskId, newTaskId } from '../shared/ids.js'
import { fieldsOf } from '../shared/read-value.js'
import { type Result, refuse } from '../shared/result.js'
import type { ProjectRecord, ProjectView } from '../shared/tasks.js'

export const MAX_PROJECTS = 50
export const UNKNOWN_PROJECT = '알 수 없는 프로젝트예요.'
const CATEGORY_NAME_LENGTH = 50

export { isInside, isInsideReal, resolveReal }

/** The folder that a task's agent works in. */
export const sessionCwd = (project: { path: string | null } | null, workspace: string) => project?.path || workspace

/** Returns why no task can begin in a project; null when one can. */
export function projectRefusal(project: ProjectView | null): string | null {
  if (!project) return UNKNOWN_PROJECT
  return project.missing ? `폴더를 찾지 못했어요: ${project.path}` : null
}

/** Checks that a folder may become a project. Agents write and delete in it, so folders with settings are refused. */
export function validateProjectPath(
  path: unknown,
  { home = homedir(), userDataDir }: { home?: string; userDataDir?: string } = {},
): Result<{ path: string }> {
  if (typeof path !== 'string' || !path.trim()) return refuse('폴더 경로가 비어 있어요.')
  if (!isAbsolute(path)) return refuse('절대 경로만 받아요.')
  let real: string
  try {
    real = realpathSync(path)
    if (!statSync(real).isDirectory()) return refuse('폴더만 프로젝트로 등록할 수 있어요.')
  } catch {
    return refuse('폴더를 찾지 못했어요.')
  }
  const realHome = resolveReal(home)
  if (!isInside(realHome, real)) return refuse('홈 폴더 안의 폴더만 등록할 수 있어요.')
  if (real === realHome) return refuse('홈 폴더 자체는 프로젝트로 쓸 수 없어요. 그 안의 폴더를 골라 주세요.')
  const settings = userDataDir && resolveReal(userDataDir)
  // The sample's home is inside the data folder, but holds no settings.
  if (settings && isInside(settings, real) && !isInside(settings, realHome, false)) {
    return refuse('앱 설정 폴더는 프로젝트로 쓸 수 없어요.')
  }
  if (relative(realHome, real).startsWith('.')) {
    return refuse('홈의 숨김 설정 폴더(.으로 시작)는 프로젝트로 쓸 수 없어요.')
  }
  return { ok: true, path: real }
}

type Registered = Result<{ project: ProjectView; existed: boolean }>

/** Stores the folders that tasks can belong to, in the order of the task list. */
export function makeProjectRegistry(
  userDataDir: string,
  { home = homedir(), now = Date.now }: { home?: string; now?: () => number } = {},
) {
  const file = join(userDataDir, 'projects.json')

  function read(): { projects: ProjectRecord[]; damaged: boolean } {
    const found = readJsonFile(file)
    if (found.state !== 'read') return { projects: [], damaged: found.state === 'damaged' }
    const { projects } = fieldsOf(found.value)
    if (!Array.isArray(projects)) return { projects: [], damaged: true }
    return { projects: projects.filter(isProject), damaged: false }
  }

  /** `next` returns what to store, or null to refuse. It is called again when another running instance wrote first. */
  function change<Outcome>(
    next: (projects: ProjectRecord[]) => { projects: ProjectRecord[]; outcome: Outcome } | null,
  ) {
    const done = changeFile(file, () => {
      const { projects, damaged } = read()
      const changed = next(projects)
      return (
        changed && {
          data: `${JSON.stringify({ projects: changed.projects })}\n`,
          value: { outcome: changed.outcome },
          beforeReplacing: damaged ? () => keepDamagedFile(file) : undefined,
        }
      )
    })
    return done?.outcome ?? null
  }

  function register(name: string, path: string | null): Registered {
    const project = { id: newTaskId(now()), name, path, lastUsedAt: null, createdAt: now() }
    let known: ProjectRecord | undefined
    const added = change((projects) => {
      known = path === null ? undefined : projects.find((entry) => entry.path === path)
      if (known || projects.length >= MAX_PROJECTS) return null
      return { projects: [...projects, project], outcome: project }
    })
    if (known) return { ok: true, project: viewOf(known), existed: true }
    if (!added) return refuse(`프로젝트는 ${MAX_PROJECTS}개까지 등록할 수 있어요.`)
    return { ok: true, project: viewOf(added), existed: false }
  }

  return {
    list: (): ProjectView[] => read().projects.map(viewOf).sort(compareProjects),

    get(id: string): ProjectView | null {
      const found = read().projects.find((project) => project.id === id)
      return found ? viewOf(found) : null
    },

    /** Registers a folder, or returns its existing entry, also when `path` is a link to it. */
    add(path: string): Registered {
      const valid = validateProjectPath(path, { home, userDataDir })
      return valid.ok ? register(basename(valid.path), valid.path) : valid
    },

    /** Adds a category: a name that only groups tasks. */
    addFolder(name: string): Registered {
      const trimmed = String(name ?? '').trim()
      if (!trimmed) return refuse('폴더 이름을 입력해 주세요.')
      return register(trimmed.slice(0, CATEGORY_NAME_LENGTH), null)
    },

    setOrder(ids: string[]): { ok: true } {
      const places = new Map((Array.isArray(ids) ? ids : []).filter(isTaskId).map((id, place) => [id, place]))
      change((projects) => ({
        projects: projects.map((project) => ({ ...project, order: places.get(project.id) ?? project.order })),
        outcome: true,
      }))
      return { ok: true }
    },

    /** Removes an entry from the list. The folder on disk is never changed. */
    remove(id: string): Result {
      const removed = change((projects) =>
        projects.some((project) => project.id === id)
          ? { projects: projects.filter((project) => project.id !== id), outcome: true }
          : null,
      )
      return removed ? { ok: true } : refuse(UNKNOWN_PROJECT)
    },

    /** Updates the project's last use when a task starts to work in it. */
    touch(id: string): ProjectView | null {
      const touched = change((projects) => {
        const found = projects.find((project) => project.id === id)
        if (!found) return null
        const used = { ...found, lastUsedAt: now() }
        return { projects: projects.map((project) => (project === found ? used : project)), outcome: used }
      })
      return touched && viewOf(touched)
    },
  }
}
export type ProjectRegistry = ReturnType<typeof makeProjectRegistry>

const isProject = (value: unknown): value is ProjectRecord => {
  const { id, path } = fieldsOf(value)
  return isTaskId(id) && (path === null || (typeof path === 'string' && isAbsolute(path)))
}

const numberOr = <Other>(value: unknown, other: Other) => (typeof value === 'number' ? value : other)

const viewOf = ({ id, name, path, order, lastUsedAt }: ProjectRecord): ProjectView => ({
  id,
  name,
  path,
  order: numberOr(order, null),
  lastUsedAt: lastUsedAt ?? null,
  missing: path !== null && !existsSync(path),
})

/** Folders that the user has sorted come first, then the others by their last use. */
function compareProjects(a: ProjectView, b: ProjectView) {
  if (a.order !== null && b.order !== null && a.order !== b.order) return a.order - b.order
  if ((a.order === null) !== (b.order === null)) return a.order === null ? 1 : -1
  return (b.lastUsedAt ?? 0) - (a.lastUsedAt ?? 0)
}
