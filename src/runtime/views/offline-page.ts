import { requestOnce } from '../../base/request-once.js'
import { isAllowedWebUrl } from '../../shared/web-rules.js'
import type { ShellWebContents } from '../../shell/shell.js'

/** A navigation that another one has replaced. */
export const ABORTED = -3
const ASK_AGAIN_MS = 3_000
const LONGEST_PAUSE_MS = 5 * 60_000
const ANSWER_MS = 10_000

/** Whether a server stands there again; its own trouble keeps the page away too. */
const isReachable = (url: string) =>
  requestOnce(new URL(url), { method: 'HEAD', headers: {}, signal: AbortSignal.timeout(ANSWER_MS) }).then(
    ({ status }) => status < 500,
    () => false,
  )

/**
 * Shows a page of the app's own where the web app can't be reached, and brings the web app back as soon as it answers:
 * an outage beyond this computer's own line gives the page no sign.
 */
export function connectOfflinePage(
  page: ShellWebContents,
  { wrenfieldUrl, offlineFile }: { wrenfieldUrl: string; offlineFile: string },
  answers: (url: string) => Promise<boolean> = isReachable,
) {
  let timer: NodeJS.Timeout | undefined
  let disposed = false
  /** Automatic reloads since the web app last showed. A page can keep failing while its server answers. */
  let reloads = 0

  function waitFor(target: string, pauseMs = ASK_AGAIN_MS) {
    clearTimeout(timer)
    if (disposed) return
    timer = setTimeout(async () => {
      // Not the target itself: it may be an address that works only once.
      const isBack = await answers(new URL('/', target).href)
      // The user may have gone on meanwhile.
      if (disposed || page.isDestroyed() || !page.getURL().startsWith('file:')) return
      if (!isBack) return waitFor(target)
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
    // The view has no address bar: the front page is the only way out of an address that is broken itself.
    const target = reloads === 0 && isAllowedWebUrl(url, wrenfieldUrl) ? url : wrenfieldUrl
    page
      .loadFile(offlineFile, { hash: encodeURIComponent(target) })
      .catch((error) => console.warn('[webview] 연결 안내 화면 표시 실패:', error.message))
    waitFor(target, Math.min(ASK_AGAIN_MS * 2 ** reloads, LONGEST_PAUSE_MS))
  })

  return () => {
    disposed = true
    clearTimeout(timer)
  }
}
