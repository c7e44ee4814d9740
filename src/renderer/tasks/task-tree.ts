import type { TaskGroup, TaskItem } from '../../shared/tasks.js'

export interface TaskBranch {
  task: TaskItem
  /** Has no parent in its list. */
  isRoot: boolean
  children: TaskBranch[]
}

/**
 * Puts child tasks under their parents, and omits none: a task whose parent is elsewhere becomes a root, and so does one
 * of several that name each other as parents.
 */
export function taskTree(tasks: TaskItem[]): TaskBranch[] {
  const byId = new Map(tasks.map((task) => [task.id, task]))
  const children = new Map<string, TaskItem[]>()
  const roots = new Set<TaskItem>()
  for (const task of tasks) {
    const parent = task.parentTaskId ? byId.get(task.parentTaskId) : undefined
    if (!parent || parent.id === task.id || parent.projectId !== task.projectId) roots.add(task)
    else children.set(parent.id, [...(children.get(parent.id) ?? []), task])
  }
  const drawn = new Set<TaskItem>()
  const branch = (task: TaskItem): TaskBranch[] => {
    if (drawn.has(task)) return []
    drawn.add(task)
    return [{ task, isRoot: roots.has(task), children: (children.get(task.id) ?? []).flatMap(branch) }]
  }
  return [...roots, ...tasks].flatMap(branch)
}

/** A folder's tasks, with the pinned ones that have a parent or a child there. */
export function folderTasks(group: TaskGroup, pinned: TaskItem[]): TaskItem[] {
  const pinnedHere = pinned.filter((task) => task.projectId === group.id)
  const here = new Set([...group.tasks, ...pinnedHere])
  const ids = new Set([...here].map((task) => task.id))
  const parents = new Set([...here].filter((task) => task.parentTaskId !== task.id).map((task) => task.parentTaskId))
  const isRelated = ({ id, parentTaskId }: TaskItem) =>
    parents.has(id) || (parentTaskId !== null && parentTaskId !== id && ids.has(parentTaskId))
  return [...group.tasks, ...pinnedHere.filter(isRelated)]
}

/** Returns the tasks in the order in which they are shown. New ones stay in their places. */
export function inShownOrder(tasks: TaskItem[], shown: readonly string[]): TaskItem[] {
  const places = new Map(shown.map((id, place) => [id, place]))
  const known = tasks.filter(({ id }) => places.has(id)).sort((a, b) => places.get(a.id)! - places.get(b.id)!)
  return tasks.map((task) => (places.has(task.id) ? known.shift()! : task))
}

/** The order after an entry was moved right before or after another; null when there is no such place. */
export function movedBeside(ids: string[], id: string, target: string, after: boolean): string[] | null {
  const others = ids.filter((other) => other !== id)
  const place = others.indexOf(target)
  return place < 0 ? null : others.toSpliced(place + (after ? 1 : 0), 0, id)
}
