/**
 * Redraws from data and keeps every element whose data is unchanged: a click in progress, the focus, a spinner and a
 * tooltip survive the many state events of a running task.
 */
export function createKeyedDrawing() {
  let last = new Map<string, { data: string; element: HTMLElement }>()
  let next: typeof last = new Map()
  return {
    /** Returns the element that was drawn for this key, or a new one when its data has changed. */
    keep<Kind extends HTMLElement>(key: string, data: unknown, draw: () => Kind): Kind {
      const text = JSON.stringify(data) ?? ''
      const known = last.get(key)
      const element = known?.data === text ? (known.element as Kind) : draw()
      next.set(key, { data: text, element })
      return element
    },
    finish() {
      last = next
      next = new Map()
    },
  }
}

/** Gives an element exactly these children, and moves only those that are not in place yet. */
export function arrange(parent: Element, children: Element[]) {
  const wanted = new Set<Element>(children)
  for (const child of [...parent.children]) if (!wanted.has(child)) child.remove()
  let place = parent.firstElementChild
  for (const child of children) {
    if (child === place) place = place.nextElementSibling
    else parent.insertBefore(child, place)
  }
}
