/*
 * Keeps the elements of windows and views in step with the latest layout and paints incoming
 * pictures on the views' canvases. Elements are found by id and reused, so a canvas keeps its
 * picture from one layout to the next. A view must have been in a layout before show can paint it;
 * pictures for unknown views are decoded and dropped. The first window of a layout is the main
 * one, and only its views use placeholders.
 */
import { type LayoutView, type LayoutWindow, PICTURE_HEADER } from '../protocol.js'
import { closeButton, element } from './elements.js'
import { createPlaceholders } from './placeholders.js'

interface DrawnView {
  element: HTMLElement
  canvas: HTMLCanvasElement
  view: LayoutView
  /**
   * The number of the last picture drawn, or 0 before the first. show draws only higher numbers,
   * and paintedViews takes 0 as "no picture yet".
   */
  number: number
}

interface DrawnWindow {
  element: HTMLElement
  content: HTMLElement
  /**
   * Null for a window without a parent, whose title goes to the document instead.
   */
  title: HTMLElement | null
}

const pixels = (value: number) => `${value}px`

/** Draws the app's windows and the pictures of their views. */
export function createWindows(root: HTMLElement, onClose: (window: number) => void) {
  const windows = new Map<number, DrawnWindow>()
  const views = new Map<number, DrawnView>()
  const placeholders = createPlaceholders()
  let main: LayoutWindow | undefined
  let scale = 1

  /** The main window's views that show a picture. */
  const paintedViews = () => main?.views.filter(({ id, visible }) => visible && views.get(id)?.number) ?? []

  function keepLastPictures(next: LayoutWindow | undefined) {
    for (const view of paintedViews()) {
      // A view that stays visible keeps its own canvas and needs no placeholder.
      if (next?.views.some(({ id, visible }) => id === view.id && visible)) continue
      const drawn = views.get(view.id)
      if (drawn?.element.parentElement) placeholders.add(drawn.element.parentElement, drawn.canvas, view)
    }
  }

  const makeWindow = ({ id, parentId }: LayoutWindow): DrawnWindow => {
    const window = element('section', parentId === null ? 'window' : 'window sheet')
    const content = element('div', 'content')
    root.append(window)
    if (parentId === null) {
      window.append(content)
      return { element: window, content, title: null }
    }
    const bar = element('header')
    const title = element('h1')
    bar.append(
      title,
      closeButton('창 닫기', () => onClose(id)),
    )
    const frame = element('div', 'frame')
    frame.append(bar, content)
    window.append(frame)
    return { element: window, content, title }
  }

  const makeView = (view: LayoutView): DrawnView => {
    const drawn = element('div', 'view empty')
    drawn.dataset.view = String(view.id)
    const canvas = element('canvas')
    canvas.setAttribute('aria-hidden', 'true')
    drawn.append(canvas)
    return { element: drawn, canvas, view, number: 0 }
  }

  const placeView = (drawn: DrawnView, view: LayoutView) => {
    drawn.view = view
    const { style } = drawn.element
    style.transform = `translate(${view.x}px, ${view.y}px)`
    style.width = pixels(view.width)
    style.height = pixels(view.height)
    style.background = view.background
    drawn.element.hidden = !view.visible
  }

  /**
   * A view that is being resized still sends pictures of its previous size, and Chromium distorts some of them. They
   * are drawn in their original proportions: a page may be cut off for a moment, but is never stretched.
   */
  const sizeCanvas = ({ canvas, view }: DrawnView, { width, height }: ImageBitmap, light: boolean) => {
    // Picture pixels per CSS pixel of the view's height. At a scale of 2, a view 400 high expects
    // 800: a picture of 720 has the ratio 1.8, is 0.9 of that and is fitted to 400. One of 600 is
    // only 0.75 of it, counts as a previous size and is drawn 300 high. A ratio nearer to 1 than
    // to the scale, such as 1.1, is taken as a picture of density 1.
    const ratio = height / view.height
    const density = Math.abs(ratio - 1) < Math.abs(ratio - scale) ? 1 : scale
    const squeezed = ratio / density
    const factor = light || (squeezed > 0.8 && squeezed < 1.25) ? 1 / ratio : 1 / density
    // Both sides use the same factor, which keeps the proportions.
    canvas.style.width = pixels(width * factor)
    canvas.style.height = pixels(height * factor)
  }

  return {
    draw(layout: readonly LayoutWindow[], nextScale: number) {
      scale = nextScale
      // Has to run before main is replaced and old elements are removed, since it compares the old
      // main window with the next one and needs the old canvases in their places.
      keepLastPictures(layout[0])
      main = layout[0]
      const kept = new Set<number>()
      for (const window of layout) {
        const drawn = windows.get(window.id) ?? makeWindow(window)
        windows.set(window.id, drawn)
        drawn.content.style.background = window.background
        if (drawn.title) {
          drawn.title.textContent = window.title
          drawn.element.setAttribute('aria-label', window.title)
          drawn.content.style.width = pixels(window.width)
          drawn.content.style.height = pixels(window.height)
        } else if (document.title !== window.title) {
          document.title = window.title || '렌필드'
        }
        window.views.forEach((view, index) => {
          kept.add(view.id)
          const drawnView = views.get(view.id) ?? makeView(view)
          views.set(view.id, drawnView)
          placeView(drawnView, view)
          const before = drawn.content.children[index]
          // Elements already in order are not touched. Past the last child there is no element to
          // insert before, and null appends.
          if (before !== drawnView.element) drawn.content.insertBefore(drawnView.element, before ?? null)
        })
      }
      // Runs after all windows have been filled, so a view that moved to another window keeps its
      // element and picture.
      for (const [id, { element }] of views) {
        if (kept.has(id)) continue
        element.remove()
        views.delete(id)
      }
      for (const [id, { element }] of windows) {
        if (layout.some((window) => window.id === id)) continue
        element.remove()
        windows.delete(id)
      }
      placeholders.replaceWith(paintedViews())
      // Only the front window accepts input; the others are dimmed.
      const front = layout.findLast(({ parentId }) => parentId !== null)?.id ?? layout[0]?.id
      for (const [id, { element }] of windows) element.inert = id !== front
    },
    /** Draws a picture; resolves with its view once it is drawn. */
    async show(
      message: ArrayBuffer,
      finish: (view: number, picture: ImageBitmap, density: number) => ImageBitmap,
    ): Promise<number> {
      const header = new DataView(message)
      // The header holds three little-endian 32-bit numbers: view id, picture number and the light
      // flag. The image follows it.
      const [view, number, light] = [0, 4, 8].map((at) => header.getUint32(at, true)) as [number, number, number]
      const taken = await createImageBitmap(new Blob([new Uint8Array(message, PICTURE_HEADER)]))
      // Looked up after the decoding, because a layout drawn meanwhile may have removed the view.
      const drawn = views.get(view)
      const picture = drawn ? finish(view, taken, taken.height / drawn.view.height) : taken
      // Decoding can finish out of order. If picture 6 is drawn before 5 is ready, 5 is skipped.
      if (drawn && number > drawn.number) {
        drawn.number = number
        sizeCanvas(drawn, picture, light === 1)
        drawn.canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(picture)
        drawn.element.classList.remove('empty')
        placeholders.replaceWith(paintedViews())
      }
      // Releases a picture that was not drawn. After a transfer the bitmap is already detached,
      // and closing it does no harm.
      picture.close()
      return view
    },
    place(view: number) {
      return views.get(view)?.element.getBoundingClientRect()
    },
    setCursor(view: number, cursor: string, title: string) {
      const element = views.get(view)?.element
      if (!element) return
      element.style.cursor = cursor
      element.title = title
    },
  }
}
