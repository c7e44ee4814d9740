import type { Rectangle } from '../../shell.js'
import type { OpenedTarget } from '../browser/browser-targets.js'
import type { DevToolsSession } from '../browser/devtools-connection.js'
import type { Surroundings } from '../surface.js'

const INPUT_WITH_PLACE = /^Input\.(dispatch(Mouse|Drag|Touch)Event|emulateTouchFromMouseEvent|synthesize\w+Gesture)$/

interface Place {
  x: number
  y: number
}

/** How a page is to look: the system's part and the app's part. */
export interface PageLook extends Surroundings {
  zoom: number
}

/**
 * One page of the browser with its size, zoom and colours. The browser opens it with its first load; commands may be
 * given before and wait for it.
 */
export function createPageTarget(
  openTarget: () => Promise<OpenedTarget>,
  close: (targetId: string) => Promise<void>,
  look: PageLook,
) {
  let session: DevToolsSession | null = null
  let size = { width: 0, height: 0 }
  let mainFrameId = ''
  let ended = false
  let observed = true
  const endListeners: (() => void)[] = []

  /** Input places count device pixels as soon as the page is scaled; everybody here speaks the page's own pixels. */
  function scaled(method: string, parameters?: object) {
    const scale = look.scale * look.zoom
    if (scale === 1 || !parameters || !INPUT_WITH_PLACE.test(method)) return parameters
    const grown = <Value extends Partial<Place>>(value: Value): Value => ({
      ...value,
      ...(value.x === undefined ? {} : { x: value.x * scale }),
      ...(value.y === undefined ? {} : { y: value.y * scale }),
    })
    const given = parameters as Partial<Place> & { touchPoints?: Place[] }
    return { ...grown(given), ...(given.touchPoints && { touchPoints: given.touchPoints.map(grown) }) }
  }

  let begin = () => {}
  const begun = new Promise<void>((resolve) => {
    begin = resolve
  })
  const opened = begun.then(async () => {
    const there = await openTarget()
    session = there.session
    mainFrameId = there.targetId
    session.onEnd(() => {
      ended = true
      for (const listener of endListeners) listener()
    })
    return there
  })
  opened.catch(() => {
    ended = true
  })

  const call = <Result = unknown>(method: string, parameters?: object): Promise<Result> =>
    session
      ? session.call<Result>(method, scaled(method, parameters))
      : opened.then((target) => target.session.call<Result>(method, scaled(method, parameters)))
  /** For commands whose failure only means that the page has gone. */
  const tell = (method: string, parameters?: object) => void call(method, parameters).catch(() => {})

  let wasScaled = false
  let sizing = false
  let sizeAgain = false
  /** A slide gives a size every 16 ms; a slow page gets the latest one and not all of them. */
  async function applySize(): Promise<void> {
    const { width, height } = size
    if (width <= 0 || height <= 0) return
    if (sizing) {
      sizeAgain = true
      return
    }
    sizing = true
    const { zoom } = look
    const scale = look.scale * zoom
    const metrics = { width: Math.round(width / zoom), height: Math.round(height / zoom), mobile: false }
    try {
      await call('Emulation.setDeviceMetricsOverride', { ...metrics, deviceScaleFactor: scale, scale })
      if (scale !== 1 || wasScaled) {
        await call('Emulation.setVisibleSize', {
          width: Math.round(width * look.scale),
          height: Math.round(height * look.scale),
        })
      }
      wasScaled = scale !== 1
    } catch {
      // The page has gone.
    }
    sizing = false
    if (!sizeAgain) return
    sizeAgain = false
    return applySize()
  }

  const applyColours = () =>
    tell('Emulation.setEmulatedMedia', {
      features: [
        { name: 'prefers-color-scheme', value: look.dark ? 'dark' : 'light' },
        { name: 'prefers-reduced-motion', value: look.reducedMotion ? 'reduce' : 'no-preference' },
      ],
    })

  return {
    opened,
    /** Now it is needed. */
    open: () => begin(),
    call,
    tell,
    scaled,
    on<Event = unknown>(method: string, hear: (event: Event) => void) {
      const listener = (event: Event) => observed && hear(event)
      let stop: (() => void) | null = null
      let stopped = false
      if (session) stop = session.on(method, listener)
      else opened.then((target) => !stopped && (stop = target.session.on(method, listener))).catch(() => {})
      return () => {
        stopped = true
        stop?.()
      }
    },
    /** Works on the page while none of its listeners hears of it. */
    async unobserved(work: (session: DevToolsSession) => Promise<void>) {
      const target = await opened
      observed = false
      try {
        await work(target.session)
      } finally {
        observed = true
      }
    },
    get ended() {
      return ended
    },
    /** Empty until the page is there; events only come later. */
    get mainFrameId() {
      return mainFrameId
    },
    onEnd: (listener: () => void) => void endListeners.push(listener),
    setSize({ width, height }: Pick<Rectangle, 'width' | 'height'>) {
      if (width === size.width && height === size.height) return
      size = { width, height }
      void applySize()
    },
    setLook(next: Partial<PageLook>) {
      const before = { ...look }
      look = { ...look, ...next }
      if (look.scale !== before.scale || look.zoom !== before.zoom) void applySize()
      if (look.dark !== before.dark || look.reducedMotion !== before.reducedMotion) applyColours()
    },
    applyColours,
    get zoom() {
      return look.zoom
    },
    async close() {
      const { targetId } = await opened
      await close(targetId)
    },
  }
}

export type PageTarget = ReturnType<typeof createPageTarget>
