import type { Modifiers, MouseButton, ToApp } from '../protocol.js'
import { upload } from './connection.js'

const BUTTONS: MouseButton[] = ['left', 'middle', 'right', 'back', 'forward']
const LINE = 40

export const modifiersOf = (event: MouseEvent | KeyboardEvent): Modifiers => ({
  alt: event.altKey,
  ctrl: event.ctrlKey,
  meta: event.metaKey,
  shift: event.shiftKey,
})

const viewOf = (target: EventTarget | null) => (target instanceof Element ? target.closest<HTMLElement>('.view') : null)
const idOf = (element: HTMLElement) => Number(element.dataset.view)

/** Brings mouse, wheel and dropped files to the view that they are over. */
export function followPointer(root: HTMLElement, tell: (message: ToApp) => void, onPress: () => void) {
  /** The view in which a button went down gets all that follows, wherever the pointer goes. */
  let held: HTMLElement | null = null
  let hovered: HTMLElement | null = null

  const within = (element: HTMLElement, event: MouseEvent) => {
    const box = element.getBoundingClientRect()
    return { x: event.clientX - box.left, y: event.clientY - box.top }
  }
  const hover = (element: HTMLElement | null) => {
    if (hovered && hovered !== element) tell({ type: 'leave', view: idOf(hovered) })
    hovered = element
  }
  const send = (element: HTMLElement, kind: 'moved' | 'pressed' | 'released', event: MouseEvent) => {
    tell({
      type: 'pointer',
      view: idOf(element),
      input: {
        kind,
        ...within(element, event),
        button: kind === 'moved' ? 'none' : (BUTTONS[event.button] ?? 'none'),
        buttons: event.buttons,
        clicks: event.detail,
        modifiers: modifiersOf(event),
      },
    })
  }

  addEventListener('mousemove', (event) => {
    tell({ type: 'cursor', x: event.clientX, y: event.clientY })
    const element = held ?? viewOf(event.target)
    hover(element)
    if (element) send(element, 'moved', event)
  })
  root.addEventListener('mousedown', (event) => {
    // Also on a child window's title bar and beside it: the field that takes the keys must keep the focus.
    event.preventDefault()
    onPress()
    const element = viewOf(event.target)
    if (!element) return
    held = element
    send(element, 'pressed', event)
  })
  addEventListener('mouseup', (event) => {
    if (!held) return
    send(held, 'released', event)
    if (event.buttons === 0) held = null
  })
  document.documentElement.addEventListener('mouseleave', () => {
    if (!held) hover(null)
  })
  root.addEventListener('contextmenu', (event) => event.preventDefault())
  root.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault()
      const element = viewOf(event.target)
      if (!element) return
      const unit = event.deltaMode === 1 ? LINE : event.deltaMode === 2 ? element.clientHeight : 1
      const [deltaX, deltaY] = [event.deltaX * unit, event.deltaY * unit]
      tell({
        type: 'wheel',
        view: idOf(element),
        ...within(element, event),
        deltaX,
        deltaY,
        modifiers: modifiersOf(event),
      })
    },
    { passive: false },
  )

  // --- files from the desktop
  let over: HTMLElement | null = null
  const drag = (element: HTMLElement, kind: 'enter' | 'over' | 'leave', event: DragEvent) => {
    const files = event.dataTransfer?.types.includes('Files') ?? false
    tell({ type: 'drag', view: idOf(element), kind, ...within(element, event), files })
  }
  addEventListener('dragover', (event) => {
    event.preventDefault()
    const element = viewOf(event.target)
    if (over && over !== element) drag(over, 'leave', event)
    if (element) drag(element, over === element ? 'over' : 'enter', event)
    over = element
  })
  addEventListener('dragleave', (event) => {
    if (event.relatedTarget || !over) return
    drag(over, 'leave', event)
    over = null
  })
  addEventListener('drop', async (event) => {
    event.preventDefault()
    const element = viewOf(event.target)
    over = null
    if (!element || !event.dataTransfer) return
    const { files, ...rest } = { files: [...event.dataTransfer.files], text: event.dataTransfer.getData('text/plain') }
    const at = within(element, event)
    try {
      tell({ type: 'drop', view: idOf(element), ...at, ...rest, files: await upload(files) })
    } catch (error) {
      // A folder, for one, can't be read this way.
      console.warn(error)
      drag(element, 'leave', event)
    }
  })
}
