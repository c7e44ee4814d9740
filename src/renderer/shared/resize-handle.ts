/**
 * Lets the user drag a panel's edge. The page only reports when the drag starts and ends: the main process follows the
 * cursor, which leaves this page's view during the drag.
 */
export function bindResizeHandle(handle: HTMLElement, send: (phase: 'start' | 'end') => void): void {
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
}
