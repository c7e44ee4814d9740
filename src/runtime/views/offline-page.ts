import { requestOnce } from '../../base/request-once.js'
import { isAllowedWebUrl } from '../../shared/web-rules.js'
import type { ShellWebContents } from '../../shell/shell.js'

/** The error code of a navigation that another one has replaced. */
export const ABORTED = -3
const POLL_MS = 3_000
const LONGEST_PAUSE_MS = 5 * 60_000
const REQUEST_MS = 10_000

/** True when the server responds without a server error. */
const isReachable = (url: string) =>
  requestOnce(new URL(url), { method: 'HEAD', headers: {}, signal: AbortSignal.timeout(REQUEST_MS) }).then(
    ({ status }) => status < 500,
    () => false,
  )

/**
 * Shows the offline page while the web app is unreachable, and reloads the web app as soon as its server responds. The
 * server is polled, since the page's `online` event only reports this computer's own connection.
 */
export function connectOfflinePage(
  page: ShellWebContents,
  { wrenfieldUrl, offlineFile }: { wrenfieldUrl: string; offlineFile: string },
  checkServer: (url: string) => Promise<boolean> = isReachable,
) {
  let timer: NodeJS.Timeout | undefined
  let disposed = false
  /** Automatic reloads since the web app last showed. A page can keep failing while its server responds. */
  let reloads = 0

  function pollAndReload(target: string, pauseMs = POLL_MS) {
    clearTimeout(timer)
    if (disposed) return
    timer = setTimeout(async () => {
      // Not the target itself: it may be an address that works only once.
      const isBack = await checkServer(new URL('/', target).href)
      // The user may have left the offline page meanwhile.
      if (disposed || page.isDestroyed() || !page.getURL().startsWith('file:')) return
      if (!isBack) return pollAndReload(target)
      reloads += 1
      page.loadURL(target).catch(() => {})
    }, pauseMs)
    timer.unref()
  }

  page.on('did-navigate', (_event, url) => {
    if (isAllowedWebUrl(url, wrenfieldUrl)) reloads = 0
  })
  page.on('did-fail-load', (_event, code, _description, url, isMainFrame) => {
    if (!isMainFrame || code === ABORTED || url.startsWith('file:')) return
    // The view has no address bar: loading the front page is the only way out of a broken address.
    const target = reloads === 0 && isAllowedWebUrl(url, wrenfieldUrl) ? url : wrenfieldUrl
    page
      .loadFile(offlineFile, { hash: encodeURIComponent(target) })
      .catch((error) => console.warn('[webview] 연결 안내 화면 표시 실패:', error.message))
    pollAndReload(target, Math.min(POLL_MS * 2 ** reloads, LONGEST_PAUSE_MS))
  })

  return () => {
    disposed = true
    clearTimeout(timer)
  }
}
