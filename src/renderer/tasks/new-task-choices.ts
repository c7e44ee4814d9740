/*
 * Turns a place and the known projects into the headings and choices of the new-task menu. It
 * touches no element and depends on its arguments alone, so the menu can ask again after each
 * change of state and compare the lines with those it has drawn.
 */
import type { TaskView } from '../../shared/tasks.js'
import { WORKTREE_FILES } from '../shared/worktree-files.js'

/** The place in which a new task starts. */
export interface NewTaskPlace {
  projectId: string | null
  /** The parent of the new task. */
  parentId: string | null
}
export interface NewTaskChoice {
  name: string
  detail: string
  notices: string[]
  /**
   * True while another task is being started, or when the project's folder is missing.
   */
  disabled: boolean
  projectId: string | null
  isolated: boolean
}
export type NewTaskLine = { heading: string } | NewTaskChoice

const BASE_NOTICE = '원격 기본 브랜치에서 시작해요. 푸시하지 않은 커밋과 변경은 들어가지 않아요.'

/** The lines of the new-task menu: every place, or the ways to start in one. */
export function newTaskLines(
  { projectId, parentId }: NewTaskPlace,
  { projects }: Pick<TaskView, 'projects'>,
  { currentProjectId, pending }: { currentProjectId: string | null; pending: boolean },
): NewTaskLine[] {
  const lines: NewTaskLine[] = [
    { heading: parentId ? '하위 작업 방식 선택' : projectId ? '작업 방식 선택' : '새 작업 위치' },
  ]
  const marketing = {
    name: currentProjectId ? '마케팅 작업공간' : '마케팅 작업공간 (현재)',
    detail: '렌필드 마케팅 지침으로 시작해요',
    notices: [],
    disabled: pending,
    projectId: null,
    isolated: false,
  }
  // Without a project, a parent leaves a single choice. Without either, the marketing workspace
  // comes first and every project follows.
  if (!projectId) {
    if (parentId) return [...lines, { ...marketing, name: '같은 작업공간에서 시작' }]
    lines.push(marketing)
  }
  const offered = projectId ? projects.filter((project) => project.id === projectId) : projects
  // Only a given project can be missing here; an empty list of projects still leaves the marketing
  // choice.
  if (projectId && !offered.length) return [...lines, { heading: '프로젝트를 찾지 못했어요.' }]
  for (const { id, name, path, missing } of offered) {
    const disabled = pending || missing
    lines.push({ heading: id === currentProjectId ? `${name} (현재)` : name })
    if (path === null) {
      // A category has no folder that could be separated.
      lines.push({ ...marketing, name: '이 분류에서 시작', projectId: id })
      continue
    }
    lines.push({
      name: '프로젝트 폴더에서 시작',
      detail: missing ? `폴더를 찾지 못했어요 · ${path}` : path,
      notices: [],
      disabled,
      projectId: id,
      isolated: false,
    })
    lines.push({
      name: '별도 작업 공간에서 시작',
      detail: missing ? '프로젝트 폴더를 찾지 못했어요' : '다른 작업과 파일을 분리해요 · Git 저장소 필요',
      notices: parentId ? [WORKTREE_FILES, BASE_NOTICE] : [WORKTREE_FILES],
      disabled,
      projectId: id,
      isolated: true,
    })
  }
  return lines
}
