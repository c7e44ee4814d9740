import { isAllowedWebUrl } from '../../shared/web-rules.js'
import type { ShellWebContents } from '../../shell/shell.js'
import type { Services } from '../services.js'
import { ABORTED } from './offline-page.js'

type Write = Services['recordUrgent']

const LONGEST_FIRST_LOAD_MS = 60_000

/** Writes down that a task's page has crashed or hangs. */
export function recordCrashes(page: ShellWebContents, name: 'web' | 'chat', write: Write) {
  page.on('render-process-gone', (_event, { reason, exitCode }) => write(`${name}.render-gone`, { reason, exitCode }))
  page.on('unresponsive', () => write(`${name}.unresponsive`, {}))
}

/** Writes down what keeps the web app from showing up, and that its first page neither comes nor fails. */
export function recordLoads(page: ShellWebContents, wrenfieldUrl: string, write: Write) {
  let timer: NodeJS.Timeout | undefined

  /** Other places are nobody's business, and neither is what a query holds. */
  function placeOf(url: string) {
    if (!isAllowedWebUrl(url, wrenfieldUrl)) return null
    const { origin, pathname } = new URL(url)
    return `${origin}${pathname}`.slice(0, 200)
  }

  const settle = () => clearTimeout(timer)
  page.on('did-finish-load', settle)
  page.on('did-fail-load', (_event, code, description, url, isMainFrame) => {
    if (!isMainFrame || code === ABORTED) return
    settle()
    if (url.startsWith('file:')) return
    write('web.load-failed', { code, description: description.slice(0, 120), url: placeOf(url) })
  })

  return {
    /** The first page is on its way. */
    begin() {
      timer = setTimeout(() => {
        if (!page.isDestroyed()) write('web.load-timeout', { url: placeOf(page.getURL()), loading: page.isLoading() })
      }, LONGEST_FIRST_LOAD_MS)
      timer.unref()
    },
    dispose: settle,
  }
}
