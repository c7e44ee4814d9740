/*
 * Shows menus at a point, either alone or below the buttons of a menu bar. Both kinds go through
 * one `open`, which replaces the menu before it and keeps the function that ends the current one
 * in `close`. Ending a menu removes its window listeners and normally calls `onDone`, where the
 * owner can hide the bar and move the focus. The bar passes `onSide`, so that the left and right
 * arrows open its neighbouring menus.
 */
import type { MenuLine } from '../protocol.js'
import { button, element } from './elements.js'

/** Opens one menu at a time, with the usual keyboard navigation. */
export function createMenus(onDone: () => void) {
  let close: (refocus?: boolean) => void = () => {}

  const makeLine = (line: MenuLine, onClick: () => void) => {
    if (line.kind === 'separator') {
      const rule = element('div')
      rule.setAttribute('role', 'separator')
      return rule
    }
    const item = button('', '', onClick)
    item.disabled = !line.enabled
    const checkable = line.kind === 'checkbox' || line.kind === 'radio'
    item.setAttribute('role', checkable ? `menuitem${line.kind}` : 'menuitem')
    if (checkable) item.setAttribute('aria-checked', String(line.checked))
    item.append(element('span', '', line.label), element('kbd', '', line.shortcut))
    // The focus follows the pointer, so the arrow keys continue from the line under it.
    item.addEventListener('pointerenter', () => item.focus())
    return item
  }

  const open = (
    lines: readonly MenuLine[],
    at: { x: number; y: number },
    onChoose: (line: MenuLine) => void,
    { label = '메뉴', onSide = (_step: 1 | -1) => {} } = {},
  ) => {
    // Without `onDone`, because the new menu takes the focus itself. Calling it here would also
    // let the owner hide the menu bar while moving between its menus.
    close(false)
    const menu = element('div', 'menu')
    menu.setAttribute('role', 'menu')
    menu.setAttribute('aria-label', label)
    const end = (refocus = true) => {
      removeEventListener('pointerdown', onPress, true)
      removeEventListener('blur', onBlur)
      // Reset first, so that a later `close` doesn't end a menu that is already gone.
      close = () => {}
      menu.remove()
      if (refocus) onDone()
    }
    const onPress = (event: Event) => {
      // A press in the menu bar opens another menu. Closing this one first would hide the bar under the pointer.
      if (!(event.target as Element).closest('[role=menu], [role=menubar] > button')) end()
    }
    const onBlur = () => end()
    close = end
    const choose = (line: MenuLine) => {
      // The menu is removed and `onDone` has run before the choice is handled, so whatever the
      // choice opens is not affected by the closing.
      end()
      onChoose(line)
    }
    menu.append(...lines.map((line) => makeLine(line, () => choose(line))))
    const buttons = () => [...menu.querySelectorAll<HTMLButtonElement>('button:enabled')]
    menu.addEventListener('keydown', (event) => {
      // Disabled lines and separators are not in this list. If no line has the focus, `here` is
      // -1: ArrowDown goes to the first line and ArrowUp to the last.
      const all = buttons()
      const here = all.indexOf(document.activeElement as HTMLButtonElement)
      const steps: Record<string, () => void> = {
        ArrowDown: () => all[(here + 1) % all.length]?.focus(),
        ArrowUp: () => all.at(here <= 0 ? -1 : here - 1)?.focus(),
        Home: () => all[0]?.focus(),
        End: () => all.at(-1)?.focus(),
        ArrowRight: () => onSide(1),
        ArrowLeft: () => onSide(-1),
        Escape: () => end(),
        Tab: () => end(),
      }
      if (!steps[event.key]) return
      event.preventDefault()
      steps[event.key]?.()
    })
    addEventListener('pointerdown', onPress, true)
    addEventListener('blur', onBlur)
    document.body.append(menu)
    const box = menu.getBoundingClientRect()
    // The size is known only after the menu is in the document. Horizontally it is pushed back
    // into the window; vertically it flips above the point. At y 700 with a height of 200 in a
    // window of 800, 900 exceeds 796, so the top becomes 500.
    menu.style.left = `${Math.max(4, Math.min(at.x, innerWidth - box.width - 4))}px`
    menu.style.top = `${at.y + box.height > innerHeight - 4 ? Math.max(4, at.y - box.height) : at.y}px`
    buttons()[0]?.focus()
  }

  return { open, close: () => close() }
}

export type Menus = ReturnType<typeof createMenus>

/** The application menu, hidden until Alt is pressed alone. */
export function createMenuBar(bar: HTMLElement, menus: Menus, choose: (line: MenuLine) => void, onDone: () => void) {
  let lines: MenuLine[] = []

  const hide = () => {
    bar.hidden = true
    bar.replaceChildren()
  }
  const openAt = (index: number) => {
    const line = lines[(index + lines.length) % lines.length]
    const button = bar.children[(index + lines.length) % lines.length] as HTMLElement | undefined
    if (!line || !button) return
    const { left, bottom } = button.getBoundingClientRect()
    for (const one of bar.children) one.setAttribute('aria-expanded', String(one === button))
    menus.open(line.lines, { x: left, y: bottom }, choose, {
      label: line.label,
      onSide: (step) => openAt(index + step),
    })
  }

  return {
    set(next: MenuLine[]) {
      lines = next
      // The visible buttons refer to the old lines by index, so the bar can't stay open with new
      // ones.
      hide()
    },
    /** Also called when a menu closes. */
    hide,
    toggle() {
      if (!bar.hidden || lines.length === 0) {
        hide()
        return onDone()
      }
      // The bar must be visible and filled before `openAt` measures a button; a hidden one has an
      // empty box at 0, 0.
      bar.hidden = false
      bar.replaceChildren(
        ...lines.map(({ label }, index) => {
          const item = element('button', '', label)
          item.type = 'button'
          item.setAttribute('role', 'menuitem')
          item.setAttribute('aria-haspopup', 'menu')
          item.addEventListener('pointerdown', (event) => {
            event.preventDefault()
            event.stopPropagation()
            openAt(index)
          })
          return item
        }),
      )
      openAt(0)
    },
  }
}
