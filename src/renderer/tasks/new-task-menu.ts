/*
 * Shows the menu of places for a new task and starts the task that is chosen. `open` sets the
 * place, `draw` turns it into lines and elements, and a click on a choice leads to `begin`, which
 * asks the main process and closes the menu on success. `place` and `pending` are the shared
 * state: each change of `pending` redraws the menu and locks both buttons.
 */
import type { TaskItem, TaskView } from '../../shared/tasks.js'
import { answerOf } from '../shared/answer-of.js'
import { byId, el } from '../shared/elements.js'
import { arrange, createKeyedDrawing } from '../shared/keyed-drawing.js'
import { type NewTaskChoice, type NewTaskPlace, newTaskLines } from './new-task-choices.js'

/** Starts new tasks, one at a time, and asks where if there is a choice. */
export function createNewTaskMenu({
  getView,
  getCurrentProjectId,
  showError,
}: {
  getView: () => TaskView | null
  /** The project of the task that is shown. */
  getCurrentProjectId: () => string | null
  showError: (text: string) => void
}) {
  const menu = byId('newTaskMenu')
  const plus = byId('newTask', HTMLButtonElement)
  const start = byId('startTask', HTMLButtonElement)
  const progress = byId('progress')
  const drawing = createKeyedDrawing()
  // Also tells whether the menu is open: null means closed.
  let place: NewTaskPlace | null = null
  let opener: HTMLElement | null = null
  let pending = false

  function draw() {
    // Does nothing while the menu is closed or no view has arrived, so it may be called at any
    // state change.
    const view = getView()
    if (!place || !view) return
    const lines = newTaskLines(place, view, { currentProjectId: getCurrentProjectId(), pending })
    // The position is the key, so a line that reads the same keeps its element, and with it the
    // focus.
    const elements = lines.map((line, index) =>
      drawing.keep(String(index), line, () =>
        'heading' in line ? el('div', 'heading', line.heading) : drawChoice(line),
      ),
    )
    arrange(menu, elements)
    drawing.finish()
    menu.ariaLabel = elements[0]?.textContent ?? ''
  }

  function drawChoice(choice: NewTaskChoice) {
    const button = el('button', 'choice')
    button.disabled = choice.disabled
    button.classList.toggle('isolated', choice.isolated)
    button.append(el('span', 'name', choice.name), el('span', 'detail', choice.detail))
    for (const notice of choice.notices) button.append(el('span', 'notice', notice))
    // The parent is read at the click because it is not part of the line's data: a button kept
    // from an earlier opening may now serve another parent.
    button.addEventListener('click', () => begin(choice.projectId, choice.isolated, place?.parentId ?? null))
    return button
  }

  const focusFirst = () => menu.querySelector<HTMLElement>('.choice:enabled')?.focus()

  function open(next: NewTaskPlace) {
    // Must be read before `focusFirst` moves the focus into the menu.
    opener = document.activeElement as HTMLElement | null
    place = next
    draw()
    menu.hidden = false
    menu.scrollTop = 0
    plus.ariaExpanded = 'true'
    focusFirst()
  }

  function close() {
    if (!place) return
    // Read before hiding, since a hidden element loses the focus.
    const hadFocus = menu.contains(document.activeElement)
    place = null
    menu.hidden = true
    plus.ariaExpanded = 'false'
    if (hadFocus) opener?.focus({ preventScroll: true })
  }

  async function begin(projectId: string | null, isolated: boolean, parentId: string | null) {
    // Guards `startIn` too, which can get here without the menu.
    if (pending) return
    if (isolated && !projectId) return showError('별도 작업 공간을 만들 프로젝트를 선택해 주세요.')
    setPending(true)
    showError('')
    const thing = isolated ? '별도 작업 공간을' : parentId ? '하위 작업을' : '새 작업을'
    progress.textContent = `${thing} 준비하고 있어요…`
    const answer = await answerOf(
      parentId
        ? window.agent.newChildTask(parentId, { isolated })
        : window.agent.newTask(projectId, isolated ? { isolated } : undefined),
    )
    // Comes before `close`, because a disabled button could not take the focus back.
    setPending(false)
    if (answer.ok) return close()
    showError(answer.error || '새 작업을 시작하지 못했어요.')
    // The choices were redrawn while they were disabled and so lost the focus. The menu may also
    // have been closed in the meantime.
    if (place) focusFirst()
  }

  function setPending(next: boolean) {
    pending = next
    plus.disabled = next
    start.disabled = next
    progress.hidden = !next
    draw()
  }

  /** Starts in one folder, where the marketing workspace (null) has one way. */
  function startIn(projectId: string | null) {
    if (projectId) open({ projectId, parentId: null })
    else void begin(null, false, null)
  }

  plus.addEventListener('click', () => (place ? close() : open({ projectId: null, parentId: null })))
  start.addEventListener('click', () => startIn(getCurrentProjectId()))
  menu.addEventListener('keydown', (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!step) return
    event.preventDefault()
    const choices = [...menu.querySelectorAll<HTMLElement>('.choice:enabled')]
    // At either end the index finds nothing and the focus stays: from the first of three, up gives
    // -1; from the last, down gives 3.
    choices[choices.indexOf(event.target as HTMLElement) + step]?.focus()
  })
  window.addEventListener('blur', close)
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') close()
  })
  // Runs before the click: that may open the menu again, for another place.
  document.addEventListener(
    'click',
    (event) => {
      // `plus` is left out because its own handler toggles: closing here first would make that
      // handler open the menu again.
      const path = event.composedPath()
      if (!path.includes(menu) && !path.includes(plus)) close()
    },
    true,
  )

  return { draw, startIn, addChild: (task: TaskItem) => open({ projectId: task.projectId, parentId: task.id }) }
}
