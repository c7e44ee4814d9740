/*
 * Handles dragging in the task list by listeners on the list itself, so redrawn rows need none of
 * their own. `dragstart` records what is dragged, and `dropAt` works out from the pointer's place
 * what a drop would do. Both the marks during the drag and the drop itself use its result, so what
 * is marked is what happens. `dragend` clears the state.
 */
import type { TaskView } from '../../shared/tasks.js'
import { taskById } from './task-list.js'
import { movedBeside } from './task-tree.js'

/**
 * `isPin` is true for a row that can be reordered among the pinned tasks.
 */
type Drag = { kind: 'task'; id: string; isPin: boolean } | { kind: 'folder'; id: string }
interface Drop {
  /** The elements that mark the drop target. */
  marks: [HTMLElement | null, string][]
  /**
   * Kept as a function because `dropAt` also runs on each move of the pointer, when nothing may
   * change yet.
   */
  run: () => void
}
const MARKS = ['drop-before', 'drop-after', 'drop-into']

export interface DragActions {
  started(): void
  ended(): void
  moveTask(id: string, folderId: string | null): void
  orderPins(ids: string[]): void
  orderFolders(ids: string[]): void
}

/** Lets the user drag tasks into folders, pinned tasks into another order, and folders before others. */
export function bindTaskDragging(list: HTMLElement, getView: () => TaskView | null, actions: DragActions) {
  let drag: Drag | null = null
  const near = (event: Event, selector: string) =>
    event.target instanceof Element ? event.target.closest<HTMLElement>(selector) : null

  function clearMarks() {
    for (const mark of MARKS) {
      for (const element of list.querySelectorAll(`.${mark}`)) element.classList.remove(mark)
    }
  }

  /** Returns the effect of a drop at this place, or null when it has none. */
  function dropAt(event: DragEvent): Drop | null {
    // Read anew for each event, since the tasks may change during a drag.
    const view = getView()
    if (!drag || !view) return null
    const { id } = drag
    if (drag.kind === 'folder') {
      const head = near(event, '[data-head]')
      // Away from any head, the target is the folder itself, which the check below turns into no
      // effect.
      const target = head?.dataset.head ?? id
      const folders = view.projects.map((project) => project.id)
      if (target === id || !folders.includes(id)) return null
      // If `movedBeside` gives no order, the folder goes last: a of [a, b, c] gives [b, c, a].
      const order = movedBeside(folders, id, target, false) ?? [...folders.filter((other) => other !== id), id]
      return { marks: [[head, 'drop-before']], run: () => actions.orderFolders(order) }
    }

    const area = near(event, '.rows')
    const row = near(event, '[data-task]')
    const target = row?.dataset.task
    if (!row || !target) {
      const folder = area?.dataset.folder
      // The pinned rows carry no folder, so the space between them takes no drop.
      if (folder === undefined) return null
      return { marks: [[area, 'drop-into']], run: () => actions.moveTask(id, folder || null) }
    }
    if (target === id) return null
    if (drag.isPin && row.classList.contains('reorder')) {
      const { top, height } = row.getBoundingClientRect()
      // The lower half means after: with top 100 and height 40, 121 is after and 120 still before.
      const after = event.clientY > top + height / 2
      const pins = view.pinned.map((task) => task.id)
      return {
        marks: [[row, after ? 'drop-after' : 'drop-before']],
        run: () => {
          const order = movedBeside(pins, id, target, after)
          if (order) actions.orderPins(order)
        },
      }
    }
    // A pinned task as drop target counts as part of its own folder.
    return {
      marks: [
        [row, 'drop-into'],
        [area, 'drop-into'],
      ],
      run: () => actions.moveTask(id, taskById(view, target)?.projectId ?? null),
    }
  }

  list.addEventListener('dragstart', (event) => {
    const row = near(event, '[data-task]')
    const folder = near(event, '[data-head]')?.dataset.head
    const data = event.dataTransfer
    if (row?.dataset.task) {
      drag = { kind: 'task', id: row.dataset.task, isPin: row.classList.contains('reorder') }
      // `dropAt` uses `drag` and not this data, because browsers hide the data's content until the
      // drop.
      data?.setData('text/task-id', drag.id)
      if (drag.isPin) data?.setData('text/pin-id', drag.id)
    } else if (folder) {
      drag = { kind: 'folder', id: folder }
      data?.setData('text/folder-id', folder)
    } else return
    if (data) data.effectAllowed = 'move'
    list.classList.add(`dragging-${drag.kind}`)
    actions.started()
  })

  for (const type of ['dragenter', 'dragover'] as const) {
    list.addEventListener(type, (event) => {
      const drop = dropAt(event)
      clearMarks()
      if (!drop) return
      // Tells the browser that a drop is allowed here; without it, no `drop` event would come.
      event.preventDefault()
      for (const [element, mark] of drop.marks) element?.classList.add(mark)
    })
  }

  list.addEventListener('dragleave', (event) => {
    // The event also fires on the way from one row to the next, so marks go only when the pointer
    // leaves the list.
    if (!list.contains(event.relatedTarget as Node | null)) clearMarks()
  })

  list.addEventListener('drop', (event) => {
    event.preventDefault()
    // Worked out again from the drop's own position. `drag` is still set, as `dragend` comes after
    // `drop`.
    dropAt(event)?.run()
  })

  list.addEventListener('dragend', () => {
    // The event goes to the dragged element, so it arrives here only while that element is still
    // in the list.
    if (!drag) return
    list.classList.remove(`dragging-${drag.kind}`)
    drag = null
    clearMarks()
    actions.ended()
  })
}
