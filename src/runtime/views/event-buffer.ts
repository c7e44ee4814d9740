import type { SendEvent } from '../../shared/bridge/tables.js'
import type { PageBridge } from '../../shell/page-bridge.js'
import type { ShellWebContents } from '../../shell/shell.js'

/**
 * Sends a page its events in order. Those that are sent while it loads, initially or after a reload, wait until it
 * listens. `sendFirstEvents` sends the events that every new document needs before them, the state included.
 */
export function createEventBuffer(
  bridge: Pick<PageBridge, 'send'>,
  page: ShellWebContents,
  sendFirstEvents: () => void,
) {
  /** Null while the page listens. */
  let waiting: (() => void)[] | null = []
  let hasDocument = false
  let sendNewestState = () => {}

  function pageLoading() {
    waiting ??= []
  }
  function pageReady(sendFirst: () => void) {
    const events = waiting ?? []
    waiting = null
    sendFirst()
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
    pageReady(sendFirstEvents)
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
    // Only the newest state counts, and a new document gets it from `sendFirstEvents`.
    if (name === 'agent.onState') sendNewestState = sendNow
    else waiting?.push(sendNow)
    if (!waiting) sendNow()
  }

  return { send, isListening: () => waiting === null }
}
