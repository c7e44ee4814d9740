import type { Picker, Place } from '../protocol.js'

function listOf({ groups, selected }: Extract<Picker, { kind: 'select' }>) {
  const list = document.createElement('select')
  for (const { label, options } of groups) {
    const parent = label === null ? list : list.appendChild(document.createElement('optgroup'))
    if (label !== null) (parent as HTMLOptGroupElement).label = label
    for (const { label: text, disabled } of options) {
      const option = document.createElement('option')
      option.textContent = text
      option.disabled = disabled
      parent.append(option)
    }
  }
  list.selectedIndex = selected
  return list
}

function fieldOf({ type, value, min, max, step }: Extract<Picker, { kind: 'value' }>) {
  return Object.assign(document.createElement('input'), { type, min, max, step, value })
}

/**
 * Opens the list or calendar of a field in a view: an invisible field of the same type is placed over it, and this
 * browser opens its native picker there.
 */
export function createPickers(onDone: () => void) {
  let close = () => {}

  return {
    open(picker: Picker, place: Place, onPick: (value: number | string) => void) {
      close()
      const field = picker.kind === 'select' ? listOf(picker) : fieldOf(picker)
      field.className = 'picker'
      field.setAttribute('aria-label', '값 선택')
      Object.assign(field.style, {
        left: `${place.x}px`,
        top: `${place.y}px`,
        width: `${place.width}px`,
        height: `${place.height}px`,
      })
      const end = () => {
        removeEventListener('pointerdown', onPress, true)
        close = () => {}
        field.remove()
        onDone()
      }
      const onPress = (event: Event) => {
        if (event.target !== field) end()
      }
      close = end
      field.addEventListener('change', () => {
        onPick(field instanceof HTMLSelectElement ? field.selectedIndex : field.value)
        // Date and colour pickers stay open after a change.
        if (field instanceof HTMLSelectElement) end()
      })
      const onKey = (event: KeyboardEvent) => {
        // An open picker consumes all keys, so one that arrives here means that it has closed.
        if (!['Escape', 'Tab', 'Enter'].includes(event.key)) return
        event.preventDefault()
        end()
      }
      field.onkeydown = onKey
      addEventListener('pointerdown', onPress, true)
      document.body.append(field)
      field.focus()
      try {
        field.showPicker()
      } catch {
        // Not allowed without a recent click. A list can be shown expanded instead.
        if (!(field instanceof HTMLSelectElement)) return
        field.size = Math.min(10, Math.max(2, field.length))
        field.classList.add('shown')
        field.style.height = 'auto'
        field.addEventListener('click', () => {
          onPick(field.selectedIndex)
          end()
        })
      }
    },
  }
}
