/*
 * Runs the task list page: it keeps the last task view and app state that arrived, and draws the
 * rows, menus, usage tiles and summary from them. Views enter through applyView, from a pushed
 * event or an explicit read. User actions leave as requests, and the list shows their effect when
 * a later view brings it. Drawing pauses while `interactions` has an entry; the newest view waits
 * in `view` and is drawn once the set is empty. Listeners are bound once at load, and events are
 * subscribed to before the first data is requested.
 */
import './tasks.css'
import './task-list.css'
import './task-menus.css'
import './vexly-app-promo.css'
import type { AppState } from '../../shared/app-state.js'
import type { Result } from '../../shared/result.js'
import { activityText, type TaskItem, type TaskView } from '../../shared/tasks.js'
import { answerOf } from '../shared/answer-of.js'
import { deleteConversation } from '../shared/delete-conversation.js'
import { byId, setText } from '../shared/elements.js'
import { placeIcons } from '../shared/icons.js'
import { bindResizeHandle } from '../shared/resize-handle.js'
import { createCollapsedParts } from './collapsed-parts.js'
import { createNewTaskMenu } from './new-task-menu.js'
import { bindTaskDragging } from './task-dragging.js'
import { branchKey, createTaskList, taskById } from './task-list.js'
import { createTaskMenu, taskMenuItems } from './task-menu.js'
import { inShownOrder, movedBeside } from './task-tree.js'
import { editTitle } from './title-editing.js'
import { createUsageTiles } from './usage-tiles.js'
import { mount as mountPromo } from './vexly-app-promo.js'

const { agent } = window
const ERROR_SHOWN_MS = 5000
const MINUTE = 60_000

let view: TaskView | null = null
let state: AppState | null = null
/**
 * The active task at the last draw, so that only a change of it scrolls the list.
 */
let shownId: string | null = null
let errorTimer: ReturnType<typeof setTimeout> | undefined
/** The task of the last click, if that was on the title. */
let clickedTitle: string | undefined
/** The list is not redrawn while the user edits a title, drags, or holds the mouse button down. */
const interactions = new Set<'title' | 'drag' | 'press'>()

placeIcons()
const list = byId('list')
const collapsed = createCollapsedParts()
const tasks = createTaskList(list, collapsed)
const usage = createUsageTiles(byId('usage'))
const newTask = createNewTaskMenu({
  getView: () => view,
  getCurrentProjectId: () => state?.project.current?.id ?? null,
  showError,
})
const taskMenu = createTaskMenu(byId('taskMenu'), {
  rowOf: tasks.rowOf,
  // menuActions is a const declared further down, so this must not reach its last line before that
  // one has run. `expanded` is null for a row without an expand button, which is different from a
  // collapsed one (false).
  itemsOf(id, row) {
    const task = taskById(view, id)
    const expand = row?.querySelector('.expand')
    const expanded = expand ? expand.ariaExpanded === 'true' : null
    return task ? { title: task.title, items: taskMenuItems(task, expanded, menuActions) } : null
  },
})
const menuActions = {
  toggleBranch: (id: string) => toggle(branchKey(id)),
  addChild: newTask.addChild,
  pin: ({ id, pinned }: TaskItem) => request(agent.pinTask(id, !pinned), '고정하지 못했어요.', readTasks),
  // Without an answer from deleteConversation, the list is not read again and no error appears.
  async remove(task: TaskItem) {
    const answer = await deleteConversation(agent, byId('confirm', HTMLDialogElement), task)
    if (answer?.ok) readTasks()
    else if (answer) showError(answer.error || '작업을 지우지 못했어요.')
  },
}

function draw() {
  // A draw that comes during an interaction is dropped, not queued. endInteraction draws again,
  // with whatever view is the latest by then.
  if (!view || interactions.size) return
  const { total, groups, runningCount, attentionCount } = view
  byId('summary').textContent = `${total}개 작업 · ${groups.length}개 프로젝트`
  byId('running').hidden = !runningCount
  byId('bell').hidden = !attentionCount
  setText(byId('activityText'), activityText(view))
  tasks.draw(list.matches(':hover') ? steady(view) : view)
  showActiveTask(view.activeId)
  taskMenu.draw()
  newTask.draw()
}

/** Under the pointer the rows keep their order: a click must reach the task that the user aims at. */
function steady(next: TaskView): TaskView {
  // The order is read from the rows on the page, so it is the one the user sees, even after
  // several views have been held steady.
  const shown = [...list.querySelectorAll<HTMLElement>('[data-task]')].map((row) => row.dataset.task ?? '')
  return { ...next, groups: next.groups.map((group) => ({ ...group, tasks: inShownOrder(group.tasks, shown) })) }
}

/** Scrolls to another active task, such as a new one, unless the user has clicked a row of it. */
function showActiveTask(id: string | null) {
  if (id === shownId) return
  // Remembered before the row is looked up, so each change of the active task scrolls at most
  // once.
  shownId = id
  const row = id === null ? null : tasks.rowOf(id)
  if (!document.activeElement?.closest(`[data-task="${CSS.escape(id ?? '')}"]`))
    row?.scrollIntoView({ block: 'nearest' })
}

function endInteraction(interaction: 'title' | 'drag' | 'press') {
  interactions.delete(interaction)
  draw()
}

function showError(text: string) {
  // Without this, the timer of an older message would hide a newer one: with errors at 0 s and 4
  // s, the second would vanish at 5 s instead of 9 s.
  clearTimeout(errorTimer)
  const line = byId('error')
  line.textContent = text
  line.hidden = !text
  if (text) errorTimer = setTimeout(() => showError(''), ERROR_SHOWN_MS)
}

/** Sends a change. The list shows it when the main process reports it. */
async function request(change: Promise<Result>, fallback: string, done?: () => void) {
  // `done` runs only after success. A refused change shows its own error text or, if that is
  // empty, the fallback.
  const answer = await answerOf(change)
  if (answer.ok) done?.()
  else showError(answer.error || fallback)
  return answer.ok
}

async function readTasks() {
  try {
    applyView(await agent.listTasks())
  } catch {
    showError('작업 목록을 읽지 못했어요.')
  }
}

function applyView(next: TaskView | null) {
  if (!next) return
  view = next
  draw()
}

function applyState(next: AppState | { ok: false } | null) {
  // A failed getState resolves to an object with `ok`, and an app state is told from it by the
  // lack of that key.
  if (!next || 'ok' in next) return
  state = next
  usage.draw(next)
  newTask.draw()
}

function toggle(key: string) {
  collapsed.toggle(key)
  draw()
}

const openTask = (id: string) => request(agent.openTask(id), '작업을 열지 못했어요.')
const orderPins = (ids: string[]) => request(agent.reorderPinnedTasks(ids), '고정 순서를 바꾸지 못했어요.', readTasks)

async function rename(id: string) {
  const row = tasks.rowOf(id)
  const task = taskById(view, id)
  // 'title' stays in the set until editTitle resolves, so a second edit can't start inside the
  // first.
  if (!row || !task || interactions.has('title')) return
  interactions.add('title')
  const name = await editTitle(row, task.title)
  // Comes before the check for null, because a cancelled edit must let the list draw again too.
  endInteraction('title')
  if (name === null) return
  // The new name is already shown; if the request is refused, the old one returns.
  const renamed = await request(agent.renameTask(id, name), '이름을 바꾸지 못했어요.')
  if (!renamed) row.querySelector('.title')!.textContent = task.title
}

function movePin(id: string, down: boolean) {
  const pins = [...list.querySelectorAll<HTMLElement>('.row.reorder')].map((row) => row.dataset.task ?? '')
  // With pins a, b, c, moving b down finds index 1 + 1, so it goes after c. Moving a up gives
  // index -1 and moving c down gives 3: both are undefined, and nothing is sent.
  const neighbour = pins[pins.indexOf(id) + (down ? 1 : -1)]
  const order =
    neighbour &&
    view &&
    movedBeside(
      view.pinned.map((task) => task.id),
      id,
      neighbour,
      down,
    )
  if (order) orderPins(order)
}

function focusNeighbour(row: Element, down: boolean) {
  // Rows that are not rendered are skipped, so the focus can't land on a hidden one. At either end
  // there is no neighbour and the focus stays.
  const rows = [...list.querySelectorAll<HTMLElement>('[data-task] .task')].filter((task) => task.checkVisibility())
  rows[rows.indexOf(row as HTMLElement) + (down ? 1 : -1)]?.focus()
}

list.addEventListener('click', (event) => {
  // The release clears 'press' only in a later task. Without this line, the draw that toggle()
  // makes below would be dropped.
  interactions.delete('press')
  const target = event.target as Element
  const within = (selector: string) => target.closest<HTMLElement>(selector)
  // Compared with undefined below, since an empty attribute is a hit as well: an empty data-add is
  // passed on as null.
  const { toggle: folder, add } = within('[data-toggle], [data-add]')?.dataset ?? {}
  if (folder !== undefined) return toggle(folder)
  if (add !== undefined) return newTask.startIn(add || null)

  const id = within('[data-task]')?.dataset.task
  const more = within('.more')
  if (!id) return
  // The buttons lie within the task's row, so they are tested before the fallback that opens the
  // task.
  if (more) return taskMenu.isOpenAt(more) ? taskMenu.close() : taskMenu.open(id, more)
  if (within('.expand')) return toggle(branchKey(id))
  openTask(id)
})

// The first click opens the task, which moves the rows: the second one may hit anything.
window.addEventListener('click', ({ target, detail }) => {
  // A second click that got here would clear clickedTitle before the dblclick event. The capture
  // listener in theme.ts stops it, so the task of the first click is kept.
  const title = detail === 1 ? (target as Element).closest('.title') : null
  clickedTitle = title?.closest<HTMLElement>('[data-task]')?.dataset.task
})
window.addEventListener('dblclick', () => clickedTitle && rename(clickedTitle))

// Brings the rows into the order of the view, which steady() holds back under the pointer.
list.addEventListener('pointerleave', draw)

list.addEventListener('contextmenu', (event) => {
  const row = (event.target as Element).closest<HTMLElement>('[data-task]')
  const more = row?.querySelector<HTMLElement>('.more')
  if (!row?.dataset.task || !more) return
  event.preventDefault()
  taskMenu.open(row.dataset.task, more)
})

list.addEventListener('keydown', (event) => {
  const task = event.target as HTMLElement
  // Keys pressed on another control of the row, such as its menu button, are left to that control.
  const row = task.matches('.task') ? task.closest<HTMLElement>('[data-task]') : null
  const id = row?.dataset.task
  if (!row || !id) return
  const arrow = event.key === 'ArrowDown' || event.key === 'ArrowUp'
  // Plain arrows move the focus, and Alt with an arrow moves a pin. On a row without `reorder`,
  // the latter falls through to the return and keeps its default action.
  if (arrow && !event.altKey) focusNeighbour(task, event.key === 'ArrowDown')
  else if (arrow && row.classList.contains('reorder')) movePin(id, event.key === 'ArrowDown')
  else if (event.key === 'Enter' || event.key === ' ') openTask(id)
  else if (event.key === 'F2') rename(id)
  else return
  event.preventDefault()
})

window.addEventListener('pointerdown', () => interactions.add('press'))
// If a release gave no event here, the first move without a button held ends the press; otherwise
// the list would stay frozen.
window.addEventListener(
  'pointermove',
  ({ buttons }) => !buttons && interactions.has('press') && endInteraction('press'),
)
for (const type of ['pointerup', 'pointercancel', 'blur']) {
  // Runs after the click that this release completes.
  window.addEventListener(type, () => interactions.has('press') && setTimeout(() => endInteraction('press')))
}

// The view is passed as a getter because each update replaces the object.
bindTaskDragging(list, () => view, {
  started() {
    interactions.add('drag')
    taskMenu.close()
  },
  ended: () => endInteraction('drag'),
  moveTask: (id, folderId) => request(agent.moveTask(id, folderId), '옮기지 못했어요.'),
  orderPins,
  orderFolders: (ids) => request(agent.setFolderOrder(ids), '순서를 바꾸지 못했어요.'),
})
bindResizeHandle(byId('resize'), (phase) => agent.resizeTaskRail(phase))
// The times of the rows grow.
setInterval(draw, MINUTE)
byId('collapse').addEventListener('click', () => agent.toggleTaskRail())
mountPromo(byId('vexlyPromo'), { storage: localStorage, openExternal: (url) => void agent.openExternal(url) })

// Subscribing first means that a change during the two requests below is not missed.
agent.onTaskState(applyView)
agent.onState(applyState)
// If this request fails, the next state event makes up for it.
agent.getState().then(applyState, () => {})
readTasks()
