import type { DrawnView, PageConnection } from '../surface.js'

/** Pictures that follow each other faster than this are motion. */
const MOTION_GAP_MS = 90
const MOTION_PICTURES = 4
/** A view counts as still this long after its last picture. */
const REST_MS = 160
/** Pictures that follow each other within this time are a series, such as the steps of a spinner. */
const SERIES_GAP_MS = 300
/** A stream without a picture after this time is restarted. */
const SILENCE_MS = 1_000
/** How often a stream is restarted when its last picture has the wrong size or is missing. */
const CORRECTIONS = 5
const MOTION_QUALITY = 82
/** Chromium copies each picture several times, which is far cheaper below a megabyte. */
const LIGHT_PIXELS = 240_000
/** Pictures that arrive later than this mean that the machine can't keep up. */
const LATE_MS = 45
const LATE_PICTURES = 6
/** After this time full-size pictures are tried again. */
const TRY_AGAIN_MS = 15_000

interface ScreencastFrame {
  data: string
  sessionId: number
  /** When it was drawn, in seconds. */
  metadata: { timestamp?: number }
}

export interface Picture {
  data: Buffer
  /** Smaller than its view, to be stretched. */
  light: boolean
}

interface Size {
  width: number
  height: number
}

/** Reads the size from the file header. */
function pngSize(data: string): Size {
  const head = Buffer.from(data.slice(0, 32), 'base64')
  return { width: head.readUInt32BE(16), height: head.readUInt32BE(20) }
}
const isMotion = (data: string) => data.startsWith('/9j/')

function lightSize({ width, height }: Size) {
  const share = Math.sqrt(LIGHT_PIXELS / (width * height))
  return share < 1 ? { maxWidth: Math.floor(width * share), maxHeight: Math.floor(height * share) } : undefined
}

export interface ViewPictures {
  start(): void
  stop(): void
  dispose(): void
}

/**
 * Streams the pictures of one view: lossless PNG while it is still or changes occasionally, JPEG while it moves, and
 * smaller ones while the machine can't keep up with that. So text is always sharp while it can be read.
 * `onPicture` receives each picture, and a function that requests the next.
 */
export function createViewPictures(
  page: PageConnection & Pick<DrawnView, 'isBlank'>,
  transparent: boolean,
  expected: () => Size,
  onPicture: (picture: Picture, more: () => void) => void,
): ViewPictures {
  let running = false
  let format: 'png' | 'jpeg' = 'png'
  let last = { data: '', at: 0 }
  let quick = 0
  /** The number of changed pictures in the current stream. */
  let count = 0
  let inSeries = false
  let rest: NodeJS.Timeout | undefined
  let corrections = 0
  let wanted: Size = { width: 0, height: 0 }
  let late = 0
  let lightUntil = 0
  /** The size limit of the current stream; undefined for full-size pictures. */
  let limit: { maxWidth: number; maxHeight: number } | undefined
  /** The stream of the last picture. Some pictures still arrive after the next stream was requested. */
  let stream = { id: -1, light: false }

  const fits = ({ width, height }: Size) => {
    const now = expected()
    if (now.width !== wanted.width || now.height !== wanted.height) corrections = 0
    wanted = now
    return Math.abs(width - now.width) <= 2 && Math.abs(height - now.height) <= 2
  }

  /** Fails while the page navigates; the navigation's events then repeat the command. */
  const ask = (method: string, parameters?: object) => void page.call(method, parameters).catch(() => {})
  const askAgain = (wait: number) => {
    clearTimeout(rest)
    if (corrections < CORRECTIONS) rest = setTimeout(() => change('png'), wait)
    else if (corrections === CORRECTIONS) console.warn('[live-window] a view sends no picture of its size')
    corrections++
  }
  const open = (next: 'png' | 'jpeg') => {
    // The first document's events open the stream.
    if (page.isBlank) return
    format = next
    quick = 0
    late = 0
    count = 0
    inSeries = false
    limit = next === 'jpeg' && Date.now() < lightUntil ? lightSize(expected()) : undefined
    ask('Page.startScreencast', { format, quality: MOTION_QUALITY, ...limit })
    askAgain(SILENCE_MS)
  }
  const change = (next: 'png' | 'jpeg') => {
    ask('Page.stopScreencast')
    open(next)
  }

  const stopListening = [
    page.on<ScreencastFrame>('Page.screencastFrame', ({ data, sessionId, metadata }) => {
      const more = () => ask('Page.screencastFrameAck', { sessionId })
      if (!running) return
      clearTimeout(rest)
      // On a busy machine pictures of a motion are further apart.
      const delay = metadata.timestamp ? Math.max(0, Date.now() - metadata.timestamp * 1000) : 0
      const now = performance.now()
      const seriesGap = SERIES_GAP_MS + 2 * delay
      if (data !== last.data && ++count > 1 && now - last.at < seriesGap) inSeries = true
      if (isMotion(data)) rest = setTimeout(() => change('png'), REST_MS + 2 * delay)
      else if (fits(pngSize(data))) {
        corrections = 0
        // Chromium drops pictures while earlier ones are unacknowledged, also the last of a series. A new stream brings
        // it.
        if (inSeries) rest = setTimeout(() => change('png'), seriesGap)
      }
      // While a view changes its size its pictures lag behind, and Chromium doesn't always send a last one that is
      // right.
      else askAgain(REST_MS)
      // Each screenshot that a tool takes of the view adds an unchanged picture to the stream.
      if (data === last.data) return more()
      quick = now - last.at < MOTION_GAP_MS + delay ? quick + 1 : 0
      last = { data, at: now }
      if (sessionId !== stream.id) stream = { id: sessionId, light: limit !== undefined }
      onPicture({ data: Buffer.from(data, 'base64'), light: stream.light }, more)
      // JPEG has no transparency.
      if (transparent) return
      if (format === 'png' && quick >= MOTION_PICTURES) return change('jpeg')
      late = delay > LATE_MS ? late + 1 : 0
      if (format === 'png' || late < LATE_PICTURES) return
      lightUntil = Date.now() + TRY_AGAIN_MS
      if (!limit && lightSize(expected())) change('jpeg')
    }),
    // A new document needs a new stream, also after a crash.
    page.on<{ frame: { parentId?: string } }>('Page.frameNavigated', ({ frame }) => {
      if (running && !frame.parentId) change('png')
    }),
    // A stream that starts during a navigation may stay attached to the previous document.
    page.on('Page.loadEventFired', () => {
      if (running) change('png')
    }),
  ]

  const stop = () => {
    if (!running) return
    running = false
    clearTimeout(rest)
    ask('Page.stopScreencast')
  }

  return {
    start() {
      if (running) return
      running = true
      last = { data: '', at: 0 }
      corrections = 0
      if (transparent) ask('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } })
      open('png')
    },
    stop,
    dispose() {
      stop()
      for (const end of stopListening) end()
    },
  }
}
