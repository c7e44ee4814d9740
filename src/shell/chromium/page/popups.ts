import type { ShellWebContents, WindowOpenHandler } from '../../shell.js'
import type { OpenedTarget, TargetInfo } from '../browser/browser-targets.js'

/** A window that a page has opened. It is paused before its first request. */
export interface Popup extends OpenedTarget, Pick<TargetInfo, 'openerId' | 'canAccessOpener'> {
  opener?: { contents: ShellWebContents; related: NodeJS.EventEmitter }
  /** Set when it has loaded its initial empty document, which its opener may write into. */
  firstUrl?: string
}
export interface Opener {
  askWindow: WindowOpenHandler
  /** Makes the opened window a page of the app, in the partition of its opener. */
  adopt(popup: Popup): { contents: ShellWebContents; beforeDocument(url: string): Promise<void> }
}

interface PausedRequest {
  requestId: string
  request: { url: string; headers: { Referer?: string } }
}

const BLANK = 'about:blank'
/** Scripts often open an empty window first and navigate it later. */
const BLANK_MS = 1_000

/** Asks the app's handler whether a window that a page opens is allowed. */
export function decidePopup(popup: Popup, opener: Opener | undefined, close: () => void) {
  // The browser itself has opened the tab.
  if (!opener) return close()
  const { session } = popup
  const stops: (() => void)[] = []
  const stop = () => {
    for (const each of stops.splice(0)) each()
  }
  stops.push(
    session.on<PausedRequest>('Fetch.requestPaused', ({ requestId, request }) => {
      const adopted = consider(request.url, request.headers.Referer)
      if (adopted)
        adopted
          .beforeDocument(request.url)
          .then(() => session.call('Fetch.continueRequest', { requestId }))
          .catch(() => {})
      // Closing the window would release the paused request, so it is cancelled first.
      else session.call('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).then(close, close)
    }),
    session.on<{ frame: { url: string } }>('Page.frameNavigated', ({ frame }) => {
      if (frame.url !== BLANK || consider(BLANK)) return
      const timer = setTimeout(close, BLANK_MS)
      session.onEnd(() => clearTimeout(timer))
    }),
  )

  /** Returns the window's page if it is allowed. */
  function consider(url: string, referrer = '') {
    const answer = opener?.askWindow({ url, referrer: { url: referrer } })
    if (!opener || answer?.action !== 'allow') return null
    stop()
    const adopted = opener.adopt(url === BLANK ? { ...popup, firstUrl: BLANK } : popup)
    answer.createWindow({ webContents: adopted.contents })
    return adopted
  }

  for (const [method, parameters] of [
    ['Page.enable', {}],
    ['Fetch.enable', { patterns: [{ resourceType: 'Document' }] }],
    ['Runtime.runIfWaitingForDebugger', {}],
  ] as const) {
    session.call(method, parameters).catch(() => {})
  }
}
