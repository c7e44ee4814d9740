/*
 * Draws the task list from a view and keeps elements whose data is unchanged. `draw` builds
 * sections, folders and rows from the outside in, and each level puts its children in place by
 * `arrange`. `finish` must come after the last `keep` of a pass, as it forgets all that was not
 * asked for. The code attaches no listeners to the folder heads: their data attributes say what a
 * click or a drag is about.
 */
import { allTasks, hasSeveralShops, type TaskGroup, type TaskItem, type TaskView } from '../../shared/tasks.js'
import { el, label } from '../shared/elements.js'
import { icon } from '../shared/icons.js'
import { arrange, createKeyedDrawing } from '../shared/keyed-drawing.js'
import type { CollapsedParts } from './collapsed-parts.js'
import { bellMark, drawSubagent, drawTask, statusMark } from './task-rows.js'
import { folderTasks, type TaskBranch, taskTree } from './task-tree.js'
import { subagentRow, taskRow } from './task-words.js'

/**
 * Folders and tasks share one set of collapsed keys, hence the prefix in `branchKey`. The keys are
 * stored, so changing their form would expand everything again.
 */
export const folderKey = (id: string | null) => id ?? 'marketing'
export const branchKey = (id: string) => `task:${id}`

/** Draws the tasks of a view: the pinned ones, then each folder with its own. */
export function createTaskList(container: HTMLElement, collapsed: Pick<CollapsedParts, 'has'>) {
  const drawing = createKeyedDrawing()
  // Set at the start of each `draw` and read by `branches` for every row.
  let namesShop = false
  // For containers: with constant data they are never redrawn, and only their children change. A
  // container that is left out of one pass is created anew in the next.
  const still = (key: string, className: string) => drawing.keep(key, null, () => el('div', className))

  function draw(view: TaskView) {
    const focused = container.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null
    // Worked out before anything changes, because the old order is gone afterwards.
    const wanted = focused ? heirs(focused) : []
    const parts: HTMLElement[] = []
    namesShop = hasSeveralShops(allTasks(view))
    if (!view.total) parts.push(drawing.keep('empty', null, emptyState))
    if (view.pinned.length) {
      const rows = still('pinned', 'rows')
      arrange(rows, branches('pinned', taskTree(view.pinned), view.activeId))
      parts.push(section('고정', view.pinned.length, [rows]))
    }
    if (view.groups.length) {
      const folders = view.groups.map((group) => folder(group, view))
      parts.push(section('프로젝트', view.groups.length, folders))
    }
    arrange(container, parts)
    drawing.finish()

    // An element loses the focus when it is moved; one that was redrawn gets the focus of its predecessor.
    if (!focused || focused === document.activeElement) return
    // An element that is still in the page was only moved, so it skips the heirs and gets its own
    // focus back below.
    for (const role of focused.isConnected ? [] : wanted) {
      const heir = container.querySelector<HTMLElement>(`[data-focus="${CSS.escape(role)}"]`)
      if (heir) return heir.focus({ preventScroll: true })
    }
    focused.focus({ preventScroll: true })
  }

  /** Where the focus goes when its element is gone: to its redrawn self, the next task or folder, or the one before. */
  function heirs(focused: HTMLElement): string[] {
    const role = focused.dataset.focus ?? ''
    const all = [...container.querySelectorAll<HTMLElement>('[data-focus]')].map(({ dataset }) => dataset.focus ?? '')
    const at = all.indexOf(role)
    // Those after it come first, then those before it, nearest first: with [a, b, c, d] and the
    // focus on c, the order is d, b, a.
    const others = [...all.slice(at + 1), ...all.slice(0, at).reverse()]
    // Its own role may be of any kind, but a neighbour must be a task or folder, so the focus does
    // not land on an add button.
    return [role, ...others.filter((other) => /^(task|folder) /.test(other))]
  }

  function section(title: string, count: number, content: HTMLElement[]) {
    const element = drawing.keep(`section ${title}`, null, () => {
      const fresh = el('section')
      fresh.ariaLabel = title
      return fresh
    })
    // The count is the heading's data, so a new number redraws the heading while the section
    // around it stays.
    const heading = drawing.keep(`heading ${title}`, count, () => {
      const fresh = el('h2', null, title)
      fresh.append(el('span', 'count', count))
      return fresh
    })
    arrange(element, [heading, ...content])
    return element
  }

  function folder(group: TaskGroup, view: TaskView) {
    const key = folderKey(group.id)
    // The pinned tasks are passed along, and the head shows the length of this result.
    const tasks = folderTasks(group, view.pinned)
    const open = !collapsed.has(key)
    const { id, name, path, missing, runningCount, attentionCount } = group
    const block = still(`folder ${key}`, 'folder')
    const head = drawing.keep(
      `head ${key}`,
      [name, path, missing, runningCount, attentionCount, tasks.length, open],
      () => folderHead(group, key, tasks.length, open),
    )
    const rows = still(`rows ${key}`, 'rows')
    rows.dataset.folder = id ?? ''
    // A collapsed folder's rows are still drawn and only hidden, unlike those of a collapsed task,
    // which are left out.
    rows.hidden = !open
    arrange(rows, branches(key, taskTree(tasks), view.activeId))
    arrange(block, [head, rows])
    return block
  }

  function branches(place: string, tree: TaskBranch[], activeId: string | null): HTMLElement[] {
    return tree.flatMap(({ task, isRoot, children }) => {
      const hasMore = children.length > 0 || task.subagents.length > 0
      // Null means that there is nothing to expand, false that it is collapsed. Either way the row
      // stands alone.
      const expanded = hasMore ? !collapsed.has(branchKey(task.id)) : null
      const isPinnedList = place === 'pinned'
      const words = taskRow(task, { activeId, isPinnedList, isRoot, expanded, namesShop })
      // The place is part of the key because a task can be listed twice, and one element cannot
      // stand in two places.
      const row = drawing.keep(`${place} ${task.id}`, words, () => drawTask(words))
      if (!expanded) return [row]
      const subagents = task.subagents.map((entry, index) => {
        const entryRow = subagentRow(entry)
        // A subagent without an id is known by its position.
        return drawing.keep(`${place} ${task.id} subagent ${entry.id ?? index}`, entryRow, () => drawSubagent(entryRow))
      })
      const below = still(`${place} ${task.id} below`, 'below')
      // Subagents come before child tasks, whose own branches are drawn by the same function under
      // the same place.
      arrange(below, [...subagents, ...branches(place, children, activeId)])
      return [row, below]
    })
  }

  return {
    draw,
    /** The row of a task: the first one when it is listed twice. */
    rowOf: (id: string) => container.querySelector<HTMLElement>(`[data-task="${CSS.escape(id)}"]`),
  }
}

function emptyState() {
  const element = el('div', 'empty')
  element.append(
    el('strong', null, '아직 작업이 없어요'),
    el('p', null, '새 작업을 시작하면 프로젝트별로 여기에 쌓여요. 대화를 보내면 자동으로 저장돼요.'),
  )
  return element
}

function folderHead(
  { id, name, path, missing, runningCount, attentionCount }: TaskGroup,
  key: string,
  count: number,
  open: boolean,
) {
  const head = el('div', 'head')
  head.dataset.head = id ?? ''
  // The group without an id is no project and has no place in the folders' order.
  head.draggable = id !== null
  const toggle = el('button', 'toggle')
  toggle.dataset.toggle = key
  // Lets `draw` find this button's successor after a redraw, so it must be the same for the same
  // folder.
  toggle.dataset.focus = `folder ${key}`
  toggle.title = path ?? name
  toggle.ariaExpanded = String(open)
  toggle.append(icon(open ? 'chevron-down' : 'chevron-right'), el('span', 'name', name))
  if (runningCount) toggle.append(statusMark('running', `${runningCount}개 실행 중`))
  if (attentionCount) toggle.append(bellMark(`${attentionCount}개 확인 필요`))
  toggle.append(el('span', 'count', count))

  const add = el('button', 'add')
  add.dataset.add = id ?? ''
  add.dataset.focus = `add ${key}`
  add.disabled = missing
  label(add, `${name}에서 새 작업`)
  // Comes after `label`, which sets the tooltip too: this replaces only the tooltip, and the
  // accessible name keeps the folder's name.
  add.title = missing ? '프로젝트 폴더를 찾지 못했어요' : '이 프로젝트에서 새 작업'
  add.append(icon('plus'))
  head.append(toggle, add)
  return head
}

/**
 * Searches the whole view, whatever is collapsed, and finds nothing before a view has arrived.
 */
export function taskById(view: TaskView | null, id: string): TaskItem | undefined {
  return view ? allTasks(view).find((task) => task.id === id) : undefined
}
