import type { Rectangle } from '../../shell.js'
import type { OpenedTarget } from '../browser/browser-targets.js'
import type { DevToolsSession } from '../browser/devtools-connection.js'
import type { DisplaySettings } from '../surface.js'

const INPUT_WITH_PLACE = /^Input\.(dispatch(Mouse|Drag|Touch)Event|emulateTouchFromMouseEvent|synthesize\w+Gesture)$/

interface Place {
  x: number
  y: number
}

/** The display settings of a page, with the app's zoom factor. */
export interface PageAppearance extends DisplaySettings {
  zoom: number
}

/**
 * One page of the browser with its size, zoom and colours. The browser opens it at its first load; earlier commands are
 * queued.
 */
export function createPageTarget(
  openTarget: () => Promise<OpenedTarget>,
  close: (targetId: string) => Promise<void>,
  appearance: PageAppearance,
) {
  let session: DevToolsSession | null = null
  let size = { width: 0, height: 0 }
  let mainFrameId = ''
  let ended = false
  let observed = true
  const endListeners: (() => void)[] = []
  /** Embedded frames, of every site. */
  const frames = new Set<string>()

  /** A scaled page takes input positions in device pixels. Callers use CSS pixels, so this converts them. */
  function scaled(method: string, parameters?: object) {
    const scale = appearance.scale * appearance.zoom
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
    session.on<{ frameId: string }>('Page.frameAttached', ({ frameId }) => frames.add(frameId))
    session.on<{ frameId: string; reason: string }>('Page.frameDetached', ({ frameId, reason }) => {
      if (reason !== 'swap') frames.delete(frameId)
    })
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
  /** For commands that fail only when the page has closed. */
  const send = (method: string, parameters?: object) => void call(method, parameters).catch(() => {})

  let wasScaled = false
  let sizing = false
  let sizeAgain = false
  /** An animation sets a size every 16 ms. A slow page gets only the latest one. */
  async function applySize(): Promise<void> {
    const { width, height } = size
    if (width <= 0 || height <= 0) return
    if (sizing) {
      sizeAgain = true
      return
    }
    sizing = true
    const { zoom } = appearance
    const scale = appearance.scale * zoom
    const metrics = { width: Math.round(width / zoom), height: Math.round(height / zoom), mobile: false }
    try {
      await call('Emulation.setDeviceMetricsOverride', { ...metrics, deviceScaleFactor: scale, scale })
      if (scale !== 1 || wasScaled) {
        await call('Emulation.setVisibleSize', {
          width: Math.round(width * appearance.scale),
          height: Math.round(height * appearance.scale),
        })
      }
      wasScaled = scale !== 1
    } catch {
      // The page has closed.
    }
    sizing = false
    if (!sizeAgain) return
    sizeAgain = false
    return applySize()
  }

  const applyColours = () =>
    send('Emulation.setEmulatedMedia', {
      features: [
        { name: 'prefers-color-scheme', value: appearance.dark ? 'dark' : 'light' },
        { name: 'prefers-reduced-motion', value: appearance.reducedMotion ? 'reduce' : 'no-preference' },
      ],
    })

  return {
    opened,
    /** Opens the page in the browser. */
    open: () => begin(),
    call,
    send,
    scaled,
    on<Event = unknown>(method: string, listener: (event: Event) => void) {
      const whenObserved = (event: Event) => observed && listener(event)
      let stop: (() => void) | null = null
      let stopped = false
      if (session) stop = session.on(method, whenObserved)
      else opened.then((target) => !stopped && (stop = target.session.on(method, whenObserved))).catch(() => {})
      return () => {
        stopped = true
        stop?.()
      }
    },
    /** Runs `work` while the page's events are not passed to its listeners. */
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
    /** Empty until the page is open, which is before its first event. */
    get mainFrameId() {
      return mainFrameId
    },
    hasFrame: (frameId: string) => frameId === mainFrameId || frames.has(frameId),
    onEnd: (listener: () => void) => void endListeners.push(listener),
    setSize({ width, height }: Pick<Rectangle, 'width' | 'height'>) {
      if (width === size.width && height === size.height) return
      size = { width, height }
      void applySize()
    },
    setAppearance(next: Partial<PageAppearance>) {
      const before = { ...appearance }
      appearance = { ...appearance, ...next }
      if (appearance.scale !== before.scale || appearance.zoom !== before.zoom) void applySize()
      if (appearance.dark !== before.dark || appearance.reducedMotion !== before.reducedMotion) applyColours()
    },
    applyColours,
    get zoom() {
      return appearance.zoom
    },
    async close() {
      const { targetId } = await opened
      await close(targetId)
    },
  }
}

export type PageTarget = ReturnType<typeof createPageTarget>
