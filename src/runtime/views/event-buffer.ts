import type { SendEvent } from '../../shared/bridge/tables.js'
import type { PageBridge } from '../../shell/page-bridge.js'
import type { ShellWebContents } from '../../shell/shell.js'

/**
 * Sends a page its events in order. Those that are sent while it loads, for the first time or again, wait until it
 * listens. `greet` then sends first what every new document must know, the state included.
 */
export function createEventBuffer(bridge: Pick<PageBridge, 'send'>, page: ShellWebContents, greet: () => void) {
  /** Null while the page listens. */
  let waiting: (() => void)[] | null = []
  let hasDocument = false
  let sendNewestState = () => {}

  function pageLoading() {
    waiting ??= []
  }
  function pageReady(first: () => void) {
    const events = waiting ?? []
    waiting = null
    first()
    for (const sendNow of events) sendNow()
  }

  page.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) pageLoading()
  })
  page.on('did-navigate', () => {
    hasDocument = false
  })
  page.on('did-finish-load', () => {
    hasDocument = true
    pageReady(greet)
  })
  // After a refused navigation the old document is still there.
  page.on('did-stop-loading', () => {
    if (hasDocument && waiting) pageReady(sendNewestState)
  })
  page.on('render-process-gone', () => {
    hasDocument = false
    pageLoading()
  })

  const send: SendEvent = (name, ...payload) => {
    const sendNow = () => bridge.send(page, name, ...payload)
    // Only the newest state counts, and a new document gets it from `greet`.
    if (name === 'agent.onState') sendNewestState = sendNow
    else waiting?.push(sendNow)
    if (!waiting) sendNow()
  }

  return { send, isListening: () => waiting === null }
}
