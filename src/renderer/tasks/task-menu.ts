/*
 * Runs one popup menu that is shared by the task rows, and builds the entries that it shows for a
 * task. The menu remembers a task id and the button it was opened at; each draw asks the two
 * callbacks for the row and the entries of the moment, so the entries are rebuilt and not patched.
 * A draw that finds no button or no entries closes the menu. An entry closes the menu before it
 * runs its action.
 */
import type { TaskItem } from '../../shared/tasks.js'
import { el } from '../shared/elements.js'
import { type IconName, icon } from '../shared/icons.js'

interface MenuItem {
  picture: IconName
  text: string
  label: string
  run: () => void
  className?: string
  pressed?: boolean
}

/** The menu of one task. It stays at that task's button when the list around it is redrawn. */
export function createTaskMenu(
  menu: HTMLElement,
  {
    rowOf,
    itemsOf,
  }: {
    rowOf: (id: string) => HTMLElement | null
    itemsOf: (id: string, row: Element | null | undefined) => { title: string; items: MenuItem[] } | null
  },
) {
  let openId: string | null = null
  let button: HTMLElement | null = null

  /** Keeps the menu at its task after a redraw. */
  function draw() {
    if (openId === null) return
    // The same task may be listed twice: the menu stays where it was opened.
    if (!button?.isConnected) button = rowOf(openId)?.querySelector<HTMLElement>('.more') ?? null
    const content = itemsOf(openId, button?.closest('.row'))
    if (!content || !button) return close()
    button.ariaExpanded = 'true'
    menu.ariaLabel = `${content.title} 작업 메뉴`
    // Read before the entries are replaced, since removing the focused one drops its focus. It is
    // -1 when the focus is elsewhere, which must then be left alone.
    const focused = [...menu.children].indexOf(document.activeElement as Element)
    menu.replaceChildren(...content.items.map(drawItem))
    if (focused >= 0) focus(focused)
  }

  function drawItem({ picture, text, label, run, className, pressed }: MenuItem) {
    const item = el('button', `item ${className ?? ''}`)
    item.role = 'menuitem'
    item.tabIndex = -1
    item.title = text
    item.ariaLabel = label
    if (pressed) item.ariaPressed = 'true'
    item.append(icon(picture), el('span', null, text))
    item.addEventListener('click', () => {
      // Closing hands the focus back to the button first, so an action that moves the focus has
      // the last word.
      close()
      run()
    })
    return item
  }

  const focus = (index: number) => {
    const items = [...menu.children] as HTMLElement[]
    // With three entries, index 3 wraps to 0, and -1 stays -1, which `at` reads as the last one.
    items.at(index % items.length)?.focus()
  }

  function open(id: string, at: HTMLElement) {
    close()
    openId = id
    button = at
    draw()
    menu.hidden = false
    // A hidden element cannot take the focus, so this follows the line that shows the menu.
    focus(0)
  }

  function close() {
    if (openId === null) return
    // Must be read before the menu is hidden, because hiding takes the focus from its entries.
    const hadFocus = menu.contains(document.activeElement)
    openId = null
    menu.hidden = true
    if (!button) return
    button.ariaExpanded = 'false'
    if (hadFocus) button.focus({ preventScroll: true })
  }

  menu.addEventListener('keydown', (event) => {
    const at = [...menu.children].indexOf(document.activeElement as Element)
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: -1 }[event.key]
    if (next !== undefined) focus(next)
    else if (event.key === 'Tab') close()
    else return
    // Tab gets here too: the focus stays on the button that `close` has just focused.
    event.preventDefault()
  })
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') close()
  })
  // A click on the chat or the web app counts as a click elsewhere, too.
  window.addEventListener('blur', close)
  document.addEventListener('click', (event) => {
    const path = event.composedPath()
    // Menu buttons are exempt, or the click that opens the menu would close it again on reaching
    // the document.
    if (!path.includes(menu) && !path.some((part) => part instanceof Element && part.matches('.more'))) close()
  })

  return { draw, open, close, isOpenAt: (at: HTMLElement) => openId !== null && button === at }
}

export interface TaskMenuActions {
  toggleBranch(id: string): void
  addChild(task: TaskItem): void
  pin(task: TaskItem): void
  remove(task: TaskItem): void
}

/** The actions on a task; `expanded` is null when it has no children. */
export function taskMenuItems(task: TaskItem, expanded: boolean | null, actions: TaskMenuActions): MenuItem[] {
  const branch = expanded ? '하위 항목 접기' : '하위 항목 펼치기'
  const pin = task.pinned ? '고정 해제' : '맨 위에 고정'
  const items: MenuItem[] = [
    {
      picture: 'branch',
      text: '하위 작업 추가',
      label: `${task.title}에 하위 작업 추가`,
      run: () => actions.addChild(task),
    },
    { picture: 'pin', text: pin, label: pin, pressed: task.pinned, run: () => actions.pin(task) },
    {
      picture: 'trash',
      text: '작업 지우기',
      label: `${task.title} 작업 지우기`,
      className: 'danger',
      run: () => actions.remove(task),
    },
  ]
  if (expanded === null) return items
  return [
    {
      picture: expanded ? 'chevron-down' : 'chevron-right',
      text: branch,
      label: `${task.title}의 ${branch}`,
      run: () => actions.toggleBranch(task.id),
    },
    ...items,
  ]
}
