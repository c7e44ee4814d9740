import type { DrawnView, DrawnWindow } from '../surface.js'
import type { SceneWindow } from './protocol.js'

export const isShown = (view: DrawnView) => view.visible && view.bounds.width > 0 && view.bounds.height > 0

/**
 * What stands in the window now: which window is in front and which view has the keyboard. Both follow from the windows
 * that the app draws and from what the person clicks.
 */
export function createScene() {
  let windows: readonly DrawnWindow[] = []
  /** For each window the view that had the keyboard last. */
  const focused = new Map<number, number>()

  const front = () => windows.findLast(({ parentId }) => parentId !== null) ?? windows[0]
  const windowOf = (viewId: number) => windows.find(({ views }) => views.some(({ id }) => id === viewId))

  return {
    set(next: readonly DrawnWindow[]) {
      windows = next
      for (const id of focused.keys()) if (!next.some((window) => window.id === id)) focused.delete(id)
    },
    windowIds: () => windows.map(({ id }) => id),
    views: () => windows.flatMap(({ views }) => views),
    /** The window that input goes to: the last child, else the main window. */
    frontId: () => front()?.id ?? null,
    /** The view that gets keys. A window with a single page needs no click first. */
    focusedView(): DrawnView | null {
      const window = front()
      if (!window) return null
      const shown = window.views.filter(isShown)
      const chosen = shown.find(({ id }) => id === focused.get(window.id))
      return chosen ?? (shown.length === 1 ? (shown[0] ?? null) : null)
    },
    focus(viewId: number) {
      const window = windowOf(viewId)
      if (window) focused.set(window.id, viewId)
    },
    /** The records that the page draws from. */
    picture: (): SceneWindow[] =>
      windows.map(({ id, parentId, title, background, width, height, views }) => ({
        id,
        parentId,
        title,
        background,
        width,
        height,
        views: views.map((one) => ({
          id: one.id,
          ...one.bounds,
          visible: one.visible,
          background: one.background,
        })),
      })),
  }
}
