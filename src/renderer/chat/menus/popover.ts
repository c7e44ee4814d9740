import { isComposing } from '../../shared/keyboard.js'

/** The focusable elements of a menu, in reading order. */
const FOCUSABLE = 'button:not(:disabled), input'

/**
 * Prepares a menu that belongs to a button. The browser opens and closes it: by its button, by a click elsewhere and by
 * Esc, one menu at a time. `draw` fills it each time it opens.
 */
export function bindPopover(menu: HTMLElement, draw: () => void): void {
  menu.addEventListener('beforetoggle', (event) => {
    if (event.newState === 'open') draw()
  })
  // A click on the web app or the task list counts as a click elsewhere, too. But a dialog that disappeared with its menu
  // would continue to block the page.
  window.addEventListener('blur', () => {
    if (!menu.querySelector('dialog[open]')) menu.hidePopover()
  })
  // The menu gets the focus when it opens; Esc returns it to the button.
  menu.tabIndex = -1
  menu.addEventListener('toggle', (event) => {
    if (event.newState === 'open' && !menu.contains(document.activeElement)) menu.focus()
  })
  // Tab leaves it. Its own button closes it by itself.
  menu.addEventListener('focusout', ({ relatedTarget: next }) => {
    if (next instanceof HTMLElement && !menu.contains(next) && next.getAttribute('popovertarget') !== menu.id)
      menu.hidePopover()
  })
  // The arrow keys move through the rows, and skip the small buttons at their ends.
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

/**
 * Redraws a menu's content. The focus stays at its position, also when that row is gone, but it never moves from another
 * control to a button that deletes something.
 */
export function redraw(menu: HTMLElement, content: readonly Node[]): void {
  const controls = () => [...menu.querySelectorAll<HTMLElement>(FOCUSABLE)]
  const focused = document.activeElement as HTMLElement
  const at = controls().indexOf(focused)
  menu.replaceChildren(...content)
  if (at < 0) return
  // A form is reused: the user may go on typing in it.
  const next = focused.isConnected ? focused : (controls()[at] ?? controls().at(-1))
  const row = focused.matches('.remove') ? null : next?.closest('.line')?.querySelector<HTMLElement>('.row')
  ;(row ?? next)?.focus({ preventScroll: true })
}
