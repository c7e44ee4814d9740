import type { Popup } from '../page/popups.js'
import { createBrowserWindows } from './browser-windows.js'
import type { DevToolsConnection, DevToolsSession } from './devtools-connection.js'

export interface TargetInfo {
  targetId: string
  type: string
  title: string
  url: string
  openerId?: string
  canAccessOpener: boolean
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

/** Called when a page's process has exited. The page can be reloaded. */
type CrashListener = (details: { reason: string; exitCode: number }) => void

/** Distinguishes pages that the app opens from pop-ups that a page opens. */
const OWN = 'about:blank#wrenfield'

/** Opens and closes pages in browser contexts, and calls `onPopup` for each window that a page opens. */
export function createBrowserTargets({ browser, session }: DevToolsConnection, onPopup: (popup: Popup) => void) {
  const opened = new Map<string, DevToolsSession>()
  const ownContexts = new Set<string>()
  const crashListeners = new Map<string, CrashListener>()
  let lastCreated: Promise<unknown> = Promise.resolve()

  /** The session of a frame or worker that has been attached through another session. */
  function sessionById(sessionId: string) {
    const pageSession = session(sessionId)
    if (!pageSession) throw new Error(`No session with given id: ${sessionId}`)
    return pageSession
  }

  /** Opens an additional session to an open page. */
  async function attach(targetId: string) {
    const { sessionId } = await browser.call<{ sessionId: string }>('Target.attachToTarget', {
      targetId,
      flatten: true,
    })
    return sessionById(sessionId)
  }

  browser.on<Attached>('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
    const pageSession = sessionById(sessionId)
    const { targetId, url, openerId, canAccessOpener, browserContextId = '' } = targetInfo
    // Only a new page waits for the debugger. This is an additional session to a known one.
    if (!waitingForDebugger) return
    if (url === OWN) opened.set(targetId, pageSession)
    else if (ownContexts.has(browserContextId)) onPopup({ targetId, session: pageSession, openerId, canAccessOpener })
    else {
      // A page that another program has opened through the debug port.
      pageSession.call('Runtime.runIfWaitingForDebugger').catch(() => {})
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
    // It fails only when the browser has exited.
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
    /**
     * Opens an empty page that is paused: commands sent before "Runtime.runIfWaitingForDebugger" apply from its start.
     */
    async open(browserContextId: string, { hidden = false } = {}): Promise<OpenedTarget> {
      // Each in a window of its own: Chromium throttles the painting of background tabs.
      const asked = { url: OWN, browserContextId, ...(hidden ? { hidden } : { newWindow: true }) }
      // Opening a window is slow. In sequence, each page can already load while the next window opens.
      const created = lastCreated.then(() => browser.call<{ targetId: string }>('Target.createTarget', asked))
      lastCreated = created.catch(() => {})
      const { targetId } = await created
      // The browser emits no event for a hidden page.
      const pageSession = opened.get(targetId) ?? (await attach(targetId))
      pageSession.onEnd(() => {
        opened.delete(targetId)
        crashListeners.delete(targetId)
      })
      return { targetId, session: pageSession }
    },
    async close(targetId: string) {
      await browser.call('Target.closeTarget', { targetId })
    },
    attach,
    /** Closes a session. Its pending commands fail at once. */
    detach(pageSession: DevToolsSession) {
      pageSession.end()
      browser.call('Target.detachFromTarget', { sessionId: pageSession.id }).catch(() => {})
    },
    sessionById,
    onCrash: (targetId: string, listener: CrashListener) => void crashListeners.set(targetId, listener),
  }
}

export type BrowserTargets = ReturnType<typeof createBrowserTargets>
