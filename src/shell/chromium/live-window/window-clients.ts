import type { WebSocket } from 'ws'
import type { LiveWindowEvents, Surroundings } from '../surface.js'
import type { Viewer } from './picture-streams.js'
import type { ToApp, ToPage } from './protocol.js'

type Told = Extract<ToApp, { type: 'surroundings' }>

/** A page in some browser that draws the window. */
export interface Page extends Viewer {
  told: Told | null
  tell(message: ToPage): void
}

/** The pages that draw the window. Several may look; the one that someone works in gives the size and the looks. */
export function createAudience(
  size: { width: number; height: number },
  events: Pick<LiveWindowEvents, 'resize' | 'surroundings'>,
) {
  const pages = new Set<Page>()
  let leader: Page | null = null
  let surroundings: Surroundings | null = null

  const lead = (page: Page, { width, height, dark, reducedMotion, scale }: Told) => {
    leader = page
    if (width !== size.width || height !== size.height) {
      size = { width, height }
      events.resize(size)
    }
    const next = { dark, reducedMotion, scale }
    if (JSON.stringify(next) === JSON.stringify(surroundings)) return
    surroundings = next
    events.surroundings(next)
  }

  return {
    join(socket: WebSocket): Page {
      const page: Page = {
        told: null,
        get visible() {
          return this.told?.visible ?? false
        },
        send: (picture) => socket.send(picture),
        tell: (message) => socket.send(JSON.stringify(message)),
      }
      pages.add(page)
      return page
    },
    leave(page: Page) {
      pages.delete(page)
      if (leader !== page) return
      leader = null
      const next = [...pages].at(-1)
      if (next?.told) lead(next, next.told)
    },
    /** A page tells of its size, its looks and whether someone works in it. */
    hear(page: Page, told: Told) {
      page.told = told
      if (told.active || !leader || leader === page) lead(page, told)
    },
    /** Someone works in the window right now. */
    isActive: () => leader?.told?.active ?? false,
    scale: () => surroundings?.scale ?? 1,
    tellAll(message: ToPage) {
      for (const page of pages) page.tell(message)
    },
    tellLeader: (message: ToPage) => leader?.tell(message),
  }
}
