import type { DragPhase } from '../../shared/bridge/agent-frame.js'

const KEYS: Record<string, DragPhase> = { ArrowLeft: 'left', ArrowRight: 'right' }

/**
 * Lets the user drag a panel's edge, or move it by the arrow keys. The page only reports when the drag starts and ends:
 * the main process follows the cursor, which leaves this page's view during the drag.
 */
export function bindResizeHandle(handle: HTMLElement, send: (phase: DragPhase) => void): void {
  let dragging = false
  const end = () => {
    if (!dragging) return
    dragging = false
    document.documentElement.classList.remove('resizing')
    send('end')
  }
  handle.addEventListener('pointerdown', (event) => {
    if (event.button !== 0 || dragging) return
    event.preventDefault()
    dragging = true
    document.documentElement.classList.add('resizing')
    try {
      handle.setPointerCapture(event.pointerId)
    } catch {
      // The pointer is already released; the release or the lost focus still ends the drag.
    }
    send('start')
  })
  for (const type of ['pointerup', 'pointercancel', 'blur']) window.addEventListener(type, end)

  handle.role = 'separator'
  handle.tabIndex = 0
  handle.ariaOrientation = 'vertical'
  handle.ariaLabel = handle.title
  // The panel's view is as wide as the panel.
  const measure = () => {
    handle.ariaValueMax = String(screen.width)
    handle.ariaValueNow = String(innerWidth)
  }
  measure()
  window.addEventListener('resize', measure)
  handle.addEventListener('keydown', (event) => {
    const phase = KEYS[event.key]
    if (!phase || dragging) return
    event.preventDefault()
    send(phase)
  })
}
