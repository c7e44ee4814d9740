import type { Place } from '../protocol.js'

/** After this time no view is expected to replace the picture. */
const LONGEST_MS = 10_000

const coversMiddle = (view: Place, { x, y, width, height }: Place) =>
  Math.abs(view.x + view.width / 2 - (x + width / 2)) <= view.width / 2 &&
  Math.abs(view.y + view.height / 2 - (y + height / 2)) <= view.height / 2

/** Keeps the last pictures of hidden views, dimmed, until the views that replace them have sent a picture. */
export function createPlaceholders() {
  const placeholders = new Map<HTMLElement, Place>()

  function remove(element: HTMLElement) {
    element.remove()
    placeholders.delete(element)
  }

  return {
    add(content: HTMLElement, picture: HTMLCanvasElement, place: Place) {
      const copy = document.createElement('canvas')
      copy.className = 'placeholder'
      copy.ariaHidden = 'true'
      // The `width` and `height` of a canvas with a bitmap renderer don't follow the bitmap's size.
      copy.width = Number.parseFloat(picture.style.width)
      copy.height = Number.parseFloat(picture.style.height)
      copy.getContext('2d')?.drawImage(picture, 0, 0, copy.width, copy.height)
      Object.assign(copy.style, {
        left: `${place.x}px`,
        top: `${place.y}px`,
        width: picture.style.width,
        height: picture.style.height,
      })
      content.append(copy)
      placeholders.set(copy, place)
      setTimeout(remove, LONGEST_MS, copy)
    },
    /** Removes the placeholders that one of these views covers. */
    replaceWith(painted: readonly Place[]) {
      for (const [element, place] of placeholders)
        if (painted.some((view) => coversMiddle(view, place))) remove(element)
    },
  }
}
