import { isAllowedWebUrl } from '../../shared/web-rules.js'
import type { ShellWebContents } from '../../shell/shell.js'
import type { Services } from '../services.js'
import { ABORTED } from './offline-page.js'

type RecordUrgent = Services['recordUrgent']

const LONGEST_FIRST_LOAD_MS = 60_000

/** Records that a task's page has crashed or hangs. */
export function recordCrashes(page: ShellWebContents, name: 'web' | 'chat', record: RecordUrgent) {
  page.on('render-process-gone', (_event, { reason, exitCode }) => record(`${name}.render-gone`, { reason, exitCode }))
  page.on('unresponsive', () => record(`${name}.unresponsive`, {}))
}

/** Records the web app's load failures, and a first load that neither finishes nor fails. */
export function recordLoads(page: ShellWebContents, wrenfieldUrl: string, record: RecordUrgent) {
  let timer: NodeJS.Timeout | undefined

  /** Other sites and all queries are private. */
  function screenUrl(url: string) {
    if (!isAllowedWebUrl(url, wrenfieldUrl)) return null
    const { origin, pathname } = new URL(url)
    return `${origin}${pathname}`.slice(0, 200)
  }

  const settle = () => clearTimeout(timer)
  // The offline page may have taken the place of a server that stays silent.
  page.on('did-finish-load', () => page.getURL().startsWith('file:') || settle())
  page.on('did-fail-load', (_event, code, description, url, isMainFrame) => {
    if (!isMainFrame || code === ABORTED) return
    settle()
    if (url.startsWith('file:')) return
    record('web.load-failed', { code, description: description.slice(0, 120), url: screenUrl(url) })
  })

  return {
    /** A load begins; only the first one counts. */
    begin() {
      timer ??= setTimeout(() => {
        if (!page.isDestroyed())
          record('web.load-timeout', { url: screenUrl(page.getURL()), loading: page.isLoading() })
      }, LONGEST_FIRST_LOAD_MS)
      timer.unref()
    },
    dispose: settle,
  }
}
