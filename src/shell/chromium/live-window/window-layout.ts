import type { DrawnView, DrawnWindow } from '../surface.js'
import type { LayoutWindow } from './protocol.js'

export const isShown = (view: DrawnView) => view.visible && view.bounds.width > 0 && view.bounds.height > 0

const area = ({ bounds }: DrawnView) => bounds.width * bounds.height

const contains = ({ bounds }: DrawnView, x: number, y: number) =>
  x >= bounds.x && x < bounds.x + bounds.width && y >= bounds.y && y < bounds.y + bounds.height

/** The visible views of a window that no other view covers, from left to right and from top to bottom. */
function reachableViews(window: DrawnWindow | undefined) {
  const shown = window?.views.filter(isShown) ?? []
  const isCovered = ({ bounds: { x, y, width, height } }: DrawnView, above: DrawnView[]) =>
    [x, x + width - 1].every((left) =>
      [y, y + height - 1].every((top) => above.some((view) => contains(view, left, top))),
    )
  return shown
    .filter((view, index) => !isCovered(view, shown.slice(index + 1)))
    .sort((one, other) => one.bounds.x - other.bounds.x || one.bounds.y - other.bounds.y)
}

/**
 * The current windows and views: which window is in front, and which view has the keyboard focus. Both follow from the
 * windows that the app draws and from the user's clicks.
 */
export function createWindowLayout() {
  let windows: readonly DrawnWindow[] = []
  /** For each window, the view that was focused last. */
  const focused = new Map<number, number>()

  const front = () => windows.findLast(({ parentId }) => parentId !== null) ?? windows[0]
  const windowOf = (viewId: number) => windows.find(({ views }) => views.some(({ id }) => id === viewId))

  /** The view that receives keys: the one focused last, or the largest while that one is hidden. */
  function focusedView(): DrawnView | null {
    const window = front()
    const chosen = window?.views.find((view) => view.id === focused.get(window.id) && isShown(view))
    return chosen ?? reachableViews(window).sort((one, other) => area(other) - area(one))[0] ?? null
  }

  return {
    set(next: readonly DrawnWindow[]) {
      windows = next
      for (const id of focused.keys()) if (!next.some((window) => window.id === id)) focused.delete(id)
    },
    windowIds: () => windows.map(({ id }) => id),
    views: () => windows.flatMap(({ views }) => views),
    /** The window that receives input: the last child window, or the main window. */
    frontId: () => front()?.id ?? null,
    focusedView,
    focus(viewId: number) {
      const window = windowOf(viewId)
      if (window) focused.set(window.id, viewId)
    },
    /** The windows as the clients draw them. */
    toMessage: (): LayoutWindow[] =>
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
