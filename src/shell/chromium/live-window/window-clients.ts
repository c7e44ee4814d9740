import type { WebSocket } from 'ws'
import type { DisplaySettings, LiveWindowEvents } from '../surface.js'
import type { Viewer } from './picture-streams.js'
import type { ToApp, ToPage } from './protocol.js'

type ClientState = Extract<ToApp, { type: 'client-state' }>

/** A page in some browser that draws the window. */
export interface WindowClient extends Viewer {
  /** Null until its first report. */
  state: ClientState | null
  send(message: ToPage): void
}

/**
 * The pages that draw the window. There may be several: the one that the user worked in last is the primary client, and
 * determines the window's size and its display settings.
 */
export function createWindowClients(
  size: { width: number; height: number },
  events: Pick<LiveWindowEvents, 'resize' | 'displaySettings'>,
) {
  const clients = new Set<WindowClient>()
  let primary: WindowClient | null = null
  let displaySettings: DisplaySettings | null = null

  const makePrimary = (client: WindowClient, { width, height, dark, reducedMotion, scale }: ClientState) => {
    primary = client
    if (width !== size.width || height !== size.height) {
      size = { width, height }
      events.resize(size)
    }
    const next = { dark, reducedMotion, scale }
    if (JSON.stringify(next) === JSON.stringify(displaySettings)) return
    displaySettings = next
    events.displaySettings(next)
  }

  return {
    add(socket: WebSocket): WindowClient {
      const client: WindowClient = {
        state: null,
        get visible() {
          return this.state?.visible ?? false
        },
        sendPicture: (picture) => socket.send(picture),
        send: (message) => socket.send(JSON.stringify(message)),
      }
      clients.add(client)
      return client
    },
    remove(client: WindowClient) {
      clients.delete(client)
      if (primary !== client) return
      primary = null
      const next = [...clients].at(-1)
      if (next?.state) makePrimary(next, next.state)
    },
    /** Called with each report of a client. */
    update(client: WindowClient, state: ClientState) {
      client.state = state
      if (state.active || !primary || primary === client) makePrimary(client, state)
    },
    /** True while the window has the focus in the primary client. */
    isActive: () => primary?.state?.active ?? false,
    scale: () => displaySettings?.scale ?? 1,
    broadcast(message: ToPage) {
      for (const client of clients) client.send(message)
    },
    sendToPrimary: (message: ToPage) => primary?.send(message),
  }
}
