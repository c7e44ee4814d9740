import type { DrawnView } from '../surface.js'
import { PICTURE_HEADER } from './protocol.js'
import { createViewPictures, type ViewPictures } from './view-pictures.js'

/** The number of pictures of a view that may be sent before the client has confirmed one. */
const ON_THE_WAY = 2

/** A page that draws the window. */
export interface Viewer {
  readonly visible: boolean
  sendPicture(message: Buffer): void
}

interface Stream {
  pictures: ViewPictures
  view: DrawnView
  number: number
  message: Buffer | null
  /** Acknowledge received pictures, so that the view sends the next. Called once a client can take more. */
  more: (() => void)[]
  sent: Map<Viewer, { number: number; open: number }>
}

export const isTransparent = (color: string) =>
  /^#(?:[0-9a-f]{3}0|[0-9a-f]{6}00)$/i.test(color) || color === 'transparent'

/**
 * Streams the pictures of all views to all clients. A view sends its next picture when one of them has drawn the last,
 * so a slow client skips pictures instead of falling behind.
 */
export function createPictureStreams(scale: () => number) {
  const streams = new Map<number, Stream>()
  const viewers = new Set<Viewer>()

  const deliver = (stream: Stream, viewer: Viewer) => {
    if (!viewer.visible || !stream.message) return
    const sent = stream.sent.get(viewer) ?? { number: 0, open: 0 }
    stream.sent.set(viewer, sent)
    if (sent.number === stream.number || sent.open >= ON_THE_WAY) return
    sent.number = stream.number
    sent.open++
    viewer.sendPicture(stream.message)
  }
  const hasRoom = (stream: Stream) =>
    [...viewers].some((viewer) => viewer.visible && (stream.sent.get(viewer)?.open ?? 0) < ON_THE_WAY)
  const askForMore = (stream: Stream) => {
    if (!hasRoom(stream)) return
    for (const ask of stream.more.splice(0)) ask()
  }

  const begin = (view: DrawnView) => {
    const expected = () => {
      const { width, height } = streams.get(view.id)?.view.bounds ?? view.bounds
      return { width: Math.round(width * scale()), height: Math.round(height * scale()) }
    }
    const stream: Stream = {
      view,
      number: 0,
      message: null,
      more: [],
      sent: new Map(),
      pictures: createViewPictures(view, isTransparent(view.background), expected, ({ data, light }, more) => {
        const header = Buffer.alloc(PICTURE_HEADER)
        header.writeUInt32LE(view.id, 0)
        header.writeUInt32LE(++stream.number, 4)
        header.writeUInt32LE(light ? 1 : 0, 8)
        stream.message = Buffer.concat([header, data])
        stream.more.push(more)
        for (const viewer of viewers) deliver(stream, viewer)
        askForMore(stream)
      }),
    }
    streams.set(view.id, stream)
    return stream
  }

  const refresh = () => {
    const watched = [...viewers].some(({ visible }) => visible)
    for (const { pictures, view } of streams.values()) {
      if (watched && view.visible && view.bounds.width > 0 && view.bounds.height > 0) pictures.start()
      else pictures.stop()
    }
  }

  return {
    /** Updates the set of views. */
    show(views: readonly DrawnView[]) {
      const gone = new Set(streams.keys())
      for (const view of views) {
        gone.delete(view.id)
        const stream = streams.get(view.id) ?? begin(view)
        stream.view = view
      }
      for (const id of gone) {
        streams.get(id)?.pictures.dispose()
        streams.delete(id)
      }
      refresh()
    },
    /** Called when a client has connected or is visible again. */
    watch(viewer: Viewer) {
      viewers.add(viewer)
      refresh()
      for (const stream of streams.values()) {
        deliver(stream, viewer)
        askForMore(stream)
      }
    },
    leave(viewer: Viewer) {
      viewers.delete(viewer)
      refresh()
      for (const stream of streams.values()) {
        stream.sent.delete(viewer)
        askForMore(stream)
      }
    },
    drawn(viewer: Viewer, view: number) {
      const stream = streams.get(view)
      const sent = stream?.sent.get(viewer)
      if (!stream || !sent) return
      sent.open = Math.max(0, sent.open - 1)
      deliver(stream, viewer)
      askForMore(stream)
    },
    dispose() {
      for (const { pictures } of streams.values()) pictures.dispose()
      streams.clear()
      viewers.clear()
    },
  }
}
