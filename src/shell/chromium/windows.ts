/*
 * Keeps the state of the app's windows and views, and hands a description of the shown windows to
 * the live window. Calls from the app change variables held in closures and then ask for a
 * drawing, which a microtask carries out once per task. Input comes the other way: the live window
 * calls `liveEvents`, which resizes, focuses or closes a window, and the app hears of it through
 * that window's emitter. Nothing appears until `drawOn` has set the live window. Views are looked
 * up weakly, so a page can end when neither a window nor the app holds its view.
 */
import { EventEmitter } from 'node:events'
import type { Rectangle, ShellArea, ShellView, ShellWindow, WindowOptions } from '../shell.js'
import { guardDestroyed } from './guard-destroyed.js'
import type { WebContents } from './page/web-contents.js'
import { shellEvent } from './shell-event.js'
import type { DrawnView, DrawnWindow, LiveWindow, LiveWindowEvents } from './surface.js'

const DEFAULT_SIZE = { width: 800, height: 600 }
/** The size of a child window's border and title bar, with a margin. */
const SHEET_FRAME = { width: 18, height: 62 }

/** A child window is drawn inside its parent and can't be moved, so it must fit in. */
const fitSheet = (wanted: typeof DEFAULT_SIZE, room: typeof DEFAULT_SIZE) => ({
  width: Math.max(1, Math.min(wanted.width, room.width - SHEET_FRAME.width)),
  height: Math.max(1, Math.min(wanted.height, room.height - SHEET_FRAME.height)),
})

/**
 * Must not refer to the app's view object: `collected` holds this record strongly, so a path from
 * here to the view would keep that view from being collected.
 */
interface ViewState {
  drawn: DrawnView
  page: WebContents
}
interface WindowState {
  window: ShellWindow
  events: EventEmitter
  views: ViewState[]
  /** The app's objects of these views, which a window keeps alive. */
  areas: Set<ShellArea>
  shown: boolean
  drawn(): DrawnWindow
  resize(size: { width: number; height: number }): void
  close(): boolean
}

/** The app's windows and the views on them, drawn by the live window. */
export function createWindows({ allClosed }: { allClosed(): void }) {
  // In order of creation. The first entry takes the size of the live window's page, and the last
  // one inherits the focus when the focused window is destroyed.
  const windows: WindowState[] = []
  const views = new Set<ViewState>()
  const stateOf = new WeakMap<ShellArea, ViewState>()
  /** As in Electron, a page ends with its view once nothing refers to that any more. */
  const collected = new FinalizationRegistry<ViewState>(({ page: { contents } }) => {
    if (!contents.isDestroyed()) contents.close()
  })
  let live: LiveWindow | null = null
  let focusedWindow: number | null = null
  let focusedView: number | null = null
  let drawing = false
  let lastWindow = 0

  const pageWithId = (id: number | null) => [...views].find(({ drawn }) => drawn.id === id)?.page

  /** Draws once for all changes of the current task. */
  function draw() {
    if (drawing) return
    drawing = true
    queueMicrotask(drawNow)
  }
  // Also runs directly from `focusPage`. Clearing the flag makes the microtask that is still
  // queued return at once, so the same changes aren't drawn twice.
  function drawNow() {
    if (!drawing) return
    drawing = false
    live?.draw(windows.filter(({ shown }) => shown).map((window) => window.drawn()))
  }

  function focusWindow(id: number | null) {
    if (id === focusedWindow) return
    const before = windows.find(({ window }) => window.id === focusedWindow)
    // Stored before the events go out, so that a 'blur' listener asking `isFocused` already gets
    // the new answer. With null, no window matches and only 'blur' is emitted, since ids start at
    // 1.
    focusedWindow = id
    before?.events.emit('blur')
    windows.find(({ window }) => window.id === id)?.events.emit('focus')
  }

  function focusView(id: number | null) {
    if (id === focusedView) return
    const before = pageWithId(focusedView)
    focusedView = id
    before?.emitFocus(false)
    pageWithId(id)?.emitFocus(true)
  }

  function createView(page: WebContents): ShellView {
    const { id } = page.contents
    let bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 }
    let visible = true
    let background = '#ffffff'
    // The getters read the variables above at the time of access, so a setter only has to change
    // its variable and call `draw`.
    const drawn: DrawnView = {
      id,
      get bounds() {
        return bounds
      },
      get visible() {
        return visible
      },
      get background() {
        return background
      },
      get zoom() {
        return page.target.zoom
      },
      get isBlank() {
        return page.url === ''
      },
      get toolChoosesFiles() {
        return page.choosesFiles()
      },
      get ignoresMenuShortcuts() {
        return page.ignoresMenuShortcuts()
      },
      call: page.call,
      on: page.target.on,
    }
    const view: ShellView = {
      webContents: page.contents,
      setBounds(next) {
        // A copy, so that the caller can reuse its rectangle without moving the view; `getBounds`
        // returns a copy for the same reason.
        bounds = { ...next }
        page.target.setSize(next)
        draw()
      },
      getBounds: () => ({ ...bounds }),
      setVisible(next) {
        visible = next
        page.setShown(next)
        draw()
      },
      getVisible: () => visible,
      setBackgroundColor(color) {
        background = color
        draw()
      },
    }
    const state: ViewState = { drawn, page }
    views.add(state)
    stateOf.set(view, state)
    // The state is both the value that the callback receives after the view is gone and the token
    // with which 'destroyed' cancels the registration.
    collected.register(view, state, state)
    // No function here may name the view: it would never be collected.
    page.contents.on('destroyed', () => {
      // Its page may lead back to the view, which would stay for ever.
      collected.unregister(state)
      views.delete(state)
      for (const window of windows) {
        window.views = window.views.filter((other) => other !== state)
        for (const area of window.areas) if (stateOf.get(area) === state) window.areas.delete(area)
      }
      if (focusedView === id) focusedView = null
      draw()
    })
    return view
  }

  function createWindow(options: WindowOptions = {}): ShellWindow {
    const id = ++lastWindow
    // Zero lifts Node's warning about many listeners; each child window adds its own 'resize'
    // listener to the parent.
    const events = new EventEmitter().setMaxListeners(0)
    const { title = '', parent = null } = options
    // Kept as requested, apart from the fitted size. A child of 800 × 600 in a parent of the same
    // size becomes 782 × 538, and gets its 800 × 600 back when the parent grows to 1200 × 900.
    const wanted = { width: options.width ?? DEFAULT_SIZE.width, height: options.height ?? DEFAULT_SIZE.height }
    let { width, height } = parent ? fitSheet(wanted, parent.getContentBounds()) : wanted
    let background = options.backgroundColor ?? '#ffffff'
    let destroyed = false

    const fitParent = () => parent && state.resize(fitSheet(wanted, parent.getContentBounds()))
    parent?.on('resize', fitParent)

    // The window leaves the list and gives up the focus before 'closed' is emitted, so listeners
    // see the state without it. The count is checked last: a listener that opens another window
    // keeps `allClosed` from being called.
    function destroy() {
      if (destroyed) return
      destroyed = true
      // Child windows stay, as on macOS: the app closes its own.
      parent?.removeListener('resize', fitParent)
      windows.splice(windows.indexOf(state), 1)
      // The focus falls to the window created last among those left: of 1, 2 and 3, closing a
      // focused 2 leaves it with 3. No 'focus' event is emitted here.
      if (focusedWindow === id) focusedWindow = windows.at(-1)?.window.id ?? null
      draw()
      events.emit('closed')
      if (windows.length === 0) allClosed()
    }

    const window = guardDestroyed<ShellWindow>({
      id,
      contentView: {
        addChildView(area) {
          const view = stateOf.get(area)
          // An area that `createView` didn't make, or whose page is destroyed, is ignored.
          if (!view || !views.has(view)) return
          state.areas.add(area)
          // Adding a view again moves it to the top: A, B, C becomes B, C, A after adding A.
          state.views = [...state.views.filter((other) => other !== view), view]
          draw()
        },
        removeChildView(area) {
          // Ends this window's hold on the area; if nothing else refers to it, the view can be
          // collected and its page closed.
          state.areas.delete(area)
          state.views = state.views.filter((other) => other !== stateOf.get(area))
          draw()
        },
      },
      isDestroyed: () => destroyed,
      isFocused: () => focusedWindow === id,
      isMinimized: () => false,
      restore() {},
      show() {
        state.shown = true
        draw()
        focusWindow(id)
      },
      focus() {
        if (state.shown) focusWindow(id)
      },
      close: () => void state.close(),
      destroy,
      getContentBounds: () => ({ x: 0, y: 0, width, height }),
      setBackgroundColor(color) {
        background = color
        draw()
      },
      setTitleBarOverlay() {},
      on: events.on.bind(events),
      removeListener: events.removeListener.bind(events),
    })
    const state: WindowState = {
      window,
      events,
      views: [],
      areas: new Set(),
      shown: options.show !== false,
      drawn: () => ({
        id,
        parentId: parent?.id ?? null,
        title,
        background,
        width,
        height,
        views: state.views.map(({ drawn }) => drawn),
      }),
      resize(size) {
        if (size.width === width && size.height === height) return
        // Both values change before 'resize' is emitted, because child windows read this window's
        // content bounds in their listeners.
        width = size.width
        height = size.height
        draw()
        events.emit('resize')
      },
      // Returns whether the window is gone, which is how `closeAll` knows when to stop. Listeners
      // run synchronously, so a call of `preventDefault` is known right after the emit; one made
      // later has no effect.
      close() {
        if (destroyed) return true
        const event = shellEvent()
        events.emit('close', event)
        if (!event.defaultPrevented) destroy()
        return destroyed
      },
    }
    windows.push(state)
    // Set directly, without 'focus' or 'blur' events; nobody can listen to the new window before
    // it is returned.
    if (options.show !== false) focusedWindow = id
    draw()
    return window
  }

  const liveEvents: Pick<LiveWindowEvents, 'resize' | 'focus' | 'focusView' | 'close'> = {
    // The first window fills the page that draws it.
    resize: (size) => windows[0]?.resize(size),
    focus: focusWindow,
    focusView,
    close: (id) => void windows.find(({ window }) => window.id === id)?.close(),
  }

  return {
    createWindow,
    createView,
    liveEvents,
    first: () => windows[0]?.window,
    drawOn(next: LiveWindow) {
      live = next
      draw()
    },
    focusPage(id: number) {
      // The live window must receive a window or view that was shown in this task first.
      drawNow()
      live?.focusView(id)
      // Records the focus at once. If the live window reports the same view later, `focusView`
      // finds the id unchanged and emits nothing twice.
      focusView(id)
    },
    // The focused view is remembered while no window has the focus, so both must be checked.
    isPageFocused: (id: number) => focusedView === id && focusedWindow !== null,
    /** The window that shows a page. */
    windowOf: (pageId: number | null) =>
      windows.find(({ views }) => views.some(({ drawn }) => drawn.id === pageId))?.window.id ?? null,
    /** Closes all windows; stops at the first that prevents it. */
    closeAll: () => [...windows].reverse().every((window) => window.close()),
    destroyAll() {
      // Goes through a copy, since `destroy` removes entries from the list. A 'closed' listener
      // may already have destroyed a later one, hence the check. Unlike `closeAll`, this emits no
      // 'close' event and can't be prevented.
      for (const { window } of [...windows].reverse()) if (!window.isDestroyed()) window.destroy()
    },
  }
}

export type Windows = ReturnType<typeof createWindows>
