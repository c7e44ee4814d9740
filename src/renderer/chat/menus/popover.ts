import { isComposing } from '../../shared/keyboard.js'

/** What can have the focus in a menu, in reading order. */
const FOCUSABLE = 'button:not(:disabled), input'

/**
 * Prepares a menu that hangs on its button. The browser opens and closes it: by its button, by a click elsewhere and by
 * Esc, one menu at a time. `draw` fills it each time it opens.
 */
export function bindPopover(menu: HTMLElement, draw: () => void): void {
  menu.addEventListener('beforetoggle', (event) => {
    if (event.newState === 'open') draw()
  })
  // A click on the web app or the task list is a click elsewhere, too. But a question that vanished with its menu would
  // go on blocking the page.
  window.addEventListener('blur', () => {
    if (!menu.querySelector('dialog[open]')) menu.hidePopover()
  })
  // The keyboard goes into the menu at once; Esc brings it back to the button.
  menu.tabIndex = -1
  menu.addEventListener('toggle', (event) => {
    if (event.newState === 'open' && !menu.contains(document.activeElement)) menu.focus()
  })
  // The arrows walk through the rows, and skip the small buttons at their ends.
  menu.addEventListener('keydown', (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    const focused = event.target
    if (!step || event.defaultPrevented || isComposing(event) || !(focused instanceof HTMLElement)) return
    event.preventDefault()
    const list = focused.closest('[role="menu"]') ?? menu
    const rows = [...list.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
      (row) => row.checkVisibility() && !row.matches('.remove, [role="tab"]'),
    )
    const at = rows.indexOf(focused.closest('.line')?.querySelector('button') ?? focused)
    rows[at < 0 && step < 0 ? rows.length - 1 : at + step]?.focus()
  })
}

/** Draws again what a menu shows. The keyboard stays where it was, also when that row is gone. */
export function redraw(menu: HTMLElement, content: readonly Node[]): void {
  const controls = () => [...menu.querySelectorAll<HTMLElement>(FOCUSABLE)]
  const at = controls().indexOf(document.activeElement as HTMLElement)
  menu.replaceChildren(...content)
  if (at >= 0) (controls()[at] ?? controls().at(-1))?.focus({ preventScroll: true })
}
