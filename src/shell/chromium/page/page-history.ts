import type { EventEmitter } from 'node:events'
import type { NavigationEntry, ShellWebContents } from '../../shell.js'
import type { DevToolsSession } from '../browser/devtools-connection.js'
import type { Navigation } from './navigation.js'
import { restoreStateScript } from './page-observer.js'
import type { PageTarget } from './page-target.js'

const BLANK = 'about:blank'

interface History {
  currentIndex: number
  entries: { id: number; url: string; title: string }[]
}

/**
 * The protocol can't set a page's history, so this navigates to each entry and fulfils the request with an empty
 * document, without any server. It ends on the entry at `index`.
 */
async function replay(session: DevToolsSession, entries: readonly NavigationEntry[], index: number) {
  let title = ''
  let arrived = () => {}
  const stops = [
    session.on<{ requestId: string }>('Fetch.requestPaused', ({ requestId }) => {
      const responseHeaders = [
        { name: 'content-type', value: 'text/html; charset=utf-8' },
        { name: 'cache-control', value: 'no-store' },
      ]
      const html = `<link rel="icon" href="data:,"><title>${title.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</title>`
      const body = Buffer.from(html).toString('base64')
      session.call('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body }).catch(() => {})
    }),
    session.on('Page.loadEventFired', () => arrived()),
    session.on('Page.navigatedWithinDocument', () => arrived()),
  ]
  session.onEnd(() => arrived())
  async function visit(entry: NavigationEntry, method: string, parameters: object) {
    title = entry.title
    const arrival = new Promise<void>((resolve) => {
      arrived = resolve
    })
    const { errorText } = await session.call<{ errorText?: string }>(method, parameters)
    if (errorText) throw new Error(`Failed to restore navigation history: ${errorText}`)
    await arrival
  }

  try {
    let wanted = 0
    for (const [place, entry] of entries.entries()) {
      await visit(entry, 'Page.navigate', { url: entry.url })
      if (place === 0) await session.call('Page.resetNavigationHistory')
      // Two equal addresses in a row become one entry.
      if (place === index) wanted = (await session.call<History>('Page.getNavigationHistory')).currentIndex
    }
    const made = await session.call<History>('Page.getNavigationHistory')
    if (made.currentIndex === wanted) return
    await visit(entries[index]!, 'Page.navigateToHistoryEntry', { entryId: made.entries[wanted]!.id })
  } finally {
    for (const stop of stops) stop()
  }
}

/** The history of one page, with the scroll position and form values of each entry. */
export function createPageHistory(
  page: PageTarget,
  events: EventEmitter,
  navigation: Navigation,
  /** Opens the page; resolves when it is ready to load. */
  prepare: () => Promise<void>,
) {
  let history: History = { currentIndex: 0, entries: [] }
  /** By address. */
  const states = new Map<string, string>()

  /** The index to which the last `goBack` or `goForward` leads. */
  let target: number | undefined
  /** A page has arrived after the one that `history` ends with. A first page replaces the empty one. */
  let isOutdated = false

  async function read() {
    // A listener of the navigation may already navigate again before the browser has responded.
    if (target !== undefined && history.entries[target]?.url === navigation.url) {
      history.currentIndex = target
      target = undefined
    }
    const known = history.entries[history.currentIndex]?.url ?? BLANK
    isOutdated = !known.startsWith(BLANK) && known !== navigation.url
    history = await page.call<History>('Page.getNavigationHistory')
    isOutdated = false
    for (const url of states.keys()) {
      if (url !== navigation.url && !history.entries.some((entry) => entry.url === url)) states.delete(url)
    }
  }
  // Right after a navigation the browser may refuse the command, so it is repeated when the document is parsed.
  for (const event of ['did-navigate', 'dom-ready', 'did-navigate-in-page', 'page-title-updated']) {
    events.on(event, () => void read().catch(() => {}))
  }
  async function go(step: number) {
    // Right after a navigation the known index is outdated.
    await read().catch(() => {})
    target = history.currentIndex + step
    const entry = history.entries[target]
    if (entry) page.send('Page.navigateToHistoryEntry', { entryId: entry.id })
  }

  const navigationHistory: ShellWebContents['navigationHistory'] = {
    canGoBack: () => history.currentIndex > 0 || isOutdated,
    canGoForward: () => history.currentIndex < history.entries.length - 1,
    goBack: () => void go(-1),
    goForward: () => void go(1),
    getAllEntries: () => history.entries.map(({ url, title }) => ({ url, title, pageState: states.get(url) ?? '' })),
    getActiveIndex: () => history.currentIndex,
    clear: () =>
      void page
        .call('Page.resetNavigationHistory')
        .then(read)
        .catch(() => {}),
    async restore({ entries, index = entries.length - 1 }) {
      const active = entries[index]
      if (!active)
        throw new Error('Invalid index. Index must be a positive integer and within the bounds of the entries length.')
      if (navigation.url) throw new Error('Cannot restore history on webContents that have previously loaded a page')
      await prepare()
      await page.unobserved((session) => replay(session, entries, index))
      for (const { url, pageState } of entries) if (pageState) states.set(url, pageState)
      await navigation.loadRestored(active.url)
      if (active.pageState && navigation.url === active.url) {
        const expression = restoreStateScript(Buffer.from(active.pageState, 'base64').toString())
        await page.call('Runtime.evaluate', { expression })
      }
      await read()
    },
  }

  return {
    navigationHistory,
    keepState: (state: string) => void states.set(navigation.url, Buffer.from(state).toString('base64')),
  }
}
