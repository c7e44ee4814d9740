import type { PageConnection } from '../surface.js'
import type { EditCommand, KeyInput, Modifiers, MouseButton, PointerInput } from './protocol.js'

/** Edit commands are sent as their standard shortcuts; macOS also needs the command's name. */
const EDIT_KEYS: Record<EditCommand, { letter: string; shift?: boolean }> = {
  undo: { letter: 'z' },
  redo: { letter: 'z', shift: true },
  cut: { letter: 'x' },
  copy: { letter: 'c' },
  paste: { letter: 'v' },
  selectAll: { letter: 'a' },
}

interface DragData {
  items: { mimeType: string; data: string }[]
  files?: string[]
  dragOperationsMask: number
}

/** What a shortcut does in a text field. macOS leaves that to the native menu, which a view here doesn't have. */
const editCommandsOf = ({ code, modifiers }: KeyInput) =>
  Object.entries(EDIT_KEYS).flatMap(([command, { letter, shift = false }]) =>
    modifiers.meta && code === `Key${letter.toUpperCase()}` && modifiers.shift === shift ? [command] : [],
  )

const modifierBits = ({ alt, ctrl, meta, shift }: Modifiers) =>
  (alt ? 1 : 0) | (ctrl ? 2 : 0) | (meta ? 4 : 0) | (shift ? 8 : 0)

/** Dispatches the user's input to a view's page, in order. */
export function createViewInput(page: PageConnection, zoom: () => number) {
  /** It fails only when the page has closed, and then the input is obsolete. */
  const send = (method: string, parameters: object) => page.call(method, parameters).catch(() => {})

  // While the page is busy with a move or wheel event, only the latest one is queued.
  let busy = false
  let waiting: { type: string; deltaX?: number; deltaY?: number; [name: string]: unknown } | null = null
  const sendWaiting = () => {
    if (!waiting) return
    const event = waiting
    waiting = null
    busy = true
    void send('Input.dispatchMouseEvent', event).then(() => {
      busy = false
      sendWaiting()
    })
  }
  const follow = (event: NonNullable<typeof waiting>) => {
    if (waiting && waiting.type !== event.type) sendWaiting()
    if (waiting && event.type === 'mouseWheel') {
      event.deltaX = (event.deltaX ?? 0) + (waiting.deltaX ?? 0)
      event.deltaY = (event.deltaY ?? 0) + (waiting.deltaY ?? 0)
    }
    waiting = event
    if (!busy) sendWaiting()
  }

  // A drag that began in the page: Chromium intercepts it and waits. The user's moves are then dispatched as drag
  // events.
  let dragged: DragData | null = null
  let pressed = false
  let pointer = { x: 0, y: 0 }
  void send('Input.setInterceptDrags', { enabled: true })
  const stopListening = page.on<{ data: DragData }>('Input.dragIntercepted', ({ data }) => {
    // The button is released already, or a tool has started the drag.
    const type = pressed ? 'dragEnter' : 'dragCancel'
    if (pressed) dragged = data
    void send('Input.dispatchDragEvent', { type, ...pointer, data })
  })
  const place = (x: number, y: number) => ({ x: x / zoom(), y: y / zoom() })
  const fileDrag = (files: string[], text = ''): DragData => ({
    items: text ? [{ mimeType: 'text/plain', data: text }] : [],
    files,
    dragOperationsMask: 1,
  })

  return {
    pointer({ kind, x, y, button, buttons, clicks, modifiers }: PointerInput) {
      const at = place(x, y)
      pointer = at
      pressed = buttons !== 0
      if (dragged && kind === 'moved') {
        void send('Input.dispatchDragEvent', { type: 'dragOver', ...at, data: dragged })
        return
      }
      if (dragged && kind === 'released') {
        void send('Input.dispatchDragEvent', { type: 'drop', ...at, data: dragged })
        dragged = null
      }
      const event = {
        type: { moved: 'mouseMoved', pressed: 'mousePressed', released: 'mouseReleased' }[kind],
        ...at,
        button: kind === 'moved' ? heldButton(buttons) : button,
        buttons,
        clickCount: clicks,
        modifiers: modifierBits(modifiers),
        pointerType: 'mouse',
      }
      if (kind === 'moved') return follow(event)
      sendWaiting()
      void send('Input.dispatchMouseEvent', event)
    },
    /** Called when the pointer has left the view, so that nothing in it stays highlighted. */
    leave() {
      follow({ type: 'mouseMoved', x: -1, y: -1, button: 'none', buttons: 0 })
    },
    wheel(x: number, y: number, deltaX: number, deltaY: number, modifiers: Modifiers) {
      follow({ type: 'mouseWheel', ...place(x, y), deltaX, deltaY, modifiers: modifierBits(modifiers) })
    },
    async key(input: KeyInput) {
      const { down, key, code, keyCode, location, repeat, text, modifiers } = input
      if (dragged && key === 'Escape') {
        void send('Input.dispatchDragEvent', { type: 'dragCancel', ...pointer, data: dragged })
        dragged = null
        return
      }
      await send('Input.dispatchKeyEvent', {
        type: down ? (text ? 'keyDown' : 'rawKeyDown') : 'keyUp',
        key,
        code,
        windowsVirtualKeyCode: keyCode,
        text: down ? text : '',
        unmodifiedText: down ? text : '',
        autoRepeat: repeat,
        isKeypad: location === 3,
        location: location === 3 ? 0 : location,
        modifiers: modifierBits(modifiers),
        ...(down && process.platform === 'darwin' && { commands: editCommandsOf(input) }),
      })
    },
    /** Shows the text of an IME composition at the caret until it is committed or cancelled. */
    compose(text: string) {
      void send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
    },
    commit(text: string) {
      void send('Input.insertText', { text })
    },
    async edit(command: EditCommand) {
      const { letter, shift = false } = EDIT_KEYS[command]
      const mac = process.platform === 'darwin'
      const key = {
        key: letter,
        code: `Key${letter.toUpperCase()}`,
        windowsVirtualKeyCode: letter.toUpperCase().charCodeAt(0),
        modifiers: modifierBits({ alt: false, ctrl: !mac, meta: mac, shift }),
      }
      await Promise.all([
        send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key, ...(mac && { commands: [command] }) }),
        send('Input.dispatchKeyEvent', { type: 'keyUp', ...key }),
      ])
    },
    /** Files dragged over the view. The page receives their types, and can read them only after the drop. */
    drag(kind: 'enter' | 'over' | 'leave', x: number, y: number, files: string[]) {
      const data = fileDrag(files)
      const type = kind === 'enter' ? 'dragEnter' : 'dragOver'
      // The page gets its dragleave event only from a move outside, not from the cancelled drag.
      const at = kind === 'leave' ? { x: -1, y: -1 } : place(x, y)
      void send('Input.dispatchDragEvent', { type, ...at, data })
      if (kind === 'leave') void send('Input.dispatchDragEvent', { type: 'dragCancel', ...at, data })
    },
    drop(x: number, y: number, files: string[], text: string) {
      void send('Input.dispatchDragEvent', { type: 'drop', ...place(x, y), data: fileDrag(files, text) })
    },
    dispose: stopListening,
  }
}

const heldButton = (buttons: number): MouseButton =>
  buttons & 1 ? 'left' : buttons & 2 ? 'right' : buttons & 4 ? 'middle' : 'none'
