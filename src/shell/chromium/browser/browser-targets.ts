import type { Popup } from '../page/popups.js'
import { createBrowserWindows } from './browser-windows.js'
import type { DevToolsConnection, DevToolsSession } from './devtools-connection.js'

interface TargetInfo {
  targetId: string
  type: string
  title: string
  url: string
  openerId?: string
  browserContextId?: string
}

export interface OpenedTarget {
  targetId: string
  session: DevToolsSession
}

interface Attached {
  sessionId: string
  targetInfo: TargetInfo
  waitingForDebugger: boolean
}

/** The process of a page has ended; the page can be loaded again. */
type CrashListener = (details: { reason: string; exitCode: number }) => void

/** By this a page that the app has opened is told from a window that a page asks for. */
const OWN = 'about:blank#wrenfield'

/** Opens and closes pages in browser contexts, and hands on the windows that pages open by themselves. */
export function createBrowserTargets({ browser, session }: DevToolsConnection, onPopup: (popup: Popup) => void) {
  const opened = new Map<string, DevToolsSession>()
  const ownContexts = new Set<string>()
  const crashListeners = new Map<string, CrashListener>()
  let lastCreated: Promise<unknown> = Promise.resolve()

  /** The line to a frame or worker that one of the app's own lines has been told of. */
  function child(sessionId: string) {
    const line = session(sessionId)
    if (!line) throw new Error(`No session with given id: ${sessionId}`)
    return line
  }

  /** Another line to a page that is open already. */
  async function attach(targetId: string) {
    const { sessionId } = await browser.call<{ sessionId: string }>('Target.attachToTarget', {
      targetId,
      flatten: true,
    })
    return child(sessionId)
  }

  browser.on<Attached>('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
    const line = child(sessionId)
    const { targetId, url, openerId, browserContextId = '' } = targetInfo
    // Only a page that is new waits; this is another line to one that is known.
    if (!waitingForDebugger) return
    if (url === OWN) opened.set(targetId, line)
    else if (ownContexts.has(browserContextId)) onPopup({ targetId, session: line, openerId })
    else {
      // Another program's page, opened through the debug port.
      line.call('Runtime.runIfWaitingForDebugger').catch(() => {})
      browser.call('Target.detachFromTarget', { sessionId }).catch(() => {})
    }
  })
  browser.on<{ targetId: string; status: string; errorCode: number }>(
    'Target.targetCrashed',
    ({ targetId, status, errorCode }) => crashListeners.get(targetId)?.({ reason: status, exitCode: errorCode }),
  )
  const filter = [{ type: 'page' }, { exclude: true }]
  for (const [method, parameters] of [
    ['Target.setDiscoverTargets', { discover: true, filter }],
    ['Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter }],
  ] as const) {
    // It fails only when the browser has gone.
    browser.call(method, parameters).catch(() => {})
  }

  return {
    call: browser.call,
    on: browser.on,
    windows: createBrowserWindows(browser.call),
    async createContext() {
      const { browserContextId } = await browser.call<{ browserContextId: string }>('Target.createBrowserContext')
      ownContexts.add(browserContextId)
      return browserContextId
    },
    /** Opens an empty page that waits: what it is told before "Runtime.runIfWaitingForDebugger" holds from the start. */
    async open(browserContextId: string, { hidden = false } = {}): Promise<OpenedTarget> {
      // Each in a window of its own: a tab behind another one hardly paints.
      const asked = { url: OWN, browserContextId, ...(hidden ? { hidden } : { newWindow: true }) }
      // A window takes the browser long. One after the other, each page comes on while the next one is made.
      const created = lastCreated.then(() => browser.call<{ targetId: string }>('Target.createTarget', asked))
      lastCreated = created.catch(() => {})
      const { targetId } = await created
      // Of a hidden page the browser doesn't tell by itself.
      const line = opened.get(targetId) ?? (await attach(targetId))
      line.onEnd(() => {
        opened.delete(targetId)
        crashListeners.delete(targetId)
      })
      return { targetId, session: line }
    },
    async close(targetId: string) {
      await browser.call('Target.closeTarget', { targetId })
    },
    attach,
    /** Ends a line. Commands on their way fail at once. */
    detach(line: DevToolsSession) {
      line.end()
      browser.call('Target.detachFromTarget', { sessionId: line.id }).catch(() => {})
    },
    child,
    onCrash: (targetId: string, listener: CrashListener) => void crashListeners.set(targetId, listener),
  }
}

export type BrowserTargets = ReturnType<typeof createBrowserTargets>
