import { el } from '../shared/elements.js'
import { isComposing } from '../shared/keyboard.js'

/** Replaces a task's title by a text field until the user is done. Returns the new name, or null to keep the old one. */
export function editTitle(row: HTMLElement, current: string): Promise<string | null> {
  const title = row.querySelector<HTMLElement>('.title')!
  const input = el('input', 'title-input')
  input.value = current
  input.maxLength = 80
  input.ariaLabel = '작업 이름'
  input.spellcheck = false
  // The row would otherwise be dragged where the user selects text.
  const { draggable } = row
  row.draggable = false
  title.replaceWith(input)
  input.focus()
  input.select()

  return new Promise((done) => {
    let ended = false
    const end = (save: boolean) => {
      if (ended) return
      ended = true
      const name = input.value.trim()
      const changed = save && name !== current
      // An emptied field restores the name from the first message; until that arrives, the old one stays.
      if (changed && name) title.textContent = name
      const hadFocus = document.activeElement === input
      input.replaceWith(title)
      row.draggable = draggable
      if (hadFocus) row.querySelector<HTMLElement>('.task')?.focus({ preventScroll: true })
      done(changed ? name : null)
    }
    for (const type of ['click', 'dblclick', 'pointerdown', 'mousedown', 'dragstart', 'contextmenu']) {
      input.addEventListener(type, (event) => event.stopPropagation())
    }
    input.addEventListener('keydown', (event) => {
      event.stopPropagation()
      // While Korean is being composed, Enter ends the syllable, not the editing.
      if (isComposing(event)) return
      if (event.key === 'Enter') end(true)
      else if (event.key === 'Escape') end(false)
      else return
      event.preventDefault()
    })
    input.addEventListener('blur', () => end(true))
  })
}
