import type { ShellEvent, ShellWebContents } from '../shell/shell.js'

/** A page that forwards to another one does so right after it has loaded. */
const QUIET_MS = 50
/** The most such waits for a page that keeps loading: an embedded frame may do so forever. */
const MOST_WAITS = 10
/** The load was replaced by another one, refused by the page, or became a download. */
export const ABORTED = -3
/** The platform doesn't keep a page that answers a form. It drops the reload of one without any event. */
const FORM_GONE = 'ERR_CACHE_MISS'
const DROPPED_MS = 3_000

export const adviceFor = (failure: string) =>
  failure === FORM_GONE ? '양식을 보낸 결과 화면이라 다시 조회해야 볼 수 있어요.' : undefined
export const KEPT_BY_PAGE = '이동 실패: 저장하지 않은 내용이 있어 페이지가 이동을 막았어요.'

export type LoadEnd =
  | 'arrived'
  /** The page has unsaved input and refused to be left. */
  | 'stayed'
  /** The address is no page: a download, for instance. */
  | 'no-page'
  /** The signal was aborted before a page was there, or the view was closed. */
  | 'stopped'
  | { failure: string }

/**
 * Waits for the load that `start` begins, and for those that replace it: pages often forward to another one by script.
 * The platform's own `loadURL` rejects then, although a page is on its way.
 */
export function followLoad(
  view: ShellWebContents,
  start: () => Promise<void> | undefined,
  { signal, untilShown = false, isStep = false }: { signal?: AbortSignal; untilShown?: boolean; isStep?: boolean } = {},
) {
  return new Promise<LoadEnd>((resolve) => {
    /** Events before the first navigation belong to the load that this one replaces. */
    let hasStarted = false
    let isLoading = false
    let hasCommitted = false
    let timer: NodeJS.Timeout | undefined
    let waits = 0
    let hasEnded = false
    let loading: Promise<void> | undefined

    function end(how: LoadEnd) {
      hasEnded = true
      clearTimeout(timer)
      for (const [event, listener] of listeners) view.removeListener(event, listener)
      signal?.removeEventListener('abort', stop)
      resolve(how)
    }
    const stop = () => end(hasCommitted ? 'arrived' : 'stopped')
    function endWhenQuiet(how: LoadEnd) {
      clearTimeout(timer)
      // The promise of `loadURL` can settle later, also when the view is gone.
      if (hasEnded) return
      timer = setTimeout(() => {
        if (hasCommitted && view.isLoadingMainFrame() && ++waits < MOST_WAITS) endWhenQuiet(how)
        else if (hasCommitted) end('arrived')
        else if (!hasStarted || !view.isLoadingMainFrame()) end(hasStarted ? 'no-page' : how)
      }, QUIET_MS)
    }
    const listeners = Object.entries({
      'did-start-navigation'({ isMainFrame, isSameDocument }: { isMainFrame: boolean; isSameDocument: boolean }) {
        if (!isMainFrame || isSameDocument) return
        clearTimeout(timer)
        hasStarted = true
        isLoading = true
        hasCommitted = false
        waits = 0
      },
      'did-navigate'() {
        hasCommitted = hasStarted
        if (untilShown && hasCommitted) end('arrived')
      },
      // A step within the document. Pages also do this by themselves, so the answer of `loadURL` is preferred.
      'did-navigate-in-page'(_event: ShellEvent, _url: string, isMainFrame: boolean) {
        if (isMainFrame && !hasStarted && !loading) endWhenQuiet('arrived')
      },
      'did-start-loading'() {
        isLoading ||= view.isLoadingMainFrame()
      },
      'did-finish-load': () => hasCommitted && endWhenQuiet('arrived'),
      'did-stop-loading': () => isLoading && endWhenQuiet('no-page'),
      'did-fail-load'(_event: ShellEvent, code: number, failure: string, _url: string, isMainFrame: boolean) {
        if (isMainFrame && code !== ABORTED) end({ failure })
      },
      'will-prevent-unload': (event: ShellEvent) => event.defaultPrevented || end('stayed'),
      destroyed: () => end('stopped'),
    })
    for (const [event, listener] of listeners) view.on(event as 'destroyed', listener as () => void)
    signal?.addEventListener('abort', stop)
    if (signal?.aborted) return stop()

    // A busy page takes a step back or forward late.
    timer = setTimeout(() => loading || isStep || view.isLoading() || end({ failure: FORM_GONE }), DROPPED_MS)
    loading = start()
    loading?.then(
      () => endWhenQuiet('arrived'),
      ({ errno, message }) => errno === ABORTED || end({ failure: message }),
    )
  })
}
