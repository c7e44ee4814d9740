import type { PageLine } from '../surface.js'

/** Pictures that follow each other faster than this are motion. */
const MOTION_GAP_MS = 90
const MOTION_PICTURES = 4
/** So long after its last picture a view counts as still. */
const REST_MS = 160
const MOTION_QUALITY = 82

interface ScreencastFrame {
  data: string
  sessionId: number
}

export interface ViewPictures {
  start(): void
  stop(): void
  dispose(): void
}

/**
 * Streams the pictures of one view: lossless while it stands still or changes now and then, JPEG while it moves. Text is
 * therefore always sharp where someone reads it. `onPicture` gets each picture, and a function that asks for more.
 */
export function createViewPictures(
  page: PageLine,
  transparent: boolean,
  onPicture: (picture: Buffer, more: () => void) => void,
  { log = console.warn } = {},
): ViewPictures {
  let running = false
  let format: 'png' | 'jpeg' = 'png'
  let last = { data: '', at: 0 }
  let quick = 0
  let rest: NodeJS.Timeout | undefined

  const failed = (error: Error) => {
    if (running) log(`[live-window] ${error.message}`)
  }
  const open = (wanted: 'png' | 'jpeg') => {
    format = wanted
    quick = 0
    page.call('Page.startScreencast', { format, quality: MOTION_QUALITY }).catch(failed)
  }
  const change = (wanted: 'png' | 'jpeg') => {
    page.call('Page.stopScreencast').catch(failed)
    open(wanted)
  }

  const stopListening = [
    page.on<ScreencastFrame>('Page.screencastFrame', ({ data, sessionId }) => {
      const more = () => void page.call('Page.screencastFrameAck', { sessionId }).catch(failed)
      if (!running) return
      clearTimeout(rest)
      if (format === 'jpeg') rest = setTimeout(() => change('png'), REST_MS)
      // Others take pictures of the view too, and each of theirs brings one here that shows nothing new.
      if (data === last.data) return more()
      const now = performance.now()
      quick = now - last.at < MOTION_GAP_MS ? quick + 1 : 0
      last = { data, at: now }
      onPicture(Buffer.from(data, 'base64'), more)
      // JPEG knows no transparency.
      if (format === 'png' && quick >= MOTION_PICTURES && !transparent) change('jpeg')
    }),
    // A page that takes the place of another one, also after a crash, needs a stream of its own.
    page.on<{ frame: { parentId?: string } }>('Page.frameNavigated', ({ frame }) => {
      if (running && !frame.parentId) change('png')
    }),
  ]

  const stop = () => {
    if (!running) return
    running = false
    clearTimeout(rest)
    page.call('Page.stopScreencast').catch(failed)
  }

  return {
    start() {
      if (running) return
      running = true
      last = { data: '', at: 0 }
      if (transparent) {
        page
          .call('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } })
          .catch(failed)
      }
      open('png')
    },
    stop,
    dispose() {
      stop()
      for (const end of stopListening) end()
    },
  }
}
