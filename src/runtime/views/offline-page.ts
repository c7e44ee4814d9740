import { requestOnce } from '../../base/request-once.js'
import { isAllowedWebUrl } from '../../shared/web-rules.js'
import type { ShellWebContents } from '../../shell/shell.js'

/** The error code of a navigation that another one has replaced. */
export const ABORTED = -3
/** The server is away, or too busy. Any other error, such as 500, is the shop's own response. */
const UNAVAILABLE = [502, 503, 504]
const POLL_MS = 3_000
const LONGEST_PAUSE_MS = 5 * 60_000
const REQUEST_MS = 10_000
/** The view stays empty until the first page arrives. */
const FIRST_PAGE_MS = 20_000

/** True when the server responds without a server error. */
const isReachable = (url: string) =>
  requestOnce(new URL(url), { method: 'HEAD', headers: {}, signal: AbortSignal.timeout(REQUEST_MS) }).then(
    ({ status }) => status < 500,
    () => false,
  )

/**
 * Shows the offline page while the web app is unreachable, and reloads the web app as soon as its server responds. The
 * server is polled, since the page's `online` event only reports this computer's own connection. A server's own error
 * page stays, since it may say when the shop is back.
 */
export function connectOfflinePage(
  page: ShellWebContents,
  { wrenfieldUrl, offlineFile }: { wrenfieldUrl: string; offlineFile: string },
  checkServer: (url: string) => Promise<boolean> = isReachable,
) {
  let timer: NodeJS.Timeout | undefined
  let firstPageTimer: NodeJS.Timeout | undefined
  let disposed = false
  /** The page on screen is the error page of a server without the shop. */
  let isUnavailable = false
  /** Automatic reloads since the web app last showed. A page can keep failing while its server responds. */
  let reloads = 0

  /** `isWaiting` turns false when the user has left the page that the reload would replace. */
  function pollAndReload(target: string, isWaiting: () => boolean, pauseMs = pauseAfterReloads()) {
    clearTimeout(timer)
    if (disposed) return
    timer = setTimeout(async () => {
      // Not the target itself: it may be an address that works only once.
      const isBack = await checkServer(new URL('/', target).href)
      if (disposed || page.isDestroyed() || !isWaiting()) return
      if (!isBack) return pollAndReload(target, isWaiting, POLL_MS)
      reloads += 1
      page.loadURL(target).catch(() => {})
    }, pauseMs)
    timer.unref()
  }
  const pauseAfterReloads = () => Math.min(POLL_MS * 2 ** reloads, LONGEST_PAUSE_MS)

  async function showOfflinePage(target: string) {
    clearTimeout(timer)
    // Awaited, since until then `getURL` returns another address, as it does once the user has left the offline page.
    await page
      .loadFile(offlineFile, { hash: encodeURIComponent(target) })
      .catch((error) => console.warn('[webview] 연결 안내 화면 표시 실패:', error.message))
    pollAndReload(target, () => page.getURL().startsWith('file:'))
  }

  page.on('did-navigate', (_event, url, status) => {
    clearTimeout(firstPageTimer)
    if (!isAllowedWebUrl(url, wrenfieldUrl)) return
    isUnavailable = UNAVAILABLE.includes(status)
    if (isUnavailable) pollAndReload(url, () => isUnavailable && page.getURL() === url)
    else reloads = 0
  })
  page.on('did-fail-load', (_event, code, _description, url, isMainFrame) => {
    if (!isMainFrame || code === ABORTED || url.startsWith('file:')) return
    clearTimeout(firstPageTimer)
    // The view has no address bar: loading the front page is the only way out of a broken address.
    showOfflinePage(reloads < 3 && isAllowedWebUrl(url, wrenfieldUrl) ? url : wrenfieldUrl)
  })

  return {
    /**
     * A load begins; only the first one counts. The browser itself waits for minutes for a server that accepts requests and
     * is silent.
     */
    begin() {
      firstPageTimer ??= setTimeout(() => {
        if (!page.isDestroyed()) showOfflinePage(wrenfieldUrl)
      }, FIRST_PAGE_MS)
      firstPageTimer.unref()
    },
    dispose() {
      disposed = true
      clearTimeout(timer)
      clearTimeout(firstPageTimer)
    },
  }
}
