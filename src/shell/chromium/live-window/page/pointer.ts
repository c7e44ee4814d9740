/*
 * Turns browser events into messages for the view under the pointer, with positions relative to
 * that view's box. `held` and `hovered` carry the state between mouse events: a pressed view keeps
 * receiving moves until the buttons are up, and a change of the hovered view first sends a
 * `leave`. File drags have a separate state in `over`, from which enter, over and leave are
 * derived. Dropped files are uploaded before the drop is reported, so the message contains their
 * paths on the app's machine.
 */
import type { Modifiers, MouseButton, ToApp } from '../protocol.js'
import { filesOf, upload } from './connection.js'

/**
 * Ordered by `event.button`, which is the index: 2 is the right button.
 */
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

/**
 * Where the first press of a double click closes a dialog or a notification, the second one isn't for what is below.
 * Further ones are: of somebody who closes one notification after the other.
 */
export function dropLateClicks() {
  let pressed: EventTarget | null = null
  const check = (event: MouseEvent) => {
    // Remembers the target of the first press. If that element has left the document by the second
    // press or click, where `detail` is 2, the event stops here in the capture phase, before the
    // views see it. A `detail` of 3 passes.
    if (event.type === 'mousedown' && event.detail < 2) pressed = event.target
    if (event.detail !== 2 || !(pressed instanceof Node) || pressed.isConnected) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const type of ['mousedown', 'click'] as const) addEventListener(type, check, true)
}

/** Forwards mouse, wheel and file drop events to the view under the pointer. */
export function followPointer(root: HTMLElement, send: (message: ToApp) => void, onPress: () => void) {
  /** The view with a pressed button captures the pointer until the release. */
  let held: HTMLElement | null = null
  let hovered: HTMLElement | null = null

  const within = (element: HTMLElement, event: MouseEvent) => {
    const box = element.getBoundingClientRect()
    return { x: event.clientX - box.left, y: event.clientY - box.top }
  }
  const hover = (element: HTMLElement | null) => {
    if (hovered && hovered !== element) send({ type: 'leave', view: idOf(hovered) })
    hovered = element
  }
  const sendPointer = (element: HTMLElement, kind: 'moved' | 'pressed' | 'released', event: MouseEvent) => {
    send({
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
    send({ type: 'cursor', x: event.clientX, y: event.clientY })
    // While a view is held, the position can lie outside its box and even be negative.
    const element = held ?? viewOf(event.target)
    hover(element)
    if (element) sendPointer(element, 'moved', event)
  })
  root.addEventListener('mousedown', (event) => {
    // Also outside of the views: the hidden text field must keep the focus.
    event.preventDefault()
    onPress()
    const element = viewOf(event.target)
    if (!element) return
    held = element
    sendPointer(element, 'pressed', event)
  })
  // Listens on the window, so a release outside of `root` also ends the hold.
  addEventListener('mouseup', (event) => {
    if (!held) return
    sendPointer(held, 'released', event)
    // `buttons` lists those still pressed. After left and right together, releasing one keeps the
    // view held.
    if (event.buttons === 0) held = null
  })
  document.documentElement.addEventListener('mouseleave', () => {
    // A held view still gets moves from outside the window, so it isn't left yet.
    if (!held) hover(null)
  })
  root.addEventListener('contextmenu', (event) => event.preventDefault())
  root.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault()
      const element = viewOf(event.target)
      if (!element) return
      // Converts lines and pages to pixels: 3 lines become 120, and one page is the height of the
      // view.
      const unit = event.deltaMode === 1 ? LINE : event.deltaMode === 2 ? element.clientHeight : 1
      const [deltaX, deltaY] = [event.deltaX * unit, event.deltaY * unit]
      send({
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
    // Before the drop the browser reveals only the types of the data, not the files.
    const files = event.dataTransfer?.types.includes('Files') ?? false
    send({ type: 'drag', view: idOf(element), kind, ...within(element, event), files })
  }
  addEventListener('dragover', (event) => {
    // Without this the browser would not allow a drop here.
    event.preventDefault()
    const element = viewOf(event.target)
    if (over && over !== element) drag(over, 'leave', event)
    if (element) drag(element, over === element ? 'over' : 'enter', event)
    over = element
  })
  addEventListener('dragleave', (event) => {
    // The event also fires between elements inside the page; only on leaving the window is there
    // no related target.
    if (event.relatedTarget || !over) return
    drag(over, 'leave', event)
    over = null
  })
  addEventListener('drop', async (event) => {
    event.preventDefault()
    const element = viewOf(event.target)
    over = null
    if (!element || !event.dataTransfer) return
    // Text, files and position are read before the first await, because the browser empties the
    // transfer data once the handler has yielded.
    const text = event.dataTransfer.getData('text/plain')
    const files = filesOf(event.dataTransfer)
    const at = within(element, event)
    // The view has already received an `enter`, so a drop with nothing usable must end the drag
    // for it.
    if (!text && files.length === 0) return drag(element, 'leave', event)
    // One failed upload rejects them all; the view then gets a `leave` instead of a partial drop.
    // A drop of text alone uploads nothing and is sent with an empty list.
    try {
      send({ type: 'drop', view: idOf(element), ...at, text, files: await upload(files) })
    } catch (error) {
      console.warn(error)
      drag(element, 'leave', event)
    }
  })
}
