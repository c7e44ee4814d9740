import type { EventEmitter } from 'node:events'
import { shellEvent } from '../shell-event.js'
import { failureNamed, failureOfReason, type LoadFailure, pageLoadError } from './net-errors.js'
import type { PageTarget } from './page-target.js'

interface Frame {
  id: string
  parentId?: string
  loaderId: string
  url: string
  urlFragment?: string
  unreachableUrl?: string
}

/** A paused request for a frame's document. */
export interface DocumentRequest {
  requestId: string
  frameId: string
  request: { url: string; urlFragment?: string; method: string }
  /** Set after a redirect. */
  redirectedRequestId?: string
  /** Set in the response stage, when there is a response or an error. */
  responseStatusCode?: number
  responseErrorReason?: string
}

/** The document that the main frame shows. */
interface Committed {
  loaderId: string
  finished: boolean
  /** Set when it is the browser's own error page. */
  failedUrl?: string
}

const ABORTED = failureNamed('ERR_ABORTED')

/**
 * Tracks the navigations of a page's frames and emits Electron's events in Electron's order. Listeners can prevent
 * navigations that the page or a server starts.
 */
export function createNavigation(
  page: PageTarget,
  events: EventEmitter,
  {
    beforeLoad,
    beforeDocument,
  }: {
    /** Before a load that the app starts. */
    beforeLoad(url: string): Promise<void>
    /**
     * While a document of the main frame is paused. The page answers no command until the navigation is committed, so
     * don't await one.
     */
    beforeDocument(url: string): Promise<void>
  },
) {
  /** Frames with a navigation that the page has started, not the app. */
  const sentByPage = new Set<string>()
  /**
   * Navigations without a `did-start-navigation` event so far: a page that refuses to unload cancels them before it.
   */
  const starting = new Map<string, string>()
  const loading = new Set<string>()
  /** Why loads of the main frame failed, by loader. */
  const failures = new Map<string, LoadFailure>()
  let mainLoader = ''
  let committed: Committed = { loaderId: '', finished: false }
  let pending: { loaderId: string; resolve(): void; reject(failure: LoadFailure): void } | null = null
  /** The server's status for the main frame's next document; -1 when no server has sent it. */
  let statusCode = -1
  /** Loaders of the main frame that have submitted a form. */
  const posted = new Set<string>()
  let isFromHistory = false
  let url = ''
  let nextStops = false
  let isRestored = false
  let remembersEmptyPage = false

  const isMain = (frameId: string) => frameId === page.mainFrameId

  function startNavigation(frameId: string) {
    const to = starting.get(frameId)
    if (to === undefined) return
    starting.delete(frameId)
    events.emit('did-start-navigation', shellEvent({ url: to, isMainFrame: isMain(frameId), isSameDocument: false }))
  }

  function stopLoading(frameId: string) {
    // Loading may stop without a new document.
    if (isMain(frameId)) mainLoader = committed.loaderId
    if (loading.delete(frameId) && loading.size === 0) events.emit('did-stop-loading')
  }

  const fail = (failure: LoadFailure, to: string, isMainFrame: boolean) =>
    events.emit('did-fail-load', shellEvent(), failure.code, failure.description, to, isMainFrame)

  /**
   * Removes a view's initial empty page from the history: the user must not go back to it, and it would keep a page
   * from closing itself.
   */
  function forgetEmptyPage() {
    if (!remembersEmptyPage) return
    page.call('Page.resetNavigationHistory').then(
      () => {
        remembersEmptyPage = false
      },
      // The browser may refuse right after a navigation. Retried when the document is parsed.
      () => {},
    )
  }

  function settle(failure: LoadFailure | null) {
    const load = pending
    pending = null
    if (failure) load?.reject(failure)
    else load?.resolve()
  }

  page.on<{ frameId: string; disposition: string }>('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
    if (disposition === 'currentTab') sentByPage.add(frameId)
  })
  page.on<{ frameId: string; url: string; loaderId: string; navigationType: string }>(
    'Page.frameStartedNavigating',
    ({ frameId, url: to, loaderId, navigationType }) => {
      if (/sameDocument/i.test(navigationType)) return
      starting.set(frameId, to)
      if (isMain(frameId)) {
        mainLoader = loaderId
        statusCode = -1
        isFromHistory = navigationType.startsWith('history')
        if (pending && pending.loaderId !== loaderId) settle(ABORTED)
      }
      loading.add(frameId)
      if (loading.size === 1) events.emit('did-start-loading')
    },
  )
  page.on<{ frameId: string }>('Page.frameStoppedLoading', ({ frameId }) => stopLoading(frameId))
  page.on<{ frameId: string }>('Page.frameDetached', ({ frameId }) => {
    starting.delete(frameId)
    sentByPage.delete(frameId)
    stopLoading(frameId)
  })
  page.on<{ frame: Frame }>('Page.frameNavigated', ({ frame }) => {
    startNavigation(frame.id)
    sentByPage.delete(frame.id)
    if (frame.parentId) return
    nextStops = false
    committed = { loaderId: frame.loaderId, finished: false, failedUrl: frame.unreachableUrl }
    if (frame.unreachableUrl !== undefined) return
    failures.clear()
    remembersEmptyPage ||= url === '' && !isRestored
    url = frame.url + (frame.urlFragment ?? '')
    forgetEmptyPage()
    events.emit('did-navigate', shellEvent(), url, statusCode)
  })
  page.on<{ frameId: string; url: string }>('Page.navigatedWithinDocument', ({ frameId, url: to }) => {
    const isMainFrame = isMain(frameId)
    if (isMainFrame) url = to
    sentByPage.delete(frameId)
    events.emit('did-start-navigation', shellEvent({ url: to, isMainFrame, isSameDocument: true }))
    events.emit('did-navigate-in-page', shellEvent(), to, isMainFrame)
  })
  page.on('Page.domContentEventFired', () => {
    if (committed.failedUrl !== undefined) void replaceErrorPage(committed.failedUrl)
    else if (committed.loaderId) {
      forgetEmptyPage()
      events.emit('dom-ready')
    }
  })
  page.on('Page.loadEventFired', () => {
    if (committed.failedUrl !== undefined || !committed.loaderId) return
    committed.finished = true
    events.emit('did-finish-load')
    if (pending?.loaderId === committed.loaderId) settle(null)
  })
  page.onEnd(() => settle(ABORTED))

  /** Reads the failure from the browser's error page, which is its only source, and removes the page's text. */
  async function replaceErrorPage(to: string) {
    const isReported = failures.has(committed.loaderId)
    const expression = `(() => {
      // Another page may have taken its place.
      if (location.protocol !== 'chrome-error:') return null
      const name = globalThis.loadTimeDataRaw?.errorCode ?? ''
      document.documentElement.replaceChildren()
      return name
    })()`
    const { result } = await page
      .call<{ result: { value?: string | null } }>('Runtime.evaluate', { expression, returnByValue: true })
      .catch(() => ({ result: { value: '' } }))
    if (!isReported && result.value !== null) fail(failureNamed(result.value || 'ERR_FAILED'), to, true)
  }

  /** Returns true if a paused document request may continue. */
  async function mayLoad(asked: DocumentRequest): Promise<boolean> {
    const { frameId, request, redirectedRequestId, responseErrorReason, responseStatusCode } = asked
    const to = request.url + (request.urlFragment ?? '')
    const isMainFrame = isMain(frameId)
    if (responseErrorReason) {
      const failure = failureOfReason(responseErrorReason)
      if (!failure) return true
      if (!isMainFrame) {
        fail(failure, to, false)
        return true
      }
      // Cancelling here keeps the current page, without a flash of the browser's error page.
      failures.set(mainLoader, failure)
      if (failure.code !== ABORTED.code) fail(failure, to, true)
      return false
    }
    if (responseStatusCode !== undefined) {
      if (isMainFrame) statusCode = responseStatusCode
      return true
    }
    if (isMainFrame && nextStops) {
      nextStops = false
      return false
    }
    const details = shellEvent({ url: to, isMainFrame })
    if (redirectedRequestId) events.emit('will-redirect', details)
    else {
      startNavigation(frameId)
      if (sentByPage.delete(frameId)) {
        events.emit('will-frame-navigate', details)
        if (isMainFrame && !details.defaultPrevented) events.emit('will-navigate', details)
      }
    }
    if (details.defaultPrevented) return false
    if (isMainFrame) posted[request.method === 'POST' ? 'add' : 'delete'](mainLoader)
    // As in Electron, which doesn't keep the page that answers a form.
    if (isMainFrame && posted.has(mainLoader) && isFromHistory) {
      fail(failureNamed('ERR_CACHE_MISS'), to, true)
      return false
    }
    if (isMainFrame) await beforeDocument(to)
    return true
  }

  async function load(to: string) {
    await beforeLoad(to)
    sentByPage.delete(page.mainFrameId)
    const { loaderId, errorText } = await page.call<{ loaderId?: string; errorText?: string }>('Page.navigate', {
      url: to,
    })
    if (errorText) {
      const known = failures.get(loaderId ?? '')
      const failure = known ?? failureNamed(errorText)
      // As in Electron, before the rejection. The browser's error page comes later, perhaps during the next load.
      if (!known && loaderId && failure.code !== ABORTED.code) {
        failures.set(loaderId, failure)
        fail(failure, to, true)
      }
      throw pageLoadError(failure, to)
    }
    // Only the fragment has changed. The browser's event may come later.
    if (!loaderId) url = to
    if (!loaderId || (committed.loaderId === loaderId && committed.finished)) return
    if (mainLoader !== loaderId) throw pageLoadError(ABORTED, to)
    await new Promise<void>((resolve, reject) => {
      pending = { loaderId, resolve, reject: (failure) => reject(pageLoadError(failure, to)) }
    })
  }

  /** Loads the active entry of a restored history. */
  async function loadRestored(to: string) {
    isRestored = true
    await new Promise<void>((resolve, reject) => {
      const end = () => {
        events.off('did-stop-loading', end).off('destroyed', end)
        if (committed.finished) resolve()
        else reject(pageLoadError([...failures.values()].at(-1) ?? ABORTED, to))
      }
      events.on('did-stop-loading', end).on('destroyed', end)
      page.call('Page.reload').catch(end)
    })
  }

  return {
    mayLoad,
    loadRestored,
    /** As in Electron, nothing happens where a form would be sent again. */
    reload: () => posted.has(committed.loaderId) || page.send('Page.reload'),
    /** Cancels the main frame's next navigation. */
    stopNext() {
      nextStops = true
    },
    get url() {
      return url
    },
    get isLoading() {
      return loading.size > 0
    },
    get isLoadingMainFrame() {
      return loading.has(page.mainFrameId)
    },
    /** Identifies the main frame's current document. */
    get documentId() {
      return committed.loaderId
    },
    /** Resolves when the page has loaded; rejects like Electron's `loadURL`. The rejection needn't be handled. */
    load(to: string): Promise<void> {
      const loaded = load(to)
      loaded.catch(() => {})
      return loaded
    },
  }
}

export type Navigation = ReturnType<typeof createNavigation>
